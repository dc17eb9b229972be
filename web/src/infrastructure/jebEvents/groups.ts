import { each, type JsonReader } from '../formats/jsonReader';
import { asWritten } from '../formats/xmlReader';
import { logger } from '../logging';
import { jsonGroups, pushedGroups } from '../records/groups';
import type { JebEvents } from './events';
import { type Announcement, asNamed, type Family, type JsonFamily } from './family';

const SUPERVISION = 'SUPERVISION';
type GroupEvent = 'onGroupCreated' | 'onGroupModified' | 'onGroupRemoved';

/** Groups for supervision and what their members do at the phone, on every server. */
export const supervision: Family = {
  ...asNamed({ onSupervisedUpdated: asWritten.list('supervised', pushedGroups.supervisedUser) }),
  onSupervisionGroupDeleted: (event) =>
    announceGroup('onGroupRemoved', { identifier: asWritten.text('identifier')(event), groupType: SUPERVISION }),
  onSupervisionGroupMemberInserted: (event) => announceGroup('onGroupCreated', pushedGroups.group(event)),
  onSupervisionGroupModified: (event) => announceGroup('onGroupModified', pushedGroups.change(event)),
};

function announceGroup<K extends GroupEvent>(event: K, group: JebEvents[K][0]): Announcement[] {
  return group.identifier ? [[event, group]] : [];
}

/** Groups of every other kind, on servers from version 11 on. */
export const groupsJson: JsonFamily = {
  OnGroupCreated: announcesOthers('onGroupCreated', jsonGroups.group),
  OnGroupModified: announcesOthers('onGroupModified', jsonGroups.change),
  OnGroupRemoved: announcesOthers('onGroupRemoved', jsonGroups.removal),
};

function announcesOthers<K extends GroupEvent>(
  event: K,
  read: JsonReader<JebEvents[K][0] | undefined>,
): JsonFamily[string] {
  return (source) => {
    logger.debug(logger.Category.jebEvents, `Reception of event ${event.slice('on'.length)}`);
    const group = read(source);
    return group && group.groupType !== SUPERVISION ? [[event, group]] : [];
  };
}

/** Reads supervised users from JSON that a host hands over. The server itself pushes them as XML. */
export function supervisedUpdatedJson(event: unknown): Announcement[] {
  const users = each('supervisedUsers', jsonGroups.supervisedUser)(event);
  return users.length ? [['onSupervisedUpdated', users]] : [];
}
