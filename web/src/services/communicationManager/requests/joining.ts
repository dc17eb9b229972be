import type { CConversation } from '../../../infrastructure/model/conversation';
import { type Failure, guard, operation } from '../../../infrastructure/operation';
import { hear } from '../../../infrastructure/server';
import { CCOMMONError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import { RegistrationWait } from '../../registrationWait';
import { VIDEO_DEVICE } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import { awaitSetup } from '../audio/audioStates';
import type { CConversationContext } from '../context';
import { showRunning } from '../host/presentations';
import { isAtComputer } from '../softphone/computerModes';
import { softphoneOf } from '../softphone/sessionRecords';
import { hasSession } from '../softphone/sipLink';
import { type Join, NO_JOIN, type PendingJoin } from '../state';
import { blockOf } from './blockedDevices';
import { failDialing } from './commonSteps';
import { showDocuments } from './documents';
import { ownParty, recipient } from './recipients';
import { type ConferencePlace, endVideoDevice, placeFor, stopSoftphone } from './videoDevice';

/** Milliseconds for the softphone to register on the device that shows the conference. */
const LONGEST_REGISTRATION = 10_000;
/** Milliseconds within which he still waits for a conference after a break of the connection. */
const LONGEST_BREAK = 60_000;

/**
 * Coming into a conference: first into its messages, then its bridge calls the user. Where his softphone can't show the video,
 * it first becomes another device (`videoDevice.ts`).
 */
export class Joining extends ManagerPart<CCommunicationManager> {
  readonly #registration = new RegistrationWait(this.manager);
  /** The conference that waits until the softphone has become the device for its video. */
  #waiting: Join | undefined;
  /** The conference whose bridge was asked last to call him, and how to ask it again. */
  #asked: { readonly callId: string; readonly ask: () => void; readonly since: number } | undefined;
  /** There is a new event pipe, over which the server tells all that is under way, a call of the bridge too. */
  #isPipeNew = false;

  override start(): void {
    const { manager } = this;
    manager.hear(manager.root.connectManager, 'onConnectionMgr_Disconnect', ({ cause }) => {
      if (cause === 'QAD_BREAKDOWN') this.#waitForConnection();
      if (cause !== 'LOGOUT') return;
      this.#asked = undefined;
      for (const { confId = -1 } of this.#joins) this.abandonJoin(confId);
    });
    hear(this, manager.library.server, {
      Initialize: () => {
        this.#isPipeNew = true;
      },
    });
    manager.hear(manager.root.connectManager, 'onConnectionMgr_ConnectSuccess', () => {
      // When only the web services were lost, the bridge has heard all that he has asked for.
      if (!this.#isPipeNew) return;
      this.#isPipeNew = false;
      this.#askAgain();
      this.#goOn();
    });
  }

  override forgetUser(): void {
    this.#asked = undefined;
    this.#stopWaiting();
  }

  override operationFailed(failure: Failure): void {
    const { name, args } = failure.call;
    if (name !== 'startStackSIPWithDedicatedVideoSIPDevice') {
      super.operationFailed(failure);
      return;
    }
    const [join] = args as unknown as [Join];
    this.manager.operationFailed(failure, originOf(join));
    this.#giveUp(join);
  }

  /** False when he can't join. The bridge may call him at any number. */
  @operation({ names: ['callId', 'requestId', 'phoneNumberToUse'], called: true, answer: false, logged: true })
  joinMeetingWithAudio(callId: string, requestId?: string, phoneNumberToUse?: string): false | undefined {
    this.#needFreeLine();
    this.joinConference({ confId: callId, requestId, phoneNumberToUse });
    return undefined;
  }

  /** Joins with video, which the host's windows show. False when he can't join. */
  @operation({
    names: ['callId', 'localVideoHandle', 'remoteVideoHandle', 'requestId'],
    called: true,
    answer: false,
    logged: true,
  })
  joinMeetingWithVideo(
    callId: string,
    localVideoHandle: unknown,
    remoteVideoHandle: unknown,
    requestId?: string,
  ): false | undefined {
    this.#needFreeLine();
    const video = { videoRequested: 'requested', localVideoHandle, remoteVideoHandle } as const;
    this.joinConference({ confId: callId, requestId, ...video });
    return undefined;
  }

  @operation('params')
  joinConference(params: Join): void {
    this.#joinConference(params.confId, params.requestId, params);
  }

  isJoining(callId: string): boolean {
    return this.#joins.some(({ confId }) => confId === callId);
  }

  /** The user doesn't want to come any more: nothing brings him into it later. */
  abandonJoin(callId: string | -1): void {
    const { manager } = this;
    if (manager.paramsForJoinConf.confId === callId) manager.paramsForJoinConf = NO_JOIN;
    if (!this.#waiting || this.#waiting.confId !== callId) return;
    this.#stopWaiting();
    endVideoDevice(manager);
  }

  /** The conferences into which he is on his way: the joining goes on by itself. */
  get #joins(): readonly (Join | PendingJoin)[] {
    return [this.manager.paramsForJoinConf, this.#waiting ?? NO_JOIN];
  }

  #needFreeLine(): void {
    const { manager } = this;
    manager.needSessionServer();
    if (isAtComputer(manager) && Object.values(manager.conversationContexts).some(hasSession)) {
      failDialing(manager, 'UNABLE_TO_JOIN_CONF_SIP_DEVICE_IS_BUSY');
    }
  }

  readonly #joinConference = guard(
    this,
    'joinConference',
    (callId: string | undefined, _requestId: string | undefined, join: Join): void => {
      const { manager } = this;
      if (!callId) {
        const comment = 'ComMg_API : joinConference in Audio ; no CallId => do nothing !';
        this.manager.refuse('MISSING_CALLID_PARAMETER', comment);
      }
      const place = placeFor(manager, join);
      if (!place) {
        this.startStackSIPWithDedicatedVideoSIPDevice(join);
        return;
      }
      const block = blockOf(manager, place.phone, { except: callId });
      if (block) failDialing(manager, block);
      manager.reopen(callId);
      const conversation = manager.library.conversations.getConversation(callId);
      const isResumed = join.IM_media_just_joined === true;
      const messages = conversation?.call.getMyLeg('im');
      // If he is just leaving the messages, the conversation may end, and the bridge would call him into another one.
      if (!conversation || (!isResumed && (!messages || messages.isLeaving))) {
        this.#enterMessages(callId, join, conversation);
        return;
      }
      const context = manager.needConversationContext(callId);
      if (isResumed) showRunning(context);
      // The bridge calls him once, however often he asks.
      const isAsked = context.audioFsm.current === 'WaitMakeCallRinging';
      if (!isAsked && !conversation.call.getMyLeg('audio')) this.#askForAudio(context, conversation, join, place);
    },
    { names: ['callId', 'requestId', 'params'], called: true, report: 'event' },
  );

  /** The bridge may not have heard that it is to call him: it is asked again when the connection is back. */
  #waitForConnection(): void {
    const { since = 0 } = this.#asked ?? {};
    const left = since + LONGEST_BREAK - Date.now();
    if (left > 0) this.#awaitBridge(left);
  }

  /** The bridge would have called him by now, had it heard that it is to. */
  #askAgain(): void {
    const { callId = '', ask } = this.#asked ?? {};
    const isFree = !this.#talksElsewhere(callId);
    if (this.#awaitBridge(isFree ? undefined : 0) && isFree) ask?.();
  }

  /** Gives the bridge some time from now on to call him. False when he doesn't wait for it. */
  #awaitBridge(patience?: number): boolean {
    const { manager } = this;
    const context = manager.getConversationContext(this.#asked?.callId);
    if (context?.audioFsm.current !== 'WaitMakeCallRinging' || manager.isClosing(context.id)) return false;
    awaitSetup(context, () => ownParty(manager), patience);
    return true;
  }

  #talksElsewhere(confId: string): boolean {
    const others = Object.values(this.manager.conversationContexts).filter(({ id }) => id !== confId);
    return others.some(({ MDWCallState }) => MDWCallState !== 'Idle');
  }

  /** Goes on with a joining that a break has cut off: the server may not have heard that he comes. */
  #goOn(): void {
    const { manager } = this;
    const { confId, ...join } = manager.paramsForJoinConf;
    if (confId === -1) return;
    manager.paramsForJoinConf = NO_JOIN;
    const { requestId, since } = join;
    if (this.#talksElsewhere(confId) || Date.now() - since > LONGEST_BREAK) {
      manager.announce('onComMg_dialingFailure', [{ requestId, cause: 'TIMEOUT_DUE_NO_RESPONSE_FROM_KORVANE' }]);
    } else this.joinConference({ ...join, confId });
  }

  /** Brings him into the conference's messages. With the first message the joining goes on. */
  #enterMessages(confId: string, join: Join, conversation: CConversation | undefined): void {
    const { manager } = this;
    manager.paramsForJoinConf = { ...join, confId, since: Date.now() };
    const conference = manager.library.conferences.conferenceById[confId];
    if (!conference) return;
    if (conversation) conversation.ownerWantsToBeBackWithIMMedia = true;
    conference.join();
    if (conversation && manager.me.ownsCall(conversation.call)) showDocuments(manager, conversation);
  }

  #askForAudio(context: CConversationContext, { call }: CConversation, join: Join, place: ConferencePlace): void {
    const { id, manager, audioFsm } = context;
    const { conferences, server } = manager.library;
    const { videoRequested, localVideoHandle, remoteVideoHandle } = join;
    const { phone = '', isElsewhere, hasVideo } = place;
    Object.assign(context, { videoRequested, localVideoHandle, remoteVideoHandle });
    if (hasVideo) context.joinConfWithVideoCapabilityForPyxUser = true;
    audioFsm.ev_makeCall([recipient(ownParty(manager))], isElsewhere);
    if (!isElsewhere) context.joinConferenceRequested = true;
    const conference = conferences.conferenceById[id];
    const { subject = '' } = call;
    const args = { callid: id, subject, vanity: '', call_type: 'audio', phone, privs: '' };
    const ask = () => {
      if (conference) conference.join('audio', phone);
      else server.send(undefined, undefined, 'join_bix_conference', args);
    };
    this.#asked = { callId: id, ask, since: Date.now() };
    ask();
  }

  // The device for the video

  @operation('params')
  startStackSIPWithDedicatedVideoSIPDevice(params: Join): void {
    const { manager } = this;
    // Only one conference can be shown: another one that waits has failed.
    if (this.#waiting) this.#tellFailure(this.#waiting);
    this.#stopWaiting();
    const softphone = softphoneOf(manager);
    const { isPyx, local } = manager.me;
    if (!softphone || !isPyx) {
      this.#giveUp(params);
      return;
    }
    if (softphone.localDeviceNumber) stopSoftphone(manager);
    softphone.retreiveDMForVideoSipDeviceForJoinConf_PYX_User(VIDEO_DEVICE + local.mainDevice);
    this.#waiting = params;
    const goOn = () => {
      this.#waiting = undefined;
      this.joinConference(params);
    };
    this.#registration.begin(LONGEST_REGISTRATION, goOn, () => this.#giveUp(params));
  }

  #giveUp(join: Join): void {
    this.#tellFailure(join);
    this.#stopWaiting();
    endVideoDevice(this.manager);
  }

  #tellFailure(join: Join): void {
    const { manager } = this;
    const { requestId } = join;
    const cause = 'FAILED_TO_ALLOCATED_VIDEO_SIP_DEVICE';
    manager.announce('onComMg_dialingFailure', [{ requestId, cause }]);
    const comment = 'Error while trying to activate Video Dedicated SIP device for PYX User';
    manager.report(CCOMMONError.getNewInstance(), { comment, ...originOf(join) });
  }

  #stopWaiting(): void {
    this.#registration.end();
    this.#waiting = undefined;
  }
}

/** The request that has led here, for an error record. */
function originOf({ confId: callId, requestId, videoRequested }: Join) {
  return { calledApi: videoRequested ? 'joinMeetingWithVideo' : 'joinMeetingWithAudio', callId, requestId };
}
