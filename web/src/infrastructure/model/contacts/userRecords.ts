import { clear, keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { logger } from '../../logging';
import type { Value } from '../../server';
import type { CGroup, CUser } from './user';

/** What changed of a user, and whether he is in the list. */
export interface UserChange {
  readonly updateType: 'buddy' | 'presence' | 'buddyData' | 'localStorage';
  readonly isFavourite: boolean;
}

/** What the server tells of a user who isn't in the list, or of whom nothing in his record has changed. */
export type NonBuddyChange =
  | {
      readonly userid: string;
      readonly nickname: string | undefined;
      readonly updateType: 'UpdateBuddy';
      readonly presence: { readonly simple: string };
    }
  | { readonly userid: string; readonly updateType: 'UpdatePresence'; readonly avatar: string };

const EVENTS = {
  onGroupAdd: event<[CGroup]>(),
  onGroupChange: event<[group: CGroup, oldName: string]>(),
  onGroupDelete: event<[CGroup]>(),
  onUserAdd: event<[user: CUser, group?: CGroup]>(),
  onUserChange: event<[user: CUser, nothing: undefined, change: UserChange]>(),
  onUserDelete: event<[user: CUser, group: string]>(),
  onPresenceFiltersChange: event<[CUser]>(),
  onResetLists: event(),
  /** Somebody wants to have the signed-in user in his list. Without the second argument nothing is known of that person. */
  onNewBuddyRequest: event<[user: CUser, known?: { readonly isFavourite: boolean }]>(),
  onNonBuddyChange: event<[NonBuddyChange]>(),
  onError: event<[id: Value, params: object]>(),
};

/** Users by id. Each stands under the server's spelling of the id, and is found by any spelling. */
class UsersById {
  readonly all = keyedRecord<CUser>();
  readonly #spellings = new Map<string, string>();

  get(userid: string): CUser | undefined {
    return this.all[this.#spellings.get(userid.toLowerCase()) ?? userid];
  }

  add(userid: string, user: CUser): void {
    this.remove(userid);
    this.all[userid] = user;
    this.#spellings.set(userid.toLowerCase(), userid);
  }

  remove(userid: string): void {
    const key = userid.toLowerCase();
    delete this.all[this.#spellings.get(key) ?? userid];
    this.#spellings.delete(key);
  }

  clear(): void {
    clear(this.all);
    this.#spellings.clear();
  }
}

/** The users and groups of a list, and where each user is found. */
export class UserRecords extends CEventDispatcher<typeof EVENTS> {
  readonly #members = new UsersById();
  readonly #temporary = new UsersById();
  readonly groups = keyedRecord<CGroup>();
  /** The members, under their ids as the server spells them. `getUser` finds one whatever the spelling. */
  readonly users: Readonly<Record<string, CUser>> = this.#members.all;
  readonly usersByLoginName = keyedRecord<CUser>();
  readonly usersByOfficePhone = keyedRecord<CUser>();
  /** People who are no members, but whose presence was asked for. */
  readonly tempUsers: Readonly<Record<string, CUser>> = this.#temporary.all;
  /** The speed dials by their addresses in lower case; undefined when one may have changed since they were gathered. */
  #speedDials: Map<string, CUser> | undefined;

  constructor() {
    super(EVENTS);
  }

  get logCategory(): string {
    return logger.Category.contacts;
  }

  getUser(userid: string | undefined): CUser | undefined {
    return this.#members.get(userid ?? '');
  }

  getTempUser(userid: string | undefined): CUser | undefined {
    return this.#temporary.get(userid ?? '');
  }

  /** The speed dial with an address in any spelling. Of two with the same address the later one counts. */
  getSpeedDial(email: string): CUser | undefined {
    this.#speedDials ??= new Map(
      Object.values(this.users)
        .filter(({ type }) => type === 'speed_dial')
        .map((user) => [user.email.toLowerCase(), user]),
    );
    return this.#speedDials.get(email.toLowerCase());
  }

  /** Takes a user in. False when he is a member already. */
  addUserLocal(user: CUser, group?: CGroup): boolean {
    const { userid = '' } = user;
    if (this.getUser(userid)) return false;
    this.#members.add(userid, user);
    this.speedDialChanged(user);
    this.findable(user);
    if (group) user.groups[group.name] = true;
    return true;
  }

  addGroupLocal(group: CGroup): void {
    this.groups[group.name] ??= group;
  }

  /** Must be called when a member has come, gone or got another address. */
  protected speedDialChanged({ type }: CUser): void {
    if (type === 'speed_dial') this.#speedDials = undefined;
  }

  protected addTempUser(userid: string, user: CUser): void {
    this.#temporary.add(userid, user);
  }

  /** Lets a member be found by his login name and his number as they are now, and no longer as they were. */
  protected findable(user: CUser, before?: Pick<CUser, 'loginName' | 'officePhone'>): void {
    const { loginName, officePhone } = user;
    for (const [index, key, old] of [
      [this.usersByLoginName, loginName, before?.loginName],
      [this.usersByOfficePhone, officePhone, before?.officePhone],
    ] as const) {
      if (old && old !== key && index[old] === user) delete index[old];
      if (key) index[key] = user;
    }
  }

  /** Removes a member, and each number that leads to him: other files add further numbers to the index. */
  protected removeMember(user: CUser): void {
    this.#members.remove(user.userid ?? '');
    this.speedDialChanged(user);
    for (const index of [this.usersByLoginName, this.usersByOfficePhone]) {
      for (const key in index) if (index[key] === user) delete index[key];
    }
  }

  protected clearAll(): void {
    for (const record of [this.groups, this.usersByLoginName, this.usersByOfficePhone]) clear(record);
    this.#members.clear();
    this.#speedDials = undefined;
    this.#temporary.clear();
  }
}
