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

/** A contact of the address book, and the record of him that the host gets. */
interface FoundContact {
  readonly user: CNativeUser;
  readonly participant: ParticipantJson;
}

/** Searching what the client has itself: the user's favourites, and the desktop's address book. */
export class ClientSearch extends ManagerPart<CDirectorySearchManager> {
  /** Finds favourites, followed by others in the address book. Those in the address book are also announced by themselves. */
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

  /** Finds people in the desktop's address book. On other devices nobody is found. */
  @operation({ names: ['params', 'requestId'], report: 'record', called: true, answer: false })
  searchOnNative(params: (SearchParameters & { result?: string }) | undefined, requestId?: string): boolean {
    const criteria = neededCriteria(this.manager, params, requestId);
    return !!this.#searchContacts(criteria, requestId, params?.result === 'CNativeUser');
  }

  /** Announces and returns the contacts; returns nothing when results mayn't be announced yet. */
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

  /** Gives the record of a favourite, and removes the contact of the same person, who would be shown twice. */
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

/** Whether both are one person. A contact with a shared number can stand for several people, whom it names in a list. */
function isSameContact(own: CNativeUser, user: CNativeUser): boolean {
  if (!own.isShared || !user.isSharedWithOneNumber()) return own.isEqual(user);
  return !!own.sharedNameList?.some(
    ({ firstName, lastName, displayName }) =>
      firstName === user.firstName && lastName === user.lastName && displayName === user.displayName,
  );
}
