import { record, text } from '../formats/xmlReader';

/** What waits for the user. The counts are texts, but for the zeros before the first reading. */
export interface EventSummary {
  calls: string | 0;
  vm: string | 0;
  callbackRequests: string | 0;
  fax?: string;
  eventWaiting?: string;
  forResynchronization?: string;
}

export const readEventSummary = record<EventSummary>({
  calls: text('missedCallsNb'),
  vm: text('voiceMessagesNb'),
  // The service spells the element so.
  callbackRequests: text('callBackRquestsNb'),
  fax: text('faxNb'),
  eventWaiting: text('eventWaiting'),
  forResynchronization: text('forResynchronization'),
});
