import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { loginText } from '../identity';
import { ManagerPart } from '../managerParts';
import type { CParticipant, ParticipantJson } from '../participantManager';
import type { CHistoryManager } from '.';
import { type CHistoryItem, FURTHER_PARTIES, type FurtherParty, type HistoryItemJson } from './item';

/** Milliseconds after which an item is sent again whose party isn't known yet. */
const WAIT = 500;
/** The try at which the party is looked for again, and the one at which the item goes without him. */
const LOOK_AGAIN = 2;
const GIVE_UP = 5;

/** Telling the host of single items of the history. */
export class Sending extends ManagerPart<CHistoryManager> {
  /** Where many items are sent at once, `doNotLogNewHistoryItemEvent` saves their log lines. */
  @operation('item', 'doNotLogNewHistoryItemEvent')
  sendNewHistoryItemEvent(item: CHistoryItem, doNotLogNewHistoryItemEvent = false): void {
    const json = this.#tell(item);
    if (!json?.id || !json.participants.length) return;
    const unknown = FURTHER_PARTIES.filter((role) => hasLoginAlone(json[role]));
    if (unknown.some((role) => this.#waitFor(role, item, json))) return;
    if (doNotLogNewHistoryItemEvent) this.manager.dispatch('onHistoryMgr_newItem', [json]);
    else this.manager.announce('onHistoryMgr_newItem', [json]);
  }

  @operation('item')
  sendUpdateHistoryItemEvent(item: CHistoryItem): void {
    const json = this.#tell(item);
    if (json?.participants.length) this.manager.announce('onHistoryMgr_updateItem', [json]);
  }

  @operation('item')
  sendDeleteHistoryItem(item: CHistoryItem): void {
    const json = this.manager.jsonSerialize(item);
    if (json) this.manager.announce('onHistoryMgr_deleteItem', [json]);
  }

  /** Gives the item with its people as they are known now; nothing for one that the host isn't to see. */
  #tell(item: CHistoryItem): HistoryItemJson | undefined {
    const { manager } = this;
    const { participantManager, systemManager } = manager.root;
    const current = (party: CParticipant) =>
      participantManager.party(party.userid, party.phoneNumber, loginText(party.login)) ?? party;
    item.participants = item.participants.map(current);
    for (const role of FURTHER_PARTIES) if (item[role]) item[role] = current(item[role]);
    const json = manager.jsonSerialize(item);
    if (!json) return undefined;
    // What names a party stands in another member than `phoneNumber` where it doesn't look like a number.
    const numbers = json.participants.map(({ phoneNumber, userid, login }) => phoneNumber || userid || login || '');
    if (numbers.some((number) => systemManager.isNumberToCallIsABridgeNumber(number))) {
      // The host never shows this missed call, so nobody could mark it as seen.
      if (json.isMissed && json.id) manager.acknowledgeHistoryItems([json.id], 'force_acknowledge');
      return undefined;
    }
    return numbers.length === 1 && numbers[0]?.includes('session_') ? undefined : json;
  }

  /** Sends the item again when more may be known of a party. False once that took too long: it goes without him. */
  #waitFor(role: FurtherParty, item: CHistoryItem, json: HistoryItemJson): boolean {
    const { login } = json[role] ?? {};
    const time = (login && item.waitingLoopNumber[login]) || 1;
    if (!login || time >= GIVE_UP) {
      logger.warn(this.logCategory, `The item ${item.id} is sent without ${login}`);
      delete item[role];
      delete json[role];
      return false;
    }
    logger.warn(this.logCategory, `The item ${item.id} waits for ${login}`);
    const { participantManager } = this.manager.root;
    if (time === LOOK_AGAIN) {
      participantManager.getParticipant({ login: loginText(login) }, undefined, (party) => {
        if (!party) logger.warn(this.logCategory, `Nobody is known as ${login}`);
      });
    }
    item.waitingLoopNumber[login] = time + 1;
    this.manager.later(WAIT, 'sendNewHistoryItemEvent', () => {
      // The item may have gone, or been replaced.
      if (this.manager.historyLog[item.id] !== item) return;
      item[role] = participantManager.party(loginText(login));
      this.sendNewHistoryItemEvent(item);
    });
    return true;
  }
}

function hasLoginAlone(party: ParticipantJson | undefined): boolean {
  return party?.type === 'PENDING' && !party.phoneNumber && !party.userid;
}
