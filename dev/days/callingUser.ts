import type { Calling } from '../testing/calling';
import type { Deed, Dice } from './weather';

/** How the host shows the states of the exchange. */
const STATES = {
  DIALING: 'Calling',
  RINGING_OUTGOING: 'Calling',
  RINGING_INCOMING: 'rings',
  ACTIVE: 'Conversation',
  HELD: 'Hold',
  GONE: '',
};

/** A call, as a notice names it. */
interface Line {
  readonly callId?: string;
  readonly sipSessionId?: string;
}

/** Only the user's own status tells of his microphone. */
interface Status {
  readonly statusInformation?: { readonly sipMuted?: boolean };
}

interface Role {
  readonly login: string;
  readonly phone: Calling;
  /** Whom he may call. */
  readonly numbers: readonly string[];
}

/** Somebody who does with his calls whatever comes to his mind, and what his phone shows him of them. */
export class CallingUser {
  /** The state of his audio in each communication; empty until there is any. */
  readonly shown = new Map<string, string>();
  notices: Line[] = [];
  /** The calls and sessions in which he is shown as muted. */
  readonly #muted = new Set<string>();
  /** The softphone's sessions that are shown as communications of their own. */
  readonly sessions = new Set<string>();
  /** The sessions that he has begun by calling somebody. */
  readonly #dialled = new Set<string | undefined>();
  /** The conferences that he has been told he can't get into. */
  readonly #closed = new Set<string>();
  /** What has failed in the middleware itself. */
  readonly problems: string[] = [];
  readonly deeds: readonly Deed[];
  readonly #login: string;
  readonly #phone: Calling;
  readonly #note: (text: string) => void;

  constructor({ login, phone, numbers }: Role, { pick, chance }: Dice, note: (text: string) => void) {
    this.#login = login;
    this.#phone = phone;
    this.#note = note;
    phone.onEvent(({ name, data: [info] }) => {
      if (name.startsWith('onComMg_')) this.#hear(name.slice(8), info as never, note);
    });

    const { company, manager } = phone;
    const [mobile = '', desk = ''] = company.people.hire(login).devices.map(({ id }) => id);
    let lastRequest = 0;
    const requestId = () => `r${++lastRequest}`;
    const call = () => pick(...this.shown.keys()) ?? pick('', 'conv-1');
    const somebody = () => ({ target: 'NUMBER_TO_CALL', numberToCall: pick(...numbers) }) as const;
    const pair = () => ({ activeCallId: call(), heldCallId: call() });
    const deeds: Deed[] = [
      [5, 'calls', () => manager.createAudioCall(somebody(), requestId())],
      [2, 'gives up', () => manager.releaseCall(undefined, undefined, requestId(), `r${lastRequest}`)],
      [
        6,
        'hangs up',
        () => {
          const callId = call();
          if (this.shown.has(callId)) manager.releaseCall(callId, undefined, requestId());
        },
      ],
      [
        6,
        'answers',
        () => {
          const { callId, sipSessionId } = pick(...this.notices) ?? {};
          if (callId || sipSessionId) manager.answerCall(callId, sipSessionId, requestId());
        },
      ],
      [
        2,
        'declines',
        () => {
          const { callId = '', sipSessionId } = pick(...this.notices) ?? {};
          if (sipSessionId || manager.getConversationContext(callId))
            manager.declineCall(callId, sipSessionId, requestId());
        },
      ],
      [1, 'sends on', () => manager.redirect(call(), pick(numbers[0] ?? '', mobile, desk), requestId())],
      [2, 'changes his device', () => manager.switchDevice(call(), pick(mobile, desk), requestId())],
      [1, 'ends it for everybody', () => manager.terminateCall({ callId: call() }, requestId())],
      [
        2,
        'hands on',
        () => {
          const transferTo = somebody();
          manager.blindTransfer({ callId: call(), transferTo }, requestId());
        },
      ],
      [2, 'alternates', () => manager.alternateCall({ callId: call() }, requestId())],
      [3, 'holds', () => manager.holdCall({ callId: call() }, requestId())],
      [3, 'retrieves', () => manager.retrieveCall({ callId: call() }, requestId())],
      [2, 'transfers', () => manager.transferCall(pair(), requestId())],
      [2, 'merges', () => manager.mergeCall(pair(), requestId())],
      [1, 'adds', () => manager.addOneAudioParticipantMore(somebody(), call(), requestId())],
      [1, 'chooses his device', () => manager.setDialFromMode(chance(0.5))],
    ];
    this.deeds = deeds.map(([weight, name, act]) => [weight, `${login} ${name}`, act]);
  }

