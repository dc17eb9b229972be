import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Taking in what the address book has answered: which contact is whose. */
export class AddressBookMatches extends ManagerPart<CParticipantManager> {}
