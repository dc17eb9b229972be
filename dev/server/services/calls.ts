/*
 * Runs phone calls as a state machine over the audio legs of conversations. `act` looks up an
 * action by name and runs it inside `conversations.change`; most actions first ask `#own` for the
 * user's leg in a suitable state, which throws a `Refusal` if there is none. They then set leg
 * states, and on hanging up or holding `settle` or `#settleHold` works out what that means for the
 * others. `isHolding` records who wants the hold, while `state` shows the outcome. Nothing is kept
 * here but the conversations and people passed in.
 */
import type { XmlContent } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Conversation, Conversations, Leg } from '../conversations';
import type { People } from '../people';
import { Refusal } from '../webServices';
import type { CallArguments, CallControl, UserCall } from './telephony';

/** Milliseconds until the called party's phones ring. */
const DIALING = 100;
/** The voicemail's number, and the device on which it answers. */
export const VOICEMAIL = '5999';

/**
 * One party's audio leg with the conversation it is in, since most actions change both.
 */
interface Own {
  readonly leg: Leg;
  readonly conversation: Conversation;
}

/**
 * The company's telephone exchange. Web services, softphones and tests act on its calls in one way:
 *
 *     company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: '5001' });
 *     company.calls.act('bo', 'answer');
 *
 * Somebody outside acts under his number. Without a reference an action is for the first call that allows it.
 */
export class Calls implements CallControl {
  readonly #conversations: Conversations;
  readonly #people: People;

  constructor(conversations: Conversations, people: People) {
    this.#conversations = conversations;
    this.#people = people;
  }

