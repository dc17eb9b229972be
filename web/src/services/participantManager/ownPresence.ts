import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Changing the signed-in user's presence, note and pictures. */
export class OwnPresence extends ManagerPart<CParticipantManager> {}
