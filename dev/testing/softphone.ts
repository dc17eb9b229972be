import { el, type SOAPObject, serialize } from '../../web/src/infrastructure/formats/xmlWriter';
import { frontEnd } from '../../web/src/infrastructure/frontEnds';
import type { Softphone } from '../../web/src/services/hostServices';
import type { ManagerSlot } from '../../web/src/services/managers';
import { Company } from '../server/company';
import { SOFTPHONE } from '../server/services/deviceManagement';
import { Refusal } from '../server/webServices';
import { type Middleware, type SignedIn, type StartOptions, startSignedIn } from './middleware';

/** What an element holds: a text, or its children by name. */
export type Content = string | { readonly [name: string]: Content | readonly Content[] };
type Command = keyof Softphone;

/** A session of the softphone as its SIP stack first tells of it. */
interface Session {
  readonly id: string;
  readonly state: 'RINGING_INCOMING' | 'DIALING' | 'RINGING_OUTGOING' | 'ACTIVE';
  /** The other party: a number, or a SIP address. */
  readonly party: string;
  /** The call's SIP UUID, which the server's legs bear, too. */
  readonly callUUID?: string;
  /** The request id of the command that has begun the session. */
  readonly requestId?: string;
  readonly media?: 'AUDIO' | 'VIDEO' | 'AUDIOVIDEO';
  readonly tags?: Readonly<Record<string, string>>;
  readonly participant?: Content;
}

const COMMANDS = {
  MakeAudioCall: true,
  MakeVideoCall: true,
  AddVideoCall: true,
  AlternateCall: true,
  SendVideoCallHandles: true,
  AcceptCall: true,
  AcceptVideoCall: true,
  AcceptCallAudioOnly: true,
  RejectCall: true,
  ReferToAudio: true,
  ReferToVideo: true,
  HangupCall: true,
  HoldCall: true,
  ResumeCall: true,
  TransferCall: true,
  ResumeVideoCall: true,
  SendDTMF: true,
  setAutoTakeCall: true,
  transferConferenceCall: true,
  Mute: true,
  UnMuteVideoCall: true,
} satisfies Record<Command, true>;

const AUDIO_RIGHTS = { answer: 'true', drop: 'true', sendDtmf: 'true', hold: 'true', mute: 'true', unMute: 'true' };

/** The softphone of a test's phone: it remembers its commands, and tells of its sessions as the phone's SIP stack does. */
export class TestSoftphone {
  readonly #root: Middleware['root'];
  readonly #commands: [Command, ...unknown[]][] = [];
  /** Takes each command, once it is remembered. A test may say what becomes of it. */
  onCommand: (command: Command, ...args: unknown[]) => void = () => {};
  /** The sessions in which nobody hears the user. Each begins with an open microphone. */
  readonly muted = new Set<unknown>();
  /** The session that carries a call, by its SIP UUID. */
  sessionOf: (callUUID: string) => string | undefined = () => undefined;

  constructor({ host, root }: Pick<Middleware, 'host' | 'root'>) {
    this.#root = root;
    const names = Object.keys(COMMANDS) as Command[];
    const take =
      (name: Command) =>
      (...args: unknown[]) => {
        this.#commands.push([name, ...args]);
        const [session, , isMuted] = args;
        if (name === 'Mute' && isMuted) this.muted.add(session);
        else if (name === 'Mute') this.muted.delete(session);
        this.onCommand(name, ...args);
      };
    const commands = Object.fromEntries(names.map((name) => [name, take(name)]));
    host.register('softphone', commands);
    const given = frontEnd(root.applicationType).namesSoftphone ? 'softphone' : commands;
    root.startedManager('localSipManager')?.registerSoftPhoneInterface(given);
  }

  /** The commands since the last look. */
  commands(): [Command, ...unknown[]][] {
    return this.#commands.splice(0);
  }

  /** Tells that the softphone's SIP account has been registered, or isn't any more. */
  register(status: 'connect' | 'disconnect' = 'connect'): void {
    this.#root.nativeInterface.dispatch('onNativeInterface_SIPRegisterChange', [status, 'success']);
  }

