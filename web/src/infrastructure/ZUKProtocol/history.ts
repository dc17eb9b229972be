import { yesterdayAtMidnight } from '../dates';
import type { Failed } from '../outcome';
import { asFirst, client, connected, gated, listenForGood, needingCore, sinceApi8, withCore } from './members';

const calls = client((core) => core.getComLogs());
const unified = client((core) => core.getUnifiedComLogs());
const summary = client((core) => core.getEventSummary());

/** How many records a load asks for. */
const limit = 200;

/** The user's history: his calls and messages, and how many of them wait for him. */
export const history = {
  // Both loads announce the records in place of returning them. Only servers without a unified history use the page.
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
  /** Returns the records of the last load. */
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
  deleteItemInComLogArray: withCore(unified.deleteItemInComLogArray),
  /** Older servers' answers don't show what has gone. */
  isGoneFromHistory: withCore(sinceApi8(unified.isGone)),

  updateCounters: gated(summary.updateCounters),
  getEventSummary_Completed: needingCore(listenForGood('ZUKEventSummary.counters_up')),
};
