import { yesterdayAtMidnight } from '../dates';
import type { Failed } from '../outcome';
import { asFirst, client, connected, gated, listenForGood, needingCore, sinceApi8, withCore } from './members';

const calls = client((core) => core.getComLogs());
const unified = client((core) => core.getUnifiedComLogs());
const summary = client((core) => core.getEventSummary());

/** The records that a load asks for. */
const limit = 200;

/** What has happened: calls and messages, and what of them waits for the user. */
export const history = {
  // Both loads announce what they have read. Servers without a unified history read one page.
  loadCommunicationsLog: gated(
    sinceApi8(
      (core, _nbItems: number, _page?: number, callback?: Failed) =>
        core.getUnifiedComLogs().getHistory({ limit }, true, callback),
      (core, _nbItems, page?) => core.getComLogs().getCallsHistory(page || 0, true),
    ),
  ),
  loadCommunicationsLogSinceYesterdayAtMidNight: gated(
    sinceApi8(
      (core, _nbItems: number, _page?: number, callback?: Failed) =>
        core.getUnifiedComLogs().getHistory({ afterDate: yesterdayAtMidnight(), limit }, true, callback),
      (core, nbItems, page?) => {
        core.getComLogs().setPagesSize(nbItems);
        core.getComLogs().getCallsHistorySinceYesterdayAtMidNight(page || 0, true);
      },
    ),
  ),
  /** Gives what is held. */
  getCommunicationsLog: connected(
    sinceApi8(
      (core, _page?: number) => core.getUnifiedComLogs().getComLogArray(),
      (core, page?) => core.getComLogs().getCallsHistory(page || 0).datas,
    ),
  ),
  listenCommunicationsLog_Completed: needingCore(listenForGood('ZUKComLogs.all_calls_updated', 'ZUKComLogs.error')),
  acknowledgeComLog: gated(calls.acknowledge, { refused: asFirst }),
  updateAcknowledgedItemInComLogArray: withCore(unified.updateAcknowledgedItemInComLogArray),
  deleteElementsInHistory: gated(unified.deleteHistory, { refused: asFirst }),

  updateCounters: gated(summary.updateCounters),
  getEventSummary_Completed: needingCore(listenForGood('ZUKEventSummary.counters_up')),
};