  begin({ id, state, party, callUUID, requestId, media = 'AUDIO', tags = {}, participant = {} }: Session): void {
    const tag = Object.entries(tags).map(([name, value]) => ({ name, value }));
    this.play('onCallCreated', {
      loginName: 'softphone',
      callRef: id,
      initiator: party,
      ...(requestId && { requestId }),
      callData: { ...(callUUID && { callUUID }), state, tag },
      leg: { deviceId: 'softphone', media, state, capabilities: { answer: 'true', drop: 'true' } },
      participant,
    });
  }

  change(id: string, state: string, { callUUID = '', party = '', media = 'AUDIO' } = {}): void {
    this.play('onCallModified', {
      callRef: id,
      callData: { callUUID, state },
      modifiedLeg: { deviceId: 'softphone', media, state, capabilities: AUDIO_RIGHTS },
      modifiedParticipant: { participantId: party },
    });
  }

  end(id: string, cause = 'NORMAL', reason = ''): void {
    this.play('onCallRemoved', { callRef: id, cause, reason });
  }

  /** Tells of any event, member by member. A list gives one element for each entry. */
  play(kind: string, content: Content): void {
    const xml = `<?xml version="1.0" encoding="UTF-8"?>${elements(kind, content).map(serialize).join('')}`;
    this.#root.nativeInterface.dispatch('onNativeInterface_SIPEvent', [xml]);
  }
}

function elements(name: string, content: Content | readonly Content[]): SOAPObject[] {
  if (typeof content === 'string') return [el(name, content)];
  if (Array.isArray(content)) return content.flatMap((entry) => elements(name, entry));
  return [
    el(
      name,
      Object.entries(content).flatMap(([member, value]) => elements(member, value)),
    ),
  ];
}

/** Milliseconds until softphone and exchange hear of each other. */
const SIP_DELAY = 10;

/**
 * Makes the softphone a phone of the company: the exchange calls its user on it, it does there what it is told, and tells
 * of its sessions as they change. Their ids are "sip1", "sip2" and so on.
 */
