/*
 * Asks the server to mark call records as seen or to delete records, after checking what the host
 * passed in. Both operations follow one path: check the ids, build the handler for the answer with
 * `answered`, call `loadAllNext`, then send the request through `zukProtocol`. Ids may come as
 * numbers and are turned into texts before they are sent.
 */
import { operation } from '../../infrastructure/operation';
import { CBADParameterError, CCATCHError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CHistoryManager } from '.';

/** As the host has it: a text or a number. */
type ItemId = string | number;

const MESSAGES = 'im_';

/** Marking items of the history as seen, and deleting them. The history changes when the server tells of it. */
export class HistoryRequests extends ManagerPart<CHistoryManager> {
  /** Marks calls as seen. One that can't be marked stops all others. */
  @operation({ names: ['recordIdArray', 'requestId'], called: true })
  acknowledgeHistoryItems(recordIdArray: readonly ItemId[], _requestId?: string): void {
    const { manager } = this;
    // Both lists are built before anything is reported, so the host learns of every bad id at
    // once.
    const unknownHistoryItem = recordIdArray.filter((id) => !manager.historyLog[id]);
    // The flag is a text, so it is compared with 'true'. An unknown id gives undefined here and
    // stands in the first list only.
    const acknowledgedHistoryItem = recordIdArray.filter((id) => manager.historyLog[id]?.acknowledged === 'true');
    // The key of `ids` becomes a member of the error, so the names of the two lists are part of
    // what is reported.
    const refuse = (comment: string, ids: object) =>
      manager.report(Object.assign(CBADParameterError.getNewInstance(), ids), { comment });
    if (unknownHistoryItem.length) {
      refuse('No HistoryItem found for recordId parameter ! ', { unknownHistoryItem });
    }
    if (acknowledgedHistoryItem.length) {
      refuse('Some HistoryItem already acknowledged for recordId parameter ! ', { acknowledgedHistoryItem });
    }
    // Returns only after both reports: of ids 1 (unknown), 2 (seen) and 3 (unseen), two errors are
    // reported and nothing is sent, not even 3.
    if (unknownHistoryItem.length || acknowledgedHistoryItem.length) return;
    const answered = manager.answered({
      service: 'ZukComLogs',
      operation: 'acknowledgeCallRecords',
      comment: serviceError('handler_acknowledgeHistoryItems'),
      explain: (report, error) => {
        report.calledApiParameters = { error };
      },
    });
    manager.loadAllNext();
    manager.library.zukProtocol.acknowledgeComLog(recordIdArray.map(String), answered);
  }

  /** Deletes records, or all of them with the messages that have waited. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  deleteElementsInHistory(
    jsonObj: { recordIdArray?: readonly ItemId[]; deleteAll?: boolean },
    requestId?: string,
  ): void {
    const { manager } = this;
    const { zukProtocol } = manager.library;
    if (!zukProtocol.isVersionIsSuperiorOrEqualsToVersion8()) {
      const comment = 'This API is available only from KV 2.0. It seems that the ZUK API version is not equals to 8.';
      // No return follows `refuse`: the steps below rely on it to end the call.
      manager.refuse(CCATCHError.getNewInstance(comment), comment);
    }
    const ids = (jsonObj.recordIdArray ?? []).map(String);
    // Only the boolean counts: a text 'true' or a 1 leaves this false, and the ids are then
    // required.
    const deleteAll = jsonObj.deleteAll === true;
    if (!deleteAll && !ids.length)
      manager.refuse('INVALID_RECORDID', 'Provided recordArray is undefined or is empty !');
    if (deleteAll) {
      for (const { id, type } of Object.values(manager.historyLog)) {
        if (type === 'imOffline') manager.deleteOfflineIm(id, requestId);
      }
    }
    // A call and its messages are one record.
    const [messages, calls] = [true, false].map((are) => ids.filter((id) => id.startsWith(MESSAGES) === are));
    // For example '12', 'im_12' and 'im_7' become '12' and '7': the prefix is cut off, and the set
    // drops the id that then occurs twice.
    const recordIdArray = [...new Set([...(calls ?? []), ...(messages ?? []).map((id) => id.slice(MESSAGES.length))])];
    const answered = manager.answered({
      service: 'ZukUnifiedComLogs',
      comment: serviceError('handler_deleteElementsInHistory'),
    });
    manager.loadAllNext();
    zukProtocol.deleteElementsInHistory({ recordIdArray, deleteAll }, answered);
  }
}

function serviceError(handler: string): string {
  return `ERROR in CHistoryManager::${handler}() : WebService error`;
}
