import { type KeyedRecord, keyedRecord } from '../../infrastructure/data';
import { type CEventDispatcher, CUnsubscribeAll, type EventTuples } from '../../infrastructure/events';
import { logger } from '../../infrastructure/logging';
import type { CCall, CCallLeg, CConversation } from '../../infrastructure/model/conversation';
import { type Failure, guard, listener, operation } from '../../infrastructure/operation';
import type { Party } from '../identity';
import type { PresentationInfo } from '../presentationManager';
import type { CCommunicationManager } from '.';
import { type AudioState, audioMachine, type EntryAction } from './audio/audioMachine';
import { AUDIO_STATES, type Entered } from './audio/audioStates';
import { followAudio } from './audio/audioUpdates';
import { updateCommunication, updateRecording } from './callUpdate';
import { type CallState, eventLine, type InvitationCapabilities, type MediasStatus, type OpenMedia } from './events';
import { Capabilities } from './host/capabilities';
import { evaluateCapabilities, evaluateIMEscalation } from './host/dynamicCapabilities';
import {
  addStatus,
  type ParticipantStatus,
  type StatusInformation,
  serializeStatus,
  updateStatuses,
} from './host/participantStatus';
import { takeMessage, tellTyping } from './messages/messages';
import { callFailed, messageFailed } from './serverErrors';
import { keepCellularCallPrivate } from './softphone/cellularCall';
import { carriedByPhone } from './softphone/sipLink';

/** What the host has been told of a communication, beyond its media. */
interface CommunicationInformations {
  /** Nobody fills it. */
  callId: string;
  owner?: string;
  subject?: string;
  lecture_mode?: boolean | '';
  bix_conference?: boolean | '';
  meetingRecordingOnGoing: boolean;
  recording: boolean;
}

/**
 * What the user has in one server call: everything that the host has been told of it, and how his audio in it stands. It
 * lives as long as the call's conversation, over several calls in it.
 */
export class CConversationContext extends CUnsubscribeAll {
  /** The server call id. */
  readonly id: string;
  /** The exchange's reference of the call that this one continues. */
  previousCallId: string | undefined;

  // What the host knows
  /** The participants of whom the host has been told, by user id, or by number where they have none. */
  readonly eventParticipantAddedAlreadySent = keyedRecord<true>();
  event_onComMg_newCommunication_AlreadySent = false;
  /** The host has heard what `communicationInformations` says, since it was told of the communication. */
  hasToldInformations = false;
  callMediaAlreadyOpened = false;
  sipCallIdLinkageAlreadySent = false;
  /** The request under which "onComMg_IMSessionCreated" is still to be sent. */
  IMSessionCreatedEventToBeSent: string | undefined;
  MDWCallState: CallState = 'Idle';
  /** The device that the user is on. */
  connectedDevice: string | undefined;
  /** How the call has come to him, "PICKED_UP" or "FORWARDED", and the number that was called first. */
  cause: string | undefined;
  initialCalled: string | undefined;
  /** What the user can do with the ringing call, as the host's notice shows it. */
  previousCapabilitiesIntoMediaInvitation: Partial<InvitationCapabilities> = {};
  /** The softphone rings no longer for the call, and the host has closed the notice. The server may tell of the end only later. */
  hasFallenSilent = false;
  /** The host has heard from the softphone that he talks, and of no `MDWCallState` since. */
  isShownTalking = false;
  readonly mediasStatus: Required<MediasStatus> = {
    audio: false,
    video: false,
    im: false,
    presentation: false,
    sharing: false,
  };
  /** By the key that `getParticipantStatusId` gives. */
  readonly participantsStatus = keyedRecord<ParticipantStatus>();
  readonly localParticipantCapabilities = new Capabilities();
  readonly communicationInformations: CommunicationInformations = {
    callId: '',
    owner: '',
    subject: '',
    lecture_mode: '',
    bix_conference: '',
    meetingRecordingOnGoing: false,
    recording: false,
  };
  /** The presentation's latest event, for the user when he comes back into the messages. */
  presentationInfo: PresentationInfo | undefined;
  /** The host has been told of a presentation since the user has come. */
  isPresentationShown = false;
  /** The user has left, whoever owns the conference: when he comes back, the host hears of everything anew. */
  ownerHasLeftItsConf = false;

