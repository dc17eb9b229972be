import { looselyEqual } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import type { CCall, CCallLeg } from '../../infrastructure/model/conversation';
import { guard } from '../../infrastructure/operation';
import type { CConversationContext } from './context';
import { takePicture } from './host/pictures';
import { audioLegs } from './legs';

/** The server tells what has changed in a call: its data, and the legs, dropped ones included. */
export function updateCommunication(context: CConversationContext, call: CCall, legs: readonly CCallLeg[]): void {
  // Whatever fails in one of these steps, the user still hears that he is called, and that a call has ended.
  const apart = (name: string, step: () => void) => guard(context, name, step, { report: 'event' })();
  apart('takeUpdate', () => {
    takeInformations(context, call);
    logger.info(context.logCategory, () => `onCallUpdate ${JSON.stringify(call, CALL)} ${JSON.stringify(legs, LEG)}`);
    noteDevice(context, call);
    takeLegs(context, call, legs);
    context.manager.noteParties(call, legs);
  });
  context.generateEventForAudioFSM(call, legs);
  apart('takeSharing', () => takeSharing(context, call));
  context.checkParticipantsStatusChange(call, legs);
  context.checkRecordingStatusChange(call);
  context.checkDynamicCapabilitiesChange(call, legs);
}

/** What the log tells of an update. */
const CALL = [
  ...['id', 'owner', 'jeb.callData.state', 'jeb.requestId', 'jeb.callData.callUUID', 'jeb.callData.initialCalled'],
  ...['jeb.cause', 'jeb.removedParticipantId', 'jeb.callData.capabilities'],
];
const LEG = [
  ...['id', 'userid', 'creator', 'type', 'device_id', 'statuscode', 'statustype', 'restrictions', 'wuz_capabilities'],
  ...['wuz_call_ref', 'wuz_prev_call_ref', 'wuz_callid'],
];

// The communication itself

function takeInformations(context: CConversationContext, call: CCall): void {
  const { communicationInformations: known, manager } = context;
  const { owner, subject, lecture_mode, bix_conference, confRecordingOnGoing: meetingRecordingOnGoing } = call;
  const isShown = context.event_onComMg_newCommunication_AlreadySent;
  if (!isShown || !(owner || subject || lecture_mode || bix_conference)) return;
  const told = { owner, subject, lecture_mode, bix_conference, meetingRecordingOnGoing };
  // An empty text is as good as false.
  const isKnown = (Object.keys(told) as (keyof typeof told)[]).every((name) => looselyEqual(told[name], known[name]));
  if (isKnown && context.hasToldInformations) return;
  Object.assign(known, told);
  // While he is closing the communication nothing is told. If he stays in it after all, it is told later.
  context.hasToldInformations = !manager.isClosing(context.id);
  if (context.hasToldInformations) tellInformations(context, call);
}

/** Whether somebody records the call. */
export function updateRecording(context: CConversationContext, call: CCall): void {
  const { communicationInformations: known } = context;
  const recording = audioLegs(call).some((leg) => leg.operationAllowed('wuz_stopRecord'));
  if (recording === known.recording) return;
  known.recording = recording;
  tellInformations(context, call);
}

function tellInformations(
  { manager, communicationInformations: { recording } }: CConversationContext,
  call: CCall,
): void {
  const { participantManager } = manager.root;
  const { id: callId, owner, subject, lecture_mode, bix_conference, confRecordingOnGoing } = call;
  const communicationOwner = owner
    ? participantManager.serializeParticipant(participantManager.party(owner))
    : undefined;
  const about = { callId, owner, communicationOwner, subject, lecture_mode, bix_conference, recording };
  manager.announce('onComMg_communicationInformations', [{ ...about, meetingRecordingOnGoing: confRecordingOnGoing }]);
}

function noteDevice({ mapOfDevicesStates }: CConversationContext, call: CCall): void {
  const { 'jeb.deviceId': device, 'jeb.state': state } = call.getMyLeg('audio') ?? {};
  if (device && state) mapOfDevicesStates[device] = state;
}

// Its messages, and whoever shares an application in it

