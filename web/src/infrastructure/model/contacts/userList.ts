import { avatarIn, PHONE_MARK } from '../../formats/texts';
import { type CQORServer, hear } from '../../server';
import { readPairs } from '../../settings';
import type { CStorage, ObjectCache } from '../../storage';
import { getErrorHandler } from '../serverErrors';
import { ContactCache } from './cache';
import { ContactCommands } from './commands';
import { NewBuddyWaits, type UpdateKind } from './newBuddyWaits';
import { CGroup, CUser, DEFAULT_GROUP } from './user';
import type { UserChange } from './userRecords';

export interface UserListOptions {
  /** Says who enters the list when the server announces him. */
  readonly filter?: (entry: CGroup | CUser) => boolean;
  /** The list is the one that the server keeps: the signed-in user's contacts. */
  readonly isFromServer?: boolean;
  readonly cache?: ObjectCache;
  readonly store?: CStorage;
}

/** People whom the session server tells about: the signed-in user's contacts, or the members of a conversation. */
export class CUserList extends ContactCommands {
  readonly #server: CQORServer | undefined;
  readonly #filter: (entry: CGroup | CUser) => boolean;
  readonly #cache: ContactCache;
  readonly #waits = new NewBuddyWaits((userid) => this.#endWait(userid));

  constructor(server: CQORServer | undefined, options: UserListOptions = {}) {
    const { filter = () => true, isFromServer, cache, store } = options;
    const user = isFromServer ? server?.user : undefined;
    super(server, store, user);
    this.#server = server;
    this.#filter = filter;
    this.#cache = new ContactCache(cache);
    hear(this, server, {
      UpdateBuddy: (...args) => this.#onUpdateBuddy(...args),
      UpdatePresence: (userid, ...pairs) => this.#onUpdatePresence(userid, pairs),
      UpdateBuddyData: (userid, _source, ...pairs) => this.#onUpdateData(userid, pairs),
      NewBuddyRequest: (userid, type) => this.#onNewBuddyRequest(userid, type),
      Initialize: () => {
        this.#cache.clear();
        this.dispatch('onResetLists', []);
      },
    });
    if (isFromServer) this.#followServer();
    user?.onReplaced(this, () => {
      this.clearAll();
      this.#waits.clear();
      this.#cache.takeUnconfirmed();
    });
  }

  // Changes that the server doesn't hear of

  /** Takes a user out of a group, and out of the list when he was in no other one. False when he is no member. */
  deleteUserLocal({ userid }: Pick<CUser, 'userid'>, groupName?: string): boolean {
    const user = this.getUser(userid);
    if (!user) return false;
    const count = Object.keys(user.groups).length;
    if (groupName !== undefined && user.groups[groupName]) {
      delete user.groups[groupName];
      this.#cache.removeUser(user);
      if (count > 1) this.#cache.saveUser(user);
    }
    if (count <= 1) this.removeMember(user);
    return true;
  }

  updateDisplayName(user: CUser | string): boolean {
    const found = typeof user === 'string' ? (this.getUser(user) ?? this.getTempUser(user)) : user;
    found?.updateDisplayName();
    return !!found;
  }

  getPrefixExternalPhoneNumber(): string {
    return PHONE_MARK;
  }

  /** Does nothing: the contacts' table is named and read at each login. */
  initLocalStorage(_purge?: unknown): void {}

  /** False when there is no cache. Whomever the server has announced already stays as he is. */
  restoreFromCache(callback?: (failed?: boolean) => void, sendEvents = false): boolean {
    const groups: CGroup[] = [];
    const users: CUser[] = [];
    const add = (restored: CGroup | CUser) => {
      if (restored instanceof CUser) {
        if (this.addUserLocal(restored)) users.push(restored);
      } else if (!this.groups[restored.name]) {
        this.groups[restored.name] = restored;
        this.#cache.awaitGroup(restored.name);
        groups.push(restored);
      }
    };
    const onDone = (failed?: boolean) => {
      if (sendEvents) for (const group of groups) this.dispatch('onGroupAdd', [group]);
      for (const user of users) {
        for (const name of Object.keys(user.groups)) {
          const group = this.groups[name];
          if (!group) {
            console.log(`Warning: Contact group '${name}' failed to restore from cache`);
            continue;
          }
          this.#cache.awaitUser(user, name);
          if (sendEvents) this.dispatch('onUserAdd', [user, group]);
        }
      }
      callback?.(failed);
    };
    return this.#cache.restore(this.later(add), this.later(onDone));
  }

