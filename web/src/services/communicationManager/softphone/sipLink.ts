import { clear } from '../../../infrastructure/data';
import { VIRTUAL_SIP_SESSION } from '../../../infrastructure/ids';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import type { CLocalSIPConversationContext } from '../records';

/*
 * The link between a server call and the session of the phone's softphone that carries it: the context's `SIPSessionId`
 * and the session record's `QadSessionId`. Only these functions write it, and they tell what it means:
 *
 *   nothing                the phone's softphone has no part in the call
 *   SIP_NOT_YET_DEFINED    it has, and its session isn't known yet
 *   "SIP_MdwSession_…"     made up here, for a call that the server shows on the desk phone: the softphone's own session
 *                          stands in `pyxCorrelation.realSIPSessionId`
 *   any other              the softphone's own id. Its record may be gone: `manager.getSipContext` gives it
 */
export const SIP_NOT_YET_DEFINED = 'NotYetDefined';

type Linked = Pick<CConversationContext, 'SIPSessionId'>;

/** The flag `localSipUsed` of the events. */
export function carriedByPhone({ SIPSessionId }: Linked): boolean {
  return !!SIPSessionId;
}

export function hasSession({ SIPSessionId }: Linked): boolean {
  return !!SIPSessionId && SIPSessionId !== SIP_NOT_YET_DEFINED;
}

/** The session that has the call, be it a made-up one. */
export function sessionOf(context: Linked | undefined): string | undefined {
  return context && hasSession(context) ? context.SIPSessionId : undefined;
}

/** The session that the softphone takes commands for. */
export function softphoneSession(context: Linked): string | undefined {
  const session = sessionOf(context);
  return session?.startsWith(VIRTUAL_SIP_SESSION) ? undefined : session;
}

/** The softphone's own session behind a made-up one. It carries all calls of the user's desk phone. */
export function hiddenSession(context: CConversationContext): string | undefined {
  const isHidden = hasSession(context) && !softphoneSession(context);
  return isHidden && context.manager.isNomadic_sipModeCurrentlyUsed()
    ? context.pyxCorrelation.realSIPSessionId
    : undefined;
}

/** The softphone's own session that carries the call, also behind a made-up one. */
export function ownSession(context: CConversationContext): string | undefined {
  return softphoneSession(context) ?? hiddenSession(context);
}

/**
 * Links the call to the session that carries it, where one is found, and gives that session. A call that has gone on under
 * another id may end with it.
 */
export function linkSession({ id, manager }: CConversationContext): string | undefined {
  return manager.root.isApplicationWithStackSip() ? manager.associateConvContextWithSipContext(id) : undefined;
}

/** Links a call that has no session yet, and gives the session. Nothing for a call that has its session already. */
export function linkMissingSession(context: CConversationContext): string | undefined {
  return hasSession(context) ? undefined : linkSession(context);
}

/** Links the call to a session, and leaves the session's record as it is. The host hears of a new link again. */
export function relink(context: CConversationContext, sipSessionId: string | undefined): void {
  if (context.SIPSessionId === sipSessionId) return;
  context.SIPSessionId = sipSessionId;
  context.sipCallIdLinkageAlreadySent = false;
}

export function linkBothWays(context: CConversationContext, record: CLocalSIPConversationContext): void {
  relink(context, record.SIPSessionId);
  record.QadSessionId = context.id;
  // If the call ends and the session goes on, the exchange has joined it to another call, which may be any.
  clear(record.pyx_correlation.excludeList);
}

/** The call is to have a session that nobody knows yet. */
export function awaitSession(context: CConversationContext): void {
  context.SIPSessionId = SIP_NOT_YET_DEFINED;
}

/** The call has no session any more, and the host needn't be told. */
export function unlink(context: CConversationContext): void {
  dropSession(context);
  forgetTold(context);
}

/** The call loses its session. Where the host knows the link, `tellUnlinked` tells it afterwards. */
export function dropSession(context: CConversationContext): void {
  context.SIPSessionId = undefined;
}

/** The session carries this server call, whatever the call is linked to. */
export function bindSession(record: CLocalSIPConversationContext, callId: string): void {
  record.QadSessionId = callId;
}

/** The session may carry another server call. */
export function freeSession(record: CLocalSIPConversationContext): void {
  record.QadSessionId = -1;
}

/** The host knows the link, or is to hear of it anew. */
export function markTold(context: CConversationContext): void {
  context.sipCallIdLinkageAlreadySent = true;
}
export function forgetTold(context: CConversationContext): void {
  context.sipCallIdLinkageAlreadySent = false;
}

/** Tells the host that the link has gone, where it was told of it. */
export function tellUnlinked(context: CConversationContext): void {
  if (!context.sipCallIdLinkageAlreadySent) return;
  context.sipCallIdLinkageAlreadySent = false;
  context.manager.announce('onComMg_sipCallIdLinkage', [{ callId: context.id, sipSessionId: '-1' }]);
}

/** The user has hung up while the server couldn't hear of it. For him the call is over: it takes no other session. */
export function isHungUp(context: CConversationContext): boolean {
  return context.hangUpUsingTamsa === 'HangUpMustBeDone' && !hasSession(context);
}

/** The softphone's sessions, without those that it has forgotten. */
export function livingSessions({ sipContextsStorage }: CCommunicationManager): CLocalSIPConversationContext[] {
  return Object.values(sipContextsStorage).filter(({ zombiStatus }) => !zombiStatus);
}

/** Somebody talks on the softphone. */
export function isSoftphoneBusy(manager: CCommunicationManager): boolean {
  manager.makeAuditOfMapOfSipContexts();
  return livingSessions(manager).some(({ state }) => state === 'SIP_Connected');
}
