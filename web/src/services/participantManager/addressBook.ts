import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import type { CNativeUser } from './nativeUser';
import type { ParticipantInfo } from './participant';

/** Looking people up in the phone's address book, now and then. */
export class AddressBook extends ManagerPart<CParticipantManager> {
  updateNativeUserOfParticipant(_participant: ParticipantInfo, _sendUpdateEvent: boolean): void {}

  /** What the address book has of somebody, or the note that it has nothing. */
  getValidOrEmptyNativeUserOfParticipant({ id, phoneNumber, userid }: ParticipantInfo): CNativeUser | undefined {
    const { nativeUsersByParticipantId: contacts } = this.manager;
    return contacts[id ?? ''] ?? contacts[phoneNumber ?? ''] ?? contacts[userid ?? ''];
  }

  getNativeUserOfParticipant(participant: ParticipantInfo): CNativeUser | undefined {
    const contact = this.getValidOrEmptyNativeUserOfParticipant(participant);
    return contact?.isEmptyNative() ? undefined : contact;
  }
}
