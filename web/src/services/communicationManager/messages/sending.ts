import { joinList } from '../../../infrastructure/formats/texts';
import { freshTime, isGuestId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import type { CConversation } from '../../../infrastructure/model/conversation';
import { CIM } from '../../../infrastructure/model/im';
import { continued, operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { ParticipantJson } from '../../participantManager';
import type { PendingRequest } from '../../pendingRequests';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import type { ParticipantStatus } from '../host/participantStatus';
import { findMember, takeAddress, transportOf } from '../parties';

/*
 * A message goes at once to whoever is known to be there, and waits at the server for whoever is known to be away. Where
 * nobody knows, his presence is asked for, and he gets it a little later. The host hears what becomes of it each time.
 */

/** Milliseconds for the answer whether somebody is there. The second time is for those of whom an earlier answer is known. */
const ASKING = 7000;
const ASKING_AGAIN = 2000;

/** Everybody who gets a message gets the same record, by which the host is shown it only once. */
interface Message {
  readonly requestId: string;
  readonly im: CIM;
  /** Only those who are online get it. */
  readonly onlyOnline: boolean;
}

/** A message that waits until it is known whether somebody is there. */
export interface PendingMessage extends PendingRequest {
  readonly apiName: 'sendIM';
  /** The message ends with its communication, though another one may begin under the same id. */
  readonly addInfos: { readonly context: CConversationContext; readonly userid: string; readonly message: Message };
}

/** What stays noted of somebody whom messages don't reach now. */
type Mark = 'imOfflineSentOnce' | 'nonKVUserSentOnce';

/** User ids, by how a message reaches them. */
type Recipients = Partial<Record<'online' | 'offline' | 'unreachable', readonly string[]>>;

/** Writing messages. */
export class Sending extends ManagerPart<CCommunicationManager> {
  /** Sends a message. Without a text it only brings in those who are online. False when it isn't sent to anybody. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, answer: false, logged: true })
  sendIM(
    {
      sessionId,
      message,
      params,
      onlyOnline = false,
    }: { sessionId: string; message: string; params?: object; onlyOnline?: boolean },
    requestId?: string,
  ): boolean | undefined {
    const { manager } = this;
    const { context, conversation } = this.#checked(sessionId, message);
    const im = Object.assign(new CIM(), { message }, params);
    if (manager.root.traits.sendsAtOnce) {
      conversation.IMs.send(im);
      return undefined;
    }
    const sent = { requestId: requestId || `QOR_ComMgr_sendIM_${freshTime()}`, im, onlyOnline };
    const { unknown, ...recipients } = sortRecipients(context, conversation, onlyOnline);
    const isKnown = Object.values(recipients).some(({ length }) => length);
    // Messages that still wait for somebody go out before the newer one.
    for (const userid of recipients.online) this.#end(context, userid, true);
    if (isKnown) deliver(context, sent, recipients);
    for (const userid of unknown) this.#ask(context, userid, sent);
    if (!isKnown && !unknown.length) logger.info(this.logCategory, `Nobody in ${sessionId} can be written to`);
    return isKnown || unknown.length > 0;
  }

  /** Lets the others see whether the user writes something. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  setUserIsTyping({ isTyping, callId }: { isTyping?: boolean; callId?: string }, _requestId?: string): void {
    const { manager } = this;
    if (!callId) manager.refuse('MISSING_CALLID_PARAMETER', 'setUserIsTyping() called without callId !');
    const { basicPresence } = manager.me.local.participant ?? {};
    if (!basicPresence || basicPresence.includes('offline')) {
      logger.info(this.logCategory, 'The user seems to be offline : nobody hears that he types');
      return;
    }
    const conversation =
      manager.library.conversations.getConversation(callId) ??
      manager.refuse('WRONG_CALLID_PARAMETER', 'setUserIsTyping() : No conversation found with this callId !');
    conversation.IMs.setIsTyping(isTyping === true);
  }

  #checked(sessionId: string, message: string): { context: CConversationContext; conversation: CConversation } {
    const { manager } = this;
    const { conversations, server } = manager.library;
    if (!manager.root.connectManager.isQadConnected()) {
      const comment = 'We are not connected to QAD ! => Impossible to send the IM message !';
      manager.refuse('NO_QAD_CONNECTION', `sendIM() : ${comment}`);
    }
    if (message.length > Number(server.settings.max_im_length)) {
      manager.refuse('GLOBAL_PARAMETER_ERROR', 'sendIM() : The message is too long !');
    }
    const bad = (name: string, more = '') =>
      manager.refuse('GLOBAL_PARAMETER_ERROR', `Send IM requested with a bad value of ${name}:${sessionId}${more} !`);
    const conversation = conversations.getConversation(sessionId) ?? bad('sessionId');
    const context = manager.getConversationContext(sessionId) ?? bad('conversation id', ' (no conversation context)');
    if (context.IMSessionCreatedEventToBeSent) {
      const comment = 'This request is sent too earlier, before the green light event (onComMg_IMSessionCreated)!';
      manager.refuse('IM_SESSION_NOT_READY', `sendIM() : ${comment}`);
    }
    return { context, conversation };
  }

  #ask(context: CConversationContext, userid: string, message: Message): void {
    const { manager } = this;
    const request: PendingMessage = {
      requestId: String(freshTime()),
      apiName: 'sendIM',
      apiParams: {},
      addInfos: { context, userid, message },
    };
    const wait = context.participantsStatus[userid]?.imPresence ? ASKING_AGAIN : ASKING;
    manager.pending_sendIM.file(request, wait, (late) => this.#end(context, userid, false, late));
    const take = continued(this, ({ qadPresenceSimple }: { qadPresenceSimple?: string }) => {
      const status = context.participantsStatus[userid];
      // Without the session server's own text the answer only repeats a presence that was known before.
      if (!status || !qadPresenceSimple) return;
      status.imPresence = qadPresenceSimple.includes('offline') ? 'offline' : 'online';
      this.#end(context, userid);
    });
    const requestId = `${message.requestId}_${userid}`;
    manager.root.participantManager.getCollaborationPresence({ userid }, requestId, take);
  }

  /** Sends somebody all that has waited for him. Unless `isKnown` says that he is there, his last presence decides how. */
  #end(context: CConversationContext, userid: string, isKnown = false, ...late: readonly PendingMessage[]): void {
    const { pending_sendIM, getConversationContext } = this.manager;
    const others = pending_sendIM
      .all('sendIM')
      .filter(({ addInfos }) => addInfos.context === context && addInfos.userid === userid);
    for (const { requestId } of others) pending_sendIM.complete(requestId);
    if (getConversationContext(context.id) !== context) return;
    for (const { addInfos } of [...late, ...others]) {
      const { message } = addInfos;
      const { imPresence, imLeg } = context.participantsStatus[userid] ?? {};
      const isThere = isKnown || imPresence === 'online';
      // Whoever has come by himself needn't be brought in.
      if (message.onlyOnline && (!isThere || (imLeg && !message.im.message))) continue;
      deliver(context, message, { [isThere ? 'online' : 'offline']: [userid] });
    }
  }
}

// Who gets it

type Reach = keyof Recipients | 'unknown';

function sortRecipients(context: CConversationContext, conversation: CConversation, onlyOnline: boolean) {
  const { manager, participantsStatus } = context;
  const sorted: Record<Reach, string[]> = { online: [], offline: [], unreachable: [], unknown: [] };
  for (const [userid, status] of Object.entries(participantsStatus)) {
    const reach = manager.me.is(userid) ? undefined : reachOf(context, conversation, userid, status);
    if (reach) sorted[reach].push(userid);
  }
  return onlyOnline ? { ...sorted, offline: [], unreachable: [] } : sorted;
}

function reachOf(
  { manager }: CConversationContext,
  conversation: CConversation,
  userid: string,
  status: ParticipantStatus,
): Reach | undefined {
  const { traits, participantManager, systemManager } = manager.root;
  const participant = participantManager.getInfoParticipant(userid, 'userid');
  if (participant && traits.takesAllForOnline) {
    Object.assign(participant, { isFavourite: true, presence: 'online', basicPresence: 'online' });
  }
  if (status.imLeg || isGuestId(userid)) return 'online';
  if (!participant) return 'unreachable';
  takeAddress(status, participant);
  const { imAddressUsed } = status;
  // Other companies' users can be written to, but not brought together with others.
  if (systemManager.isThisUrlInFedaratedDomains(imAddressUsed)) {
    return conversation.getNumberOfMembersExceptMe() === 1 ? 'online' : 'unreachable';
  }
  const { type, isFavourite, basicPresence, imCapabilities } = participant;
  if (basicPresence || (isFavourite && type !== 'SPEED_DIAL')) {
    return basicPresence && !basicPresence.includes('offline') ? 'online' : 'offline';
  }
  if (type === 'PENDING') return 'online';
  const transport = transportOf(participant, imAddressUsed);
  if (!imCapabilities.imQOR || !transport) return 'unreachable';
  return transport === 'KV' ? 'unknown' : undefined;
}

// Sending it

function deliver(context: CConversationContext, message: Message, recipients: Recipients): void {
  const { id, manager, conversation, participantsStatus } = context;
  if (!conversation) return;
  // Somebody who is in the call and stays out of reach gets only one message, or the host hears of him only once.
  const isNews = (mark: Mark) => (userid: string) => !participantsStatus[userid]?.[mark];
  const offline = (recipients.offline ?? []).filter(isNews('imOfflineSentOnce'));
  const unreachable = (recipients.unreachable ?? []).filter(isNews('nonKVUserSentOnce'));
  const online = recipients.online?.length ? sendNow(context, conversation, message, recipients.online) : [];
  if (offline.length) send(conversation, message, offline, { deferred: true });
  if (online.length || offline.length || unreachable.length) {
    const told = {
      requestId: message.requestId,
      callId: id,
      ...(online.length && { listKVUserOnline: online, listParticipantOnline: describe(manager, online) }),
      ...(offline.length && { listKVUserOffline: offline, listParticipantOffline: describe(manager, offline) }),
      ...(unreachable.length && { listNonKVUser: unreachable, listNonParticipant: describe(manager, unreachable) }),
    };
    manager.announce('onComMg_IMSendingStatusOfListParticipants', [told]);
  }
  for (const userid of offline) giveUp(context, conversation, userid, 'imOfflineSentOnce');
  for (const userid of unreachable) giveUp(context, conversation, userid, 'nonKVUserSentOnce');
}

/** Sends the message, and gives the user ids of those who get it. */
function sendNow(
  context: CConversationContext,
  conversation: CConversation,
  message: Message,
  userids: readonly string[],
): readonly string[] {
  const { participantsStatus } = context;
  const privileges = userids.map((userid) => privilegeOf(context, participantsStatus[userid]));
  for (const userid of userids) {
    const status = participantsStatus[userid];
    if (status) Object.assign(status, { imOfflineSentOnce: false, nonKVUserSentOnce: false });
  }
  // An invitation also goes to somebody who is in the messages already.
  const isInvitation = !message.im.message && message.onlyOnline;
  const present = isInvitation ? presentMember(context, userids) : undefined;
  if (present) privileges.push(participantsStatus[present]?.leader ? 'leader' : 'participant');
  const online = present ? [...userids, present] : userids;
  const addresses = online.map((userid) => participantsStatus[userid]?.imAddressUsed || userid);
  send(conversation, message, addresses, { privileges });
  return online;
}

function send(
  { IMs }: CConversation,
  { im }: Message,
  to: readonly string[],
  { privileges = [], deferred = false }: { privileges?: readonly (string | undefined)[]; deferred?: boolean },
): void {
  IMs.send(Object.assign(im, { to: joinList(to), privileges: joinList(privileges), deferred, isPrivate: true }));
}

function privilegeOf(
  { communicationInformations }: CConversationContext,
  status: ParticipantStatus | undefined,
): string | undefined {
  if (!status) return undefined;
  const { leader, audioLeg, imLeg } = status;
  const isGuest = (audioLeg && !imLeg) || communicationInformations.bix_conference;
  return leader || !isGuest ? 'leader' : 'participant';
}

/** Somebody who is in the messages already. */
function presentMember({ manager, participantsStatus }: CConversationContext, but: readonly string[]) {
  const found = Object.entries(participantsStatus).find(
    ([userid, { imLeg }]) => imLeg && !manager.me.is(userid) && !but.includes(userid),
  );
  return found?.[0];
}

/** The participants, by user id. */
function describe({ root }: CCommunicationManager, userids: readonly string[]): Record<string, ParticipantJson> {
  const { participantManager } = root;
  return Object.fromEntries(
    userids.flatMap((userid) => {
      const participant = participantManager.getInfoParticipant(userid, 'userid');
      const json = participant && participantManager.serializeParticipant(participant);
      return json ? [[userid, json]] : [];
    }),
  );
}

/** Notes that messages don't reach somebody now. If he was only invited, he is a member no longer. */
function giveUp(
  { manager, participantsStatus }: CConversationContext,
  conversation: CConversation,
  userid: string,
  mark: Mark,
): void {
  const member = findMember(manager, conversation, userid, true);
  if (member) conversation.removeMember(member);
  const status = participantsStatus[userid];
  if (status) status[mark] = true;
}

/** Brings those into a communication's messages who are online and aren't in them yet. */
export function bringIn(manager: CCommunicationManager, sessionId: string): void {
  if (manager.getConversationContext(sessionId)) manager.sendIM({ sessionId, message: '', onlyOnline: true });
}
