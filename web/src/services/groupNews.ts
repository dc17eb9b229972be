import type { Group, GroupChange, GroupMember } from '../infrastructure/records/groups';

/** What the server has told of groups, each piece with the one that came after it. */
interface News {
  /** A change that can be put into an older answer. */
  readonly change?: GroupChange | undefined;
  next?: News;
}

/** What has been told since a question. */
export interface ToldSince {
  /** Puts it into a group of the answer. */
  readonly complete: (group: Group) => Group;
  /** Whether the group is among the news. */
  readonly isAbout: (identifier: string) => boolean;
}

/**
 * What the server tells of groups while they are being read. An answer may lack it. What has changed about members is put in
 * there: asking again at each change would take for ever while a whole group signs in.
 */
export class GroupNews {
  #last: News = {};

  /** Takes in a change of members. After anything else, such as a new group, the answers that are awaited are asked for again. */
  add(told?: GroupChange): void {
    const members = told ? [...addedTo(told), ...(told.groupMembersRemoved ?? [])] : [];
    const isComplete = !!members.length && members.every(({ identity }) => identity?.login);
    const news: News = { change: isComplete ? told : undefined };
    this.#last.next = news;
    this.#last = news;
  }

  /**
   * Returns a step for the answer to what is asked now. Before the answer it gets what has been told since. Where an answer
   * can't be completed `overtaken` runs in its place, if given.
   */
  whileCurrent<A extends unknown[]>(step: (told: ToldSince, ...args: A) => void, overtaken?: () => void) {
    const asked = this.#last;
    return (...args: A): void => {
      const changes: GroupChange[] = [];
      for (let news = asked.next; news; news = news.next) {
        if (!news.change) {
          overtaken?.();
          return;
        }
        changes.push(news.change);
      }
      const told: ToldSince = {
        complete: (group) => changes.reduce(changed, group),
        isAbout: (identifier) => changes.some((change) => change.identifier === identifier),
      };
      step(told, ...args);
    };
  }
}

const addedTo = ({ groupMembersAdded = [], groupMembersModified = [] }: GroupChange) => [
  ...groupMembersAdded,
  ...groupMembersModified,
];

function changed(group: Group, change: GroupChange): Group {
  if (change.identifier !== group.identifier) return group;
  const members = [...(group.members ?? [])];
  // Two may share a number.
  const placeOf = ({ identity }: GroupMember) => members.findIndex((one) => one.identity?.login === identity?.login);
  for (const member of addedTo(change)) {
    const place = placeOf(member);
    members[place < 0 ? members.length : place] = member;
  }
  const removed = (change.groupMembersRemoved ?? []).map(placeOf);
  return { ...group, members: members.filter((_member, place) => !removed.includes(place)) };
}
