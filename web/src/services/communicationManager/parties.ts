import { clear } from '../../infrastructure/data';
import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import type { CUser } from '../../infrastructure/model/contacts';
import type { CCall, CCallLeg, CConversation } from '../../infrastructure/model/conversation';
import type { CParticipant, ParticipantInfo } from '../participantManager';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import type { ParticipantStatus } from './host/participantStatus';
import { audioLegs, isAnonymous, isService } from './legs';

/* The participants of a conversation, and what the session server says of them there. */

type Party = Pick<CParticipant, 'userid' | 'phoneNumber'>;

/** Somebody outside the company has only his number. */
function idsOf({ userid, phoneNumber }: Party): string[] {
  return [userid, phoneNumber].filter((id) => !!id) as string[];
}

/** Whether the host has been told that somebody is in the communication. */
export function isShown({ eventParticipantAddedAlreadySent }: CConversationContext, party: Party): boolean {
  return idsOf(party).some((id) => eventParticipantAddedAlreadySent[id]);
}

export function markAsShown({ eventParticipantAddedAlreadySent }: CConversationContext, party: Party): void {
  const [id = ''] = idsOf(party);
  eventParticipantAddedAlreadySent[id] = true;
}

/** Forgets somebody under each of his ids, since he may have been known only by his number when he came. */
export function forgetParty(context: CConversationContext, party: Party): void {
  for (const id of idsOf(party)) {
    delete context.eventParticipantAddedAlreadySent[id];
    delete context.participantsStatus[id];
  }
}

/** The user has left: if he comes back, the host hears of everybody again. */
export function forgetParties(context: CConversationContext): void {
  context.ownerHasLeftItsConf = true;
  context.isPresentationShown = false;
  clear(context.eventParticipantAddedAlreadySent);
  clear(context.participantsStatus);
}

/**
 * Finds a member by his user id, also where the conversation has him under his number or SIP address. With `byAnyId` also
 * where it has him under another user id of his.
 */
export function findMember(
  { root }: CCommunicationManager,
  { members }: CConversation,
  userid: string | undefined,
  byAnyId = false,
): CUser | undefined {
  const isHe = ({ userid: id = '' }: CUser) => {
    const isNumber = !id.includes('@') || id.includes('sip:');
    return (isNumber || byAnyId) && isSameId(root.participantManager.party(id)?.userid, userid);
  };
  return members.getUser(userid) ?? Object.values(members.users).find(isHe);
}

/** What carries messages to an address of somebody's: the server's own service, "KV", or that of another company. */
export function transportOf({ imCapabilities }: CParticipant, address: string | undefined): 'KV' | 'XMPP' | undefined {
  const kind = Object.entries(imCapabilities.imAddresses).find(([known]) => isSameId(known, address))?.[1];
  return kind === 'NOT_USEABLE_IN_KV' ? undefined : kind;
}

/** Notes the address at which somebody gets messages: his main one, unless he has come by another one. */
export function takeAddress(status: ParticipantStatus, participant: CParticipant | undefined): void {
  const { imCapabilities, type, userid } = participant ?? {};
  if (status.imAddressUsed || !imCapabilities?.imQOR) return;
  status.imAddressUsed = imCapabilities.imMain || (type === 'USER' ? userid : undefined);
}

export function audioLegsOf(call: CCall, party: Party): CCallLeg[] {
  const ids = idsOf(party);
  return audioLegs(call).filter(({ userid }) => ids.some((id) => isSameId(id, userid)));
}

/** Whether the host has to hide who the party is. */
export function isHidden(call: CCall, party: Party): boolean {
  const [leg] = audioLegsOf(call, party);
  return !!leg && isAnonymous(leg);
}

/** What a call that was sent on says in place of a name. */
const FORWARDED = 'FWD from';

/**
 * Takes over what somebody is called in the conversation, his picture there, and that he is a service. Gives his record, which
 * may be another one then. Nothing is taken over for favourites, whom the user names himself, nor for the user.
 */
export function takeDetails(
  manager: CCommunicationManager,
  { call, members }: CConversation,
  participant: CParticipant,
): CParticipant {
  const { userid, phoneNumber, nickname: known } = participant;
  const member = members.getUser(userid) ?? members.getUser(phoneNumber);
  if (!member || participant.isFavourite || manager.me.is(userid)) return participant;
  const [leg] = audioLegsOf(call, participant);
  const news: ParticipantInfo = { userid };
  const { alias, avatar } = member;
  if (alias && !alias.includes(FORWARDED)) news.nickname = alias;
  else if (known?.includes(FORWARDED)) news.nickname = '';
  if (avatar) news.imgSrc = avatar;
  if (leg && isService(leg)) {
    news.type = 'SERVICE';
    if (alias !== 'conferencing') news.nickname = '';
  }
  const taken =
    participant.type === 'PENDING' ? complete(manager, participant, news) : update(manager, participant, news);
  if (manager.root.participantManager.updateConferenceBridgeParticipant(taken)) {
    logger.debug(manager.logCategory, `Participant to add is a conference bridge : ${JSON.stringify(taken)}`);
  }
  return taken;
}

/** Takes the news over for somebody about whom the servers are still asked: his record isn't kept yet. */
function complete({ root }: CCommunicationManager, participant: CParticipant, news: ParticipantInfo): CParticipant {
  const { nickname, imgSrc, type } = news;
  if (nickname || type) participant.nickname = nickname;
  if (imgSrc) participant.imgSrc = imgSrc;
  if (type) participant.type = type;
  root.participantManager.updateParticipantUsingDataFromCommunicationMgr(participant);
  return participant;
}

function update({ root }: CCommunicationManager, participant: CParticipant, news: ParticipantInfo): CParticipant {
  const { participantManager } = root;
  participantManager.updateParticipant(news, 'userid', 'QOR_MDW_ComMgr_sendOnAddParticipantIntoCommunication');
  return participantManager.party(participant.userid) ?? participant;
}
