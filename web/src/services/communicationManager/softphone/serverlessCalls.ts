import type { ParticipantJson } from '../../participantManager';
import type { CCommunicationManager } from '..';
import type { InvitationCapabilities } from '../events';

/** What the user can do with a call that rings and that the server knows nothing of. */
export function serverlessRights(ableToAnswer: boolean): InvitationCapabilities {
  return {
    ableToAnswerUsingIM: false,
    ableToAnswer,
    ableToReject: true,
    ableToDrop: true,
    ableToDivert_to_VoiceMail: false,
    ableToDivert_to_Device: false,
    devicesInService: [],
  };
}

/** Somebody of whom only a number is known, and maybe the name that he gives himself. */
export function strangerOf(phoneNumber: string, nickname: string | undefined = phoneNumber): ParticipantJson {
  const nothing = { userid: '', email: '', login: '', firstName: '', lastName: '' };
  return { phoneNumber, ...nothing, nickname, imgSrc: '', type: 'UNKNOWN' };
}

/** A call that the phone carries alone: in a session of its softphone, or on the cellular line. */
type ServerlessCall = ({ readonly sipSessionId: string; readonly hasVideo?: boolean } | { readonly gsmId: number }) & {
  /** Those of whom the host doesn't know yet that they are in the call. */
  readonly newcomers: readonly (ParticipantJson | undefined)[];
  readonly remoteParty: ParticipantJson | undefined;
};

/** Tells the host that such a call is connected. */
export function showServerlessCall(manager: CCommunicationManager, call: ServerlessCall): void {
  const { newcomers, remoteParty: remotePartyInfo } = call;
  const line = 'gsmId' in call ? { gsmId: call.gsmId } : { sipSessionId: call.sipSessionId };
  for (const newParticipantInfo of newcomers) {
    if (newParticipantInfo) manager.announce('onComMg_addParticipant', [{ ...line, newParticipantInfo }]);
  }
  const callState = 'Conversation';
  if ('gsmId' in call) {
    manager.closeCallToastNotification('', '', call.gsmId);
    const used = { localSipUsed: false, localGSMUsed: true };
    manager.announce('onComMg_callMediaOpened', [{ callState, remotePartyInfo, ...used, ...line }]);
    return;
  }
  const { sipSessionId, hasVideo = false } = call;
  const mediasStatus = { audio: true, video: hasVideo, im: false, presentation: false };
  const deviceUsed = manager.root.startedManager('localSipManager')?.localDeviceNumber;
  manager.announce('onComMg_sipSessionConnected', [{ mediasStatus, sipSessionId }]);
  manager.announce('onComMg_callMediaOpened', [
    { callState, deviceUsed, remotePartyInfo, localSipUsed: true, sipSessionId },
  ]);
  manager.announce('onComMg_updateMedia', [{ sipSessionId, mediasStatus, localSipUsed: true }]);
}
