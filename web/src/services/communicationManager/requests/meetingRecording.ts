/*
 * Starting and stopping a recording share one recipe, which differs only in the operation's name
 * and one word. A request passes its checks in a fixed order, and only then does the call itself
 * get the order to record.
 */
import { operationsOf } from '../../../infrastructure/operation';
import type { CCommunicationManager } from '..';
import { tellLoss } from './commonSteps';

/** Recording a conference, which only its leaders can do. The host hears of it from the conference itself. */
export function meetingRecording(manager: CCommunicationManager) {
  const row = (name: string, word: 'start' | 'stop') => {
    const does = ({ callId }: { callId?: string }, _requestId?: string): void => {
      const place = `CommunicationManager::${name}() :`;
      const impossible = `${place} not possible to ${word} a meeting recording ;`;
      if (!callId) {
        manager.refuse('MISSING_CALLID_PARAMETER', `${impossible} there is no callid in the request parameters !`);
      }
      // Each refusal ends the operation, so from here on the call is known to exist.
      const call =
        manager.library.conversations.getCall(callId) ??
        manager.refuse('WRONG_CALLID_PARAMETER', `${impossible} the callId is a invalid one !`);
      if (!call.bix_conference) {
        manager.refuse('GLOBAL_PARAMETER_ERROR', `${impossible} there is no Meeting associated with this callId!`);
      }
      if (!manager.amIaLeader(callId)) {
        manager.refuse('GLOBAL_PARAMETER_ERROR', `${place} Operation allowed only for a leader !`);
      }
      // The word completes the operation: 'start' sends record_start, 'stop' sends record_stop. No
      // leg ids go along, since it concerns the whole conference.
      call.modifyLeg(`record_${word}`, undefined, undefined, tellLoss(manager, callId));
    };
    return { names: ['params', 'requestId'], called: true, logged: true, does } as const;
  };
  return operationsOf(manager, {
    startMeetingRecording: row('startMeetingRecording', 'start'),
    stopMeetingRecording: row('stopMeetingRecording', 'stop'),
  });
}
