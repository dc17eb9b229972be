import { logger } from '../../../infrastructure/logging';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { isOnMobile } from '../devices';
import { CGSMConversationContext } from '../records';
import { serverlessRights, showServerlessCall, strangerOf } from './serverlessCalls';

interface CellularEvent {
  readonly state: string;
  /** Nothing when the other party hides it. */
  readonly number?: string;
}

const HIDDEN = 'anonymous';

/** The phone's own cellular call: the line of a server call, or a private one. */
export class CellularCall extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { traits, nativeInterface } = manager.root;
    if (!traits.hasCellularCalls) return;
    const follow = manager.handler('onNativeInterface_GSMEvent', (event: CellularEvent) => this.#follow(event));
    nativeInterface.subscribe(manager, 'onNativeInterface_GSMEvent', follow);
  }

  #follow({ state, number }: CellularEvent): void {
    logger.info(this.logCategory, `The cellular call with ${number} is ${state}`);
    if (state === 'incoming') this.#ring(number || HIDDEN);
    else if (state === 'connected') this.#connect();
    else if (state === 'disconnected') this.#end();
  }

  #ring(number: string): void {
    const { manager } = this;
    this.#replace(manager.gsmContext);
    const cellular = this.#begin(number, 'incoming');
    const { gsmId } = cellular;
    const contexts = Object.values(manager.conversationContexts);
    const waiting = contexts.find(({ audioFsm }) => audioFsm.current === 'IncomingRingInProgress');
    if (!waiting) {
      cellular.isShown = true;
      const callerInfo = { ...strangerOf(number), isAnonymous: false };
      const capabilities = serverlessRights(true);
      manager.announce('onComMg_audioMediaInvitation', [{ callerInfo, capabilities, participants: [], gsmId }]);
      return;
    }
    const leg = waiting.conversation?.call.getMyLeg('audio');
    if (!leg) {
      const text = 'audioFsm is IncomingRingInProgress but there is no leg audio for local user, callId= ';
      logger.warn(this.logCategory, `${text}${waiting.id} !`);
      return;
    }
    carry(cellular, waiting);
    waiting.audioFsm.ev_sip_ringing(leg.creator);
  }

  /** A cellular call that begins while the user is on his mobile in a server call has nothing to do with that one. */
  #begin(number: string, state: CGSMConversationContext['callState']): CGSMConversationContext {
    const { manager } = this;
    const cellular = new CGSMConversationContext(number, state);
    cellular.isPrivate = Object.values(manager.conversationContexts).some(
      (context) => !context.gsmId && /^(Conversation|Hold)$/.test(context.MDWCallState) && isOnMobile(context),
    );
    manager.gsmContext = cellular;
    return cellular;
  }

  /** The phone hasn't told the former call's end. The host still shows it, if the user has spoken in it and it was private. */
  #replace(former: CGSMConversationContext | undefined): void {
    if (!former) return;
    const { callState, number, isConnected, gsmId, callId } = former;
    const line = 'GSM Event incoming while another GSM context is already opened !! old GSM Context: ';
    logger.warn(this.logCategory, `${line} State=${callState} Number=${number}`);
    const { manager } = this;
    if (isConnected && !manager.getConversationContext(callId)) manager.sendOnCloseCommunicationEvent('', 0, gsmId);
  }

  #connect(): void {
    const { manager } = this;
    const cellular = manager.gsmContext ?? this.#begin(HIDDEN, 'connected');
    cellular.isConnected = true;
    if (manager.getConversationContext(cellular.callId)) return;
    const contexts = Object.values(manager.conversationContexts);
    const carried = contexts.find((context) => context.callMediaAlreadyOpened && takeConnectedLine(context));
    if (carried) {
      manager.sendOnUpdateCommunication(carried.id, carried.MDWCallState);
      return;
    }
    cellular.isShown = true;
    const { participantManager } = manager.root;
    const remoteParty = participantManager.serializeParticipant(participantManager.party(cellular.number));
    showServerlessCall(manager, { gsmId: cellular.gsmId, newcomers: [remoteParty, manager.me.json], remoteParty });
  }

  #end(): void {
    const { manager } = this;
    const { gsmId, callId } = manager.gsmContext ?? {};
    manager.gsmContext = undefined;
    if (!gsmId) return;
    const context = manager.getConversationContext(callId);
    if (!context) {
      closeAlone(manager, gsmId);
      return;
    }
    if (context.gsmId !== gsmId) {
      logger.info(this.logCategory, `GSM_disconnected ignored ConversationContext gsmId= ${context.gsmId}`);
      return;
    }
    context.gsmId = undefined;
    const { id, audioFsm, conversation, SIPSessionId } = context;
    // The softphone may go on ringing for the same call.
    const isRinging = manager.getSipContext(SIPSessionId)?.state === 'SIP_incoming';
    if (audioFsm.current === 'IncomingRing' && !isRinging) manager.closeCallToastNotification(id);
    if (audioFsm.current !== 'Conversation' || !conversation) return;
    if (conversation.call.getMyLeg('audio')) manager.sendOnUpdateCommunication(id, 'Conversation');
    else audioFsm.ev_dropped();
  }
}

/** Ends a cellular call that the host shows as a call of its own. */
function closeAlone(manager: CCommunicationManager, gsmId: number): void {
  manager.closeCallToastNotification('', '', gsmId);
  manager.sendOnCloseCommunicationEvent('', 0, gsmId);
}

/** The cellular call is the line of a server call from now on. */
export function carry(cellular: CGSMConversationContext, context: CConversationContext): void {
  cellular.callId = context.id;
  context.gsmId = cellular.gsmId;
}

/** Makes the ringing cellular call this call's line, unless it is another call's, or may ring for an earlier one. */
export function takeRingingLine(context: CConversationContext): boolean {
  const { manager } = context;
  const { gsmContext } = manager;
  const carried = manager.getConversationContext(gsmContext?.callId);
  if (!gsmContext || gsmContext.isConnected || (carried && carried !== context)) return false;
  const isRinging = ({ audioFsm, gsmId }: CConversationContext) => !gsmId && /^IncomingRing/.test(audioFsm.current);
  if (Object.values(manager.conversationContexts).some(isRinging)) return false;
  carry(gsmContext, context);
  return true;
}

/**
 * Makes the connected cellular call the line of a server call in which the user is on his mobile. True when it becomes so now.
 * The host is then to show the cellular call by itself no longer. It is told so here, unless `isNamedNext`: the next event of
 * the server call has the `gsmId`.
 */
export function takeConnectedLine(context: CConversationContext, isNamedNext = false): boolean {
  const { manager } = context;
  const { gsmContext } = manager;
  if (!gsmContext?.isConnected || gsmContext.isPrivate || context.gsmId || !isOnMobile(context)) return false;
  if (manager.getConversationContext(gsmContext.callId)) return false;
  if (gsmContext.isShown && !isNamedNext) closeAlone(manager, gsmContext.gsmId);
  gsmContext.isShown = false;
  carry(gsmContext, context);
  return true;
}

/** A call or a move begins that has nothing to do with the cellular call in which the user talks. */
export function keepCellularCallPrivate({ gsmContext }: CCommunicationManager): void {
  if (gsmContext?.isConnected) gsmContext.isPrivate = true;
}
