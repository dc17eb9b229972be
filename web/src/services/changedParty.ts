import { logger } from '../infrastructure/logging';
import type { AnyManager } from './managerParts';
import type { CParticipant, ParticipantInfo } from './participantManager';

type Keys = Pick<ParticipantInfo, 'phoneNumber' | 'userid'>;

/** Somebody whose phone number or user id has changed. */
interface ChangedParty {
  /** His record, as it is after the change. */
  readonly party: CParticipant;
  /** Whether a record has his former number or user id, if that is what has changed. */
  isMeant(party: Keys | undefined): boolean;
  /** Whether a record has his former number or user id, even if he still has it. */
  isNamed(party: Keys | undefined): boolean;
}

/** Reads an event that tells of a changed participant. Returns nothing when his number and user id are the same as before. */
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
