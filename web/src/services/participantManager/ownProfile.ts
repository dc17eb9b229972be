import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Changing the signed-in user's profile and role. */
export class OwnProfile extends ManagerPart<CParticipantManager> {}
