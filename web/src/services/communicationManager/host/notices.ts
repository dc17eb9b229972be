import { deepCopy, equals } from '../../../infrastructure/data';
import { logger } from '../../../infrastructure/logging';
import type { CCall, CConversation } from '../../../infrastructure/model/conversation';
import { continued, operation } from '../../../infrastructure/operation';
import { CCATCHError } from '../../errorsHandler';
import { isSameParty } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipant, ParticipantJson } from '../../participantManager';
import type { CCommunicationManager } from '..';
import type { AudioState } from '../audio/audioMachine';
import type { CConversationContext } from '../context';
import type { InvitationCapabilities, ShownParticipant } from '../events';
import { isAnonymous } from '../legs';
import { audioLegsOf } from '../parties';
import { showServerlessCall } from '../softphone/serverlessCalls';
import { isAnswered } from '../softphone/sessionRecords';
import { hasSession } from '../softphone/sipLink';

/** Milliseconds for which a notice waits until it is known who calls. */
const LONGEST_SEARCH = 1000;

/** The states in which the user is called, or his phone for a call that he has asked for. */
const RINGING: readonly AudioState[] = ['IncomingRingInProgress', 'SipRinging', 'IncomingRing', 'WaitOutgoingRing'];

/** What the exchange says of a device that rings. */
const RINGS_THERE = 'RINGING_INCOMING';

type Party = CParticipant | undefined;

/** The host's notice that the user is called. */
export class Notices extends ManagerPart<CCommunicationManager> {
  /**
   * Opens the notice of a server call that rings, or brings it up to date. The caller is a user id or a number. Under
   * remote call control only what is new goes out, unless it is forced.
   */
  @operation('callId', 'callerUserId', 'forceRefresh')
  openCallToastNotification(callId: string, callerUserId: string | undefined, forceRefresh?: boolean): void {
    const { manager } = this;
    const context = manager.needConversationContext(callId);
    context.mediasStatus.audio = true;
    const ringing = manager.getSipContext(context.SIPSessionId);
    if (ringing?.videoActivated) context.mediasStatus.video = true;

    let wait: ReturnType<typeof setTimeout> | undefined;
    // The callback also runs for a caller who is known at once: then nothing waits, and the notice goes out below.
    const found = continued(this, (participant?: CParticipant) => {
      if (!wait) return;
      clearTimeout(wait);
      wait = undefined;
      // The softphone has fallen silent, and the server may not have told yet that the call is over.
      if (ringing && !manager.getSipContext(ringing.SIPSessionId)) return;
      this.#linkSession(context);
      this.sendOpenCallToastNotification(callId, participant ?? caller, context, forceRefresh);
    });
    const caller: Party = this.#callerOf(callId, callerUserId, found);
    if (caller?.type === 'PENDING') wait = manager.later(LONGEST_SEARCH, 'openCallToastNotification', () => found());
    else this.sendOpenCallToastNotification(callId, caller, context, forceRefresh);
  }