  #hear(event: string, info: Line & Readonly<Record<string, string>>, note: (text: string) => void): void {
    const { callId, sipSessionId, callState, cause, labelKey, requestId } = info;
    if (!/participant|Participant|Capab|Informations|Count|updateMedia/.test(event)) {
      note(`  ${[event, callId, sipSessionId, callState, requestId, cause ?? labelKey].filter(Boolean).join(' ')}`);
    }
    if (event === 'dialingFailure') this.#closed.add(info['callid'] ?? '');
    if (event === 'callMediaOpened') this.#closed.delete(callId ?? '');
    if (event === 'newCommunication') this.shown.set(callId ?? '', '');
    if (callId && callState) this.shown.set(callId, callState);
    if (event === 'closeCommunication') {
      this.shown.delete(callId ?? '');
      this.#muted.delete(callId ?? '');
    }
    if (event === 'sipSessionConnected' && sipSessionId && !callId) this.sessions.add(sipSessionId);
    if (event === 'sipDialingInProgress') this.#dialled.add(sipSessionId);
    // The softphone may tell that he talks before the server does: in a session that the host shows already, or has dialled.
    const isShown = event === 'sipCallIdLinkage' && this.sessions.has(sipSessionId ?? '');
    const state = this.shown.get(callId ?? '');
    const isSetUp = state === '' || (state === 'Calling' && this.#dialled.has(sipSessionId));
    if (callId && isSetUp && (isShown || event === 'sipSessionConnected')) this.shown.set(callId, 'Conversation');
    if (event === 'sipCallIdLinkage' || event === 'closeCommunication') this.sessions.delete(sipSessionId ?? '');
    const { sipMuted } = (info as Status).statusInformation ?? {};
    if (callId && sipMuted !== undefined) this.#showMuted(callId, sipMuted);
    // A session's notice is that of the call which it turns out to carry.
    if (event === 'sipCallIdLinkage') {
      this.notices = this.notices.map((one) => (one.sipSessionId === sipSessionId ? { callId, sipSessionId } : one));
    }
    // A notice that comes again takes the place of the old one.
    if (event === 'audioMediaInvitation' || event === 'closeInvitation') {
      const isSame = (one: Line) =>
        (!!callId && one.callId === callId) || (!!sipSessionId && one.sipSessionId === sipSessionId);
      this.notices = this.notices.filter((one) => !isSame(one));
      if (event === 'audioMediaInvitation') this.notices.push({ callId, sipSessionId });
    }
    if (labelKey === 'GLOBAL_CATCH_ERROR') {
      this.problems.push(`${info['calledApi']} fails: ${JSON.stringify(info['middleWareInfo']).slice(0, 160)}`);
    }
  }

  /** He presses the button of his microphone, in a call or in a session that the server hasn't told of. */
  mute({ pick }: Dice): void {
    const { manager } = this.#phone;
    const line = pick(...this.shown.keys(), ...this.sessions);
    if (!line) return;
    const isMuted = !this.#muted.has(line);
    this.#note(`${this.#login} is to be ${isMuted ? 'muted' : 'heard'} in ${line}`);
    if (this.sessions.has(line)) {
      this.#showMuted(line, isMuted);
      manager.muteCall(undefined, isMuted, line);
    } else manager.muteCall(line, isMuted);
  }

  #showMuted(line: string, isMuted: boolean): void {
    if (isMuted) this.#muted.add(line);
    else this.#muted.delete(line);
  }

  /** Where he is heard and shown as muted, or the other way round. */
  listen(): string[] {
    const { company, softphone } = this.#phone;
    const { conversations, people } = company;
    const [phone] = people.hire(this.#login).devices;
    const calls = [...conversations.all.values()].flatMap((conversation) => {
      const { state, deviceId } = conversation.legOf(people.userIdOf(this.#login), 'audio') ?? {};
      const session = softphone.sessionOf(conversation.callUUID);
      return state === 'ACTIVE' && deviceId === phone?.id && session ? { id: conversation.id, session } : [];
    });
    return calls.flatMap(({ id, session }) => {
      // The calls of a desk phone share one microphone. He is in two at once when the other party of a held one takes him back.
      const isShared = calls.some((other) => other.id !== id && other.session === session);
      if (isShared || this.shown.get(id) !== 'Conversation') return [];
      const isMuted = softphone.muted.has(session);
      return isMuted === this.#muted.has(id) ? [] : `${id} is ${isMuted ? 'muted' : 'heard'}, and shown otherwise`;
    });
  }

  /** What the host shows of his calls otherwise than the exchange has them. */
  compare(): string[] {
    const { company, manager } = this.#phone;
    const { conversations, people } = company;
    const [phone] = people.hire(this.#login).devices;
    const own = [...conversations.all.values()].flatMap((conversation) => {
      const leg = conversation.legOf(people.userIdOf(this.#login), 'audio');
      if (!leg) return [];
      // Whoever is transferred counts as connected while the next phone rings: his host goes on showing what it has shown.
      const known = leg.isSentOn ? this.shown.get(conversation.id) : undefined;
      // A leg that he has made himself rings because a conference calls him, which he has asked for: it shows as his own call.
      const isRinging = leg.state === 'RINGING_INCOMING';
      const isWanted = isRinging && leg.creator === leg.userid && !this.#closed.has(conversation.id);
      // A call that rings only on his other devices needs no notice, unless he answers those from this phone.
      // A PYX user has sent the call there himself.
      const isAnsweredHere = manager.isRCCActivated && !manager.me.isPyx;
      const isHidden = isRinging && !isWanted && leg.deviceId !== phone?.id && !isAnsweredHere;
      if (isHidden && !this.notices.some(({ callId }) => callId === conversation.id)) return [];
      return `${conversation.id} ${known ?? (isWanted ? 'Calling' : STATES[leg.state])}`;
    });
    const told = [...this.shown]
      .filter(([callId, state]) => callId && state && state !== 'Idle')
      .map((line) => line.join(' '));
    for (const { callId, sipSessionId } of this.notices) told.push(`${callId || sipSessionId} rings`);
    return own.sort().join() === told.sort().join() ? [] : [`${this.#login} has ${own}, and the host shows ${told}`];
  }
}
