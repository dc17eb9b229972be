import { logger } from '../../infrastructure/logging';
import type { HistoryEntry as ConversationEntry } from '../../infrastructure/model/conversation/historyList';
import { changedParty } from '../changedParty';
import { ManagerPart } from '../managerParts';
import type { ParticipantInfo } from '../participantManager';
import type { CHistoryManager } from '.';
import { type CHistoryItem, FURTHER_PARTIES } from './item';

/** Keeping the history in step with the servers, and with what becomes known of people. */
export class HistoryChanges extends ManagerPart<CHistoryManager> {
  override start(): void {
    const { manager } = this;
    const { jebEvents, conversations } = manager.library;
    const { participantManager } = manager.root;
    manager.hear(jebEvents, 'onCommunicationLogCreated', (record) => this.#add(manager.itemOf(record)));
    manager.hear(jebEvents, 'onCommunicationLogModified', ({ recordId, acknowledged }) =>
      this.#acknowledge(recordId, acknowledged),
    );
    manager.hear(jebEvents, 'onCommunicationLogDeleted', (id) => this.#delete(id));
    manager.hear(jebEvents, 'onAllCommunicationLogDeleted', () => this.#deleteAll());
    // Both the data model and the communication manager may tell that a conversation has ended.
    const onEnd = (entry: ConversationEntry) => this.#addConversation(entry);
    manager.hear(conversations, 'onHistoryAdded', onEnd);
    const communications = manager.root.startedManager('communicationManager');
    if (!communications) logger.warn(this.logCategory, 'No manager tells of conversations that the user has left');
    manager.hear(communications, 'onComMg_fakeHistoryItemAdded', onEnd);
    manager.hear(participantManager, 'onParticipantMgr_participantKeysChanged', ({ participant }) =>
      this.#replaceParty(participant),
    );
  }

  /** Takes an item that is new, or made anew of a record that has changed. */
  #add(item: CHistoryItem | undefined): void {
    if (!item) return;
    this.manager.toldMeanwhile.set(item.id, undefined);
    this.manager.keep(item);
    this.manager.sendNewHistoryItemEvent(item);
  }

  #acknowledge(recordId: string, acknowledged: string): void {
    const { manager } = this;
    const item = manager.historyLog[recordId];
    manager.toldMeanwhile.set(recordId, item ? undefined : acknowledged);
    if (!item) return;
    if (item.acknowledged !== acknowledged) {
      manager.library.zukProtocol.updateAcknowledgedItemInComLogArray(recordId, acknowledged);
    }
    item.acknowledge(acknowledged);
    manager.sendUpdateHistoryItemEvent(item);
  }

  /** A record's call and its messages are two items. */
  #delete(recordId: string): void {
    this.manager.remove(recordId);
    this.manager.remove(`im_${recordId}`);
    this.#forget(recordId);
  }

  /** Messages that have waited for the user stay: they are no records of the server's history. */
  #deleteAll(): void {
    for (const [id, { type }] of Object.entries(this.manager.historyLog)) {
      if (type === 'imOffline') continue;
      this.manager.remove(id);
      this.#forget(id);
    }
  }

  /** The web services' client keeps the records, too. */
  #forget(id: string): void {
    this.manager.library.zukProtocol.deleteItemInComLogArray(id);
  }

  #addConversation(entry: ConversationEntry): void {
    const item = this.manager.itemOf(entry);
    const isNew = item && !this.manager.historyLog[item.id];
    if (isNew && item.type === 'im' && item.participants.length) this.#add(item);
  }

  /** Somebody has another number or user id now. For the host his items are new ones. */
  #replaceParty(participant: ParticipantInfo): void {
    const { manager } = this;
    const change = changedParty(manager, participant);
    if (!change) return;
    for (const item of Object.values(manager.historyLog)) {
      const roles = FURTHER_PARTIES.filter((role) => change.isNamed(item[role]));
      if (!roles.length && !item.participants.some(change.isMeant)) continue;
      manager.sendDeleteHistoryItem(item);
      for (const role of roles) item[role] = change.party;
      item.participants = item.participants.map((party) => (change.isMeant(party) ? change.party : party));
      manager.sendNewHistoryItemEvent(item);
    }
  }
}