  // What carries the call
  /** The softphone's session: ask `softphone/sipLink.ts` what it means. */
  SIPSessionId: string | undefined;
  /** The phone's cellular call. */
  gsmId: number | undefined;
  /** The state of each of the user's devices, in the server's words. */
  readonly mapOfDevicesStates = keyedRecord<string>();
  /**
   * The user has hung up on the softphone, and the server may not hear of it. A break of the connection makes a
   * "HangUpMustBeDone" of it: the call is ended once more at the next connection.
   */
  hangUpUsingTamsa: 'none' | 'hangUpShouldBeDone' | 'HangUpMustBeDone' = 'none';
  /** The user logs out, and the softphone has hung up in the call: it ends for the host when he is logged out. */
  endsWithLogout = false;
  /** "disconnected" from a break of the connection until it is known whether the call still lives. */
  tag: 'connected' | 'disconnected' | undefined;
  /** The ids of sessions that don't count for the call, such as the one in which the server first called the user. */
  sipContextExcluded: KeyedRecord<true> = keyedRecord();
  readonly pyxCorrelation: { realSIPSessionId?: string } = {};
  /** The held session of a conference of three that the softphone holds together. */
  sipSessionInHold_CaseOfPyxConfWithQUIBEL: string | undefined;
  /** The softphone has replaced the call's session by another one. */
  session_changed: boolean | undefined;
  managerAssistantCase = false;
  nomadicGSMChannelOpened = false;

  // What has been asked
  firstCalled_userId: string | undefined;
  /** How far a request for video has come, or the id of the softphone's session in which it goes on. */
  videoRequested: 'requested' | 'inprogress' | 'askedFromDistant' | (string & {}) | undefined;
  /** The host's windows. */
  localVideoHandle: unknown;
  remoteVideoHandle: unknown;
  /** The id of the request for video. */
  requestId: string | undefined;
  firstVideoLegRemoved: boolean | undefined;
  addAudioRequested = false;
  /** The user has hung up a call that the server was still to place: when, in milliseconds, and his leg if it has come. */
  callGivenUp: { readonly since: number; legId?: string } | undefined;
  joinConferenceRequested = false;
  joinConfWithVideoCapabilityForPyxUser = false;
  automaticAnwserCallForJoinConfRequestIsOnGoing = false;
  divertToLocalDeviceIsRequested_PleaseAutoAnswerCall = false;
  /** The user is called, and his notice waits for the caller's leg. */
  readyToOpenRCCToastASAP_audioLegOfCallerIsReceived = false;
  /** The messages are closed in a moment, since nobody has used them. */
  closesMessages = false;
  /** The id of the leg with which he views an application, if he leaves the messages when it ends. Else -1. */
  IMLegToReleaseWhenThisViewerLegIsReleased: string | -1 = -1;
  thirdPccMakeCallWatchDogIdentifier: ReturnType<typeof setTimeout> | undefined;

  readonly audioFsm = audioMachine();
  audioFsmPreviousState: AudioState | undefined;
  /** The constructor defines the manager so that copies of a context and log lines leave it out. */
  declare readonly manager: CCommunicationManager;

  constructor(manager: CCommunicationManager, { id, call, IMs }: CConversation) {
    super();
    Object.defineProperty(this, 'manager', { value: manager });
    this.id = id;
    for (const [name, action] of Object.entries(AUDIO_STATES)) {
      const enter: EntryAction = (event, from, to, ...brought) => {
        logger.debug(this.logCategory, `${id} : ${event} leads from ${from} to ${to}`);
        const entered: Entered = { event, from, before: this.audioFsmPreviousState };
        this.audioFsmPreviousState = from;
        // A running cellular call has no part in a call that begins. But it may carry a call in which the user talks already,
        // and of which the server tells only now.
        if (from === 'Idle' && to !== 'Conversation') keepCellularCallPrivate(manager);
        (action as (...args: unknown[]) => void)(this, entered, ...brought);
      };
      this.audioFsm[name as keyof typeof AUDIO_STATES] = guard(this, name, enter, REPORTED);
    }
    const hear = <E extends EventTuples<E>, K extends keyof E & string>(
      bus: CEventDispatcher<E>,
      event: K,
      step: (...args: E[K]) => void,
    ) => bus.subscribe(this, event, listener(this, event, step, REPORTED));
    hear(call, 'onError', (error, params) => callFailed(this, error, params));
    hear(call, 'onCallUpdate', (_call, legs) => updateCommunication(this, call, legs));
    hear(IMs, 'onIM', (im) => takeMessage(this, im));
    hear(IMs, 'onUserTyping', (_from, typing, userid) => tellTyping(this, typing, userid));
    hear(IMs, 'onError', (error, params) => messageFailed(this, error, params));
  }

