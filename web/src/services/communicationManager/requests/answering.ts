import { logger } from '../../../infrastructure/logging';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { neededNativeApplication } from '../../hostServices';
import { ManagerPart } from '../../managerParts';
import { pyxSoftphone } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { softphoneOf } from '../softphone/sessionRecords';
import { awaitSession, isSoftphoneBusy, sessionOf } from '../softphone/sipLink';
import { needCallRef, unlessDone } from './commonSteps';

/** Under this request id a failure is only logged: nobody has asked. */
export const AUTOMATIC_ANSWER = 'INTERNAL_REQUEST_AUTOANSWERCALL';

const NAMES = ['callId', 'sipSessionId', 'requestId'];

/** Answering calls. */
export class Answering extends ManagerPart<CCommunicationManager> {
  /** Answers as the user's telephony wants it. On a PYX call server his main device decides. */
  @operation({ names: NAMES, called: true, logged: true })
  answerCall(callId?: string, sipSessionId?: string, requestId?: string): void {
    const { manager } = this;
    const { me, root } = manager;
    const { mainDevice: deviceId } = me.local;
    if (!me.isPyx) {
      this._answerCall(callId, sipSessionId, requestId);
      return;
    }
    const isDeskPhone = me.local.getDataOfThisDevice(deviceId)?.type === 'DESKPHONE';
    if (!root.isApplicationWithStackSip() || (isDeskPhone && isSoftphoneBusy(manager))) {
      this.rcc_takeCall({ callId, deviceId }, requestId);
      return;
    }
    if (!isDeskPhone && !pyxSoftphone(me.local)) return;
    const context = manager.getConversationContext(callId);
    // The softphone's own session is hidden behind the desk phone's call.
    const linked = isDeskPhone ? context?.pyxCorrelation.realSIPSessionId : sessionOf(context);
    this.#accept(callId ? linked : sipSessionId);
  }

  @operation({ names: NAMES, called: true })
  _answerCall(callId?: string, sipSessionId?: string, requestId?: string): void {
    if (callId) this.#answer(callId, undefined, requestId);
    else this.#accept(sipSessionId);
  }

  /** Takes a call that rings on the phone, on whichever line. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  takeCall({ callId, sipSessionId, gsmId }: CallToTake, requestId?: string): void {
    const { manager } = this;
    if (callId) this.#answer(callId, sipSessionId, requestId);
    else if (sipSessionId) this.#accept(sipSessionId);
    else if (gsmId) {
      if (manager.gsmContext?.gsmId !== gsmId) logger.warn(this.logCategory, `No cellular call ${gsmId} is known`);
      neededNativeApplication().answerCallGSM(gsmId);
    }
  }

  /** Takes a video call without the user's picture. */
  @operation({ names: NAMES, called: true, logged: true })
  answerCallAudioOnly(callId?: string, sipSessionId?: string, _requestId?: string): void {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    const session = context ? sessionOf(context) : sipSessionId;
    if (!session) return;
    softphoneOf(manager)?.AcceptCallAudioOnly(session);
    if (context) letOtherRing(context, session);
  }

  /** Has the server answer a call on one of the user's devices. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  rcc_takeCall({ callId, deviceId }: { callId?: string; deviceId?: string }, requestId?: string): void {
    const { manager } = this;
    const missing = 'rcc_takeCall() API called without';
    if (!callId) this.manager.refuse('MISSING_CALLID_PARAMETER', `${missing} callId parameter !`);
    if (!deviceId) this.manager.refuse('MISSING_DEVICEID_PARAMETER', `${missing} deviceId parameter !`);
    const callRef = needCallRef(manager, callId);
    const comment = 'rcc_takeCall() : An error occured during the request !';
    const logged = continued(this, (error?: ServiceError) => {
      if (error) logger.warn(this.logCategory, `${comment} ${error.resultCode} ${error.comment}`);
    });
    const answered = manager.answered({ service: 'ZukTelephony', comment });
    const done = unlessDone(manager, callId, requestId === AUTOMATIC_ANSWER ? logged : answered);
    manager.library.zukProtocol.takeCall_rcc(callRef, deviceId, done);
  }

  /** Answers on the phone where its softphone has the call, else on the desk phone that rings. */
  #answer(callId: string, otherSessionId: string | undefined, requestId: string | undefined): void {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    const session = sessionOf(context);
    if (context && session) {
      this.#accept(session);
      letOtherRing(context, session);
    } else if (manager.isRCCActivated) {
      const deviceId = manager.me.local.getDeskPhoneId();
      const isRinging = !!deviceId && context?.mapOfDevicesStates[deviceId] === 'RINGING_INCOMING';
      if (isRinging) this.rcc_takeCall({ callId, deviceId }, requestId);
    } else if (otherSessionId) this.#accept(otherSessionId);
    else logger.warn(this.logCategory, `The call ${callId} can't be answered : the softphone doesn't have it`);
  }

  #accept(sipSessionId: string | undefined): void {
    if (sipSessionId) softphoneOf(this.manager)?.AcceptCall(sipSessionId);
  }
}

interface CallToTake {
  readonly callId?: string;
  readonly sipSessionId?: string;
  readonly gsmId?: number;
}

/**
 * The server has called the user first, for a call that he wants. Now that he has answered it rings at the other party's,
 * in another session.
 */
function letOtherRing(context: CConversationContext, answeredSession: string): void {
  const { id, manager, audioFsm, firstCalled_userId } = context;
  if (audioFsm.current !== 'WaitOutgoingRing') return;
  awaitSession(context);
  delete manager.sipContextsStorage[answeredSession];
  manager.closeCallToastNotification(id);
  manager.send_onComMg_callMediaOpened(manager.getUserCompleteInfo(firstCalled_userId, id), id, 'Calling');
}
