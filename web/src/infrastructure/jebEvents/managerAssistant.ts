import { readFilteredParticipant, readNotificationContext } from '../records/managerAssistant';
import { asWritten, record, textOf } from '../xmlReader';
import { announces, type Family } from './family';

const { list, text, within } = asWritten;

const pair = { manager: text('manager'), assistant: text('assistant') };
const call = { ...pair, callRef: text('callRef') };

const readContext = within('context', readNotificationContext);
const readParticipants = record({ ...call, participant: list('participant', readFilteredParticipant) });

/** How a manager's calls are filtered, and what becomes of each filtered call. */
export const managerAssistant: Family = {
  onMAFilteringLevelChanged: announces(
    'onMAFilteringLevelChanged',
    record({
      managerLogin: text('manager'),
      assistantLogin: text('assistant'),
      filteringLevel: text('filteringLevel'),
    }),
  ),
  onClearMANotificationContexts: announces('onClearMANotificationContexts', record(pair)),
  onMANotificationContextCreated: announces('onMANotificationContextCreated', readContext),
  onMANotificationContextModified: announces('onMANotificationContextModified', readContext),
  onMANotificationContextRemoved: announces('onMANotificationContextRemoved', record(call)),
  onParticipantAddedToMANotificationContext: announces('onParticipantAddedToMANotificationContext', readParticipants),
  onParticipantModifiedInMANotificationContext: announces(
    'onParticipantModifiedInMANotificationContext',
    readParticipants,
  ),
  onParticipantRemovedFromMANotificationContext: announces(
    'onParticipantRemovedFromMANotificationContext',
    record({ ...call, participantId: list('participantId', textOf) }),
  ),
};
