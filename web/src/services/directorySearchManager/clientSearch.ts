import { freshTime } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { desktopContacts } from '../hostServices';
import { ManagerPart } from '../managerParts';
import type { CNativeUser } from '../nativeUser';
import type { CParticipant, ParticipantJson } from '../participantManager';
import type { CDirectorySearchManager } from '.';
import { neededCriteria, neededText, type SearchCriteria, type SearchParameters } from './criteria';
import { isInUserName } from './nameMatch';

/** A contact of the address book, and how the host is shown him. */
interface FoundContact {
  readonly user: CNativeUser;
  readonly participant: ParticipantJson;
}

/** Searching what the client has itself: the user's favourites, and the desktop's address book. */
export class ClientSearch extends ManagerPart<CDirectorySearchManager> {
  /** Finds favourites, and behind them who else is in the address book. The host hears of the address book by itself, too. */
  @operation({ names: ['params', 'requestId'], report: 'record', called: true, makesRequestId: true })
  searchOnLocal(params: SearchParameters | undefined, requestId?: string): void {
    const { manager } = this;
    const criteria = neededCriteria(manager, params, requestId);
    const text = neededText(manager, criteria, requestId);
    const current = manager.getNameofCurrentSearchOnServer();
    if (current && current !== text) manager.stopServerCurrentSearch('searchOnLocal', requestId);
    const contacts = this.#searchContacts(criteria, requestId, true);
    if (!contacts) return;
    const favourites = Object.values(manager.root.participantManager.getFavouriteParticipants(requestId) ?? {});
    const found = favourites.filter((favourite) => isMeant(favourite, criteria, text));
    const participants = found.flatMap((favourite) => this.#show(favourite, contacts));
    participants.push(...contacts.map(({ participant }) => participant));
    manager.announce('onDirectorySearchMgr_SearchOnLocalResult', [{ participants, requestId }]);
  }

  /** Finds people in the desktop's address book. Other devices have none to be searched: nobody is found then. */
  @operation({ names: ['params', 'requestId'], report: 'record', called: true, answer: false })
  searchOnNative(params: (SearchParameters & { result?: string }) | undefined, requestId?: string): boolean {
    const criteria = neededCriteria(this.manager, params, requestId);
    return !!this.#searchContacts(criteria, requestId, params?.result === 'CNativeUser');
  }

  /** Nothing when nobody may hear of results yet. */
  #searchContacts(
    criteria: SearchCriteria,
    requestId: string | undefined,
    withUsers: boolean,
  ): FoundContact[] | undefined {
    const { manager } = this;
    const isOffered = manager.root.traits.addressBook === 'desktop' && !!desktopContacts();
    const contacts = isOffered ? this.#contactsOf(criteria, requestId) : [];
    if (!manager.canDispatchEvents) return undefined;
    if (!isOffered) logger.warn(this.logCategory, 'There is no address book to search');
    const participants = contacts.map(({ participant }) => participant);
    const nativeUsers = withUsers ? contacts.map(({ user }) => user) : undefined;
    manager.announce('onDirectorySearchMgr_SearchOnNativeResult', [{ participants, requestId, nativeUsers }]);
    return contacts;
  }

  #contactsOf(criteria: SearchCriteria, requestId: string | undefined): FoundContact[] {
    const text = neededText(this.manager, criteria, requestId);
    const { participantManager, systemManager } = this.manager.root;
    const users = criteria.name
      ? participantManager.getOutlookUsersByName(text.trim())
      : participantManager.getOutlookUsersByEmailOrImAddress(text.toLowerCase());
    return users.flatMap((user) => {
      const id = `QOR_MDW_searchOnNative_${freshTime()}`;
      const found = participantManager.newParticipant(id);
      found.type = 'NOT_PARTICIPANT';
      user.setParticipantId(id);
      user.setIMAddrWithType((address) => systemManager.isThisUrlInFedaratedDomains(address));
      if (user.isShared) participantManager.nativeUsersByParticipantId[id] = user;
      const participant = participantManager.serializeParticipantWithNativeUser(found, user);
      return participant ? [{ user, participant }] : [];
    });
  }

  /** Gives the favourite, and takes the contact that he is out of the others. */
  #show(favourite: CParticipant, contacts: FoundContact[]): ParticipantJson[] {
    const { participantManager } = this.manager.root;
    const json = participantManager.serializeParticipant(favourite, true);
    if (!json) return [];
    const own = participantManager.getNativeUserOfParticipant(favourite);
    const place = own ? contacts.findIndex(({ user }) => isSameContact(own, user)) : -1;
    if (place >= 0) contacts.splice(place, 1);
    return favourite.type === 'ANONYMOUS' ? [] : [json];
  }
}

function isMeant(
  { lastName, firstName, userid, email }: CParticipant,
  criteria: SearchCriteria,
  text: string,
): boolean {
  if (criteria.name && isInUserName(lastName?.trim() ?? '', firstName?.trim() ?? '', text.trim())) return true;
  return email === text || (!!criteria.email && userid === text);
}

/** Whoever shares his one number with others is one of those whom the favourite's contact stands for. */
function isSameContact(own: CNativeUser, user: CNativeUser): boolean {
  if (!own.isShared || !user.isSharedWithOneNumber()) return own.isEqual(user);
  return !!own.sharedNameList?.some(
    ({ firstName, lastName, displayName }) =>
      firstName === user.firstName && lastName === user.lastName && displayName === user.displayName,
  );
}
