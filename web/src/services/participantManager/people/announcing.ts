import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { unhurried } from '../../../infrastructure/unhurried';
import { loginText, userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import type { FavouriteChange } from '../events';
import { CParticipant, type DirectoryUserJson, type ParticipantInfo, type ParticipantJson } from '../participant';

/** Telling the host of people. It hears once that somebody is there, and later what has changed of him. */
export class Announcing extends ManagerPart<CParticipantManager> {
  /** Gives a party as events name it, with what the address book knows of him. The first time the host is told of him. */
  @operation('userInfo', 'doNotUpdateNativeUser', 'doNotAddParticipant')
  serializeParticipant(
    userInfo: CParticipant | ParticipantInfo | undefined,
    doNotUpdateNativeUser = false,
    doNotAddParticipant = false,
  ): ParticipantJson | undefined {
    const { manager } = this;
    const participant = userInfo instanceof CParticipant ? userInfo : this.#recordOf(userInfo);
    if (!participant) {
      const text = userInfo ? `with userInfo : ${JSON.stringify(userInfo)}` : 'without userInfo';
      logger.error(this.logCategory, `Can't serialize participant ${text}`);
      return undefined;
    }
    if (participant.isLoggedUser()) return participant.serializeParticipant();
    const json = manager.serializeParticipantWithNativeUser(participant);
    if (!doNotUpdateNativeUser) manager.updateNativeUserOfParticipant(participant, true);
    if (json && !doNotAddParticipant && this.addInParticipantAdded(participant)) {
      manager.announce('onParticipantMgr_participantAdd', [{ participant: json }]);
    }
    return json;
  }

  /** Gives a party as the directory search lists it. */
  @operation('participantInfo')
  serializeParticipantInUserFEP(participantInfo: ParticipantInfo | undefined): DirectoryUserJson | undefined {
    const id = idOf(participantInfo);
    if (!id) {
      const text = "Can't serialize participant in FEP user format with participantInfo : ";
      logger.error(this.logCategory, text + JSON.stringify(participantInfo));
      return undefined;
    }
    const participant = new CParticipant(id);
    participant.setParticipant(participantInfo);
    return participant.serializeParticipantInUserFEP();
  }

  /**
   * Tells of a change. `ident` is what the party was looked for with: once he is known, he is "PENDING" no more. `from` names
   * the step that tells.
   */
  @operation('participant', 'ident', 'from')
  sendEventOfUpdatedParticipant(participant: CParticipant, ident?: string, from?: string): void {
    const { manager } = this;
    const json = manager.serializeParticipant(participant, from === 'onNativeUserUpdated');
    if (!json) return;
    manager.announce('onParticipantMgr_participantUpdate', [{ participant: json }]);
    const key = userIdKey(ident ?? '');
    if (participant.type === 'PENDING' || !manager.pendingParticipants[key]) return;
    this.addInParticipantAdded(participant, true);
    delete manager.pendingParticipants[key];
    manager.updateNativeUserOfParticipant(participant, true);
  }

  /** Tells what has become of a favourite. One that is removed has been told of before. */
  announceFavourite(participant: CParticipant, from: FavouriteChange, requestId?: string): void {
    const { manager } = this;
    // A sign-in brings all favourites at once: the address book isn't hurried for them.
    const json = unhurried(() => manager.serializeParticipant(participant, false, true), !requestId);
    const isNew = from !== 'deletedFavourite' && this.addInParticipantAdded(participant);
    const event = isNew ? 'onParticipantMgr_participantAdd' : 'onParticipantMgr_participantUpdate';
    manager.announce(event, [{ participant: json, from, ...(requestId && { requestId }) }]);
  }

  /** Tells of a change that another manager has made. */
  @operation('participant')
  updateParticipantUsingDataFromCommunicationMgr(participant: CParticipant): void {
    const json = this.manager.serializeParticipant(participant, true, true);
    if (json) this.manager.announce('onParticipantMgr_participantUpdate', [{ participant: json }]);
  }

  /** Notes that the host is told of somebody. True when it didn't know him by any of his keys. */
  addInParticipantAdded(participant: CParticipant, isPendingToDelete = false): boolean {
    if (participant.isLoggedUser()) return false;
    if (!isPendingToDelete && this.isParticipantAdded(participant)) return false;
    const keys = announcedKeysOf(participant);
    for (const key of keys) this.manager.participantAdded[key] = true;
    return keys.length > 0;
  }

  /** Whether the host has been told of somebody. */
  isParticipantAdded(participant: CParticipant): boolean {
    return announcedKeysOf(participant).some((key) => this.manager.participantAdded[key]);
  }

  #recordOf(info: ParticipantInfo | undefined): CParticipant | undefined {
    const id = idOf(info);
    return id ? this.manager.newParticipant(id, info) : undefined;
  }
}

function announcedKeysOf({ id, phoneNumber, userid, login }: CParticipant): string[] {
  return [id || loginText(login), phoneNumber, userid].flatMap((key) => (key ? userIdKey(key) : []));
}

function idOf(info: ParticipantInfo | undefined): string | undefined {
  return info?.id || info?.phoneNumber || info?.userid || info?.email;
}
