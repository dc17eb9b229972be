import type { KeyedRecord } from '../../infrastructure/data';
import { keyedRecord } from '../../infrastructure/data';
import { randomIntFromInterval } from '../../infrastructure/utils';

type SipState = 'SIP_dialingInProgress' | 'SIP_incoming' | 'SIP_ringing' | 'SIP_Connected' | 'SIP_held';

/** A session of the phone's own softphone. */
export class CLocalSIPConversationContext {
  /** The softphone's id of it. */
  readonly SIPSessionId: string;
  /** The server's legs bear it too. */
  UniqueCallUUId: string;
  /** The server call that it carries, or -1. */
  QadSessionId: string | -1 = -1;
  state: SipState;
  videoActivated = false;
  sipRemotePartyNumber = '';
  callerIsUsingAnonymousMode = false;
  /** The host has been told of it as a communication of its own. */
  connectedEventsAlreadySent = false;
  /** It runs without a server call. */
  SipOnlyMode = false;
  /** The host shows that it rings, as a call of its own. */
  isOffered = false;
  beeingReplacedSoonByAnotherSipSession = false;
  /** The softphone doesn't know it any more: it isn't linked again. */
  zombiStatus = false;
  /** Somebody called the user's manager. */
  sip_managerAssistantCase = false;
  /** The host placed it as a video call. */
  videoRequestedByUI = false;
  /** The server ended the ringing, and the softphone goes on with it. */
  inviteSipClosedByQAD = false;
  readonly sipCapabilities: { answer?: boolean; drop?: boolean; sendDtmf?: boolean } = {};
  readonly pyx_correlation: {
    /** The server calls that it can't carry. */
    readonly excludeList: KeyedRecord<true>;
    /** The host shows the server call's notice already. */
    doNotOpenToastInSipOnly: boolean;
  } = { excludeList: keyedRecord(), doNotOpenToastInSipOnly: false };
  /** Its microphone is closed. */
  isMuted = false;
  /** The user has closed it before the server told of his call. */
  isMutedAhead = false;
  /** It stays behind a server call that has a session id of its own for the host. */
  physicalSessionHiddenToUI = false;
  /** It carries the video of a conference and nothing else. */
  usedForCT_UserVideoFeatures = false;
  /** The user changes his device: it is answered by itself. */
  declare switchOperation?: boolean;
  /** The number of the user's manager, who was called. */
  declare initialCalled?: string;
  declare videoRequested?: 'inprogress' | 'askedFromDistant';
  /** The request that has placed the call. */
  declare createdBy?: string;
  /** Of the request for a video call or for more media: its failure is reported under it. */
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
  /** The other party's number, or "anonymous" for a call that nobody has seen ring. */
  readonly number: string;
  /** As it was first seen. */
  readonly callState: 'incoming' | 'connected';
  /** The server call that it carries. */
  callId: string | undefined;
  /** Somebody speaks on it. */
  isConnected: boolean;
  /** The host shows it as a call of its own. */
  isShown = false;
  /** It has nothing to do with the server call in which the user is on his mobile. */
  isPrivate = false;

  constructor(number: string, callState: 'incoming' | 'connected') {
    this.number = number;
    this.callState = callState;
    this.isConnected = callState === 'connected';
  }
}
