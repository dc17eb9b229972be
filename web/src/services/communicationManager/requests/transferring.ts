/*
 * Connects the other parties of two calls, or hands one call on to a number. Both ways choose
 * between the softphone, which works with SIP session ids, and the exchange, which works with the
 * references that the manager gives for call ids. Input is checked first, and a refused case ends
 * the running operation there, so that no request goes out. The exchange answers later, through
 * callbacks bound to a call's id. The class keeps no state of its own: contexts are read from the
 * manager when they are needed.
 */
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { bringIn } from '../messages/sending';
import { softphoneOf } from '../softphone/sessionRecords';
import { hasSession, softphoneSession } from '../softphone/sipLink';
import { askCallable, cleanSpeedDial } from './callableNumbers';
import { failDialing, unlessDone, whenKnown } from './commonSteps';
import { type Callee, type RemoteParty, TO_FIND } from './placingParties';

/** The call in which the user speaks, and the one that he has put aside. */
export interface CallPair {
  readonly activeCallId?: string;
  readonly heldCallId?: string;
}

/**
 * With a `callId` the call is handed on as a server call, even if `sipSessionId` is there too. The
 * session id counts only when `callId` is missing.
 */
interface HandedOn {
  readonly callId?: string;
  readonly sipSessionId?: string;
  readonly transferTo?: RemoteParty;
  /** Both flags go to the exchange as they are. */
  readonly anonymous?: boolean;
  readonly bypass?: boolean;
}

/** Milliseconds until the held call's messages are offered to whoever has come into it. */
const BEFORE_MESSAGES = 1200;

/** Ends the running operation when one of two calls is a conference. */
export function refuseConference(manager: CCommunicationManager, pair: CallPair, cause: string): void {
  // One conference among the two is enough. An id without a call counts as no conference.
  const isConference = [pair.activeCallId, pair.heldCallId].some(
    (id) => manager.library.conversations.getCall(id)?.bix_conference,
  );
  if (isConference) failDialing(manager, cause);
}

/** The exchange's references of both calls. It refuses a missing one. */
export function callRefsOf(manager: CCommunicationManager, pair: CallPair): [active: string, held: string] {
  // A call without a reference still takes its place in the pair, so that the active one stays
  // first and the held one second when the result is spread into the exchange's arguments.
  const callRef = (id: string | undefined) => manager.getMyWuzAudioCallRef(id) ?? '';
  return [callRef(pair.activeCallId), callRef(pair.heldCallId)];
}

