import { clear, keyedRecord } from '../../infrastructure/data';
import type { CCoreLibrary } from '../../infrastructure/library';
import { CManager } from '../manager';
import { PendingRequests } from '../pendingRequests';
import type { CQOR } from '../qor';
import type { CConversationContext } from './context';
import { type CallbackWish, EVENTS, eventLine } from './events';
import { Me } from './me';
import type { PendingMessage } from './messages/sending';
import type { CGSMConversationContext, CLocalSIPConversationContext } from './records';

type Events = typeof EVENTS;

/** What the user wants of a conference into which he comes. */
export interface Join {
  /** The conference's call id. */
  readonly confId?: string;
  readonly requestId?: string;
  readonly videoRequested?: 'requested';
  /** The host's windows. */
  readonly localVideoHandle?: unknown;
  readonly remoteVideoHandle?: unknown;
  /** The number at which the conference calls the user, in place of his own. */
  readonly phoneNumberToUse?: string;
  /** He has just come into the conference's messages, and his audio is next. */
  readonly IM_media_just_joined?: boolean;
  /** When he has asked to join, in milliseconds. After a short break of the connection the joining goes on. */
  readonly since?: number;
}

/** A conference that is joined as soon as its messages are there. */
export interface PendingJoin extends Omit<Join, 'confId'> {
  /** -1 while no conference waits. */
  readonly confId: string | -1;
  readonly since: number;
}

export const NO_JOIN: PendingJoin = { confId: -1, since: 0 };

/** What the communication manager knows, and the bus by which its parts tell the host. Both exist before the parts. */
export abstract class CommunicationState extends CManager<Events> {
  readonly MEDIA_TYPE_VIDEO = 2;
  readonly MEDIA_TYPE_AUDIOVIDEO = 3;
  /** For the front end that runs under tests. */
  unitTestFinished = false;
  /** By server call id. */
  readonly conversationContexts = keyedRecord<CConversationContext>();
  /** Video calls that the host has asked for and that the softphone hasn't begun yet, by request id. */
  readonly preConversationContexts = keyedRecord<{ videoRequested: 'askedByUI' }>();
  /** Closing records (`closing.ts`), by call id or by the id of the request that creates the call. */
  readonly postConversationContexts = keyedRecord<{ newConvEventToBeClosed: boolean }>();
  /** The SIP UUIDs that the user's calls had first, by the exchange's reference. */
  readonly callUUIDMap = keyedRecord<string>();
  gsmContext: CGSMConversationContext | undefined;
  /** The softphone's sessions, by their ids. */
  readonly sipContextsStorage = keyedRecord<CLocalSIPConversationContext>();
  paramsForJoinConf = NO_JOIN;
  /** The request id or reference of the last call that the exchange has taken on, until the session server has told of it. */
  ZUKMakeCall_RequestId: string | undefined;
  /** The last call that the exchange has placed. The host may know it by either name when the user hangs up. */
  placedCall: { readonly requestId: string | undefined; readonly callRef: string } | undefined;
  /** The user answers calls on his desk phone from here. */
  isRCCActivated = false;
  /** Calls are placed from the device that the user has chosen for it, and not from the phone itself. */
  isDialFromActivated = false;
  /** The user has been connected to the session server since he signed in. */
  QADConnectionHasBeenDone = false;
  readonly pending_sendIM = new PendingRequests<PendingMessage>(this);
  /** The wishes to be called back that the host knows. Each keeps its first key, though more becomes known of the person. */
  readonly comMgr_callbackRequestsList = keyedRecord<CallbackWish>();
  readonly me: Me;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'communicationManager', EVENTS);
    this.me = new Me(root, library);
  }

  protected override forgetUser(): void {
    for (const context of Object.values(this.conversationContexts)) {
      context.unsubscribeAll();
      clearTimeout(context.thirdPccMakeCallWatchDogIdentifier);
    }
    const { conversationContexts, preConversationContexts, postConversationContexts } = this;
    const records = [conversationContexts, preConversationContexts, postConversationContexts, this.callUUIDMap];
    for (const record of [...records, this.sipContextsStorage, this.comMgr_callbackRequestsList]) clear(record);
    this.pending_sendIM.forget();
    // The phone's cellular call goes on, and is nobody's call at the server now.
    if (this.gsmContext) Object.assign(this.gsmContext, { callId: undefined, isPrivate: true });
    this.paramsForJoinConf = NO_JOIN;
    this.ZUKMakeCall_RequestId = undefined;
    this.placedCall = undefined;
    this.QADConnectionHasBeenDone = false;
  }

  protected override describeEvent(event: string, [info]: readonly unknown[]): string {
    return eventLine(event, info);
  }
}
