import { type KeyedRecord, keyedRecord } from '../../../infrastructure/data';
import { logger } from '../../../infrastructure/logging';
import type { CUser } from '../../../infrastructure/model/contacts';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import { CParticipant, type ParticipantType } from '../participant';

/** Why a contact is looked at as a participant. */
type Occasion = 'lookup' | 'added' | 'changed' | 'removed';

const TYPES: Readonly<Record<string, ParticipantType>> = {
  contact: 'USER',
  speed_dial: 'SPEED_DIAL',
  external: 'FEDERATED_USER',
};

const MOBILE = ['companyMobile', 'dialableCompanyMobile'] as const;
const DETAILS = [...MOBILE, 'jobTitle', 'companyName', 'postalAddress', 'collaborationId'] as const;

/** Which of a contact's further details are taken over on each occasion. `participantOf` has what else differs. */
const DETAILS_TAKEN: Readonly<Record<Occasion, readonly (typeof DETAILS)[number][]>> = {
  lookup: DETAILS,
  added: [],
  changed: DETAILS,
  removed: MOBILE,
};

/** Makes a participant of one of the user's contacts, who is his favourite until he is removed. */
export function participantOf(buddy: CUser, occasion: Occasion): CParticipant {
  const { userid = '', type = '', officePhone } = buddy;
  const isRemoved = occasion === 'removed';
  const participant = new CParticipant(officePhone || userid);
  participant.phoneNumber = officePhone || (type === 'speed_dial' ? userid : undefined);
  participant.nickname = buddy.displayName;
  const { alias, phone } = buddy.extractPhoneAndAliasOfExternalUser();
  if (phone !== undefined) {
    participant.phoneNumber = phone;
    if (!isRemoved) participant.nickname = alias;
  }
  if (!Object.hasOwn(TYPES, type)) {
    logger.warn(CParticipant.keeper.logCategory, `The contact ${userid} is of an unknown type : ${type}`);
  }
  const isUser = type === 'contact';
  participant.type = (isRemoved && !isUser ? undefined : TYPES[type]) ?? 'UNKNOWN';
  // A colleague's own number needs no conversion.
  const isOwnNumber = isUser && occasion !== 'lookup' && !!participant.phoneNumber;
  if (isOwnNumber || occasion !== 'added') {
    participant.canonicalNumber = isOwnNumber ? participant.phoneNumber : buddy.canonicalNumber;
    participant.dialableNumber = isOwnNumber ? participant.phoneNumber : buddy.dialableNumber;
  }
  for (const detail of DETAILS_TAKEN[occasion]) participant[detail] = buddy[detail];
  Object.assign(participant, {
    userid,
    email: buddy.email,
    login: buddy.loginName,
    firstName: buddy.firstName,
    lastName: buddy.lastName,
    imgSrc: buddy.avatar,
    isFavourite: !isRemoved,
  } satisfies Partial<CParticipant>);
  participant.initPresence(buddy.presence);
  return participant;
}

/** The user's contacts as participants: his favourites. Each is made anew from the contact whenever he is asked for. */
export class Favourites extends ManagerPart<CParticipantManager> {
  @operation({ names: ['ident', 'type'], answer: null })
  getFavourite(ident: string | undefined, type?: 'userid' | 'loginName' | 'phoneNumber'): CParticipant | null {
    const buddy = ident?.trim() && this.#find(ident, type);
    if (!buddy) return null;
    const favourite = participantOf(buddy, 'lookup');
    this.manager.updateIMCapabilities(favourite);
    return favourite;
  }

  /** All favourites, by id. Of two with the same office phone the later one counts. */
  @operation({ names: ['requestId'] })
  getFavouriteParticipants(_requestId?: string): KeyedRecord<CParticipant> {
    const favourites = keyedRecord<CParticipant>();
    for (const userid of Object.keys(this.manager.library.buddies.users)) {
      const favourite = this.getFavourite(userid);
      if (favourite) favourites[favourite.id] = favourite;
    }
    return favourites;
  }

  #find(ident: string, type: string | undefined): CUser | undefined {
    const { buddies } = this.manager.library;
    if (type === 'loginName') return buddies.usersByLoginName[ident];
    if (type === 'phoneNumber') return buddies.usersByOfficePhone[ident];
    if (type && type !== 'userid') return undefined;
    return buddies.getUser(ident) ?? (ident.includes('@') ? buddies.getSpeedDial(ident) : undefined);
  }
}
