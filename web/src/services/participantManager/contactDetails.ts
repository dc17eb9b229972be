import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import type { CParticipant, ParticipantJson } from './participant';

/** Showing people with what the user has written of them in his address book. */
export class ContactDetails extends ManagerPart<CParticipantManager> {
  serializeParticipantWithNativeUser(participant: CParticipant): ParticipantJson | undefined {
    return participant.serializeParticipant();
  }
}
