/*
 * Serves the texts behind items of the history, from one of two places that the item's id decides.
 * Ids that contain "0." lead to a table in local storage, other ids to the server by the replayId
 * in the item's source data. Both ways end in the same event to the host, and in no event where
 * nothing is found. Messages that waited for the user are kept as items of their own in the
 * manager's historyLog.
 */
import { logger } from '../../infrastructure/logging';
import { CConversation } from '../../infrastructure/model/conversation';
import type { CIM } from '../../infrastructure/model/im';
import { continued, operation } from '../../infrastructure/operation';
import { loggedFailure, type OnStorageError } from '../../infrastructure/storage';
import { ManagerPart } from '../managerParts';
import type { CHistoryManager, HistoryMessage } from '.';
import type { MessagesSource } from './item';

/** Stands in the ids of conversations whose messages the phone stores itself. */
const KEPT_HERE = '0.';

/** The messages of past conversations, and those that have waited for the user. */
export class HistoryMessages extends ManagerPart<CHistoryManager> {
  /**
   * Built on first use from the server's domain and the login, then reused. It must be dropped
   * with the user, or the next one's messages would go into the former user's table.
   */
  #table: string | undefined;

  override forgetUser(): void {
    this.#table = undefined;
  }

  // Older servers keep no messages: the phone stores those of conversations that end until the next connection.

  setStorageTableNameOfHistoryIM(server: string | undefined, username: string | undefined): void {
    this.#table = `QOR_HistoryMgr_IMTable_${server}_${username}`;
  }

  getStorageTableNameOfHistoryIM(): string {
    const { zukProtocol } = this.manager.library;
    if (!this.#table)
      this.setStorageTableNameOfHistoryIM(zukProtocol.getUrlParamDomain(), zukProtocol.getUserLoginName());
    return this.#table as string;
  }

  @operation('id', 'arrayOfIMs')
  storeLocalStorageHistoryIM(id: string, arrayOfIMs: readonly object[]): void {
    // The row's key is what #readTable later looks up, so it must be the full id of the history
    // item.
    const table = this.getStorageTableNameOfHistoryIM();
    this.manager.library.localStorage.add(table, [{ id, data: arrayOfIMs }], this.#failed('error', 'stored'));
  }

  /** Deletes the messages that the phone stores, and the items that lead to them. */
  @operation()
  purgeLocalStorageHistoryIM(): void {
    const { manager } = this;
    const table = this.getStorageTableNameOfHistoryIM();
    manager.library.localStorage.remove(table, undefined, this.#failed('warn', 'removed'));
    // Object.keys gives a list of its own, so items can be removed during the loop. An entry with
    // the id "0.17" has become the item "im_0.17" and goes; "im_17" stays.
    for (const id of Object.keys(manager.historyLog)) if (id.includes(`im_${KEPT_HERE}`)) manager.remove(id);
  }

  #failed(level: 'warn' | 'error', what: string): OnStorageError {
    return loggedFailure(this, level, `The messages of the history can't be ${what} : `);
  }

  // Reading them

  /** Gives the host the messages of an item. */
  @operation({ names: ['historyItemId'], called: true })
  loadInstantMessagesFromHistory(historyItemId: string | undefined): void {
    // The code below uses the id as a string, so it relies on refuse not returning.
    if (!historyItemId) {
      this.manager.refuse('INVALID_HISTORY_ITEM_ID', 'Provided history item id is null or undefined !');
    }
    if (historyItemId.includes(KEPT_HERE)) this.#readTable(historyItemId);
    else this.#readServer(historyItemId);
  }

  #readTable(historyItemId: string): void {
    const { localStorage, user } = this.manager.library;
    const take = continued(this, (row?: { data?: unknown }) => {
      if (row) this.#announce(historyItemId, row.data as HistoryMessage[]);
    });
    const table = this.getStorageTableNameOfHistoryIM();
    localStorage.getItem(table, historyItemId, user.whileCurrent(take), this.#failed('warn', 'read'));
  }

  #readServer(historyItemId: string): void {
    const { manager } = this;
    const item = manager.historyLog[historyItemId];
    // A call or an unknown id gives an empty object here, hence no replayId: the host gets no
    // event, only the log a warning.
    const { replayId } = (item?.type === 'im' ? item.allData : {}) as Partial<MessagesSource>;
    if (!replayId) {
      logger.warn(this.logCategory, `There are no messages behind ${historyItemId}`);
      return;
    }
    const conversation = new CConversation(manager.library.server, replayId, undefined, true);
    // An empty list is still announced, as a conversation without messages; undefined is not.
    const take = (messages: readonly CIM[] | undefined) => {
      if (messages)
        this.#announce(
          historyItemId,
          messages.flatMap((im) => this.#describe(im) ?? []),
        );
    };
    conversation.loadHistory(continued(this, take));
  }

  /**
   * The undefined given for a missing or empty text is dropped by the caller's flatMap.
   */
  #describe({ from, message, time }: CIM): HistoryMessage | undefined {
    if (!message) {
      logger.info(this.logCategory, 'A message without a text is left out');
      return undefined;
    }
    const { participantManager } = this.manager.root;
    const senderParticipant = participantManager.serializeParticipant(participantManager.party(from));
    return { senderParticipant, message, msSinceFirstOf1970: time?.getTime() };
  }

  #announce(historyItemId: string, messages: HistoryMessage[]): void {
    // Only the first five characters of each text go into this line, "Tomorrow" as "Tomor...". The
    // event itself carries the full messages.
    const line = () => {
      const shown = messages.map((message) => ({ ...message, message: `${message.message?.slice(0, 5)}...` }));
      return `CHistoryManager_EVENT :: ${JSON.stringify({ historyItemId, messages: shown })}`;
    };
    this.manager.announce('onHistoryMgr_loadIMsHistoryComplete', [{ historyItemId, messages }], line);
  }

  // Messages that have waited for the user. The host doesn't see their items, which go when he deletes the whole history.

  @operation('idIM')
  storeOfflineImAsHistoryItem(idIM: string | undefined): void {
    // The item's id is the message's own, without the prefix "im_", so deleteOfflineHistoryItem
    // finds it by idIM alone.
    const item = idIM && this.manager.itemOf({ mediaType: 'IM_OFFLINE', id: idIM });
    if (item) this.manager.keep(item);
  }

  @operation({ names: ['idIM'], called: true })
  deleteOfflineHistoryItem(idIM: string): void {
    delete this.manager.historyLog[idIM];
  }

  @operation({ names: ['idIM', 'requestId'], called: true })
  deleteOfflineIm(idIM: string, _requestId?: string): void {
    this.manager.library.messages.remove([idIM]);
    this.deleteOfflineHistoryItem(idIM);
  }

  /** Marks one of these messages as read, or all of them where the id is "all". */
  @operation({ names: ['idIM', 'requestId'], called: true })
  setOfflineImRead(idIM: string, _requestId?: string): void {
    // "ALL" counts as "all" too, while a single id is passed on with its case unchanged.
    this.manager.library.messages.changeState(idIM.toLowerCase() === 'all' ? 'all' : [idIM], 'old');
  }
}
