import { joinAliases, joinList } from '../../formats/texts';
import type { CommandArguments, CQORServer } from '../../server';
import type { SignedInUser } from '../../signedInUser';
import type { CStorage } from '../../storage';
import { FavouritesTable } from './favourites';
import { type CGroup, CUser, DEFAULT_GROUP, type NewBuddyType } from './user';

/** Somebody to be taken into the contacts. */
export interface NewBuddy {
  readonly userid: string;
  readonly alias?: string;
  readonly type: NewBuddyType;
  readonly source?: string;
}

/** Commands that change the contacts on the server. Its messages then change them here. */
export class ContactCommands extends FavouritesTable {
  readonly #server: CQORServer | undefined;

  constructor(server: CQORServer | undefined, store: CStorage | undefined, user: SignedInUser | undefined) {
    super(store, user);
    this.#server = server;
  }

  addUsers(users: readonly NewBuddy[], groups?: readonly (CGroup | undefined)[]): void {
    const added = inGroups(users, groups);
    if (!added.length) return;
    this.#send('add_buddy', {
      buddyid: joinList(added.map(({ user }) => user.userid)),
      alias: joinAliases(added.map(({ user }) => user.alias)),
      group: joinList(added.map(({ group }) => group)),
      type: joinList(added.map(({ user }) => user.type)),
      visibility: '',
    });
  }

  deleteUsers(users: readonly CUser[], groups?: readonly (CGroup | undefined)[]): void {
    const deleted = inGroups(users, groups);
    if (!deleted.length) return;
    this.#send('delete_buddy', {
      buddyid: joinList(deleted.map(({ user }) => user.userid)),
      group: joinList(deleted.map(({ group }) => group)),
    });
  }

  modifyUser({ userid = '', alias = '', type = '', source, presence }: CUser, filters?: unknown): void {
    if (source !== 'qad') return;
    const mode = filters ? 'basic,rich_presence' : 'basic';
    this.#send('modify_buddy', { buddyid: userid, alias, type, mode, ...presence.shownEntries() });
  }

  /** Answers somebody who wants to have the signed-in user in his list. */
  acceptOrBlockUser(user: CUser | string, block: boolean, add: boolean, type: NewBuddyType | '' = ''): void {
    this.#send('accept_buddy', {
      buddyid: (typeof user === 'string' ? user : user.userid) ?? '',
      alias: '',
      group: DEFAULT_GROUP,
      add: String(!!add),
      visibility: block ? 'block' : 'accept',
      type,
    });
  }

  addGroups(groups: readonly CGroup[]): void {
    for (const { name, source } of groups) if (source === 'qad') this.#send('add_group', { group: name });
  }

  deleteGroups(groups: readonly CGroup[]): void {
    for (const { name, source } of groups) if (source === 'qad') this.#send('delete_group', { group: name });
  }

  modifyGroup({ name, source }: CGroup, newName: string): void {
    if (source === 'qad') this.#send('modify_group', { group: name, new_group: newName });
  }

  /** Asks for somebody's presence. What the server tells goes into this record, or into a member's own one. */
  requestPresence(user: CUser): void {
    const { userid = '' } = user;
    this.addTempUser(userid, user);
    this.#send('get_buddy_presence', { buddyid: userid });
  }

  /** Asks for somebody's presence. The server goes on telling it for `expires` seconds. */
  requestPresenceByUserId(userid: string, expires = 0): void {
    if (!this.getTempUser(userid)) this.addTempUser(userid, new CUser(userid));
    this.#send('get_buddy_presence', { buddyid: userid, expires: Math.max(expires, 0) });
  }

  #send(action: string, fields: CommandArguments): void {
    this.#server?.send(undefined, undefined, action, fields);
  }
}

/** The users whom the session server keeps, each with his group's name: `groups` has one for each user, or one for all. */
function inGroups<T extends { readonly source?: string }>(
  users: readonly T[],
  groups: readonly (CGroup | undefined)[] = [],
): { user: T; group: string }[] {
  return users
    .map((user, index) => ({ user, group: groups[index < groups.length ? index : 0]?.name ?? DEFAULT_GROUP }))
    .filter(({ user }) => (user.source ?? 'qad') === 'qad');
}
