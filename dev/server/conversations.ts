import type { PipeMessages } from '../../web/src/infrastructure/server';
import { ranksAbove } from '../../web/src/infrastructure/ZUK/versions';
import type { People } from './people';
import { line, type SessionServer } from './sessionServer';
import type { WebServices } from './webServices';

type LegState = 'DIALING' | 'RINGING_OUTGOING' | 'RINGING_INCOMING' | 'ACTIVE' | 'HELD' | 'GONE';

/** One medium of one party. */
export interface Leg {
  readonly id: string;
  /** "audio", "im" and others. */
  readonly type: string;
  /** A colleague's user id, or the number of somebody outside. */
  readonly userid: string;
  /** The user id of whoever has brought the party in. */
  readonly creator: string;
  state: LegState;
  deviceId?: string;
  isLeader?: boolean;
  isMuted?: boolean;
  /** The party has put the others on hold. */
  isHolding?: boolean;
  isRecording?: boolean;
  /** The party has talked already and was transferred: it counts as connected while the next phone rings. */
  isSentOn?: boolean;
  /** The code of the error with which the leg has gone. */
  error?: string;
  /** What else is told of the leg. */
  readonly pairs?: Readonly<Record<string, string>>;
}

/** What is under way between some people: a call, messages, documents. */
export class Conversation {
  /** The live legs, and those that have gone until that is told. */
  legs: Leg[] = [];
  /** What is told of the conversation to everybody. */
  readonly pairs: Record<string, string> = {};
  /** The names of the conversation's call for the web services and for softphones; empty when it has had none. */
  callRef = '';
  callUUID = '';
  /** What is presented in the conversation now, and to whom that has been told. */
  presentation?: { readonly told: PipeMessages['UpdatePresentation']; audience: Set<string> };

  constructor(
    readonly id: string,
    /** A user id. */
    readonly owner: string,
  ) {}

  legOf(userid: string, type: string): Leg | undefined {
    return this.legs.find((leg) => leg.userid === userid && leg.type === type && leg.state !== 'GONE');
  }

  /** The live legs of a type. */
  of(type: string): Leg[] {
    return this.legs.filter((leg) => leg.type === type && leg.state !== 'GONE');
  }
}

/** What was told last: the lines of the legs by id, and of the call by login. */
interface Told {
  readonly legs: Map<string, string>;
  readonly calls: Map<string, string>;
}

type Step = (leg: Leg, conversation: Conversation) => void;

/**
 * All that is under way in the company. Services change it as they like inside of `change`, which then tells each
 * participant what is different for him, as the session server does.
 */
export class Conversations {
  readonly all = new Map<string, Conversation>();
  readonly #session: SessionServer;
  readonly #people: People;
  readonly #web: WebServices;
  readonly #told = new WeakMap<Conversation, Told>();
  readonly #devices = new Map<string, Step>();
  readonly #followers: (() => void)[] = [];
  #lastId = 0;

