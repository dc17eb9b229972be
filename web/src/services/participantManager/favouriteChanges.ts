import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Adding favourites, with what the directory knows of them, and removing them. */
export class FavouriteChanges extends ManagerPart<CParticipantManager> {}
