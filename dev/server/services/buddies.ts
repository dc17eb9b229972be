/*
 * Serves contact lists, groups and presence over the session server, with all state in maps that
 * live as long as the closure. A roster is made from the person's contacts when it is first
 * needed, and the commands then change it in place. A command registered through `take` is
 * answered with 200 before its step runs, so a failure reaches the user as a later `HandleError`
 * line and not in the reply. News goes out through `tell`, which writes to each pipe the login has
 * open, and `about` builds the lines that describe a person.
 */
import type { People } from '../people';
import { type Command, line, type SessionServer } from '../sessionServer';

/**
 * One contact, who may be in several groups at once. `userid` keeps the spelling with which he was
 * added, while the roster's key is in lower case.
 */
interface Buddy {
  readonly userid: string;
  alias: string;
  readonly type: string;
  readonly groups: Set<string>;
}

/** What one user keeps. */
interface Roster {
  readonly groups: Set<string>;
  /** By user id in lower case. */
  readonly buddies: Map<string, Buddy>;
}

/** What the server makes of the type with which a contact is added. */
const TYPES: Readonly<Record<string, string>> = { user: 'contact', phone: 'speed_dial', external: 'external' };

/** Keeps everybody's contacts and groups, and tells each of his phones what becomes of them. */
export function serveBuddies({ session, people }: { session: SessionServer; people: People }): void {
  const rosters = new Map<string, Roster>();
  // By login name, the presence values each user has set. Somebody without an entry counts as
  // online.
  const presences = new Map<string, Map<string, string>>();
  /** By user id, who has asked for that user's presence, and until when he hears of its changes. */
  const followers = new Map<string, Map<string, number>>();
  // Makes the roster on first use and returns the same object from then on, so callers may change
  // its sets and maps directly. Contacts known from the start are put in the group '~', which
  // therefore has to be among the groups too.
  const rosterOf = (login: string) => {
    const known = rosters.get(login);
    if (known) return known;
    const buddies = Array.from(people.get(login)?.contacts ?? [], (contact): [string, Buddy] => {
      const userid = people.userIdOf(contact);
      return [userid, { userid, alias: '', type: 'contact', groups: new Set(['~']) }];
    });
    const roster: Roster = { groups: new Set(['~']), buddies: new Map(buddies) };
    rosters.set(login, roster);
    return roster;
  };
  const tell = (login: string, lines: readonly string[]) => {
    for (const pipe of session.pipesOf(login)) for (const text of lines) pipe.write(text);
  };

  /** What is told of somebody: a colleague's presence and data, and of others the alias. */
  const about = (userid: string, alias = ''): string[] => {
    const person = people.find(userid.toLowerCase());
    if (!person) return [line('UpdateBuddy', userid, '', alias, '')];
    // The presence is kept by login name, but the lines below name him by the `userid` that was
    // passed in, so the client sees the spelling it used itself.
    const presence = presences.get(person.loginName) ?? new Map([['_user', 'online']]);
    const { loginName, firstName, name, officePhone, companyMobile, timezone, collaborationId } = person;
    const data = { loginName, firstName, name, officePhone, companyMobile, timezone, collaborationId };
    const pairs = (entries: Iterable<[string, string]>) => Array.from(entries, ([key, value]) => `${key}=${value}`);
    return [
      line('UpdateBuddy', userid, `1|${presence.get('_user') ?? 'online'}`, alias, ''),
      line('UpdatePresence', userid, ...pairs(presence), `_avatar=<status>${person.photoUrl}</status>`),
      line('UpdateBuddyData', userid, 'wuz', ...pairs(Object.entries(data))),
    ];
  };

  // What a client is told when it connects: first the groups, then for each contact one `AddBuddy`
  // per group followed by his data, and last the user himself. A contact thus never names a group
  // that hasn't been announced.
  session.welcome((login) => {
    const { groups, buddies } = rosterOf(login);
    return [
      ...Array.from(groups, (group) => line('AddGroup', group)),
      ...[...buddies.values()].flatMap(({ userid, alias, type, groups: his }) => [
        ...Array.from(his, (group) => line('AddBuddy', userid, alias, group, type)),
        ...about(userid, alias),
      ]),
      ...about(people.userIdOf(login)),
    ];
  });

  /** Answers first, as the server does, and then tells what has changed. */
  const take = (action: string, step: (command: Command) => void) =>
    session.answer(action, (command, reply) => {
      reply.send(200);
      step(command);
    });
  const refuse = ({ login, action }: Command, id: string, ...pairs: string[]) =>
    tell(login, [line('HandleError', id, action, ...pairs)]);
  // Turns fields that hold lists split by semicolons into rows. The first name decides how many
  // rows there are, and gaps become empty strings: buddyid 'a;b' with group 'x' gives ['a', 'x']
  // and ['b', '']. A missing first field still gives one row of empty strings.
  const lists = ({ fields }: Command, ...names: string[]) => {
    const columns = names.map((name) => (fields[name] ?? '').split(';'));
    return (columns[0] ?? []).map((_entry, row) => columns.map((column) => column[row] ?? ''));
  };

  take('add_buddy', (command) => {
    const { groups, buddies } = rosterOf(command.login);
    for (const [userid = '', alias = '', group = '', kind = ''] of lists(
      command,
      'buddyid',
      'alias',
      'group',
      'type',
    )) {
      const key = userid.toLowerCase();
      if (key === people.userIdOf(command.login)) {
        refuse(command, 'cant_add_self');
        continue;
      }
      // An unknown group is made on the way, and announced before the contact that is in it.
      if (!groups.has(group)) tell(command.login, [line('AddGroup', group)]);
      groups.add(group);
      // A contact already known keeps his type and his other groups, so adding him again gives him
      // one more group and the new alias. For a new one the kind 'user' becomes 'contact', and a
      // kind that isn't in `TYPES` is kept as it is.
      const buddy = buddies.get(key) ?? { userid, alias, type: TYPES[kind] ?? kind, groups: new Set() };
      buddies.set(key, buddy);
      buddy.alias = alias;
      buddy.groups.add(group);
      tell(command.login, [line('AddBuddy', userid, alias, group, buddy.type), ...about(userid, alias)]);
      const colleague = people.find(key)?.loginName;
      // A colleague hears at once that somebody has added him. For an outside contact there is
      // nobody to tell.
      if (colleague) tell(colleague, [line('NewBuddyRequest', people.userIdOf(command.login), 'contact')]);
    }
  });
  take('delete_buddy', (command) => {
    const { buddies } = rosterOf(command.login);
    for (const [userid = '', group = ''] of lists(command, 'buddyid', 'group')) {
      const buddy = buddies.get(userid.toLowerCase());
      // `Set.delete` is false when he wasn't in the group, so an unknown contact and a wrong group
      // are refused alike.
      if (!buddy?.groups.delete(group)) refuse(command, 'contact_delete_failed', `user=${userid}`);
      else tell(command.login, [line('DeleteBuddy', buddy.userid, group)]);
      // With his last group the contact himself goes.
      if (!buddy?.groups.size) buddies.delete(userid.toLowerCase());
    }
  });
  take('modify_buddy', (command) => {
    // What is left in `rest` may hold presence filters, which are recognised by a leading
    // underscore.
    const { buddyid = '', alias, mode = '', ...rest } = command.fields;
    const buddy = rosterOf(command.login).buddies.get(buddyid.toLowerCase());
    if (!buddy) return;
    const filters = Object.entries(rest).filter(([name]) => name.startsWith('_'));
    const lines: string[] = [];
    if (mode.includes('rich_presence')) {
      lines.push(line('AddPresenceFilters', buddy.userid, ...filters.map(([name, value]) => `${name}=${value}`)));
    }
    // An empty alias clears the old one, while a missing field leaves it alone.
    if (alias !== undefined) {
      buddy.alias = alias;
      lines.push(...about(buddy.userid, alias));
    }
    tell(command.login, lines);
  });
  take('accept_buddy', () => {});

  take('add_group', ({ login, fields: { group = '' } }) => {
    rosterOf(login).groups.add(group);
    tell(login, [line('AddGroup', group)]);
  });
  take('delete_group', (command) => {
    const { group = '' } = command.fields;
    const { groups, buddies } = rosterOf(command.login);
    if (!groups.delete(group)) {
      refuse(command, 'group_delete_failed');
      return;
    }
    for (const buddy of buddies.values()) buddy.groups.delete(group);
    tell(command.login, [line('DeleteGroup', group)]);
  });
  take('modify_group', ({ login, fields: { group = '', new_group = '' } }) => {
    const { groups, buddies } = rosterOf(login);
    groups.delete(group);
    groups.add(new_group);
    // Only contacts that were in the old group get the new one.
    for (const { groups: his } of buddies.values()) if (his.delete(group)) his.add(new_group);
    tell(login, [line('RenameGroup', group, new_group)]);
  });

  take('get_buddy_presence', (command) => {
    const { buddyid = '', expires } = command.fields;
    const userid = people.find(buddyid.toLowerCase())?.email;
    if (userid) {
      // `expires` is in seconds and `Date.now()` in milliseconds: 60 gives an end 60000 ms from
      // now. Without it the end is now, so he gets this one answer and no later changes. Asking
      // again replaces his earlier end.
      const end = Date.now() + Number(expires ?? 0) * 1000;
      followers.set(userid, new Map(followers.get(userid)).set(command.login, end));
      tell(command.login, about(buddyid));
    } else refuse(command, 'user_unknown', `user=${buddyid}`);
  });
  take('set_presence', ({ login, request }) => {
    const presence = presences.get(login) ?? new Map<string, string>();
    presences.set(login, presence);
    for (const entry of new URLSearchParams(request.body).getAll('presence')) {
      // An entry has the form name:ignored:value, and the value may itself hold colons:
      // '_user:x:a:b' sets `_user` to 'a:b'. Names that aren't sent keep their earlier values.
      const [name = '', , ...value] = entry.split(':');
      presence.set(name, value.join(':'));
    }
    const userid = people.userIdOf(login);
    tell(login, about(userid));
    // Those who have him as a contact are told with the alias they gave him. Followers come after
    // that, without an alias and only until their time is up; whoever is both hears it twice.
    for (const [watcher, { buddies }] of rosters) {
      const buddy = buddies.get(userid);
      if (buddy) tell(watcher, about(buddy.userid, buddy.alias));
    }
    for (const [follower, end] of followers.get(userid) ?? []) if (end > Date.now()) tell(follower, about(userid));
  });
}