  act(login: string, action: string, args: CallArguments = {}): XmlContent | Refusal {
    // `hasOwn` keeps inherited names such as 'toString' from passing as actions.
    const step = Object.hasOwn(this.#actions, action) ? this.#actions[action] : undefined;
    try {
      if (!step) throw new Refusal('ERROR_UNEXPECTED', `No action ${action}`);
      // A step that returns nothing gives an empty object, so the caller can tell success from a
      // `Refusal`, which is returned and not thrown. Other errors go on to the caller.
      return this.#conversations.change(() => step(this.#people.userIdOf(login), args)) ?? {};
    } catch (refusal) {
      if (refusal instanceof Refusal) return refusal;
      throw refusal;
    }
  }

  callsOf(login: string): UserCall[] {
    const me = this.#people.userIdOf(login);
    return this.#ownOf(me).map(({ leg: { deviceId = '', state }, conversation }) => ({
      callRef: conversation.callRef,
      participants: conversation.of('audio').flatMap(({ userid }) => {
        // Somebody outside has no entry, so his id, which is his number, stands in for the phone
        // number and his names are empty.
        const { firstName = '', name = '', officePhone = userid } = this.#people.find(userid) ?? {};
        return userid === me ? [] : [{ firstName, name, phoneNumber: officePhone }];
      }),
      leg: { deviceId, media: 'AUDIO', state },
    }));
  }

  /** Calls somebody into a conversation, on his phone or on another one. */
  invite(conversation: Conversation, userid: string, creator: string, phone = ''): Leg {
    const { devices = [], officePhone } = this.#people.find(userid) ?? {};
    // His own office number or none means his first device. Another number is itself taken as the
    // device id, and somebody outside without one gets no device.
    const deviceId = phone && phone !== officePhone ? phone : devices[0]?.id;
    return this.#conversations.addLeg(conversation, {
      type: 'audio',
      userid,
      creator,
      state: 'RINGING_INCOMING',
      deviceId,
    });
  }

  /** Begins a call in a conversation that has none. */
  open(conversation: Conversation, pairs: Readonly<Record<string, string>> = {}, callUUID?: string): void {
    conversation.callRef = `call:${this.#conversations.nextId()}`;
    conversation.callUUID = callUUID ?? `uuid-${conversation.callRef}`;
    // The empty values come first so that `pairs` can overwrite them, and so that a cause left
    // from an earlier call in this conversation is cleared.
    Object.assign(conversation.pairs, {
      'jeb.callData.initialCalled': '',
      'jeb.requestId': '',
      'jeb.cause': '',
      'jeb.removedParticipantId': '',
      ...pairs,
    });
  }

  /** Ends a call in which one party is left alone, but for a conference's. */
  settle(conversation: Conversation): void {
    const legs = conversation.of('audio');
    if (conversation.pairs['bix_conference']) return;
    // With two or more left the hold is worked out anew, because its rule depends on their number:
    // when one of three leaves and one of the other two is holding, both of these become HELD.
    if (legs.length < 2) for (const leg of legs) leg.state = 'GONE';
    else this.#settleHold(conversation);
  }

  readonly #actions: Readonly<Record<string, (me: string, args: CallArguments) => XmlContent | undefined>> = {
    makeCall: (me, { deviceId = '', callee = '', callUUID }) => {
      const caller = this.#people.find(me);
      // Only a known person's device is checked. A caller from outside may name any.
      if (caller && !caller.devices.some(({ id }) => id === deviceId)) {
        throw new Refusal('ERROR_UNKNOWN_DEVICE', `${me} has no device ${deviceId}`);
      }
      // Looked up before anything changes, so a wrong number doesn't put the caller's other calls
      // on hold.
      const called = this.#partyOf(callee);
      this.#holdOthers(me);
      const conversation = this.#conversations.begin(me);
      const requestId = `request-${this.#conversations.nextId()}`;
      this.open(conversation, { 'jeb.callData.initialCalled': callee, 'jeb.requestId': requestId }, callUUID);
      const leg = this.#conversations.addLeg(conversation, {
        type: 'audio',
        userid: me,
        creator: me,
        state: 'DIALING',
        deviceId,
        isLeader: true,
      });
      const ring = () => {
        // The caller may have hung up while it was dialing, and then nobody is rung.
        if (leg.state !== 'DIALING') return;
        leg.state = 'RINGING_OUTGOING';
        this.invite(conversation, called, me);
      };
      // The timer fires after this action's `change` has ended, so the ringing needs one of its
      // own. The reference is returned before that, while the call is still DIALING.
      setTimeout(() => this.#conversations.change(ring), DIALING);
      return { requestId, callRef: conversation.callRef };
    },
    answer: (me, { callRef, deviceId }) => {
      const { leg, conversation } = this.#own(me, callRef, 'RINGING_INCOMING');
      // Before `#connect`, because this call would otherwise be ACTIVE already and be put on hold
      // with the others.
      this.#holdOthers(me);
      if (deviceId) leg.deviceId = deviceId;
      this.#connect(conversation, leg);
      return undefined;
    },
    pickup: (me, { otherCallRef, deviceId, otherPhoneNumber = '', autoAnswer }) => {
      // The ringing leg belongs to the other party, so it is sought under his number. An empty
      // reference becomes undefined, since `#own` would look for a call whose reference is the
      // empty string.
      const { leg, conversation } = this.#own(
        this.#partyOf(otherPhoneNumber),
        otherCallRef || undefined,
        'RINGING_INCOMING',
      );
      leg.state = 'GONE';
      this.#explain(conversation, 'PICKED_UP', otherPhoneNumber);
      const taken = this.invite(conversation, me, leg.creator);
      // Replaces the device that `invite` has chosen with the one on which he picks up.
      taken.deviceId = deviceId;
      if (autoAnswer === 'true') this.#connect(conversation, taken);
      return undefined;
    },
    reject: (me, { callRef }) => {
      const { leg, conversation } = this.#own(me, callRef, 'RINGING_INCOMING');
      Object.assign(leg, { state: 'GONE', error: '486' });
      this.settle(conversation);
      return undefined;
    },
    redirect: (me, { callRef, redirectTo = '' }) => {
      const { leg, conversation } = this.#own(me, callRef, 'RINGING_INCOMING');
      // There are three targets: the voicemail, another device of his own, to which the same leg
      // moves and rings on, and another party, who gets a new leg while this one ends.
      const isOwnDevice = this.#people.find(me)?.devices.some(({ id }) => id === redirectTo);
      if (redirectTo === 'VOICEMAIL') this.#toVoiceMail(conversation, leg);
      else {
        this.#explain(conversation, 'REDIRECTED', this.#numberOf(me));
        if (isOwnDevice) leg.deviceId = redirectTo;
        else {
          // The new party is checked and invited before this leg ends, so a refused number leaves
          // it ringing.
          this.invite(conversation, this.#strangerOf(conversation, redirectTo), leg.creator);
          leg.state = 'GONE';
        }
      }
      return undefined;
    },
    redirectToVoiceMail: (me, { callRef }) => {
      const { leg, conversation } = this.#own(me, callRef, 'RINGING_INCOMING');
      this.#toVoiceMail(conversation, leg);
      return undefined;
    },
    overflowToVoiceMail: (me, { callRef }) => {
      // Here the caller acts, so his own leg is the outgoing one and the leg to divert is the one
      // that rings at the other end.
      const { conversation } = this.#own(me, callRef, 'RINGING_OUTGOING');
      const called = conversation.of('audio').find(({ state }) => state === 'RINGING_INCOMING');
      if (called) this.#toVoiceMail(conversation, called);
      return undefined;
    },
    callback: (me, { callRef }) => {
      this.#own(me, callRef, 'RINGING_OUTGOING');
      return undefined;
    },

    hold: (me, { callRef }) => this.#hold(this.#own(me, callRef, 'ACTIVE')),
    retrieve: (me, { callRef }) => this.#retrieve(this.#own(me, callRef, 'HELD')),
    // Swaps between two calls. A held one is retrieved, which puts the active one on hold. If the
    // active one was found, the call he is holding is retrieved instead, and with no such call the
    // active one is just held.
    alternate: (me, { callRef }) => {
      const own = this.#own(me, callRef, 'ACTIVE', 'HELD');
      const held = this.#ownOf(me).find(({ leg }) => leg.isHolding);
      if (own.leg.state === 'HELD') return this.#retrieve(own);
      return held ? this.#retrieve(held) : this.#hold(own);
    },
    holdParticipant: (me, args) => {
      this.#participant(me, args).leg.state = 'HELD';
      return undefined;
    },
    retrieveParticipant: (me, args) => {
      this.#participant(me, args).leg.state = 'ACTIVE';
      return undefined;
    },
    switchDevice: (me, { callRef, deviceId, otherDeviceId }) => {
      const { leg } = this.#own(me, callRef, 'ACTIVE');
      // The leg moves only from the device on which it really is.
      if (leg.deviceId !== deviceId) throw new Refusal('ERROR_SERVICE', `Leg not found on ${deviceId}`);
      leg.deviceId = otherDeviceId;
      return undefined;
    },
    sendDtmf: (me, { callRef }) => {
      this.#own(me, callRef, 'ACTIVE');
      return undefined;
    },
    // Starting and resuming set the same flag, as stopping and pausing clear it.
    startRecord: (me, args) => this.#record(me, args, true),
    resumeRecord: (me, args) => this.#record(me, args, true),
    stopRecord: (me, args) => this.#record(me, args, false),
    pauseRecord: (me, args) => this.#record(me, args, false),

    addParticipant: (me, { callRef, callee = '' }) => {
      const { conversation } = this.#own(me, callRef, 'ACTIVE');
      this.invite(conversation, this.#strangerOf(conversation, callee), me);
      return undefined;
    },
    merge: (me, args) => {
      this.#join(me, args);
      return undefined;
    },
    transfer: (me, args) => {
      const { leg, conversation } = this.#join(me, args);
      // Only after `#join`, which gives the added legs the state of this one.
      leg.state = 'GONE';
      this.#explain(conversation, 'TRANSFERRED');
      conversation.pairs['jeb.removedParticipantId'] = this.#numberOf(me);
      return undefined;
    },
    blindTransfer: (me, { callRef, transferTo = '' }) => {
      const { leg, conversation } = this.#own(me, callRef, 'ACTIVE', 'HELD');
      // Checked while the call is still untouched, so a refusal leaves him in it.
      const called = this.#strangerOf(conversation, transferTo);
      leg.state = 'GONE';
      const others = conversation.of('audio');
      // Those who stay wait as callers do, so that `#connect` makes them ACTIVE when the new party
      // answers. The first of them counts as the creator of the new leg.
      for (const other of others) Object.assign(other, { state: 'RINGING_OUTGOING', isSentOn: true });
      this.invite(conversation, called, others[0]?.userid ?? me);
      this.#explain(conversation, 'TRANSFERRED');
      conversation.pairs['jeb.removedParticipantId'] = this.#numberOf(me);
      return undefined;
    },

    dropMe: (me, { callRef }) => this.#drop(this.#own(me, callRef)),
    dropParticipant: (me, args) => this.#drop(this.#participant(me, args)),
    terminate: (me, { callRef }) => {
      // Ends the call for everybody, while `dropMe` leaves it to `settle` whether the others go
      // on.
      for (const leg of this.#own(me, callRef).conversation.of('audio')) leg.state = 'GONE';
      return undefined;
    },
  };

  /** Somebody's calls, in the order in which they began. */
  #ownOf(userid: string): Own[] {
    return [...this.#conversations.all.values()].flatMap((conversation) => {
      const leg = conversation.legOf(userid, 'audio');
      return leg ? [{ leg, conversation }] : [];
    });
  }

  /**
   * Finds the first call that has the reference, if one is given, and is in one of `states`; with
   * no states any will do. Having no such call and having one in the wrong state are refused with
   * different codes, and the second names the state of the first candidate.
   */
  #own(userid: string, callRef: string | undefined, ...states: Leg['state'][]): Own {
    const calls = this.#ownOf(userid).filter(({ conversation }) => [undefined, conversation.callRef].includes(callRef));
    const found = calls.find(({ leg }) => !states.length || states.includes(leg.state));
    if (found) return found;
    if (!calls.length) throw new Refusal('ERROR_CALL_NOT_FOUND', `There is no call ${callRef}`);
    throw new Refusal('ERROR_SERVICE', `The call ${callRef} is ${calls[0]?.leg.state}`);
  }

  #participant(me: string, { callRef, participantId = '' }: CallArguments): Own {
    // My own call is found first, and its reference then ties the search for the other party to
    // the same call.
    const { conversation } = this.#own(me, callRef);
    return this.#own(this.#partyOf(participantId), conversation.callRef);
  }

  /** A colleague's user id, or the number of somebody outside. */
  #partyOf(number: string): string {
    const person = this.#people.find(number);
    // A number nobody has counts as outside if it has five digits or more, with or without a plus:
    // '12345' passes, '1234' is refused.
    if (!person && !/^\+?\d{5,}$/.test(number)) throw new Refusal('ERROR_INVALID_NUMBER', `Nobody has ${number}`);
    return person?.email ?? number;
  }

  /** Somebody who isn't in the call yet. */
  #strangerOf(conversation: Conversation, number: string): string {
    const party = this.#partyOf(number);
    this.#refuseTwice(conversation, party);
    return party;
  }

  #refuseTwice(conversation: Conversation, userid: string): void {
    if (conversation.legOf(userid, 'audio')) throw new Refusal('ERROR_SERVICE', 'Nobody can be in a call twice');
  }

  #numberOf(userid: string): string {
    return this.#people.find(userid)?.officePhone ?? userid;
  }

  #explain({ pairs }: Conversation, cause: string, initialCalled?: string): void {
    pairs['jeb.cause'] = cause;
    // Without a new number the one first called stays.
    if (initialCalled) pairs['jeb.callData.initialCalled'] = initialCalled;
  }

  #connect(conversation: Conversation, answered: Leg): void {
    answered.state = 'ACTIVE';
    // Whoever was waiting for an answer is connected too. Held legs and others still ringing in
    // stay as they are.
    for (const leg of conversation.of('audio')) if (leg.state === 'RINGING_OUTGOING') leg.state = 'ACTIVE';
  }

  #toVoiceMail(conversation: Conversation, called: Leg): void {
    called.state = 'GONE';
    const service = { type: 'audio', userid: VOICEMAIL, deviceId: VOICEMAIL, pairs: { wuz_type: ' SERVICE' } };
    const { creator } = called;
    // The voicemail joins as a party that has already answered, and `#connect` then makes the
    // waiting caller ACTIVE.
    this.#connect(conversation, this.#conversations.addLeg(conversation, { ...service, creator, state: 'ACTIVE' }));
  }

  #hold({ leg, conversation }: Own): undefined {
    leg.isHolding = true;
    this.#settleHold(conversation);
  }

  #retrieve({ leg, conversation }: Own): undefined {
    // The leg can be HELD because the other party holds, and only the one who holds can take the
    // call back.
    if (!leg.isHolding) throw new Refusal('ERROR_SERVICE', 'The other one holds the call');
    // This call is still HELD here, so the loop passes over it and holds just the active ones.
    this.#holdOthers(leg.userid);
    leg.isHolding = false;
    this.#settleHold(conversation);
  }

  /** Whoever takes another call leaves the present one on hold. */
  #holdOthers(userid: string): void {
    for (const own of this.#ownOf(userid)) if (own.leg.state === 'ACTIVE') this.#hold(own);
  }

  /** Of two who talk both are on hold when one of them wants it, of several only he is. */
  #settleHold(conversation: Conversation): void {
    const legs = conversation.of('audio').filter(({ state }) => state === 'ACTIVE' || state === 'HELD');
    // Parties still ringing don't count. With two legs and one holding, both become HELD; with
    // three, the holder is HELD and the other two are ACTIVE.
    const isHeld = legs.length < 3 && legs.some(({ isHolding }) => isHolding);
    for (const leg of legs) leg.state = isHeld || leg.isHolding ? 'HELD' : 'ACTIVE';
  }

  #record(me: string, { callRef }: CallArguments, isRecording: boolean): undefined {
    this.#own(me, callRef, 'ACTIVE').leg.isRecording = isRecording;
  }

  #drop({ leg, conversation }: Own): undefined {
    leg.state = 'GONE';
    this.settle(conversation);
  }

  /** Brings the others of the held call into the active one. */
  #join(me: string, { activeCallRef, heldCallRef }: CallArguments): Own {
    // The active call may still be ringing at the other end, which allows a transfer before
    // anybody answers.
    const active = this.#own(me, activeCallRef, 'ACTIVE', 'RINGING_OUTGOING');
    const held = this.#own(me, heldCallRef, 'HELD').conversation;
    // All are checked before the first is added, so a refusal leaves both calls as they were.
    for (const { userid } of held.of('audio')) if (userid !== me) this.#refuseTwice(active.conversation, userid);
    for (const { userid, creator, deviceId } of held.of('audio')) {
      if (userid === me) continue;
      const pairs = { wuz_prev_call_ref: held.callRef, wuz_cause: ' TRANSFERRED ' };
      // Those brought in take the state of his leg: they talk at once, or wait with
      // RINGING_OUTGOING until the called party answers.
      const { state } = active.leg;
      this.#conversations.addLeg(active.conversation, { type: 'audio', userid, creator, deviceId, state, pairs });
    }
    // His own leg in the held call ends as well, and he remains in the active one.
    for (const leg of held.of('audio')) leg.state = 'GONE';
    return active;
  }
}