/** Handing calls on. */
export class Transferring extends ManagerPart<CCommunicationManager> {
  /** Connects the other parties of two calls with each other. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  transferCall(
    pair: CallPair & { readonly activeSipSessionId?: string; readonly heldSipSessionId?: string },
    _requestId?: string,
  ): void {
    const { manager } = this;
    const { activeCallId, heldCallId, activeSipSessionId, heldSipSessionId } = pair;
    if (!activeCallId && !heldCallId && !activeSipSessionId && !heldSipSessionId) {
      const missing = 'activeCallId, heldCallId, activeSipSessionId and heldSipSessionId parameters!';
      manager.refuse('MISSING_CALLID_PARAMETER', `transferCall() called without ${missing}`);
    }
    // Without both call ids the softphone is the only way left, and it needs both sessions. With
    // one of them nothing is transferred.
    if (!activeCallId || !heldCallId) {
      if (activeSipSessionId && heldSipSessionId) {
        softphoneOf(manager)?.TransferCall(activeSipSessionId, heldSipSessionId);
      }
      return;
    }
    // This stands before the choice of the way, so that a conference reaches neither the softphone
    // nor the exchange.
    refuseConference(manager, pair, 'TRANSFER_WITH_CONFERENCE_FORBIDDEN');
    const [active, held] = [activeCallId, heldCallId].map((id) => manager.getConversationContext(id));
    // A call without a context has no session here, which leads to the exchange below.
    const [activeSession, heldSession] = [active, held].map((context) => context && softphoneSession(context));
    // Only the exchange keeps the messages of the held call.
    if (activeSession && heldSession && !held?.mediasStatus.im) {
      softphoneOf(manager)?.TransferCall(activeSession, heldSession);
    } else this.#transferAtExchange(pair, heldCallId);
  }

  #transferAtExchange(pair: CallPair, heldCallId: string): void {
    const { manager } = this;
    // Asked anew each time instead of being kept: the messages may have ended, or the context
    // gone, before the exchange answers and again during the delay. A missing context counts as
    // having none.
    const hasMessages = () => manager.getConversationContext(heldCallId)?.mediasStatus.im === true;
    const transferred = () => {
      if (!hasMessages()) return;
      manager.later(BEFORE_MESSAGES, 'transferCall', () => {
        if (hasMessages()) bringIn(manager, heldCallId);
      });
    };
    const request = {
      service: 'ZukTelephony',
      label: 'TRANSFER_ACTION_FAILED',
      comment: 'Not able to transfer the call',
    } as const;
    const answered = unlessDone(manager, pair.activeCallId, manager.answered(request, transferred));
    manager.library.zukProtocol.transferCall(...callRefsOf(manager, pair), answered);
  }

  /** Hands a call on to a number, without asking there. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  blindTransfer(call: HandedOn, _requestId?: string): void {
    const { manager } = this;
    const { transferTo, callId } = call;
    if (!transferTo) return;
    const { target, numberToCall } = transferTo;
    if (!target) failDialing(manager, 'CALLEE_NUMBER_NOT_DEFINED');
    // Both kinds of target end here. A number that came out empty ends the operation, so #handOn
    // can rely on having one.
    const handOn = (number?: string) => {
      if (!number) failDialing(manager, 'INVALID_NUMBER');
      this.#handOn(call, number);
    };
    if (target === 'NUMBER_TO_CALL') {
      if (!numberToCall) failDialing(manager, 'CALLEE_NUMBER_NOT_DEFINED');
      // The checks on the user's own devices and on bridges come before the number is made
      // callable, and work on it as it was given.
      this.#refuseNumber(numberToCall, callId);
      askCallable(manager, numberToCall, handOn);
    } else if (target === 'PART_MAIN_PHONE') {
      this.#findPhone(transferTo, (phoneNumber, isWritten) => {
        // A number as people write it is cleaned and made callable first. One that is ready to
        // dial skips both steps.
        if (isWritten) askCallable(manager, cleanSpeedDial(phoneNumber), handOn);
        else handOn(phoneNumber);
      });
    }
  }

  #refuseNumber(number: string, callId: string | undefined): void {
    const { manager } = this;
    const { me, root } = manager;
    if (root.systemManager.isNumberToCallIsABridgeNumber(number))
      failDialing(manager, 'TARGET_NUMBER_IS_BRIDGE_NUMBER');
    // Only a PYX user's number is compared with his own devices. For the others the bridge check
    // above was the last one.
    const device = me.isPyx ? me.local.getDataOfThisDevice(number) : undefined;
    if (!device) return;
    const switching = 'SWITCH_DEVICE_FOR_CT_USER_NOT_ACCEPTABLE_DUE_TO';
    if (root.startedManager('routingManager')?.isImmediateForwardActivated()) {
      failDialing(manager, `${switching}_IMMEDIATE_FORWARD`);
    }
    if (device.type !== 'MOBILE' || device.subType !== 'Remote_Extension') return;
    // The call being handed on doesn't make the mobile busy. If c1 is to go to the mobile and c1
    // is also the call there, it passes; if c2 is held there with the user's audio in it, the
    // transfer is refused.
    const isBusy = Object.values(manager.conversationContexts).some(
      ({ id, MDWCallState, connectedDevice }) =>
        id !== callId &&
        connectedDevice === number &&
        (MDWCallState === 'Conversation' || MDWCallState === 'Hold') &&
        !!manager.myAudio(id),
    );
    if (isBusy) failDialing(manager, `${switching}_MOBILE_ALREADY_BUSY`);
  }

  /** Gives a participant's number, and whether it is one as people write it. Whoever has none yet is looked for. */
  #findPhone({ participant }: RemoteParty, found: (phoneNumber: string, isWritten: boolean) => void): void {
    const { manager } = this;
    const { userid, phoneNumber: given } = participant ?? {};
    if (!userid && !given) failDialing(manager, 'CALLEE_NUMBER_NOT_DEFINED');
    const lookUp = (answered: (party?: Callee) => void): Callee | undefined => {
      // The user id wins over the number when both are given.
      const identity = userid ? { userid } : { phoneNumber: given };
      const party = manager.root.participantManager.getParticipant(identity, undefined, answered);
      // A number is enough, even while the rest of the participant is pending. { type: 'PENDING',
      // phoneNumber: '5001' } becomes { phoneNumber: '5001' }, which `take` passes on as ready to
      // dial.
      return party?.type === 'PENDING' && party.phoneNumber ? { phoneNumber: party.phoneNumber } : party;
    };
    const take = ({ type, phoneNumber }: Callee = {}) => {
      if (phoneNumber) found(phoneNumber, type === 'SPEED_DIAL' || type === 'FEDERATED_USER');
      else {
        // Somebody still pending has no number yet, while somebody known without a number can't be
        // called at all. The two get different causes.
        failDialing(manager, type === 'PENDING' ? 'CALLEE_NUMBER_NOT_DEFINED' : 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
      }
    };
    whenKnown(manager, lookUp, take, { limit: TO_FIND });
  }

  /** The exchange does it, unless the call runs on the user's computer or only the softphone knows it. */
  #handOn({ callId, sipSessionId, anonymous, bypass }: HandedOn, number: string): void {
    const { manager } = this;
    const softphone = softphoneOf(manager);
    if (!callId) {
      if (sipSessionId) softphone?.BlindTransfer(sipSessionId, number);
      else manager.refuse('MISSING_CALLID_PARAMETER', 'blindTransfer() called without callId or sip session Id!');
      return;
    }
    if (manager.isQUIBEL_ModeCurrentlyUsed(callId)) {
      const context = manager.getConversationContext(callId);
      // For a call on the computer the exchange is not asked instead: without a live session
      // nothing is sent.
      if (context?.SIPSessionId && hasSession(context)) softphone?.BlindTransfer(context.SIPSessionId, number);
      return;
    }
    const callRef = manager.getMyWuzAudioCallRef(callId);
    if (!callRef) return;
    // The error is reported before the dialing fails, because failDialing ends the operation and
    // nothing after it would run.
    const answered = continued(manager, (error?: ServiceError) => {
      if (!error) return;
      manager.reportService(error, {
        service: 'ZukTelephony',
        label: 'BLINDTRANSFER_ACTION_FAILED',
        comment: 'A 3pcc blindTransfer has failed due to a ZUK Web Service error',
      });
      failDialing(manager, 'INVALID_NUMBER');
    });
    manager.library.zukProtocol.blindTransfer(
      callRef,
      number,
      anonymous,
      bypass,
      unlessDone(manager, callId, answered),
    );
  }
}