  constructor({ session, people, web }: { session: SessionServer; people: People; web: WebServices }) {
    this.#session = session;
    this.#people = people;
    this.#web = web;
    session.welcome((login) =>
      [...this.all.values()].flatMap((conversation) => {
        const call = this.#told.get(conversation)?.calls.get(login);
        return call ? [call, ...this.#legLines(conversation).values(), line('UpdateCallEnd', conversation.id)] : [];
      }),
    );
  }

  begin(owner: string, id = `conv-${this.nextId()}`): Conversation {
    const conversation = this.all.get(id) ?? new Conversation(id, owner);
    this.all.set(id, conversation);
    return conversation;
  }

  nextId(): string {
    return String(++this.#lastId);
  }

  addLeg(conversation: Conversation, leg: Omit<Leg, 'id'>): Leg {
    const added = { id: this.nextId(), ...leg };
    conversation.legs.push(added);
    return added;
  }

  /** Lets a device follow the legs that are on it: a softphone rings and falls silent with them. */
  onDevice(deviceId: string, step: Step): void {
    this.#devices.set(deviceId, step);
  }

  /** Runs the step after every change. */
  onChange(step: () => void): void {
    this.#followers.push(step);
  }

  change<T>(step: () => T): T {
    const result = step();
    const changed = [...this.all.values()].flatMap((conversation) =>
      this.#tell(conversation).map((leg) => [leg, conversation] as const),
    );
    // A device may change something itself.
    for (const [leg, conversation] of changed) this.#devices.get(leg.deviceId ?? '')?.(leg, conversation);
    for (const follow of this.#followers) follow();
    return result;
  }

  /** The logins of those who take part. Somebody outside has but his number. */
  loginsIn(conversation: Conversation): Set<string> {
    return new Set(conversation.legs.map(({ userid }) => this.#loginOf(userid)));
  }

  #loginOf(userid: string): string {
    return this.#people.find(userid)?.loginName ?? userid;
  }

  /** Tells each participant what is different for him, and gives the legs that have changed. */
  #tell(conversation: Conversation): Leg[] {
    const told = this.#told.get(conversation) ?? { legs: new Map(), calls: new Map() };
    this.#told.set(conversation, told);
    // Whoever leads does so with each of his media.
    const leaders = new Set(conversation.legs.flatMap(({ userid, isLeader }) => (isLeader ? userid : [])));
    for (const leg of conversation.legs) leg.isLeader = leaders.has(leg.userid);
    const legs = this.#legLines(conversation);
    const changed = [...legs].filter(([{ id }, text]) => told.legs.get(id) !== text);
    const logins = new Set([...told.calls.keys(), ...this.loginsIn(conversation)]);
    const end = line('UpdateCallEnd', conversation.id);
    for (const login of logins) {
      const call = this.#callLine(conversation, login);
      const before = told.calls.get(login);
      if (before === call && !changed.length) continue;
      const shown = before ? changed : [...legs];
      this.#write(login, [call, ...shown.map(([, text]) => text), end]);
      told.calls.set(login, call);
    }
    for (const [{ id }, text] of changed) told.legs.set(id, text);
    conversation.legs = conversation.legs.filter(({ state }) => state !== 'GONE');
    // The owner goes on hearing what is written in his conversation when he has left.
    const present = this.loginsIn(conversation);
    if (conversation.of('im').length) present.add(this.#loginOf(conversation.owner));
    for (const login of told.calls.keys()) {
      if (present.has(login)) continue;
      told.calls.delete(login);
      this.#write(login, [line('ConversationEnded', conversation.id)]);
    }
    if (conversation.legs.every(({ type }) => type === 'recording')) this.all.delete(conversation.id);
    return changed.map(([leg]) => leg);
  }

  #write(login: string, lines: readonly string[]): void {
    for (const pipe of this.#session.pipesOf(login)) for (const text of lines) pipe.write(text);
  }

  #callLine({ id, owner, pairs, callRef, callUUID, legs }: Conversation, login: string): string {
    const userid = this.#people.userIdOf(login);
    const own = legs.find((leg) => leg.type === 'audio' && leg.userid === userid);
    const state = own && own.state !== 'GONE' ? own.state : 'IDLE';
    const call = callRef && { 'jeb.callData.state': state, 'jeb.callData.callUUID': callUUID };
    return line('UpdateCall', id, ...written({ owner, ...pairs, ...call }));
  }

  #legLines(conversation: Conversation): Map<Leg, string> {
    const isOld = ranksAbove('8', this.#web.api);
    return new Map(
      conversation.legs.map((leg) => {
        const { id, type, userid, creator, deviceId = '' } = leg;
        const person = this.#people.find(userid);
        const pairs = {
          userid,
          displayname: person ? `${person.firstName} ${person.name}`.trim() : userid,
          ...(person && { avatar: person.photoUrl }),
          creator,
          isleader: String(!!leg.isLeader),
          ...statusOf(leg),
          ...(type === 'audio' && {
            device_id: deviceId,
            // Older servers tell in this member which of the party's phones the leg is on.
            override_phone: (isOld && deviceId) || (person?.officePhone ?? userid),
            'jeb.deviceId': deviceId,
            'jeb.state': leg.state,
            wuz_type: ' USER',
            wuz_call_ref: conversation.callRef,
            wuz_callid: conversation.callUUID,
            wuz_sourcecapabilities: 'call;leg',
            wuz_capabilities: this.#capabilitiesOf(leg, conversation).join(';'),
          }),
          ...leg.pairs,
        };
        return [leg, line('UpdateCallLeg', conversation.id, `party-${userid}`, id, type, ...written(pairs))];
      }),
    );
  }

  /** What somebody can do with his call now. */
  #capabilitiesOf({ state, userid, isHolding, isRecording }: Leg, conversation: Conversation): string[] {
    const others = [...this.all.values()].filter((other) => other !== conversation);
    const hasOther = (wanted: LegState) => others.some((other) => other.legOf(userid, 'audio')?.state === wanted);
    const both = ['transfer', 'merge'];
    if (state === 'RINGING_INCOMING') return ['answer', 'reject', 'drop', 'redirect', 'redirectToVoiceMail'];
    if (state === 'DIALING') return ['terminate', 'drop'];
    if (state === 'RINGING_OUTGOING') return ['terminate', 'drop', 'overflowToVoiceMail', 'callBack'];
    if (state === 'HELD') return isHolding ? ['retrieve', 'drop', ...(hasOther('ACTIVE') ? both : [])] : ['drop'];
    if (state === 'GONE') return [];
    const usual = 'terminate drop hold blindTransfer addParticipant switchDevice sendDtmf'.split(' ');
    return [...usual, isRecording ? 'stopRecord' : 'startRecord', ...(hasOther('HELD') ? both : [])];
  }
}

/** The code is 2 while a leg is set up, 203 once it stands, and 4 when it has gone. */
function statusOf({ state, type, isMuted, isSentOn, error }: Leg): { statuscode: string; statustype: string } {
  if (state === 'GONE') return { statuscode: error ?? '4', statustype: error ? 'dropped,error' : 'dropped' };
  if (state !== 'ACTIVE' && state !== 'HELD' && !isSentOn) return { statuscode: '2', statustype: 'pending' };
  const words = ['answered', ...(state === 'HELD' ? ['hold'] : []), ...(isMuted ? ['mute'] : [])];
  return { statuscode: '203', statustype: type === 'recording' ? 'active' : words.join(',') };
}

function written(pairs: Readonly<Record<string, string>>): string[] {
  return Object.entries(pairs).map((pair) => pair.join('='));
}
