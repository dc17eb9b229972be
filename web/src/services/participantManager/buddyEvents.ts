import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Following what the server tells of the user's contacts, and of others' presences. */
export class BuddyEvents extends ManagerPart<CParticipantManager> {}