export function plugIn(softphone: TestSoftphone, { calls, conversations, people }: Company, login: string): void {
  const { devices, officePhone } = people.hire(login);
  const device = devices.find(({ type }) => type === 'SOFTPHONE');
  if (!device) throw new Error(`${login} has no softphone`);
  devices.sort((one, other) => Number(other === device) - Number(one === device));
  /** The SIP UUIDs of the calls, by session. */
  const sessions = new Map<string, string>();
  let lastSession = 0;
  const soon = (step: () => void) => void setTimeout(step, SIP_DELAY);
  const begin = (callUUID: string) => {
    const id = `sip${++lastSession}`;
    sessions.set(id, callUUID);
    return id;
  };

  /** The SIP UUIDs of the calls, by the exchange's reference. */
  const uuids = new Map<string, string>();
  const sessionOf = (callUUID = '') => [...sessions].find(([, uuid]) => uuid === callUUID)?.[0];
  softphone.sessionOf = sessionOf;

  conversations.onDevice(device.id, ({ type, state, creator, userid, pairs }, { callUUID, callRef }) => {
    if (type !== 'audio') return;
    uuids.set(callRef, callUUID);
    const known = sessionOf(callUUID);
    if (state === 'GONE') {
      // Whoever is moved into another call gets its session in place of this one.
      const isMoved = [...conversations.all.values()].some(
        (other) => other.legOf(userid, 'audio')?.pairs?.['wuz_prev_call_ref'] === callRef,
      );
      if (known && !isMoved && sessions.delete(known)) soon(() => softphone.end(known));
      return;
    }
    const former = known ? undefined : sessionOf(uuids.get(pairs?.['wuz_prev_call_ref'] ?? ''));
    if (former && sessions.delete(former)) {
      const id = begin(callUUID);
      soon(() => {
        const tags = { APP_TAG_PREVIOUSCALLREF: former };
        softphone.begin({ id, state: 'RINGING_INCOMING', party: creator, callUUID, tags });
        softphone.end(former, 'NORMAL', 'CallToReplace');
        softphone.change(id, state, { callUUID });
      });
      return;
    }
    const id = known ?? begin(callUUID);
    soon(() => {
      if (known) {
        if (state !== 'DIALING') softphone.change(id, state, { callUUID });
      }
      // Where the server places a call for the user, it calls him first.
      else {
        const party = state === 'RINGING_INCOMING' ? (people.find(creator)?.officePhone ?? creator) : officePhone;
        const hasMoved = state !== 'RINGING_INCOMING' && state !== 'DIALING';
        const tags = hasMoved ? { APP_TAG_OPERATION: 'switchDevice' } : undefined;
        softphone.begin({ id, state: 'RINGING_INCOMING', party, callUUID, tags });
      }
    });
  });

  const callOf = (callUUID: string | undefined) =>
    [...conversations.all.values()].find((conversation) => conversation.callUUID === callUUID);
  // The user has answered on another device, or taken the call there.
  conversations.onChange(() => {
    for (const [id, callUUID] of sessions) {
      const leg = callOf(callUUID)?.legOf(people.userIdOf(login), 'audio');
      if (!leg || leg.deviceId === device.id) continue;
      sessions.delete(id);
      soon(() => softphone.end(id));
    }
  });

  const actions: Partial<Record<Command, string>> = {
    AcceptCall: 'answer',
    RejectCall: 'reject',
    HangupCall: 'dropMe',
    HoldCall: 'hold',
    ResumeCall: 'retrieve',
    TransferCall: 'transfer',
    ReferToAudio: 'blindTransfer',
  };
  const place = (callee: string, requestId?: string) => {
    const callUUID = `uuid-of-${login}-${lastSession + 1}`;
    const id = begin(callUUID);
    softphone.begin({ id, state: 'DIALING', party: callee, callUUID, requestId });
    soon(() => {
      const answer = calls.act(login, 'makeCall', { deviceId: device.id, callee, callUUID });
      if (answer instanceof Refusal && sessions.delete(id)) softphone.end(id, 'INVALID_NUMBER');
    });
  };
  softphone.onCommand = (command, party, more) => {
    const id = String(party);
    if (command === 'MakeAudioCall') {
      place(id.replace(/^sip:|@.*/g, ''), more as string);
      return;
    }
    const [action, callUUID] = [actions[command], sessions.get(id)];
    const callRef = callOf(callUUID)?.callRef;
    if (!action || !callRef) return;
    const heldCallRef = callOf(sessions.get(String(more)))?.callRef;
    const args = { callRef, activeCallRef: callRef, heldCallRef, transferTo: String(more) };
    soon(() => {
      const answer = calls.act(login, action, args);
      // The user has taken the call with which the server calls him first. The other party's phone rings now.
      if (answer instanceof Refusal && command === 'AcceptCall') softphone.change(id, 'ACTIVE', { callUUID });
    });
  };
}

/** Milliseconds for which the session that carries a desk phone's calls outlives the last call. */
const LAST_END = 300;

/**
 * Like `plugIn`, for a softphone that takes the calls of the user's desk phone. One session carries them all, whatever the
 * exchange makes of each: it rings with the first, and ends with the last. Hanging it up ends them all.
 */
