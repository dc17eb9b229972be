import type { KeyedRecord } from '../../infrastructure/data';
import { keyedRecord } from '../../infrastructure/data';
import { randomIntFromInterval } from '../../infrastructure/utils';

type SipState = 'SIP_dialingInProgress' | 'SIP_incoming' | 'SIP_ringing' | 'SIP_Connected' | 'SIP_held';

/** A session of the phone's own softphone. */
export class CLocalSIPConversationContext {
  /** The softphone's id of the session. */
  readonly SIPSessionId: string;
  /** The call's SIP UUID, which the server's legs bear, too. */
  UniqueCallUUId: string;
  /** The id of the server call that the session carries, or -1. */
  QadSessionId: string | -1 = -1;
  state: SipState;
  videoActivated = false;
  sipRemotePartyNumber = '';
  callerIsUsingAnonymousMode = false;
  /** The host has been told of the session as a communication of its own. */
  connectedEventsAlreadySent = false;
  /** The softphone has dialled. It hasn't where the server places the user's call: that rings on his phone first. */
  isDialled = false;
  /** The session runs without a server call. */
  SipOnlyMode = false;
  /** The host shows the ringing session as a call of its own. */
  isOffered = false;
  beeingReplacedSoonByAnotherSipSession = false;
  /** The softphone doesn't know the session any more: no call is linked to it again. */
  zombiStatus = false;
  /** Somebody has called the user's manager, and the user gets the call. */
  sip_managerAssistantCase = false;
  /** The host has asked for a video call. */
  videoRequestedByUI = false;
  /** For the server the call rings no longer, for the softphone it still does. */
  inviteSipClosedByQAD = false;
  readonly sipCapabilities: { answer?: boolean; drop?: boolean; sendDtmf?: boolean } = {};
  readonly pyx_correlation: {
    /** The ids of the server calls that the session can't carry. */
    readonly excludeList: KeyedRecord<true>;
    /** The host shows the server call's notice already. */
    doNotOpenToastInSipOnly: boolean;
  } = { excludeList: keyedRecord(), doNotOpenToastInSipOnly: false };
  /** The session's microphone is closed. */
  isMuted = false;
  /** The user has muted himself before the server told of his call. */
  isMutedAhead = false;
  /** The host doesn't see the session: it knows the server call by a made-up session id (`softphone/sipLink.ts`). */
  physicalSessionHiddenToUI = false;
  /** The session is there for a conference that the user has joined with video. */
  usedForCT_UserVideoFeatures = false;
  /** The user moves his call to the phone: the session is answered by itself. */
  declare switchOperation?: boolean;
  /** The number of the user's manager, who was called. */
  declare initialCalled?: string;
  declare videoRequested?: 'inprogress' | 'askedFromDistant';
  /** The id of the request that has placed the call, where one is known. */
  declare createdBy?: string;
  /** The id of the request for a video call, under which its failure is reported. */
  declare requestId?: string;
  declare firstVideoLegRemoved?: boolean;

  constructor(sipSessionId: string, callUUID: string, state: SipState) {
    this.SIPSessionId = sipSessionId;
    this.UniqueCallUUId = callUUID;
    this.state = state;
  }
}

/** The phone's one cellular call. */
export class CGSMConversationContext {
  readonly gsmId = randomIntFromInterval(1, 1_000_000_000);
  /** The other party's number, or "anonymous" where the phone hasn't told it. */
  readonly number: string;
  /** The call's state when the phone first told of it. */
  readonly callState: 'incoming' | 'connected';
  /** The id of the server call that the cellular call carries. */
  callId: string | undefined;
  /** The call has been answered. */
  isConnected: boolean;
  /** The host shows the cellular call as a call of its own. */
  isShown = false;
  /** The cellular call has nothing to do with the server call in which the user is on his mobile. */
  isPrivate = false;

  constructor(number: string, callState: 'incoming' | 'connected') {
    this.number = number;
    this.callState = callState;
    this.isConnected = callState === 'connected';
  }
}