  #callerOf(callId: string, callerUserId: string | undefined, found: (participant?: CParticipant) => void): Party {
    const { participantManager } = this.manager.root;
    if (!callerUserId) this.manager.report(CCATCHError.getNewInstance('Nobody knows who calls'), { callId });
    const caller = callerUserId && participantManager.getParticipant({ userid: callerUserId }, undefined, found);
    if (caller) return caller;
    logger.warn(this.logCategory, `The caller ${callerUserId} of ${callId} can't be found`);
    return participantManager.getInfoParticipant('anonymous', 'userid');
  }

  /** The computer's softphone may have begun to ring meanwhile. */
  #linkSession(context: CConversationContext): void {
    const { manager } = this;
    const { id } = context;
    const isAtComputer = manager.isNomadic_sipModeCurrentlyUsed(id) || manager.isQUIBEL_ModeCurrentlyUsed(id);
    if (isAtComputer && !hasSession(context)) manager.associateConvContextWithSipContext(id);
  }

  /** Sends the notice if the call still rings. */
  @operation('callId', 'contactCaller', 'comContext', 'forceRefresh')
  sendOpenCallToastNotification(
    callId: string,
    contactCaller: Party,
    comContext: CConversationContext,
    forceRefresh?: boolean,
  ): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    const { conversation, audioFsm, mediasStatus } = comContext;
    if (!conversation || !RINGING.includes(audioFsm.current)) {
      const reason = conversation ? `is in ${audioFsm.current}` : 'has ended';
      logger.warn(this.logCategory, `There is no notice of ${callId} : it ${reason}`);
      return;
    }
    // Under remote call control he can still take the call that rings on his other phones.
    if (comContext.hasFallenSilent && !hasSession(comContext) && !manager.isRCCActivated) return;
    const { call, members } = conversation;
    const caller = this.#corrected(contactCaller, conversation, comContext);
    manager.send_onComMg_sipCallIdLinkage(callId);

    const session = manager.getSipContext(comContext.SIPSessionId);
    if (isAnswered(session)) {
      logger.info(this.logCategory, `There is no notice of ${callId} : the server tells late that it rings`);
      return;
    }
    // One of his audio legs is enough here. What other events tell of him goes by his first one.
    const hidesAnywhere = (party: Party) => !!party && audioLegsOf(call, party).some(isAnonymous);
    const show = (party: Party, hides: boolean): ShownParticipant | undefined => {
      const json = participantManager.serializeParticipant(party);
      return json && hides ? { ...json, isAnonymous: true } : json;
    };
    const participants = Object.values(members.users).flatMap((member) => {
      const party = manager.me.owns(member) ? undefined : manager.getUserCompleteInfo(member.userid, callId);
      return (party && !isSameParty(party, caller) && show(party, hidesAnywhere(party))) || [];
    });
    const hidesCaller = hidesAnywhere(caller) || !!session?.callerIsUsingAnonymousMode;
    const capabilities = this.#capabilities(comContext, call, caller?.type === 'USER' && !hidesCaller);
    const callerInfo = show(caller, hidesCaller);
    const initialCalled = this.#initialCalled(comContext, call, session?.initialCalled);
    if (manager.isRCCActivated && !this.#noteOffer(capabilities, comContext, call, forceRefresh)) {
      logger.debug(this.logCategory, `The host shows the notice of ${callId} as it is`);
      return;
    }
    const { SIPSessionId: sipSessionId, gsmId } = comContext;
    const cause = call['jeb.cause'] || undefined;
    const invited = { callId, callerInfo, capabilities, participants, sipSessionId };
    if (mediasStatus.video) manager.announce('onComMg_videoMediaInvitation', [{ ...invited, cause, initialCalled }]);
    else manager.announce('onComMg_audioMediaInvitation', [{ ...invited, gsmId, cause, initialCalled }]);
    comContext.announceMedia();
  }

  /** A PYX server may name the user himself, or somebody who isn't there, as the caller of a call between two. */
  #corrected(caller: Party, { call, members }: CConversation, { participantsStatus }: CConversationContext): Party {
    const { me } = this.manager;
    const users = Object.values(members.users);
    const isThere = !!participantsStatus[caller?.userid ?? ''] && !me.isLogin(caller?.userid);
    if (isThere || !me.isPyx || call.bix_conference || users.length !== 2) return caller;
    return this.manager.getUserCompleteInfo(users.find((user) => !me.owns(user))?.userid) ?? caller;
  }

  #capabilities(
    { id, SIPSessionId }: CConversationContext,
    call: CCall,
    canReadMessages: boolean,
  ): InvitationCapabilities {
    const { manager } = this;
    const { local, phoneNumber } = manager.me;
    const creator = call.getMyLeg('audio')?.creator;
    const isByHisPhone = !!creator && creator === phoneNumber;
    const canDivert = manager.audioOperationAllowed(id, 'wuz_redirect');
    const hasVoiceMail = !!local.voiceMail && local.participantRights.voice_mail === true;
    return {
      ableToAnswerUsingIM: canReadMessages && !isByHisPhone,
      ableToAnswer:
        manager.audioOperationAllowed(id, 'wuz_answer') &&
        manager.isAnswerAudioAllowedInCaseOfMultilinesDevice(SIPSessionId),
      ableToReject: manager.audioOperationAllowed(id, 'wuz_reject'),
      ableToDrop: manager.audioOperationAllowed(id, 'wuz_drop'),
      ableToDivert_to_VoiceMail: canDivert && hasVoiceMail && !isByHisPhone,
      ableToDivert_to_Device: canDivert,
      devicesInService: local.getInlineNoRoutingDevices(),
    };
  }

  /** Who was called first, where it wasn't the user: the softphone knows of a manager whose calls he takes. */
  #initialCalled(context: CConversationContext, call: CCall, managerNumber?: string): ParticipantJson | undefined {
    const { root, me } = this.manager;
    const number = managerNumber || call['jeb.callData.initialCalled'];
    if (!number || (!managerNumber && number === me.phoneNumber)) return undefined;
    context.initialCalled = number;
    return root.participantManager.serializeParticipant(root.participantManager.party(number));
  }

  /** Notes what the host shows of the user's ways to take the call. False when it shows just that already. */
  #noteOffer(offer: InvitationCapabilities, context: CConversationContext, call: CCall, isForced?: boolean): boolean {
    const isRedirected = call['jeb.cause'] === 'REDIRECTED';
    if (isRedirected) this.#keepOffers(offer, context);
    const isNews = isAnotherOffer(offer, context.previousCapabilitiesIntoMediaInvitation, isRedirected);
    if (!isNews && !isForced) return false;
    context.previousCapabilitiesIntoMediaInvitation = deepCopy(offer);
    return true;
  }

  /** A call that was redirected can go on to wherever it doesn't ring yet, and what was offered before stays. */
  #keepOffers(offer: InvitationCapabilities, context: CConversationContext): void {
    const { previousCapabilitiesIntoMediaInvitation: before, mapOfDevicesStates } = context;
    const { devices = [], colleague_number: colleague } = this.manager.me.local;
    const free = devices.filter(({ id, state }) => state === 'IN_SERVICE' && mapOfDevicesStates[id] !== RINGS_THERE);
    offer.devicesInService = free.map(({ id, type, subType }) => ({ id, type, subType }));
    if (colleague) offer.devicesInService.push({ id: colleague, type: 'COLLEAGUE' });
    for (const way of ['ableToDivert_to_VoiceMail', 'ableToDivert_to_Device', 'ableToDrop'] as const) {
      offer[way] ||= before[way] === true;
    }
  }

  /** Withdraws a notice: of a call id, or with an empty one that of a session or of the cellular call. */
  @operation('sessionId', 'sipSessionId', 'gsmId')
  closeCallToastNotification(sessionId: string, sipSessionId = '', gsmId?: number): void {
    const { manager } = this;
    // `isClosing` would be wrong here: the host may still show the notice of a meeting that the user stays out of.
    if (manager.getPostConversationContext(sessionId)?.newConvEventToBeClosed) return;
    const info = { callId: sessionId, sipSessionId, gsmId: gsmId ?? manager.getConversationContext(sessionId)?.gsmId };
    manager.announce('onComMg_closeInvitation', [info]);
  }

  /** The last server call has ended that used a session of the softphone. If that lives on, the host gets it as a call. */
  @operation('sessionId')
  noMoreRccContext_isSipSessionStillOpened(sessionId: string): void {
    const { manager } = this;
    const { sipContextsStorage, root } = manager;
    if (!sipContextsStorage[sessionId]) {
      logger.info(this.logCategory, `The softphone's session ${sessionId} has ended`);
      return;
    }
    const answered = continued(this, (isActive: boolean) => {
      const session = sipContextsStorage[sessionId];
      if (!session) logger.warn(this.logCategory, `The softphone's session ${sessionId} has ended meanwhile`);
      else if (isActive !== true) {
        logger.info(this.logCategory, `The softphone's session ${sessionId} is forgotten`);
        delete sipContextsStorage[sessionId];
      } else if (!session.physicalSessionHiddenToUI) {
        session.connectedEventsAlreadySent = true;
        const own = manager.me.local.participant;
        const remoteParty = own && root.participantManager.serializeParticipant(own);
        showServerlessCall(manager, { sipSessionId: sessionId, newcomers: own ? [remoteParty] : [], remoteParty });
      }
    });
    root.startedManager('localSipManager')?.isSessionSipStillActive(sessionId, answered);
  }
}

/** Whether the user can do something else with the call than the host shows. A list that has only got shorter is no news. */
function isAnotherOffer(
  now: InvitationCapabilities,
  before: Partial<InvitationCapabilities>,
  isRedirected: boolean,
): boolean {
  if (now.ableToAnswer !== before.ableToAnswer) return true;
  if (isRedirected) return now.devicesInService.some((device, at) => !equals(device, before.devicesInService?.[at]));
  return (['ableToDivert_to_VoiceMail', 'ableToDivert_to_Device'] as const).some((way) => now[way] !== before[way]);
}
