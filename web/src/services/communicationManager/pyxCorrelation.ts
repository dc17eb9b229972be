import { operation } from '../../infrastructure/operation';
import type { SipInfos } from '../localSipManager';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';

/** The same for users of a PYX call server, by the state of the user's main device in the call. */
export class PyxCorrelation extends ManagerPart<CCommunicationManager> {
  @operation('sipInfos')
  getAssociatedConvContextUsingSipInfoJustReceived_PYX_specific(_sipInfos: SipInfos): CConversationContext | undefined {
    return undefined;
  }

  @operation('callId')
  associateConvContextWithSipContext_PYX_specific(_callId: string): string | undefined {
    return undefined;
  }
}
