import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import type { CNativeUser } from './nativeUser';
import type { CParticipant, ParticipantJson } from './participant';

/** What is asked so far of the parts that aren't built yet. Each operation goes when the real one comes. */
export class StandIns extends ManagerPart<CParticipantManager> {
  // The address book knows nobody yet.

  getNativeUserOfParticipant(_participant: CParticipant): CNativeUser | undefined {
    return undefined;
  }

  updateNativeUserOfParticipant(_participant: CParticipant, _sendUpdateEvent: boolean): void {}

  serializeParticipantWithNativeUser(participant: CParticipant): ParticipantJson | undefined {
    return participant.serializeParticipant();
  }
}
