import { operation } from '../../infrastructure/operation';
import type { SipInfos } from '../localSipManager';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';

/** Finding out which session of the softphone carries which server call: both know the call's SIP UUID. */
export class SipCorrelation extends ManagerPart<CCommunicationManager> {
  /** The server call of a session that the softphone tells of. */
  @operation('sipInfos')
  getAssociatedConvContextByCallUUID(
    _sipInfos: Pick<SipInfos, 'callUUID' | 'qadCallId'>,
  ): CConversationContext | undefined {
    return undefined;
  }

  /** Links a server call to its session, and gives the session's id: the one that it has, or the one found. */
  @operation('callId')
  associateConvContextWithSipContext(_callId: string): string | undefined {
    return undefined;
  }

  /** Whether a call that rings can be answered on the phone: its softphone may have no line for it. */
  @operation({ names: ['sipSessionId'], answer: false })
  isAnswerAudioAllowedInCaseOfMultilinesDevice(_sipSessionId: string | undefined): boolean {
    return false;
  }

  /** The user logs out: his calls on the phone end, and the presentations that nobody else can lead. */
  @operation()
  releaseAllLocalSipCommunicationsAndPresentations(): void {}

  /** Whether the softphone carries a conference on the device that it has for video. */
  @operation({ answer: false })
  isThereConferenceJoinedOnSIP_VIDEO_SpecificDevice(): boolean {
    return false;
  }

  /** On the desktop: forgets the sessions that the host's SIP stack doesn't know any more. */
  @operation()
  makeAuditOfMapOfSipContexts(): void {}
}
