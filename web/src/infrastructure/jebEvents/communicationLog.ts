import { member } from '../formats/jsonReader';
import { asWritten, textOf } from '../formats/xmlReader';
import { logger } from '../logging';
import { audioComLog, type ComHistoryRecord, imHistoryEntry, readPushedComLog } from '../records/comLog';
import { type Announcement, announces, type Family, type JsonFamily } from './family';

const readIds = asWritten.list('recordId', textOf);

/** The user's communication history, as servers before API 8 push it. */
export const communicationLog: Family = {
  onCallRecordCreated: announces('onCommunicationLogCreated', readPushedComLog),
  onCallRecordsDeleted: (event) => deleted(readIds(event)),
  onCallRecordsAck: (event) => acknowledged(readIds(event), 'true'),
  onCallRecordsUnAck: (event) => acknowledged(readIds(event), 'false'),
  // This event doesn't say which records have changed.
  onCallRecordsModified: () => [],
};

const announceRecord: JsonFamily[string] = (event, services) => {
  const source = member<ComHistoryRecord>('record')(event);
  return (source.medias ?? []).flatMap((media): Announcement[] => {
    if (media === 'IM') return [['onCommunicationLogCreated', imHistoryEntry(source)]];
    if (media !== 'AUDIO') return [];
    const login = services?.getZUKUserInfos()?.loginName;
    return [['onCommunicationLogCreated', audioComLog(source, login, true)]];
  });
};

/** The user's communication history, as servers from API 8 on push it. */
export const communicationLogJson: JsonFamily = {
  OnComRecordCreated: announceRecord,
  // A changed record comes whole, and takes the place of the one with its id.
  OnComRecordModified: announceRecord,
  OnComRecordsDeleted(event) {
    const ids = idsOf(event);
    if (!ids.length) {
      const line = 'Reception of events OnComRecordsDeleted, all records have been deleted';
      logger.debug(logger.Category.jebEvents, line);
    }
    return deleted(ids);
  },
  OnComRecordsAck: (event) => acknowledged(idsOf(event), 'true'),
  OnComRecordsUnAck: (event) => acknowledged(idsOf(event), 'false'),
};

function idsOf(event: unknown): string[] {
  return (member<(string | number)[] | undefined>('recordIds')(event) ?? []).map(String);
}

/** What is announced of a deletion. One that names no record means all. */
function deleted(ids: string[]): Announcement[] {
  return ids.length ? ids.map((id) => ['onCommunicationLogDeleted', id]) : [['onAllCommunicationLogDeleted']];
}

function acknowledged(ids: string[], value: 'true' | 'false'): Announcement[] {
  return ids.map((recordId) => ['onCommunicationLogModified', { recordId, acknowledged: value }]);
}
