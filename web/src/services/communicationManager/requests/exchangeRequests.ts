import { operationsOf } from '../../../infrastructure/operation';
import type { CCommunicationManager } from '..';
import { needCallRef, unlessDone } from './commonSteps';

type Name = `${'start' | 'stop' | 'pause' | 'resume'}Record` | 'overflowToVoiceMail' | 'terminateCall';

/** What the exchange alone does with a call of the user's. */
export function exchangeRequests(manager: CCommunicationManager) {
  const row = (name: Name) => {
    const does = ({ callId }: { callId?: string }, _requestId?: string): void => {
      if (!callId) manager.refuse('MISSING_CALLID_PARAMETER', `${name}() called without callId!`);
      const answered = manager.answered('ZukCommunicationManagement');
      // `unlessDone` goes by a change of the user's audio, which a recording doesn't bring.
      const told = name === 'overflowToVoiceMail' ? unlessDone(manager, callId, answered) : answered;
      manager.library.zukProtocol[name](needCallRef(manager, callId), told);
    };
    return { names: ['jsonObj', 'requestId'], called: true, logged: true, does } as const;
  };

  return operationsOf(manager, {
    startRecord: row('startRecord'),
    stopRecord: row('stopRecord'),
    pauseRecord: row('pauseRecord'),
    resumeRecord: row('resumeRecord'),
    /** The called party doesn't answer: the user speaks to that party's voice mail. */
    overflowToVoiceMail: row('overflowToVoiceMail'),
    /** Ends the call for everybody. The exchange's answer isn't told. */
    terminateCall: row('terminateCall'),
  });
}
