/*
 * Describes how the XML events about a manager's filtered calls are read. Small readers are
 * combined into one record per event, and `asNamed` announces each under its element's own name.
 */
import { asWritten, record, textOf } from '../formats/xmlReader';
import { readFilteredParticipant, readNotificationContext } from '../records/managerAssistant';
import { asNamed } from './family';

const { list, text, within } = asWritten;

/**
 * The change of filtering level reads these two elements too, but passes them on as `managerLogin`
 * and `assistantLogin`, so it can't share this.
 */
const pair = { manager: text('manager'), assistant: text('assistant') };
const call = { ...pair, callRef: text('callRef') };

const readContext = within('context', readNotificationContext);
/**
 * The participants stay a list, even when the event carries just one.
 */
const readParticipants = record({ ...call, participant: list('participant', readFilteredParticipant) });

/** How a manager's calls are filtered, and what becomes of each filtered call. */
export const managerAssistant = asNamed({
  onMAFilteringLevelChanged: record({
    managerLogin: text('manager'),
    assistantLogin: text('assistant'),
    filteringLevel: text('filteringLevel'),
  }),
  onClearMANotificationContexts: record(pair),
  onMANotificationContextCreated: readContext,
  onMANotificationContextModified: readContext,
  onMANotificationContextRemoved: record(call),
  onParticipantAddedToMANotificationContext: readParticipants,
  onParticipantModifiedInMANotificationContext: readParticipants,
  onParticipantRemovedFromMANotificationContext: record({ ...call, participantId: list('participantId', textOf) }),
});
