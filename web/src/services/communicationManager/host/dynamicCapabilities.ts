import { logger } from '../../../infrastructure/logging';
import type { CCall, CCallLeg } from '../../../infrastructure/model/conversation';
import type { CConversationContext } from '../context';
import { callsJoinedOn } from '../devices';
import { audioLegs, hasService } from '../legs';
import { hasSession } from '../softphone/sipLink';
import { readsAsUser } from './allowedOperations';
import type { CapabilityFlag } from './capabilities';

/** A flag without a value stays as it is. */
type Flags = { readonly [F in CapabilityFlag]?: boolean | undefined };

/** What the functions below look at. */
interface Situation {
  readonly context: CConversationContext;
  readonly call: CCall;
  /** The user's own legs. */
  readonly audio: CCallLeg | undefined;
  readonly im: CCallLeg | undefined;
  /** Whether the server offers an operation on his audio. */
  offers(operation: string): boolean;
}

/** Works out what the user can do in a communication, and tells the host when that has changed. */
export function evaluateCapabilities(context: CConversationContext, call: CCall): void {
  const { id, manager, localParticipantCapabilities: capabilities } = context;
  logger.info(manager.logCategory, 'CommunicationMgr::checkDynamicCapabilitiesChange() is called !');
  const audio = call.getMyLeg('audio');
  const offers = (operation: string) => !!audio?.operationAllowed(`wuz_${operation}`);
  const situation = { context, call, audio, im: call.getMyLeg('im'), offers };
  const flags: Flags = { ...asMember(situation), ...withOthers(situation), ...withAudio(situation) };
  for (const [flag, value] of Object.entries(flags)) {
    if (value !== undefined) capabilities.write(flag as CapabilityFlag, value);
  }
  if (audio) restrictJoinedCalls(context, audio);
  context.manageDynamicCapabilityAbleToMakeIMEscalation(call);
  if (capabilities.updated && !manager.isClosing(id)) context.announceCapabilities('_U');
  capabilities.updated = false;
}

/** Flags that are decided once he is in the communication. They stay until he has neither audio nor messages there. */
function asMember({ context: { id, manager }, call, audio, im }: Situation): Flags {
  const { userId: userid, phoneNumber } = manager.me;
  const isIn = !!audio?.isAnswered() || !!im?.isAnswered();
  const ifIn = (isAllowed: () => boolean | undefined) => {
    if (isIn) return isAllowed();
    return audio || im ? undefined : false;
  };
  // Once he can present, he keeps that until he leaves.
  const presents = ifIn(() => manager.managePresentationOperationAllowed(call) || undefined);
  const mutes = isIn || audio ? manager.muteOrUnMuteOperationsAllowed(call) : undefined;
  const records = () => !!call.bix_conference && manager.isParticipantALeader(id, { userid, phoneNumber });
  return {
    ableToStartPresentation: presents,
    ableToStopPresentation: presents,
    ableToDeletePresentation: presents,
    ableToUploadDocument: presents,
    ableToNavigateInPresentation: presents,
    ableToManageMeetingRecording: ifIn(records),
    ableToMakeAudioEscalation: ifIn(() => manager.addAudioMediaOperationAllowed(call)),
    ableToMakeNewCall: ifIn(() => manager.makeAudioCallWithFederatedOperationAllowed(call)),
    ableToMuteParticipant: mutes,
    ableToUnMuteParticipant: mutes,
  };
}

/** Bringing others in, and taking them out. */
function withOthers({ context, call, audio, im, offers }: Situation): Flags {
  const { manager, mediasStatus, MDWCallState, conversation } = context;
  const { me, library } = manager;
  const { bix_conference: isConference } = call;
  const others = conversation?.getOtherMembers() ?? [];
  const parties = audioLegs(call).length;

  // Those whom the telephone exchange has joined can be dropped while they talk.
  const isJoined = !isConference && mediasStatus.audio;
  const isTalking = MDWCallState === 'Conversation';
  const dropsAll = isJoined && isTalking && others.length > 1 && parties > 2 && offers('terminate');
  const leads = (!!audio?.isleader || !!im?.isleader) && (isTalking || !isJoined);

  const isFull = !isConference && !me.local.participantRights.conferencing && parties > 2;
  const isOldServer = !library.zukProtocol.isKVserverVersionSuperiorOrEqualToVersion11();
  const mayCall = isOldServer || (isConference ? !!audio?.isleader : offers('addParticipant'));
  return {
    ableToDropParticipant: isJoined && audio && me.isPyx ? dropsAll : leads,
    ableToDropAllParticipants: dropsAll,
    ableToAddAudioParticipant: !!audio && !isFull && mayCall,
    ableToAddIMParticipant: audio ? !isFull : canAddToMessages(context, im),
  };
}