export function plugInForDeskPhone(softphone: TestSoftphone, { calls, conversations, people }: Company, login: string) {
  const { devices, officePhone } = people.hire(login);
  const { id: deviceId = '' } = devices[0] ?? {};
  const ownDevice = devices.find(({ type }) => type === 'SOFTPHONE')?.id;
  const userid = people.userIdOf(login);
  let session: { readonly id: string; isTaken: boolean; isOver: boolean } | undefined;
  let lastSession = 0;
  const soon = (step: () => void, delay = SIP_DELAY) => void setTimeout(step, delay);
  const carried = () =>
    [...conversations.all.values()].flatMap((conversation) => {
      const leg = conversation.legOf(userid, 'audio');
      const isHere = leg?.deviceId === deviceId || leg?.deviceId === ownDevice;
      return leg && isHere ? { ...leg, callRef: conversation.callRef } : [];
    });
  softphone.sessionOf = () => session?.id;
  const begin = (isTaken: boolean) => {
    session = { id: `sip${++lastSession}`, isTaken, isOver: false };
    return session.id;
  };
  const take = () => {
    if (!session || session.isTaken) return;
    const { id } = session;
    session.isTaken = true;
    soon(() => {
      if (session?.id === id) softphone.change(id, 'ACTIVE');
    });
  };
  const end = (ending: { readonly id: string }) => {
    // The session may have ended already, and another one begun.
    if (session !== ending) return;
    session = undefined;
    softphone.end(ending.id);
    follow();
  };

  const follow = () => {
    const legs = carried();
    const [first] = legs;
    if (session?.isOver) return;
    if (!session && first) {
      const id = begin(false);
      const isCalled = first.state === 'RINGING_INCOMING';
      const party = isCalled ? (people.find(first.creator)?.officePhone ?? first.creator) : officePhone;
      soon(() => {
        softphone.begin({ id, state: 'RINGING_INCOMING', party });
        // The softphone takes by itself the calls that the user has placed.
        if (!isCalled) take();
      });
    } else if (session && !first) {
      const ending = session;
      ending.isOver = true;
      soon(() => end(ending), LAST_END);
    }
    // The exchange may have answered for the user.
    if (legs.some(({ state }) => state === 'ACTIVE')) take();
  };
  conversations.onChange(follow);

  softphone.onCommand = (command, given, more) => {
    const id = String(given);
    if (command === 'MakeAudioCall') {
      const isFree = !session;
      const dialled = isFree ? begin(true) : `sip${++lastSession}`;
      softphone.begin({ id: dialled, state: 'DIALING', party: id, requestId: more as string });
      soon(() => {
        const callee = id.replace(/^sip:|@.*/g, '');
        const answer = isFree && calls.act(login, 'makeCall', { deviceId, callee });
        if (answer && !(answer instanceof Refusal)) {
          softphone.change(dialled, 'ACTIVE');
          return;
        }
        softphone.end(dialled, 'INVALID_NUMBER');
        if (!isFree) return;
        session = undefined;
        follow();
      });
      return;
    }
    if (id !== session?.id || session.isOver) return;
    const ringing = carried().filter(({ state }) => state === 'RINGING_INCOMING');
    if (command === 'AcceptCall') {
      take();
      const { callRef } = ringing[0] ?? {};
      if (callRef) soon(() => void calls.act(login, 'answer', { callRef }));
    }
    if (command === 'RejectCall') for (const { callRef } of ringing) calls.act(login, 'reject', { callRef });
    if (command === 'HangupCall') for (const { callRef } of carried()) calls.act(login, 'dropMe', { callRef });
  };
}

/** Starts the middleware of a user whose phone has a softphone, configured by the server and registered. */
export async function startWithSoftphone(
  ...given: ManagerSlot[] | [...ManagerSlot[], StartOptions]
): Promise<SignedIn & { softphone: TestSoftphone }> {
  const items: (ManagerSlot | StartOptions)[] = given;
  const options = items.find((item) => typeof item === 'object') ?? {};
  const { company = new Company(), login = 'al' } = options;
  const person = company.people.hire(login);
  if (!person.devices.some(({ type }) => type === 'SOFTPHONE')) {
    person.devices.push({ ...SOFTPHONE, id: `6${person.officePhone}` });
  }
  const managers = items.filter((item) => typeof item === 'string');
  const address = `&device_name=QOR_MOBILE_ANDROID${options.address ?? ''}`;
  const phone = await startSignedIn(...managers, { ...options, company, address });
  const softphone = new TestSoftphone(phone);
  softphone.register();
  return { ...phone, softphone };
}
