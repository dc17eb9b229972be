/*
 * Holds the company's groups in memory, serves them over SOAP and REST, and pushes what changes to
 * their members. A group object isn't altered in place: a change puts a new one into the shared
 * map and then tells the members. Apart from that, a change in the conversations has each user's
 * telephony state built anew and compared with the last one, and what differs goes to the
 * supervisors in his groups. The SOAP actions find supervision groups alone, while the REST paths
 * look up both types.
 */
import { text } from '../../../web/src/infrastructure/formats/xmlReader';
import { el, type SOAPObject, serialize, type XmlContent } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Conversations } from '../conversations';
import type { People } from '../people';
import type { SessionServer } from '../sessionServer';
import { Refusal, type RestQuestion, type WebServices } from '../webServices';

/** What somebody may be in a group, and what he is logged in as: "SUPERVISOR", "SUPERVISED" or "AGENT". */
interface Membership {
  /**
   * What he may be. The services below leave this as it is and pass new `roles` only.
   */
  readonly rights: readonly string[];
  /**
   * What he is logged in as. When calls change, only members with "SUPERVISOR" in here are told of
   * the others.
   */
  readonly roles: readonly string[];
  /**
   * These go out as `tag` elements in XML; the JSON form leaves them out.
   */
  readonly tags?: Readonly<Record<string, string>>;
}

/** People who see each other's telephony state, or who take calls together. */
export interface CompanyGroup {
  readonly identifier: string;
  readonly name: string;
  /** The older service knows the groups for supervision only. */
  readonly type: 'SUPERVISION' | 'HUNTING_GROUP';
  readonly mode: 'REGULAR' | 'COLLABORATION';
  /** By login. */
  readonly members: ReadonlyMap<string, Membership>;
}

/**
 * The state of somebody without calls, as text. It stands in for users of whom nothing has been
 * remembered yet, so that the first change doesn't report everybody who is idle. It has to
 * serialize exactly as the result of `#stateOf` does without calls.
 */
const FREE = serialize(el('dynState', { telState: 'FREE' }));

/** The company's groups. Whoever is in one hears of its changes, and as a supervisor of what the others do at the phone. */
export class Groups {
  /**
   * By identifier. The values are replaced rather than altered, so a group taken from here doesn't
   * show later changes.
   */
  readonly all = new Map<string, CompanyGroup>();
  readonly #people: People;
  readonly #session: SessionServer | undefined;
  readonly #conversations: Conversations | undefined;
  /** What was told last of each user's calls. */
  readonly #states = new Map<string, string>();

  /**
   * The fields have to be set before the first `add`, which looks up people and pushes to the
   * session. Without a session nothing is pushed, and without conversations everybody is "FREE".
   */
  constructor(company: { people: People; session?: SessionServer; conversations?: Conversations }) {
    this.#people = company.people;
    this.#session = company.session;
    this.#conversations = company.conversations;
    this.#conversations?.onChange(() => this.#tellStates());
    const member = { rights: ['SUPERVISOR', 'SUPERVISED'], roles: ['SUPERVISOR'], tags: { room: '7' } };
    this.add({ identifier: 'g1', name: 'Sales', members: new Map([['al', member]]) });
    const agent = { rights: ['AGENT'], roles: [] };
    this.add({ identifier: 'g2', name: 'Hotline', type: 'HUNTING_GROUP', members: new Map([['al', agent]]) });
  }

