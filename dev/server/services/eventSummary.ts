import type { Company } from '../company';

/** What waits for a user: the missed calls that he hasn't looked at, and his new voice messages. */
export function serveEventSummary({ web, history, voicemail }: Company): void {
  web.soap('ZukEventSummary', 'getEventSummary', ({ login }) => {
    const [missed, voice] = [history.countMissed(login), voicemail.countNew(login)];
    return { missedCallsNb: String(missed), voiceMessagesNb: String(voice), eventWaiting: String(missed + voice > 0) };
  });
}
