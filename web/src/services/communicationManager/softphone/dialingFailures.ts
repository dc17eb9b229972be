import { logger } from '../../../infrastructure/logging';
import { randomIntFromInterval } from '../../../infrastructure/utils';
import type { SipInfos } from '../../localSipManager';
import type { CCommunicationManager } from '..';
import { partyOf, type SessionEvent, usesSecondStack } from './sessionRecords';

/** What the reason of a session's end holds when the call has failed, by its cause. */
const SIGNS = new Map([
  ['ABANDONED', ['480', '403', '488', '901', '603 Decline']],
  ['BUSY', ['486']],
]);

/** Says why a call has failed, where that is why its session has ended. */
export function tellFailedCall(manager: CCommunicationManager, event: SessionEvent): void {
  const { sessionId: sipSessionId, callUUID, cause = '', reason = '' } = event;
  if (usesSecondStack(manager)) {
    const hasBegun = !!callUUID && callUUID !== '(null)';
    if (!hasBegun)
      manager.announce('onComMg_dialingFailure', [{ sipSessionId, calleeNumber: partyOf(manager, event) }]);
  } else if (manager.root.traits.videoCalls && callUUID === '' && cause === 'INVALID_NUMBER') {
    manager.announce('onComMg_dialingFailure', [{ sipSessionId, cause, reason }]);
  }
  if (!SIGNS.get(cause)?.some((sign) => reason.includes(sign))) return;
  const explained = reason === '901' ? '901 DNS_REQUEST_FAILURE' : reason;
  manager.announce('onComMg_dialingFailure', [{ sipSessionId, cause, reason: explained }]);
}

/** The softphone's codes for what stops a call before it has a session, and for what stops a session's video. */
const NO_CALL = new Map([
  ['905', 'NO_SOUND_CARD'],
  ['917', 'MAX_LINES_NUMBER_REACHED'],
]);
const NO_VIDEO = new Map([
  ['908', 'CAMERA_NOT_AVAILABLE'],
  ['919', 'CAMERA_ALREADY_IN_USE'],
]);

/** The softphone can't do what it has been told to. Its `reason_reference` is the id of the request or of the session. */
export function serviceFailed(manager: CCommunicationManager, event: SipInfos): void {
  const { reason = '', service = '', state } = event;
  const reference = event.reason_reference || undefined;
  const tell = (failure: { requestId?: string; sipSessionId: string | number; cause: string; reason: string }) =>
    manager.announce('onComMg_dialingFailure', [failure]);
  // The host knows a call by its session's id, and this call will never have a session.
  const madeUpId = () => randomIntFromInterval(1, 1_000_000_000);
  const noCall = NO_CALL.get(reason);
  const noVideo = NO_VIDEO.get(reason);
  if (noCall) {
    if (!reference && reason !== '917') return;
    const call = { requestId: reference, sipSessionId: madeUpId() };
    manager.announce('onComMg_sipDialingInProgress', [call]);
    tell({ ...call, cause: noCall, reason });
  } else if (noVideo) {
    if (reference) tell({ sipSessionId: reference, cause: noVideo, reason });
  } else if (state === 'failed' && (service === 'makecall' || service === 'take')) {
    const isTaken = service === 'take' && manager.getSipContext(reference)?.state === 'SIP_Connected';
    if (isTaken) return;
    const sipSessionId = reference ?? madeUpId();
    tell({ requestId: reference, sipSessionId, cause: 'SERVICE_FAILED', reason: service });
  } else {
    const level = state === 'failed' ? 'warn' : 'info';
    logger[level](manager.logCategory, `The softphone's notice ${reason} of ${service} (${state}) has no consequence`);
  }
}
