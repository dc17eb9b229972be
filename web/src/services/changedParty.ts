import { logger } from '../infrastructure/logging';
import type { AnyManager } from './managerParts';
import type { CParticipant, ParticipantInfo } from './participantManager';

type Keys = Pick<ParticipantInfo, 'phoneNumber' | 'userid'>;

/** Somebody who has another number or user id now. */
interface ChangedParty {
  /** His record. */
  readonly party: CParticipant;
  /** Whether he is meant, by the key that has changed. */
  isMeant(party: Keys | undefined): boolean;
  /** The same by any key of before, also one that he still has. */
  isNamed(party: Keys | undefined): boolean;
}

/** Reads the event that tells of such a change. Gives nothing when no key has changed. */
export function changedParty(manager: AnyManager, changed: ParticipantInfo | undefined): ChangedParty | undefined {
  const { phoneNumber, oldPhoneNumber, userid, oldUserid } = changed ?? {};
  const hasOtherNumber = !!oldPhoneNumber && oldPhoneNumber !== phoneNumber;
  const hasOtherUserid = !!oldUserid && oldUserid !== userid;
  if (!hasOtherNumber && !hasOtherUserid) return undefined;
  const { participantManager } = manager.root;
  const known =
    (hasOtherNumber && phoneNumber && participantManager.getInfoParticipant(phoneNumber, 'phoneNumber')) ||
    (userid && participantManager.getInfoParticipant(userid, 'userid'));
  if (!known) {
    logger.debug(manager.logCategory, () => `STRANGE: participant not found: ${JSON.stringify(changed)}`);
  }
  return {
    party: known || participantManager.newParticipant(phoneNumber ?? '', changed),
    isMeant: (party) =>
      (hasOtherNumber && party?.phoneNumber === oldPhoneNumber) || (hasOtherUserid && party?.userid === oldUserid),
    isNamed: (party) =>
      (!!oldPhoneNumber && party?.phoneNumber === oldPhoneNumber) || (!!oldUserid && party?.userid === oldUserid),
  };
}