function takeLegs(context: CConversationContext, call: CCall, legs: readonly CCallLeg[]): void {
  const { me } = context.manager;
  /** The user has come into the messages, or left them. The host then hears of it with each further leg, too. */
  let isNews = false;
  for (const leg of legs) {
    const { type } = leg;
    if (type === 'hidden' || type === 'recording') continue;
    const isOwn = me.owns(leg);
    if (type === 'im' && isOwn) isNews = takeOwnMessages(context, call, leg);
    else if (type === 'im') rejoinMessages(context, call);
    else if (type === 'appshare_viewer' && isOwn && leg.isDisconnected()) closeMessages(context, call, leg);
    if (isNews) tellMessages(context);
    takePicture(context, leg, context.conversation?.members.getUser(leg.userid)?.avatar, 'eventHandler_onCallUpdate');
  }
}

/** True when the user has come into the messages, or left them. */
function takeOwnMessages(context: CConversationContext, call: CCall, leg: CCallLeg): boolean {
  const { mediasStatus, conversation, manager } = context;
  const wasIn = mediasStatus.im;
  // Whoever came back after a break has a new leg already when the old one goes.
  mediasStatus.im = !!call.getMyLeg('im');
  if (!leg.isDisconnected()) {
    if (conversation) conversation.ownerWantsToBeBackWithIMMedia = false;
    if (leg.isPending()) manager.joinIMSession(call.id);
    if (!wasIn) showAgain(context, call, leg);
  }
  return mediasStatus.im !== wasIn;
}

/** The user has hung up and come back within one break: he never left for the server, but the host was told of the end. */
function showAgain(context: CConversationContext, call: CCall, { userid = '' }: CCallLeg): void {
  const { id, manager, ownerHasLeftItsConf } = context;
  if (!ownerHasLeftItsConf || manager.isClosing(id)) return;
  const participant = manager.getUserCompleteInfo(userid, id);
  if (!participant) return;
  manager.sendOnAddParticipantIntoCommunication(id, participant);
  takeInformations(context, call);
}

/** The others have gone on writing in the user's communication before he has signed in. */
function rejoinMessages({ manager }: CConversationContext, call: CCall): void {
  const { me, root, QADConnectionHasBeenDone: hasBeenConnected } = manager;
  if (!me.ownsCall(call) || call.getMyLeg('im') || hasBeenConnected) return;
  if (root.traits.rejoinsOwnMessages) manager.joinIMSession(call.id);
  else logger.info(manager.logCategory, `The messages of ${call.id} are not joined by themselves`);
}

/** The user has closed the messages, and they had to stay open for an application that he viewed. */
function closeMessages(context: CConversationContext, call: CCall, { id }: CCallLeg): void {
  if (context.IMLegToReleaseWhenThisViewerLegIsReleased !== id) return;
  context.IMLegToReleaseWhenThisViewerLegIsReleased = -1;
  const leg = call.getMyLeg('im');
  if (call.getMyLeg('appshare_viewer')) logger.debug(context.logCategory, `${call.id} : another application is viewed`);
  else if (leg) call.modifyLeg('drop', [leg.id]);
}

function tellMessages(context: CConversationContext): void {
  const { id, manager, mediasStatus } = context;
  if (!manager.isClosing(id)) context.announceMedia();
  const sharingManager = manager.root.startedManager('sharingManager');
  const { im, sharing } = mediasStatus;
  if (im && !sharing) sharingManager?.isThereAPublishingIntoThisCommunication(id);
  if (!im && sharing) sharingManager?.stopSharingIfIAmIAPublisherInThisCommunication({ callId: id });
}

function takeSharing(context: CConversationContext, call: CCall): void {
  const { mediasStatus, manager } = context;
  const viewed = call.getMyLeg('appshare_viewer');
  const isViewing =
    viewed && manager.root.startedManager('sharingManager')?.checkIfViewerLegActiveOnLocalDevice(viewed);
  const sharing = !!call.getMyLeg('appshare') || isViewing === true;
  if (sharing === mediasStatus.sharing) return;
  mediasStatus.sharing = sharing;
  context.announceMedia();
}