/** Nobody can be added to the messages of two people when the other one is with another company. */
function canAddToMessages(context: CConversationContext, im: CCallLeg | undefined): boolean | undefined {
  if (!im?.isAnswered()) return im ? undefined : false;
  const [partner, ...more] = context.conversation?.getOtherMembers() ?? [];
  const participant = partner && !more.length && context.manager.getUserCompleteInfo(partner.userid);
  return !participant || readsAsUser(context, participant) !== false;
}

/** Desk phones that can't put a call on hold from here. */
const WITHOUT_HOLD = ['KDX4410', 'KDX4470'];

function withAudio({ context, call, audio, offers }: Situation): Flags {
  const { id, manager, mediasStatus, audioFsm } = context;
  const { isPyx, local } = manager.me;
  const isPerson = !hasService(call);
  const isLinked = hasSession(context);
  const canHold = () => {
    if (manager.isQUIBEL_ModeCurrentlyUsed(id)) return !offers('stopRecord');
    return offers('hold') && !WITHOUT_HOLD.includes(local.getDataOfThisDevice(audio?.device_id)?.subType ?? '');
  };
  const canAddVideo = () => {
    if (!audio?.isAnswered()) return undefined;
    if (mediasStatus.video || !isLinked) return false;
    return isPyx ? undefined : true;
  };
  const canDrop = offers('drop') || !!audio?.isAnswered() || context.MDWCallState === 'Hold';
  return {
    ableToDrop: audio && canDrop,
    ableToStartRecord: offers('startRecord'),
    ableToStopRecord: offers('stopRecord'),
    ableToHold: !!audio && isPerson && canHold(),
    ableToRetrieve: offers('retrieve'),
    ableToSwitchDevice: offers('switchDevice'),
    ableToOverflowToVoiceMail: offers('overflowToVoiceMail'),
    ableToAskForCallBack: offers('callBack'),
    ableToSendDTMF: isPyx ? offers('sendDtmf') : !!audio && isLinked && audioFsm.current === 'Conversation',
    ableToAddVideo: audio ? canAddVideo() : false,
    // What the call allowed before it became a conference stays.
    ...(!(audio && call.bix_conference) && {
      ableToTransfer: isPerson && offers('transfer'),
      ableToBlindTransfer: offers('blindTransfer'),
      ableToMerge: isPerson && offers('merge'),
    }),
  };
}

/** He can only hang up where his desk phone has joined his calls. */
function restrictJoinedCalls({ id, manager }: CConversationContext, { device_id }: CCallLeg): void {
  const joined = callsJoinedOn(manager, device_id);
  if (joined.length < 2) return;
  for (const context of joined) {
    const { localParticipantCapabilities: capabilities } = context;
    capabilities.force(
      false,
      'ableToAddAudioParticipant',
      'ableToDropParticipant',
      'ableToDropAllParticipants',
      'ableToHold',
      'ableToRetrieve',
      'ableToSwitchDevice',
      'ableToStopRecord',
      'ableToStartRecord',
      'ableToTransfer',
      'ableToSendDTMF',
      'ableToBlindTransfer',
      'ableToMerge',
    );
    capabilities.force(true, 'ableToDrop');
    if (context.id === id) capabilities.updated = true;
    else context.announceCapabilities('_V', { ...capabilities });
  }
}

/** Whether messages can be added to the call. */
export function evaluateIMEscalation(context: CConversationContext, call: CCall | undefined): void {
  const allowed = call && canAddMessages(context, call);
  if (allowed !== undefined) context.localParticipantCapabilities.write('ableToMakeIMEscalation', allowed);
}

function canAddMessages({ manager, conversation }: CConversationContext, call: CCall): boolean | undefined {
  if (call.getMyLeg('im')) return false;
  if (call.bix_conference) return true;
  const others = conversation?.getOtherMembers() ?? [];
  if (!call.getMyLeg('audio') || !others.length) return undefined;
  const { participantManager } = manager.root;
  const known = others.map(({ userid }) => participantManager.getInfoParticipant(userid, 'userid'));
  if (known.length > 1) return known.some((participant) => participant?.imCapabilities.imQOR);
  return known[0]?.imCapabilities.imQOR && known[0].type === 'USER';
}