  /** Adds a group, which is for supervision unless `details` say otherwise. */
  add(details: Partial<CompanyGroup> & Pick<CompanyGroup, 'identifier' | 'name' | 'members'>): void {
    // `details` comes last, so that its type and mode win over the defaults.
    const group: CompanyGroup = { type: 'SUPERVISION', mode: 'REGULAR', ...details };
    this.all.set(group.identifier, group);
    const xml = this.#xmlMembers('member', group.members);
    const json = { members: this.#jsonMembers(group.members) };
    this.#tell(group, 'OnGroupCreated', json, 'onSupervisionGroupMemberInserted', xml);
  }

  /**
   * The group leaves the map first; its former members are then told from the object still at
   * hand. An unknown identifier does nothing.
   */
  remove(identifier: string): void {
    const group = this.all.get(identifier);
    if (!group) return;
    this.all.delete(identifier);
    this.#tell(group, 'OnGroupRemoved', {}, 'onSupervisionGroupDeleted');
  }

  /** Takes somebody into a group, changes what he is there, or takes him out. False where there is nothing to change. */
  set(identifier: string, login: string, membership?: Partial<Membership>): boolean {
    const group = this.all.get(identifier);
    const before = group?.members.get(login);
    // Without a membership this is a removal, which needs somebody who is in the group. With one,
    // only the group has to exist.
    if (!group || !(before || membership)) return false;
    // What is given wins over what he was, and that over the empty lists. For "al" in "g1", `{
    // roles: [] }` empties his roles and keeps his rights and tags. On a removal this is what he
    // was before.
    const after = { rights: [], roles: [], ...before, ...membership };
    // This map holds the login even on a removal, because it decides who is told. The group that
    // is stored gets a copy of its own, from which he can be deleted without losing him as a
    // listener.
    const members = new Map(group.members).set(login, after);
    const changed = { ...group, members: new Map(members) };
    if (!membership) changed.members.delete(login);
    this.all.set(identifier, changed);
    // The word ends up in both forms: "Added" gives the key `addedMembers` in JSON and the element
    // `memberAdded` in XML.
    const change = membership ? (before ? 'Modified' : 'Added') : 'Removed';
    const concerned = new Map([[login, after]]);
    const json = { [`${change.toLowerCase()}Members`]: this.#jsonMembers(concerned) };
    const xml = this.#xmlMembers(`member${change}`, concerned);
    // Whoever has left the group hears of that, too.
    this.#tell({ ...changed, members }, 'OnGroupModified', json, 'onSupervisionGroupModified', xml);
    return true;
  }

  of(login: string): CompanyGroup[] {
    return [...this.all.values()].filter(({ members }) => members.has(login));
  }

  /** Tells a user again what the members of his groups, or of this one, do at the phone. */
  refresh(login: string, identifier?: string): void {
    for (const group of this.of(login)) {
      // A missing or empty identifier lets all his groups pass. `#pushStates` then leaves out
      // hunting groups and the user himself.
      if (identifier && group.identifier !== identifier) continue;
      this.#pushStates(login, group, [...group.members.keys()]);
    }
  }

  toJson({ identifier, name, members, ...group }: CompanyGroup): object {
    return { identifier, name, props: propertiesOf(group), members: this.#jsonMembers(members) };
  }

  toXml({ identifier, name, members }: CompanyGroup): SOAPObject {
    return el('group', [...headOf(identifier, name), ...this.#xmlMembers('member', members)]);
  }

  #jsonMembers(members: CompanyGroup['members']): object[] {
    return Array.from(members, ([login, { rights, roles }]) => {
      // Somebody who isn't among the people is still listed, with his login and empty details.
      const { firstName = '', name = '', officePhone = '', email = '' } = this.#people.get(login) ?? {};
      const id = { loginName: login, phoneNumber: officePhone, companyEmail: email };
      return { partyInfo: { firstName, lastName: name, id }, rights, roles };
    });
  }

  #xmlMembers(element: string, members: CompanyGroup['members']): SOAPObject[] {
    return Array.from(members, ([login, { rights, roles, tags = {} }]) =>
      el(element, [
        this.#xmlParty('identity', login, tags),
        el('right', roleText(rights)),
        el('logRole', roleText(roles)),
      ]),
    );
  }

  /**
   * Members pass a login here, calls their owner and the number first called. If nobody is found,
   * the id itself becomes the phone number and the login stays empty, so that an outside number
   * still shows.
   */
  #xmlParty(element: string, id: string, tags: Membership['tags'] = {}): SOAPObject {
    const { loginName = '', firstName = '', name = '', officePhone = id, email = '' } = this.#people.find(id) ?? {};
    return el(element, [
      el('firstName', firstName),
      el('lastName', name),
      el('login', loginName),
      el('phone', { number: officePhone, type: 'OFFICE' }),
      el('email', email),
      ...Object.entries(tags).map(([tag, value]) => el('tag', { name: tag, value })),
    ]);
  }

  /** Groups for supervision are told of in XML, others in JSON, which names the user who hears it. */
  #tell(group: CompanyGroup, eventName: string, json: object, event: string, xml: SOAPObject[] = []): void {
    // The listeners are the members of the group passed in, which `set` widens by whoever has just
    // left.
    const { identifier, name, type, members } = group;
    for (const login of members.keys()) {
      if (type === 'SUPERVISION') this.#push(login, event, [...headOf(identifier, name), ...xml]);
      else {
        const told = { eventName, identifier, loginName: login, name, props: propertiesOf(group), ...json };
        this.#session?.pushTo(login, 'JebEvent', '', JSON.stringify(told));
      }
    }
  }

  #push(login: string, event: string, content: XmlContent): void {
    this.#session?.pushEvent(login, 'supervision', event, content);
  }

