/*
 * Sorts the session server's errors by their code: some are dropped, some change a call's state,
 * and the rest are reported to the host. ServerErrors takes those that the conversations tell, and
 * listens to the manager's own error event as well, so an error that it reports comes back to it
 * and can release the call. callFailed and messageFailed do the same work for a call that has a
 * context, and get that context from their caller.
 */
import { logger } from '../../infrastructure/logging';
import type { ErrorParams } from '../../infrastructure/model/serverErrors';
import type { Value } from '../../infrastructure/server';
import { CCOMMONError, CQADError, type ErrorPayload } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import { pretendLegDropped } from './pretendedMessages';

/** The server's codes for errors of a call. They come as numbers or as texts. */
export const CallError = {
  legUnknown: 481,
  notInCall: 1001,
  conferenceNotBegun: 1006,
  conferenceOver: 1007,
  tooManyLegs: 1016,
} as const;

/** Errors of the session server that are about no communication here, and those that end one. */
export class ServerErrors extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    manager.hear(manager, 'onComMg_ErrorOccurred', (error) => this.#release(error));
    manager.hear(manager.library.conversations, 'onError', (id, params) => this.#tell(id, params));
  }

  /** Nobody can stay in a conference that hasn't begun. */
  #release({ resultCode, params }: ErrorPayload): void {
    const callId = (params as ErrorParams | undefined)?.callid;
    // Number() lets 1006 and '1006' match alike. A code such as 'user_unknown' becomes NaN, which
    // equals no code.
    if (Number(resultCode) !== CallError.conferenceNotBegun || !callId) return;
    logger.info(this.logCategory, `MiddleWare is asking automatically to Release this Call:${callId}`);
    this.manager.releaseCall(String(callId));
  }

  #tell(id: Value, params: ErrorParams): void {
    if (Number(id) === CallError.legUnknown) return;
    const comment = 'onError event from conversations is received !';
    this.manager.report(CQADError.getNewInstance(id, params), { comment });
  }
}

/**
 * The order of the cases matters: codes that need no report return early, and what is left goes to
 * the host with the call's id.
 */
export function callFailed(context: CConversationContext, id: Value, params: ErrorParams): void {
  const code = Number(id);
  const { audioFsm } = context;
  if (code === CallError.legUnknown) {
    forgetLeg(context, params);
    return;
  }
  // A call whose audio is idle already has nothing to lose by this error. In another state it is
  // reported.
  if (code === CallError.notInCall && audioFsm.current === 'Idle') return;
  if (code === CallError.conferenceNotBegun || code === CallError.conferenceOver) {
    // The context may have left the manager by now, and then there is nobody to tell.
    if (!context.manager.getConversationContext(context.id)) return;
    // Only a join still waiting to ring counts as failed. In a later state the same code is
    // reported like other errors.
    if (audioFsm.current === 'WaitMakeCallRinging') {
      joinFailed(context);
      return;
    }
  }
  const error = CQADError.getNewInstance(id, params);
  const comment = `Error event from QAD is received, for callId=${context.id}`;
  context.manager.getLabelError(error.errorsLabels, id);
  context.manager.report(error, { comment, callId: context.id, reporter: context });
}

/** The user has joined a conference outside its time. */
function joinFailed({ id, manager, audioFsm, mediasStatus }: CConversationContext): void {
  logger.warn(manager.logCategory, `The conference ${id} has not begun yet, or is over`);
  manager.announce('onComMg_dialingFailure', [{ callid: id, cause: 'MEETING_OUT_OF_DATE' }]);
  audioFsm.ev_dropped();
  // A conference with messages is closed through its message session, one without by the closing
  // event alone.
  if (mediasStatus.im) manager.closeIMSession(id);
  else manager.sendOnCloseCommunicationEvent(id, 0);
}

/** The server doesn't know a leg any more that is still here. An audio or video leg has other ways to end. */
function forgetLeg({ conversation, manager }: CConversationContext, { leglist }: ErrorParams): void {
  const call = conversation?.call;
  // The id is what stands before the first semicolon: 'l1;l2' gives 'l1'. Further entries are not
  // looked at.
  const [id = ''] = String(leglist ?? '').split(';');
  const leg = call?.legs[id];
  if (!call || !leg || leg.type === 'audio' || leg.type === 'video') return;
  logger.warn(
    manager.logCategory,
    'CommunicationMgr_EVENT::eventHandler_onError() : we receive info that leg does not exist anymore in QAD ; so we have to clean MDW memory !',
  );
  pretendLegDropped(manager, call, leg);
}

/**
 * Only a message that could not be sent reaches the host. Other errors of the message session are
 * just logged.
 */
export function messageFailed(context: CConversationContext, id: Value, params: ErrorParams): void {
  const { manager } = context;
  const place = 'CommunicationMgr::(Subscribe IM onError())';
  if (id !== 'im_action_failed') {
    const text = `${place} : An error occured during the IM session. Error id = ${id}`;
    logger.info(manager.logCategory, `${text} and informations about the error are = ${JSON.stringify(params)}`);
    return;
  }
  manager.report(CCOMMONError.getNewInstance(), {
    label: 'SENDIM_ACTION_FAILED',
    comment: `${place} : send_im action is failed !`,
    callId: String(params.callid),
    reporter: context,
  });
}
