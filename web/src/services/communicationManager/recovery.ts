import { logger } from '../../infrastructure/logging';
import type { CCall, CCallLeg } from '../../infrastructure/model/conversation';
import { continued } from '../../infrastructure/operation';
import { hear } from '../../infrastructure/server';
import { Undertaking } from '../../infrastructure/undertaking';
import type { SipInfos } from '../localSipManager';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';
import { updateCommunication } from './callUpdate';
import type { CConversationContext } from './context';
import { audioLegs } from './legs';
import { loadMissed } from './messages/missed';
import { pretendLegDropped } from './pretendedMessages';
import { showEnd } from './requests/releasing';
import { lacksSession } from './softphone/pyxCorrelation';
import { livingSessions, ownSession } from './softphone/sipLink';

const NEEDED = ['meetingManager', 'historyManager', 'nativeInterface', 'localSipManager'];
/** Milliseconds until the exchange is asked again that couldn't say which calls live. */
const ASKING_AGAIN = 60_000;
const RINGING = ['IncomingRingInProgress', 'SipRinging', 'IncomingRing'];

/** A call that the user has, as the telephone exchange tells of it. */
interface LivingCall {
  readonly callRef?: string;
  readonly legs?: readonly { readonly media?: string; readonly state?: string }[];
}

/**
 * Lives through breaks of the connection. With each new event pipe everything is marked, and at the next success whatever
 * the session server hasn't told again has ended. The user's own audio may go on all the same: the exchange is asked whether
 * it does, or where nobody can ask it, the softphone's session tells.
 */
export class Recovery extends ManagerPart<CCommunicationManager> {
  /** Begins anew with each break and each success: what was begun before, such as a question, is dropped. */
  readonly #connection = new Undertaking();
  /** What the exchange says of the calls is old once the session server has told of a change in the user's own part in one. */
  readonly #question = new Undertaking();

  override start(): void {
    // A new event pipe begins with this message, and then tells all that is under way. It may break before there is a success.
    hear(this, this.manager.library.server, {
      Initialize: () => {
        for (const context of this.#contexts) this.#mark(context);
      },
    });
    const noteOwnPart = (callId: string, _party: string, legId: string) => {
      const leg = this.manager.myAudio(callId);
      // The server also tells each time that he begins or ends to speak.
      const hasChanged = leg?.settingsChanged('jeb.state') || leg?.settingsChanged('wuz_call_ref');
      if (leg?.id === legId && hasChanged) this.#question.begin();
    };
    // The data model hears of the leg first.
    hear(this, this.manager.library.server, { UpdateCallLeg: noteOwnPart }, { priority: 9 });
    this.manager.followConnection(
      (_success, isFirst) => this.#resume(isFirst),
      ({ cause }) => this.#interrupt(cause),
      { report: 'event' },
    );
    const softphone = this.manager.root.startedManager('localSipManager');
    const follow = ({ signal_data }: SipInfos) => {
      if (signal_data === 'disconnected') this.#endWithSession();
    };
    // The other steps for the softphone's sessions come first.
    this.manager.hear(softphone, 'onLocalSipMgr_SIPAudioVideo', follow, { priority: 9 });
  }

  /** A list of its own, since what is done for one context may end others. */
  get #contexts(): CConversationContext[] {
    return Object.values(this.manager.conversationContexts);
  }