  get logCategory(): string {
    return this.manager.logCategory;
  }

  operationFailed(failure: Failure): void {
    this.manager.operationFailed(failure, { reporter: this });
  }

  /** Nothing once the conversation has ended. */
  get conversation(): CConversation | undefined {
    return this.manager.library.conversations.getConversation(this.id);
  }

  /** The payload of "onComMg_updateMedia". */
  mediaInfo(): OpenMedia {
    return { callId: this.id, mediasStatus: { ...this.mediasStatus }, localSipUsed: carriedByPhone(this) };
  }

  /** Whether the communication stays open when the user's audio ends: he writes there, or shares or views an application. */
  get goesOnWithoutAudio(): boolean {
    return this.mediasStatus.im || this.mediasStatus.sharing;
  }

  /** Tells the host which media are open. A tag tells in the log which place has called. */
  announceMedia(tag = '', more?: Partial<OpenMedia>): void {
    const info = { ...this.mediaInfo(), ...more };
    this.manager.announce('onComMg_updateMedia', [info], () => eventLine(`onComMg_updateMedia${tag}`, info));
  }

  /** Tells the host that the communication has begun, unless the host shows it already. */
  announceCommunication(more?: { previousCallId?: string; requestId?: string }): void {
    if (this.event_onComMg_newCommunication_AlreadySent) return;
    this.manager.announce('onComMg_newCommunication', [{ callId: this.id, ...more }]);
    this.event_onComMg_newCommunication_AlreadySent = true;
    this.hasToldInformations = false;
  }

  /** Tells the host what the user can do. */
  announceCapabilities(tag = '', capabilities = this.localParticipantCapabilities.snapshot()): void {
    const info = { callId: this.id, capabilities };
    const name = 'onComMg_localParticipantCapabilities';
    this.manager.announce(name, [info], () => eventLine(`${name}${tag}`, info));
  }

  /** Whether the user has placed the call. Nobody knows while he has no audio in it. */
  @operation()
  isLocalUserTheCaller(): boolean | undefined {
    const call = this.conversation?.call;
    const state = call?.['jeb.callData.state'];
    if (state === 'DIALING' || state === 'RINGING_OUTGOING') return true;
    if (state === 'RINGING_INCOMING') return false;
    const leg = call?.getMyLeg('audio');
    if (!leg) return undefined;
    const { me } = this.manager;
    if (!leg.creator) return me.ownsCall(call);
    return me.isLogin(leg.creator) && leg.join_method !== 'click_in';
  }

  /** Whether the front end has a SIP stack. The device makes no difference. */
  @operation({ names: ['deviceNumber'], answer: false })
  isLocalSIPDeviceUsed(_deviceNumber?: string): boolean {
    return this.manager.root.isApplicationWithStackSip();
  }

  /** Lets the user's audio follow an update of the call. The legs are those that have changed, or all that it has. */
  @operation('call', 'legs')
  generateEventForAudioFSM(call: CCall, legs: readonly CCallLeg[]): void {
    followAudio(this, call, legs);
  }

  /** Gives the participant's status, made if need be. Nothing while his user id isn't known: it comes later then. */
  @operation('participant')
  addNewParticipantStatus(participant: Party): ParticipantStatus | undefined {
    return addStatus(this, participant);
  }

  @operation('userid')
  serializeParticipantStatus(userid: string | undefined): Partial<StatusInformation> | undefined {
    return serializeStatus(this, userid);
  }

  /** Takes the participants' status from legs: those that have changed, or all. */
  @operation('call', 'legs')
  checkParticipantsStatusChange(call: CCall, legs: readonly CCallLeg[] | KeyedRecord<CCallLeg>): void {
    updateStatuses(this, call, Object.values(legs));
  }

  @operation('call')
  checkRecordingStatusChange(call: CCall): void {
    updateRecording(this, call);
  }

  /** Works out anew what the user can do, and tells the host of a change. */
  @operation('call', 'legs')
  checkDynamicCapabilitiesChange(call: CCall, _legs?: readonly CCallLeg[] | KeyedRecord<CCallLeg>): void {
    evaluateCapabilities(this, call);
  }

  @operation('call')
  manageDynamicCapabilityAbleToMakeIMEscalation(call: CCall | undefined): void {
    evaluateIMEscalation(this, call);
  }
}

const REPORTED = { report: 'event' } as const;