  // The signed-in user's contacts

  #followServer(): void {
    hear(this, this.#server, {
      Initialize: () => this.#awaitAll(),
      AddGroup: (name) => this.#onAddGroup(name),
      DeleteGroup: (name) => this.#deleteGroup(name),
      RenameGroup: (name, newName) => this.#onRenameGroup(name, newName),
      AddBuddy: (userid, alias, group, type) => this.#onAddBuddy(userid, alias, group, type),
      DeleteBuddy: (userid, group) => this.#onDeleteBuddy(userid, group),
      AddPresenceFilters: (userid, ...pairs) => {
        const user = this.getUser(userid);
        user?.presence.filters.updateSettings(pairs);
        if (user?.presence.filters.settingsChanged()) this.dispatch('onPresenceFiltersChange', [user]);
      },
      LoginSucceeded: () => this.#dropUnconfirmed(),
    });
    const errors = getErrorHandler(this.#server);
    errors.subscribe(this, 'onContactError', (id, params) => this.dispatch('onError', [id, params]));
    errors.subscribe(this, 'onGeneralError', (id, params) => {
      return params.source !== 'get_buddy_presence' || this.dispatch('onError', [id, params]);
    });
  }

  #onAddGroup(name: string): void {
    this.#cache.confirmGroup(name);
    const known = this.groups[name];
    const group = known ?? new CGroup(name);
    this.#cache.saveGroup(group);
    if (known || !this.#filter(group)) return;
    this.groups[name] = group;
    this.dispatch('onGroupAdd', [group]);
  }

  /** Its members stay, even those who are in no other group. */
  #deleteGroup(name: string): void {
    const group = this.groups[name];
    if (!group) return;
    this.#cache.removeGroup(group);
    delete this.groups[name];
    for (const user of this.#usersIn(name)) {
      delete user.groups[name];
      this.#cache.saveUser(user);
    }
    this.dispatch('onGroupDelete', [group]);
  }

  #onRenameGroup(name: string, newName: string): void {
    const group = this.groups[name];
    if (!group) return;
    this.#cache.removeGroup(group);
    delete this.groups[name];
    group.name = newName;
    this.groups[newName] = group;
    for (const user of this.#usersIn(name)) {
      delete user.groups[name];
      user.groups[newName] = true;
      this.#cache.saveUser(user);
    }
    this.#cache.saveGroup(group);
    this.dispatch('onGroupChange', [group, name]);
  }

  #usersIn(group: string): CUser[] {
    return Object.values(this.users).filter((user) => user.groups[group]);
  }

  #onAddBuddy(userid: string, alias = '', group = DEFAULT_GROUP, type?: string): void {
    const member = this.getUser(userid);
    if (member) this.#cache.confirmUser(member, group);
    if (member?.groups[group]) {
      this.#cache.saveUser(member);
      return;
    }
    const user = member ?? new CUser(userid, alias, type);
    if (member) {
      this.#followAlias(member, () => {
        member.alias = alias;
      });
    }
    user.source = 'qad';
    user.groups[group] = true;
    if (!this.#filter(user)) return;
    user.updateDisplayName();
    this.completeOfficePhone(user);
    if (member) this.findable(member);
    else this.addUserLocal(user);
    this.dispatch('onUserAdd', [user, this.groups[group]]);
    this.mergeStoredDetails(user);
    this.#cache.saveUser(user);
  }

  /** Without a group the contact leaves all of his. "" means no group, too, unless he is in a group of that name. */
  #onDeleteBuddy(userid: string, group?: string): void {
    const user = this.getUser(userid);
    if (!user) return;
    const isOne = group || (group === '' && user.groups[group]);
    this.#leave(user, isOne ? [group] : Object.keys(user.groups));
  }

  #leave(user: CUser, groups: readonly string[]): void {
    const left = groups.filter((name) => user.groups[name]);
    for (const name of left) delete user.groups[name];
    if (Object.keys(user.groups).length) {
      this.#cache.saveUser(user);
      return;
    }
    this.#cache.removeUser(user);
    this.removeMember(user);
    this.dispatch('onUserDelete', [user, left.at(-1) ?? groups.at(-1) ?? '']);
  }

  /** A new session begins with the server's list, which must confirm all groups and contacts. */
  #awaitAll(): void {
    for (const name of Object.keys(this.groups)) this.#cache.awaitGroup(name);
    for (const user of Object.values(this.users)) {
      const names = Object.keys(user.groups);
      // A contact whose only group was deleted is in none.
      for (const name of names.length ? names : ['']) this.#cache.awaitUser(user, name);
    }
  }

  /** Once the server has sent its list, drops the groups and contacts that aren't in it: they were deleted meanwhile. */
  #dropUnconfirmed(): void {
    for (const [name, { isGroup, users }] of this.#cache.takeUnconfirmed()) {
      if (isGroup) this.#deleteGroup(name);
      for (const { userid = '' } of users) {
        const user = this.getUser(userid);
        if (user) this.#leave(user, [name]);
      }
    }
  }

  // What the server tells of people

  #onUpdateBuddy(userid: string, presence?: string, alias?: string, attributes?: string): void {
    const isTold = this.#update(userid, 'update', 'buddy', (user) => {
      const take = () => user.updateBuddy(userid, presence, alias, attributes);
      if (!this.getUser(userid)) return take();
      const changed = this.#followAlias(user, take);
      this.#cache.saveUser(user);
      return changed;
    });
    if (isTold || !presence || this.#isOwn(userid)) return;
    const change = { userid, nickname: alias, updateType: 'UpdateBuddy', presence: { simple: presence } } as const;
    this.dispatch('onNonBuddyChange', [change]);
  }

  #onUpdatePresence(userid: string, pairs: readonly string[]): void {
    const isTold = this.#update(userid, 'presence', 'presence', (user) => user.updatePresence(pairs));
    if (isTold || this.#isOwn(userid)) return;
    const avatar = avatarIn(new Map(readPairs(pairs)).get('_avatar'));
    if (avatar) this.dispatch('onNonBuddyChange', [{ userid, updateType: 'UpdatePresence', avatar }]);
  }

  #onUpdateData(userid: string, pairs: readonly string[]): void {
    this.#update(userid, 'data', 'buddyData', (user) => {
      const { loginName, officePhone } = user;
      const changed = user.updateData(pairs);
      if (this.getUser(userid)) {
        if (changed) {
          this.completeOfficePhone(user);
          this.findable(user, { loginName, officePhone });
        }
        this.#cache.saveUser(user);
      }
      return changed;
    });
  }

  /** Lets `take` change a contact's alias. If his only number is the one in the alias, he is found by the new one afterwards. */
  #followAlias<T>(user: CUser, take: () => T): T {
    const { loginName, officePhone } = user;
    const isInAlias = officePhone === user.extractPhoneOfExternalUser();
    const result = take();
    if (isInAlias) {
      user.officePhone = user.extractPhoneOfExternalUser();
      this.findable(user, { loginName, officePhone });
    }
    return result;
  }

  /** Lets the user's record take what a message tells. True when that has changed a member, and the change was announced. */
  #update(
    userid: string,
    kind: UpdateKind,
    updateType: UserChange['updateType'],
    take: (user: CUser) => boolean,
  ): boolean {
    const member = this.getUser(userid);
    const user = member ?? this.getTempUser(userid);
    if (!user) return false;
    const changed = take(user);
    // While a request of this person is held back his changes aren't announced: the request brings them.
    const isTold = !this.#waits.hear(userid, kind) && changed;
    if (isTold) this.dispatch('onUserChange', [user, undefined, { updateType, isFavourite: !!member }]);
    return isTold && !!member;
  }

  #isOwn(userid: string): boolean {
    return !!this.#server?.settings.isOwnUser(userid);
  }

  #onNewBuddyRequest(userid: string, type?: string): void {
    if (type === 'external' && !this.getUser(userid)) {
      this.dispatch('onNewBuddyRequest', [new CUser(userid, undefined, 'external')]);
      return;
    }
    this.requestPresenceByUserId(userid);
    this.#waits.open(userid);
  }

  #endWait(userid: string): void {
    const member = this.getUser(userid);
    const user = member ?? this.getTempUser(userid);
    if (user) this.dispatch('onNewBuddyRequest', [user, { isFavourite: !!member }]);
  }
}
