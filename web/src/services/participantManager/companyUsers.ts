import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Finding out whether somebody from elsewhere is with the company. */
export class CompanyUsers extends ManagerPart<CParticipantManager> {}
