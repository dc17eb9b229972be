import { keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { joinAliases, joinList } from '../../formats/texts';
import { logger } from '../../logging';
import { type CQORServer, hear, type Value } from '../../server';
import { withSettings } from '../../settings';
import type { ErrorParams } from '../serverErrors';
import { CCallLeg } from './leg';

const EVENTS = {
  /** The call or some of its legs have changed. `legs` are those that have, dropped ones included. */
  onCallUpdate: event<[call: CCall, legs: readonly CCallLeg[]]>(),
  onError: event<[id: Value, params: ErrorParams]>(),
  onWarning: event<[id: Value, params: ErrorParams]>(),
};

/** Somebody to be called. Of several, the `type` and `enable_webrtc_compatibility` of the first one count for all. */
export interface Recipient {
  readonly user: { readonly userid?: string; readonly alias?: string };
  readonly leader?: boolean;
  /** The number to call in place of the person's own. */
  readonly phone?: string;
  readonly tag?: string;
  readonly type?: readonly string[];
  readonly enable_webrtc_compatibility?: boolean;
}

const NEED_LEGS = new Set(
  'hold mute drop resume handlower handraise transfer set_displayname transfer_call std_hold'.split(' '),
);

/** Whether an operation begins a lecture, or ends it. */
const LECTURES: Readonly<Record<string, boolean>> = { lecture_mode_on: true, lecture_mode_off: false };

/** The session server's view of one call: its legs, and the commands for them. What the server says of it are members. */
export class CCall extends withSettings(CEventDispatcher<typeof EVENTS>, 'id', 'legCount', 'confRecordingOnGoing') {
  readonly id: string;
  owner = '';
  /** The live legs, by id. */
  readonly legs = keyedRecord<CCallLeg>();
  /** The live legs of each participant, in order of arrival. */
  readonly members = keyedRecord<CCallLeg[]>();
  /** The number of live legs. */
  legCount = 0;
  confRecordingOnGoing = false;
  declare lecture_mode?: boolean;
  declare subject?: string;
  declare delegate?: boolean;
  /** The call runs on the conferencing server. */
  declare bix_conference?: boolean;
  declare webinar?: boolean;
  /** What the telephone exchange says of the user's part: "RINGING_INCOMING", "ACTIVE", "HELD" and others. */
  declare 'jeb.callData.state'?: string;
  /** The number that was called first. */
  declare 'jeb.callData.initialCalled'?: string;
  declare 'jeb.callData.callUUID'?: string;
  /** The id of the request that has placed the call. */
  declare 'jeb.requestId'?: string;
  /** How the call has last changed hands: "PICKED_UP", "FORWARDED", "REDIRECTED", "TRANSFERRED". */
  declare 'jeb.cause'?: string;
  /** The number of whoever has left by a transfer. */
  declare 'jeb.removedParticipantId'?: string;
  [pair: string]: unknown;
  readonly #server: CQORServer | undefined;
  /** The legs that the running update has changed. */
  #changed: CCallLeg[] = [];
  /** The legs, and the call itself, that have changed and weren't announced since: the pipe may break within an update. */
  readonly #unannounced = new Set<CCall | CCallLeg>();
  /** Whether the call is a lecture, as the server has told last. */
  #isLecture = false;
  /** The signed-in user's legs by type, in the order in which the types came. */
  readonly #own = new Map<string, CCallLeg>();

  constructor(id: string, server: CQORServer | undefined) {
    super(EVENTS);
    this.id = id;
    this.#server = server;
    hear(
      this,
      server,
      {
        UpdateCall: (_callid, ...pairs) => {
          // A break may have cut the last update off. The server tells its live legs again, but not those that it has dropped.
          this.#changed = this.#changed.filter((leg) => leg.isDisconnected());
          this.#update(this, pairs);
          if (pairs.some((pair) => pair.startsWith('lecture_mode='))) this.#isLecture = this.lecture_mode === true;
        },
        UpdateCallLeg: (_callid, particId, id, type, ...pairs) => this.#updateLeg(particId, id, type, pairs),
        UpdateCallEnd: () => this.#endUpdate(),
      },
      { about: id },
    );
  }

  get logCategory(): string {
    return logger.Category.conversation;
  }

  /** Asks the server to add people to the call. */
  makeCall(recips: readonly Recipient[]): void {
    const { type = [], enable_webrtc_compatibility: webRTC } = recips[0] ?? {};
    this.#control({
      request: 'add',
      callid: this.id,
      owner: this.owner,
      buddyid: joinList(recips.map(({ user }) => user.userid)),
      privs: joinList(recips.map(({ leader }) => (leader ? 'leader' : 'participant'))),
      alias: joinAliases(recips.map(({ user }) => user.alias)),
      type: type.join('|'),
      leg_tag: joinList(recips.map(({ tag }) => tag)),
      welcome_message: 'default',
      override_phone: joinList(recips.map(({ phone }) => phone)),
      ...(typeof webRTC === 'boolean' && { enable_webrtc_compatibility: String(webRTC) }),
    });
  }

  /** False when the operation needs legs and none are given. `lost` runs where the server gives no answer. */
  modifyLeg(op: string, legids: readonly string[] = [], targets = '', lost?: () => void): boolean {
    if (!legids.length && NEED_LEGS.has(op)) return false;
    const isLecture = op.startsWith('lecture');
    if (isLecture) this.#tellLecture(LECTURES[op]);
    for (const leg of op === 'drop' ? legids : []) if (this.legs[leg]) this.legs[leg].isLeaving = true;
    const fields = {
      request: op,
      callid: this.id,
      leglist: joinList(legids),
      owner: this.owner,
      is_delegate: String(this.delegate === true),
      subject: '',
      target: targets,
    };
    this.#control(fields, () => {
      if (isLecture) this.#tellLecture(this.#isLecture);
      lost?.();
    });
    return true;
  }

  modifyCall(op: string, targets?: string): boolean {
    return this.modifyLeg(op, [], targets);
  }

  /** Drops all legs of these participants. */
  removeMember(particids: readonly string[], lost?: () => void): boolean {
    const legs = particids.flatMap((particId) => this.members[particId] ?? []).map(({ id }) => id);
    return this.modifyLeg('drop', legs, undefined, lost);
  }

  /** The signed-in user's live leg of that type; without a type, that of the type which came first. */
  getMyLeg(type?: string): CCallLeg | undefined {
    if (type === undefined) return this.#own.values().next().value;
    return type === 'appshare_viewer' ? this.#ownLegs(type)[0] : this.#own.get(type);
  }

  /** The same, under the name that hosts know. */
  getMyId(type?: string): CCallLeg | undefined {
    return this.getMyLeg(type);
  }

  /** Whether the signed-in user owns the call, but has left its audio and its messages. The server still tells him of it. */
  hasOwnerLeft(): boolean {
    const isThere = (type: string) => this.getMyLeg(type)?.isDisconnected() === false;
    return !!this.#server?.settings.isOwnUser(this.owner) && !isThere('im') && !isThere('audio');
  }

  /** Announces that the call is a lecture or isn't, before the server does. If the command got lost, takes that back. */
  #tellLecture(isLecture: boolean | undefined): void {
    if (isLecture !== undefined) this.lecture_mode = isLecture;
    this.dispatch('onCallUpdate', [this, []]);
  }

  #update(told: CCall | CCallLeg, pairs: readonly string[]): void {
    told.updateSettings(pairs);
    if (told.settingsChanged()) this.#unannounced.add(told);
  }

  #endUpdate(): void {
    const changed = this.#changed;
    const hasChanged = changed.length > 0 || this.#unannounced.has(this);
    this.#changed = [];
    for (const told of [this, ...changed]) this.#unannounced.delete(told);
    if (hasChanged) this.dispatch('onCallUpdate', [this, changed]);
  }

  #updateLeg(particId: string, id: string, type: string, pairs: readonly string[]): void {
    const leg = this.legs[id] ?? this.#addLeg(new CCallLeg(particId, id, type));
    leg.isTaggedAsLivingCaseOfDisconnection &&= false;
    leg.isLeaving = false;
    this.#update(leg, pairs);
    if (!leg.userid) {
      this.#warn(
        '!!! We receive from EventPipe an event UpdateCallLeg without any value for userid !! =>Apply workaround using recip_ip value',
      );
      leg.userid = particId;
    }
    const isOwn = !!this.#server?.settings.isOwnUser(leg.userid);
    if (this.#unannounced.has(leg)) {
      if (!this.#changed.includes(leg)) this.#changed.push(leg);
      if (leg.type === 'audio') this.#updateCapabilities(leg, isOwn);
    }
    if (leg.isDisconnected()) this.#dropLeg(leg, particId);
    else if (isOwn) this.#own.set(leg.type, leg);
  }

  #addLeg(leg: CCallLeg): CCallLeg {
    this.legs[leg.id] = leg;
    this.legCount++;
    this.members[leg.particId] ??= [];
    this.members[leg.particId]?.push(leg);
    return leg;
  }

  #dropLeg(leg: CCallLeg, particId: string): void {
    delete this.legs[leg.id];
    this.legCount--;
    if (!this.members[particId]) {
      this.#warn(
        '!!! There is probably an inconsistency into the data particId ; this one has probably changed during the conversation !',
      );
    }
    this.members[leg.particId] = (this.members[leg.particId] ?? []).filter((other) => other !== leg);
    if (this.#own.get(leg.type) !== leg) return;
    // Whoever came back after a break has a new leg already when the old one goes.
    const successor = this.#ownLegs(leg.type).at(-1);
    if (successor) this.#own.set(leg.type, successor);
    else this.#own.delete(leg.type);
  }

  #ownLegs(type: string): CCallLeg[] {
    const settings = this.#server?.settings;
    return Object.values(this.legs).filter((leg) => leg.type === type && settings?.isOwnUser(leg.userid));
  }

  #updateCapabilities(leg: CCallLeg, isOwn: boolean): void {
    if (!isOwn) {
      leg.zuk_dynCapabilities = leg.wuz_capabilities;
      return;
    }
    const { wuz_capabilities: named, wuz_sourcecapabilities: source } = leg;
    if (!leg.updateCapabilities()) {
      this.#warn(
        `CCall::recomputeWuzDynCapabilities: data wuz_sourcecapabilities is defined but its value is out of range  ; wuz_sourcecapabilities=${source}`,
      );
    } else if (!source && leg.sourceCapabilitiesAttributeIsPresent && named && !leg.isDisconnected()) {
      logger.error(
        this.logCategory,
        'CCall::recomputeWuzDynCapabilities: some dyn capabilities are provided by QAD but WITHOUT attribute wuz_sourcecapabilities ; it is Not a Normal Situation !!!!',
      );
    }
  }

  #control(fields: Record<string, string>, lost?: () => void): void {
    const answered = lost && ((_text: string, success: boolean) => success || lost());
    this.#server?.send(undefined, answered, 'control_call', fields);
  }

  #warn(line: string): void {
    logger.warn(this.logCategory, line);
  }
}
