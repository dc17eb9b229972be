import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Asking for somebody's presence: at the web services, or at the session server. */
export class PresenceQueries extends ManagerPart<CParticipantManager> {}
