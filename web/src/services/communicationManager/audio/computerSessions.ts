import { logger } from '../../../infrastructure/logging';
import type { CConversationContext } from '../context';
import { eventLine } from '../events';
import { softphoneOf } from '../softphone/sessionRecords';
import { unlink } from '../softphone/sipLink';

/*
 * While the computer takes a PYX user's calls (`../softphone/computerModes.ts`), the host may have been shown the
 * softphone's session as a communication of its own before the server call came. These steps see to it that the host shows
 * one communication. They do nothing on a phone.
 */

/**
 * The call is on another device than the user's desk phone: the computer has no part in it any more. Only a conference that
 * he has joined with video stays, which is on the softphone's own device.
 */
export function leaveComputer(context: CConversationContext, device: string | undefined): void {
  const { manager, joinConfWithVideoCapabilityForPyxUser: hasVideo } = context;
  if (!device || device === manager.me.local.mainDevice || !manager.isNomadic_sipModeCurrentlyUsed()) return;
  if (hasVideo && device === softphoneOf(manager)?.localDeviceNumber) return;
  context.pyxCorrelation.realSIPSessionId = undefined;
  unlink(context);
}

/** Takes back what the host shows of the session, before it hears that the server call has it. */
export function showOneSession(context: CConversationContext): void {
  const { id, manager } = context;
  if (manager.isNomadic_sipModeCurrentlyUsed(id)) hidePhysicalSession(context);
  if (manager.isQUIBEL_ModeCurrentlyUsed(id)) endSessionOfItsOwn(context);
}

/** The server call has a made-up session, and the softphone's own stays behind it. */
function hidePhysicalSession(context: CConversationContext): void {
  const { id, manager, SIPSessionId } = context;
  const { realSIPSessionId: sipSessionId } = context.pyxCorrelation;
  const record = manager.getSipContext(sipSessionId);
  if (!sipSessionId || !record || sipSessionId === SIPSessionId || record.physicalSessionHiddenToUI) return;
  record.physicalSessionHiddenToUI = true;
  if (record.state !== 'SIP_incoming') {
    manager.sendOnCloseCommunicationEvent(undefined, 0, undefined, sipSessionId);
    return;
  }
  closeBothNotices(context, sipSessionId, 'nomadic SIP with Tandem');
  const info = { callId: id, sipSessionId };
  const line = () => eventLine('onComMg_sipCallIdLinkage (avoiding toast blinkage)', info);
  manager.announce('onComMg_sipCallIdLinkage', [info], line);
}

function endSessionOfItsOwn(context: CConversationContext): void {
  const { manager, SIPSessionId: sipSessionId = '' } = context;
  const record = manager.getSipContext(sipSessionId);
  if (!record) return;
  if (record.state === 'SIP_incoming' && closeBothNotices(context, sipSessionId, 'QUIBEL')) return;
  if (!record.SipOnlyMode) return;
  manager.announce('onComMg_closeCommunication', [{ nbParticipantsLess: 0, sipSessionId }]);
  record.SipOnlyMode = false;
}

/** Makes way for one notice in the right place. False when the host shows no notice of the server call that he can answer. */
function closeBothNotices(context: CConversationContext, sipSessionId: string, mode: string): boolean {
  const { id, manager, previousCapabilitiesIntoMediaInvitation: shown } = context;
  if (!shown.ableToAnswer) return false;
  const text = `Manage case of ${mode} : Toast management in order to display only one toast in the correct location!`;
  logger.info(manager.logCategory, `CommunicationMgr::send_onComMg_sipCallIdLinkage() : ${text}`);
  manager.closeCallToastNotification(id);
  manager.closeCallToastNotification('', sipSessionId);
  shown.ableToAnswer = undefined;
  return true;
}
