import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';

/** Looking people up in the address book of the desktop's mail client. */
export class DesktopAddressBook extends ManagerPart<CParticipantManager> {}