  /** The front end knows of communications only what the session server tells. */
  get #trustsServerOnly(): boolean {
    return this.manager.root.traits.trustsServerOnly === true;
  }

  /** False for a guest, who signs in without the web services. Nobody can ask the exchange then, nor how old the server is. */
  get #hasWebServices(): boolean {
    return this.manager.root.connectManager.getConnectionMode().zuk;
  }

  // The break

  #interrupt(cause: string): void {
    const { manager } = this;
    this.#connection.begin();
    manager.reportReady(false);
    // When only the web services are lost, the event pipe lives on, and nothing will be told again.
    const isPipeAlive = cause === 'ZUK_BREAKDOWN';
    const isPipeBroken = cause === 'QAD_BREAKDOWN';
    if (!isPipeAlive) {
      for (const { id, audioFsm, SIPSessionId } of this.#contexts) {
        if (RINGING.includes(audioFsm.current) && !SIPSessionId) manager.endOwnAudio(id);
      }
    }
    if (cause === 'LOGOUT') this.#endHungUp();
    for (const context of this.#contexts) {
      this.#doubt(context);
      context.conversation?.documents.doubt();
      if (isPipeBroken && context.hangUpUsingTamsa === 'hangUpShouldBeDone') showEnd(context);
    }
    if (isPipeBroken) this.#endOldMessages();
  }

  /** Nobody will tell him of the calls that the logout has hung up. Others go on: he may be logged out without having asked. */
  #endHungUp(): void {
    for (const context of this.#contexts) {
      if (context.endsWithLogout) this.manager.endOwnAudio(context.id);
      context.endsWithLogout = false;
    }
  }

  /** Only the exchange knows whether the call lives, unless the user's computer carries it. */
  #doubt(context: CConversationContext): void {
    const isOnComputer = !!context.SIPSessionId && this.manager.isQUIBEL_ModeCurrentlyUsed(context.id);
    if (!isOnComputer) context.tag = 'disconnected';
  }

  #mark({ conversation, mediasStatus }: CConversationContext): void {
    if (!conversation) return;
    const { documents, call } = conversation;
    if (mediasStatus.presentation) documents.presentationWasOnBeforeDisconnection = true;
    for (const leg of Object.values(call.legs)) leg.isTaggedAsLivingCaseOfDisconnection = true;
  }

  /** Older servers take whoever they lose out of the messages. */
  #endOldMessages(): void {
    const { manager } = this;
    const { server, zukProtocol } = manager.library;
    if (!this.#hasWebServices) return;
    if (zukProtocol.isVersionIsSuperiorOrEqualsToVersion8() !== false) return;
    const number = manager.root.startedManager('localSipManager')?.localDeviceNumber;
    for (const { id, mediasStatus, conversation } of this.#contexts) {
      if (!mediasStatus.im || !conversation) continue;
      const leg = conversation.call.getMyLeg('im');
      if (!mediasStatus.audio) server.forceSimulateOnEndConversationForDefenseCases(id);
      else if (leg) pretendLegDropped(manager, conversation.call, leg, number);
    }
  }

  // The next success

  #resume(isFirst: boolean): void {
    const { manager } = this;
    this.#connection.begin();
    manager.root.systemManager.areMandatoriesManagersCreated('communicationManager', NEEDED);
    manager.reportReady(true);
    manager.QADConnectionHasBeenDone = true;
    // Some calls may have come over a connection that broke again before it stood.
    for (const context of this.#contexts) {
      if (!isFirst && context.conversation?.call.getMyLeg('audio')) this.#doubt(context);
    }
    if (this.#hasWebServices) this.#askForCalls(isFirst);
    for (const { id, hangUpUsingTamsa } of this.#contexts) {
      if (hangUpUsingTamsa === 'HangUpMustBeDone') manager.releaseCall(id);
    }
    for (const context of this.#contexts) {
      context.hangUpUsingTamsa = 'none';
      this.#forget(context);
      // The server may not have heard that he opens the messages.
      const { id, mediasStatus, conversation } = context;
      if (!isFirst && mediasStatus.im && !conversation?.call.getMyLeg('im')) manager.joinIMSession(id);
      if (!isFirst && !this.#hasWebServices) this.#goOnAsTold(context);
    }
    // Where the exchange is asked for calls, the documents are asked for once it has answered.
    const asksForDocuments = !isFirst && (this.#trustsServerOnly || !this.#hasWebServices);
    for (const context of this.#contexts) {
      if (asksForDocuments) context.conversation?.documents.refresh();
      if (!this.#trustsServerOnly) loadMissed(context);
    }
  }

  /** Ends whatever is still marked: the server hasn't told it again. */
  #forget(context: CConversationContext): void {
    const { id, manager, conversation } = context;
    if (!conversation) return;
    const { call, documents } = conversation;
    this.#forgetLegs(context, call);
    if (documents.presentationWasOnBeforeDisconnection) {
      documents.presentationWasOnBeforeDisconnection = false;
      manager.library.server.forceSimulateEndPresentation(id);
    }
    // Whoever was in the conversation has gone, and nobody will tell of its end.
    if (Object.keys(call.members).length) conversation.closePendingConversation();
  }

  /** The user's own audio may go on without the server, and on his computer the others' too. */
  #forgetLegs(context: CConversationContext, call: CCall): void {
    const { id, manager, mediasStatus, audioFsm } = context;
    const isMarked = (leg: CCallLeg) => leg.isTaggedAsLivingCaseOfDisconnection === true;
    const own = audioLegs(call).filter(({ userid }) => manager.me.is(userid));
    // Another leg of his has been told: he has left, and was called again.
    const hasComeBack = own.some(isMarked) && !own.every(isMarked);
    const isLeftToSession = !this.#hasWebServices;
    const hasEnded = this.#trustsServerOnly ? mediasStatus.audio : isLeftToSession && !isCarried(context);
    const keepsOwn = !hasComeBack && !hasEnded;
    const keepsOthers = manager.isQUIBEL_ModeCurrentlyUsed(id);
    for (const leg of Object.values(call.legs)) {
      const goesOn = leg.type === 'audio' && (own.includes(leg) ? keepsOwn : keepsOthers);
      if (isMarked(leg) && !goesOn) pretendLegDropped(manager, call, leg);
      // A leg that only the softphone's session keeps stays marked: it ends with that, unless the server tells it after all.
      leg.isTaggedAsLivingCaseOfDisconnection = isMarked(leg) && goesOn && isLeftToSession;
    }
    // His new leg may ring.
    if (hasComeBack && audioFsm.current === 'Idle') updateCommunication(context, call, Object.values(call.legs));
  }

  /** The session server's word holds where nobody can ask the exchange. */
  #goOnAsTold(context: CConversationContext): void {
    const leg = context.conversation?.call.getMyLeg('audio');
    if (leg?.isTaggedAsLivingCaseOfDisconnection) return;
    context.tag = 'connected';
    this.#align(context, leg?.['jeb.state']);
  }

  /** Calls that only the softphone has kept: nobody else tells of their end. */
  #endWithSession(): void {
    if (this.#hasWebServices || !this.manager.root.connectManager.isQadConnected()) return;
    for (const context of this.#contexts) {
      const leg = context.conversation?.call.getMyLeg('audio');
      if (leg?.isTaggedAsLivingCaseOfDisconnection) this.#forget(context);
    }
  }

  // What the exchange says

  #askForCalls(isFirst: boolean): void {
    const { manager } = this;
    const compare = this.#question.whileCurrent(
      (calls: readonly LivingCall[]) => this.#compare(calls, isFirst),
      () => this.#askForCalls(isFirst),
    );
    const take = this.#connection.whileCurrent((calls: unknown) => {
      if (Array.isArray(calls)) compare(calls);
      else if (this.#contexts.some(({ tag }) => tag === 'disconnected')) {
        logger.warn(this.logCategory, 'Nobody knows which calls live: all stay until the exchange says it');
        const askAgain = this.#connection.whileCurrent(() => this.#askForCalls(isFirst));
        manager.later(ASKING_AGAIN, 'getTelephonicState', askAgain);
      }
    });
    manager.library.zukProtocol.getTelephonicState(continued(this, take));
  }

  #compare(calls: readonly LivingCall[], isFirst: boolean): void {
    for (const context of this.#contexts) if (context.tag === 'disconnected') this.#endUnlessAlive(context, calls);
    for (const context of this.#contexts) {
      context.tag = 'connected';
      const { call, documents } = context.conversation ?? {};
      if (!isFirst) documents?.refresh();
      else if (call?.legCount) context.checkDynamicCapabilitiesChange(call, call.legs);
      for (const { media, state } of this.#livingCallOf(context, calls)?.legs ?? []) {
        if (media === 'AUDIO') this.#align(context, state);
      }
    }
  }

  #align(context: CConversationContext, state: string | undefined): void {
    const { id, manager, audioFsm } = context;
    // Each of the two events changes something only where the audio is in the other state.
    if (state === 'HELD') audioFsm.ev_putOnHold();
    if (state === 'ACTIVE') audioFsm.ev_retrieve();
    // The host may show another state, of which only the softphone has told.
    const { MDWCallState: shown } = context;
    if (state === 'HELD' && shown === 'Conversation') manager.sendOnUpdateCommunication(id, 'Hold');
    if (state === 'ACTIVE' && shown === 'Hold') manager.sendOnUpdateCommunication(id, 'Conversation');
  }

  #livingCallOf({ id }: CConversationContext, calls: readonly LivingCall[]): LivingCall | undefined {
    const callRef = this.manager.getMyWuzAudioCallRef(id);
    return callRef ? calls.find((call) => call.callRef === callRef) : undefined;
  }

  #endUnlessAlive(context: CConversationContext, calls: readonly LivingCall[]): void {
    const { id, manager, conversation, SIPSessionId } = context;
    const leg = conversation?.call.getMyLeg('audio');
    // The exchange may know the call under a reference that hasn't been told.
    const isUnknown = leg && !leg.wuz_call_ref;
    if (isUnknown || this.#livingCallOf(context, calls)) return;
    const session = manager.getSipContext(SIPSessionId);
    // Whoever was transferred meanwhile talks on in the same session: his other call finds it once this one has ended.
    const isNext = (other: CConversationContext) => lacksSession(other) && !!this.#livingCallOf(other, calls);
    const goesOn = session?.state !== 'SIP_incoming' && this.#contexts.some(isNext);
    if (session && !goesOn) manager.releaseCall(undefined, SIPSessionId);
    manager.endOwnAudio(id);
  }
}

/** A session of the user's softphone has the call. */
function isCarried(context: CConversationContext): boolean {
  const session = ownSession(context);
  return livingSessions(context.manager).some(({ SIPSessionId }) => SIPSessionId === session);
}
