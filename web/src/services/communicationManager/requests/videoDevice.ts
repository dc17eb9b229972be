import { pyxSoftphone } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { type CalledPlace, placeOfUser } from '../devices';
import { isAtComputer } from '../softphone/computerModes';
import { softphoneOf } from '../softphone/sessionRecords';
import type { Join } from '../state';

/*
 * The user joins a conference, and its bridge calls him. A PYX user's desk phone shows no video. Where he wants to see the
 * others, the softphone registers with the server as another device first: the one that takes his calls at the computer, or
 * one that the server lends for the video of conferences alone.
 */

/** Milliseconds after a conference until the softphone gives up the device for its video. */
const BEFORE_END = { computer: 200, phone: 500 };

/** With `hasVideo` he is called on the device for video, and the server won't tell of his leg. */
export interface ConferencePlace extends CalledPlace {
  readonly hasVideo?: boolean;
}

/** Where the conference's bridge calls the user. Nothing while the softphone has yet to become the device for the video. */
export function placeFor(
  manager: CCommunicationManager,
  { videoRequested, phoneNumberToUse }: Join,
): ConferencePlace | undefined {
  const { me } = manager;
  const softphone = softphoneOf(manager)?.localDeviceNumber;
  const usual = placeOfUser(manager, !!videoRequested);
  const wished = phoneNumberToUse && { phone: phoneNumberToUse, isElsewhere: phoneNumberToUse !== softphone };
  const place = wished || usual;
  const needsSoftphone = videoRequested
    ? usual.phone !== undefined
    : place.phone === me.local.mainDevice && isAtComputer(manager);
  if (!me.isPyx || !needsSoftphone) return place;
  if (!isVideoDevice(manager)) return undefined;
  const hasVideo = softphoneOf(manager)?.sipConfig?.videoCapability === 'true';
  if (videoRequested) return { ...place, hasVideo };
  return hasVideo ? { phone: softphone, isElsewhere: false, hasVideo } : place;
}

/** Ends the softphone's calls, and its account. */
export function stopSoftphone(manager: CCommunicationManager): void {
  const softphone = softphoneOf(manager);
  for (const { SIPSessionId } of Object.values(manager.sipContextsStorage)) softphone?.HangupCall(SIPSessionId);
  softphone?.stopLocalStackSip();
}

/**
 * Unless it still shows a conference, the softphone takes the user's calls again, where that is its task. On a phone it may have
 * shown the conference beside them: then it goes on as it is.
 */
export function endVideoDevice(manager: CCommunicationManager): void {
  const contexts = Object.values(manager.conversationContexts);
  const isUsed = contexts.some((context) => context.joinConfWithVideoCapabilityForPyxUser);
  if (isUsed || manager.isNomadic_sipModeCurrentlyUsed()) return;
  const softphone = softphoneOf(manager);
  const own = manager.root.traits.asksComputerMode ? undefined : pyxSoftphone(manager.me.local);
  if (own && own.id === softphone?.localDeviceNumber) return;
  stopSoftphone(manager);
  // With a new account the calls of somebody who has logged out would ring here.
  if (manager.root.connectManager.zukConnectionState === 'loggedout') return;
  if (own || manager.isQUIBEL_ModeCurrentlyUsed()) softphone?.fetchOwnConfiguration();
}

/** Has the softphone give up the device for video after a conference in which it had it. */
export function giveVideoDeviceBack({ manager, joinConfWithVideoCapabilityForPyxUser }: CConversationContext): void {
  if (!joinConfWithVideoCapabilityForPyxUser) return;
  const delay = manager.isQUIBEL_ModeCurrentlyUsed() ? BEFORE_END.computer : BEFORE_END.phone;
  manager.later(delay, 'onIdle', () => endVideoDevice(manager));
}

/** Whether the softphone is a device for video. The one that takes his calls isn't, while it is his main device. */
function isVideoDevice(manager: CCommunicationManager): boolean {
  if (manager.isNomadic_sipModeCurrentlyUsed()) return true;
  const softphone = softphoneOf(manager);
  const number = softphone?.localDeviceNumber;
  const isForCalls = manager.isQUIBEL_ModeCurrentlyUsed() && number === manager.me.local.mainDevice;
  return !!number && !isForCalls && softphone?.getSIPRegistrationStatus() === 'connect';
}