  /** Tells each supervisor who does something else at the phone than before. */
  #tellStates(): void {
    // The filter also remembers the new state of each user, whether or not somebody supervises
    // him. It has to run once per change, since a second run would find nothing different.
    const changed = [...this.#people.keys()].filter((login) => {
      // The text covers the calls as well as `telState`, so a second call is a change even if he
      // stays "BUSY".
      const [before = FREE, now] = [this.#states.get(login), serialize(this.#stateOf(login))];
      this.#states.set(login, now);
      return now !== before;
    });
    // A supervisor who shares two groups with the same user is told once for each, as the event
    // names the group.
    for (const group of this.all.values()) {
      const members = changed.filter((login) => group.members.has(login));
      for (const [login, { roles }] of group.members) {
        if (roles.includes('SUPERVISOR')) this.#pushStates(login, group, members);
      }
    }
  }

  #pushStates(login: string, { identifier, type }: CompanyGroup, members: readonly string[]): void {
    const others = members.filter((member) => member !== login);
    // No event goes out if nobody but the user himself has changed.
    if (type !== 'SUPERVISION' || !others.length) return;
    const states = others.map((member) =>
      el('supervised', [el('login', member), el('groupId', identifier), this.#stateOf(member)]),
    );
    this.#push(login, 'onSupervisedUpdated', states);
  }

  #stateOf(login: string): SOAPObject {
    const userid = this.#people.userIdOf(login);
    // Keeps the conversations in which he has an audio leg, each with the state of his own leg.
    // The spread takes own properties only, so `callRef`, `owner` and `pairs` have to be such.
    const calls = [...(this.#conversations?.all.values() ?? [])].flatMap((conversation) => {
      const leg = conversation.legOf(userid, 'audio');
      return leg ? [{ ...conversation, state: leg.state }] : [];
    });
    const ringing = calls.some(({ state }) => state === 'RINGING_INCOMING');
    // Any state of his leg other than ringing counts as busy. One active and one ringing call give
    // "BUSYANDRINGING".
    const busy = calls.some(({ state }) => state !== 'RINGING_INCOMING');
    return el('dynState', [
      el('telState', [busy && 'BUSY', ringing && 'RINGING'].filter(Boolean).join('AND') || 'FREE'),
      ...calls.map(({ callRef, owner, pairs }) =>
        el('calls', [
          el('callRef', callRef),
          this.#xmlParty('caller', owner),
          this.#xmlParty('initialCallee', pairs['jeb.callData.initialCalled'] ?? ''),
        ]),
      ),
    ]);
  }
}

function propertiesOf({ type, mode }: Pick<CompanyGroup, 'type' | 'mode'>): object {
  return { type, userManaged: false, mode };
}

function headOf(identifier: string, name: string): SOAPObject[] {
  return [el('identifier', identifier), el('name', name), el('type', 'MANAGED')];
}

/**
 * No role gives "NONE", one gives itself, and two or more give "BOTH", whatever they are.
 */
function roleText(roles: readonly string[]): string {
  return roles.length > 1 ? 'BOTH' : (roles[0] ?? 'NONE');
}

/** The groups over SOAP and REST. At first "al" is a supervisor in "g1", and may be an agent in "g2". */
export function serveGroups(services: WebServices, groups = new Groups(services)): void {
  const unknown = (id: string) => new Refusal('ERROR_UNKNOWN_GROUP', `There is no group ${id}`, 404);
  // Wraps an action that names a group. A hunting group such as "g2" gets the same refusal as one
  // that doesn't exist. The refusal is returned, not thrown.
  const serve = (action: string, answer: (group: CompanyGroup, login: string, role: string) => XmlContent) =>
    services.soap('ZukSupervision', action, ({ login, body }) => {
      const id = text('groupId')(body);
      const group = groups.all.get(id);
      return group?.type === 'SUPERVISION' ? answer(group, login, text('role')(body)) : unknown(id);
    });
  services.soap('ZukSupervision', 'getCapabilities', { get: 'true', log: 'true', mask: 'false' });
  services.soap('ZukSupervision', 'getMyGroups', ({ login }) =>
    groups.of(login).flatMap((group) => (group.type === 'SUPERVISION' ? groups.toXml(group) : [])),
  );
  serve('getGroup', (group) => [groups.toXml(group)]);
  serve('getGroupMode', ({ mode }) => ({ groupMode: mode }));
  serve('loginGroup', ({ identifier }, login, role) => {
    // The reverse of `roleText`: "BOTH" becomes two roles, anything else a list of one.
    groups.set(identifier, login, { roles: role === 'BOTH' ? ['SUPERVISOR', 'SUPERVISED'] : [role] });
    return undefined;
  });
  serve('logoffGroup', ({ identifier }, login) => {
    // An empty list logs him off but keeps him as a member; passing no membership at all would
    // take him out.
    groups.set(identifier, login, { roles: [] });
    return undefined;
  });
  // The answer itself is empty: the states arrive as a pushed event.
  serve('refreshSupervised', ({ identifier }, login) => {
    groups.refresh(login, identifier);
    return undefined;
  });

  services.rest('GET', '/1.0/supervision', ({ login }: RestQuestion) => ({
    groups: groups.of(login).map((group) => groups.toJson(group)),
  }));
  services.rest('POST', '/1.0/supervision/refresh', ({ login }: RestQuestion) => {
    groups.refresh(login);
    return null;
  });
  services.rest('GET', '/1.0/supervision/*', ({ id }: RestQuestion) => {
    const group = groups.all.get(id);
    return group ? groups.toJson(group) : unknown(id);
  });
  services.rest('POST', '/1.0/supervision/*/changeRole', ({ id, json }: RestQuestion) => {
    const { newMemberRoles } = json as { newMemberRoles: { memberId: { loginName: string }; roles?: string[] }[] };
    for (const { memberId, roles = [] } of newMemberRoles) {
      // `set` would add a login that isn't there yet, so membership is checked first. The entries
      // are handled in turn, and those before a refused one keep their new roles.
      if (!groups.all.get(id)?.members.has(memberId.loginName)) return unknown(id);
      groups.set(id, memberId.loginName, { roles });
    }
    return null;
  });
}
