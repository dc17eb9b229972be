import { isRecord } from '../data';
import { each, filled, inside, type JsonReader, jsonRecord, member } from '../formats/jsonReader';
import { recordOf, unlessEmpty } from '../formats/reader';
import * as unprefixed from '../formats/xmlReader';
import { asWritten, record, textOf, type XmlReader } from '../formats/xmlReader';

/** People who see each other's telephony state, or who take calls together. What the server doesn't tell is missing. */
export interface Group {
  identifier: string;
  /** The user whom a pushed event concerns. Only newer servers name him. */
  loginName?: string;
  name?: string;
  /** "SUPERVISION", "HUNTING_GROUP" or another. Without it the group is one for supervision. */
  groupType?: string;
  /** Who manages it: "USER" or "MANAGED". */
  type?: string;
  /** "COLLABORATION" or "REGULAR". */
  groupMode?: string;
  members?: GroupMember[];
}

/** What has changed in a group. */
export interface GroupChange extends Omit<Group, 'members'> {
  groupMembersAdded?: GroupMember[];
  groupMembersRemoved?: GroupMember[];
  groupMembersModified?: GroupMember[];
}

export interface GroupMember {
  identity?: PartyInfo;
  /** What the member may be: "SUPERVISOR", "SUPERVISED", "BOTH" or "AGENT". */
  right?: string;
  /** What he is logged in as. */
  logRole?: string;
  masked?: boolean;
  /** All rights, and all roles, as sums of `ROLE_FLAGS`. Missing in groups for supervision. */
  l_right?: number;
  l_role?: number;
}

export interface PartyInfo {
  firstName?: string;
  lastName?: string;
  displayName?: string;
  vcardUrl?: string;
  login?: string;
  phones?: PhoneNumber;
  email?: string;
  collaborationId?: string;
  photoUrl?: string;
  anonymous?: boolean;
  /** Free properties. */
  tags?: { name: string; value: string }[];
}

interface PhoneNumber {
  number: string;
  canonicalNumber?: string;
  dialable?: boolean;
  type?: string;
  /** The sub-type as answers spell it. */
  subType?: string;
  /** The sub-type as pushed events spell it. */
  subtype?: string;
}

/** What the user may do with groups. */
export interface SupervisionCapabilities {
  get?: boolean;
  log?: boolean;
  mask?: boolean;
}

/** What a member is to be logged in as: a text, "BOTH" among them, or in a first entry the sum of `ROLE_FLAGS`. */
export type MemberRole = string | readonly { readonly l_role: number }[];

/** What a supervised user does at the phone. */
export interface SupervisedUser {
  login?: string;
  /** The group in which the user is supervised. */
  groupId?: string;
  phoneNumber?: string;
  dynState: {
    /** "FREE", "BUSY", "RINGING", "BUSYANDRINGING", "OUTOFSERVICE" or "UNKNOWN". */
    telState: string;
    calls?: SupervisedCall[];
    /** "IMMEDIATE", "BUSY", "NO_ANSWER", "BUSY_NO_ANSWER" or "UNKNOWN". */
    fwdType?: string;
  };
}

export interface SupervisedCall {
  callRef: string;
  caller?: PartyInfo;
  initialCallee?: PartyInfo;
  participantId?: string;
}

/** The decimal digits are the flags: a sum is tested with a bitwise "and" against the flag. */
export const ROLE_FLAGS = { SUPERVISOR: 1, SUPERVISED: 10, AGENT: 100 } as const;

const SUPERVISION = 'SUPERVISION';
const MEMBERS = ['member', 'memberAdded', 'memberRemoved', 'memberModified'];

/** The readers for groups in XML. Answers and pushed events spell some elements differently. */
function xmlReaders(
  { find, text, list, within, optional }: typeof asWritten,
  collaborationId: string,
  subType: 'subType' | 'subtype',
) {
  const texts = (name: string) => optional(name, textOf);
  const flag = (name: string) => optional(name, (found) => textOf(found) === 'true');
  const first =
    <T>(name: string, read: XmlReader<T>): XmlReader<T | undefined> =>
    (scope) => {
      const [element] = find(name, scope);
      return element && read(element);
    };
  /** Reads the first element of that name outside of the elements named first: people in a group have names and types, too. */
  const outside =
    (others: readonly string[], name: string): XmlReader<string | undefined> =>
    (scope) => {
      const inside = new Set(others.flatMap((other) => find(name, find(other, scope))));
      const element = find(name, scope).find((candidate) => !inside.has(candidate));
      return element && textOf(element);
    };
  const party = record<PartyInfo>({
    firstName: texts('firstName'),
    lastName: texts('lastName'),
    displayName: texts('displayName'),
    login: texts('login'),
    phones: first(
      'phone',
      record<PhoneNumber>({
        number: text('number'),
        canonicalNumber: texts('canonicalNumber'),
        dialable: flag('dialable'),
        type: text('type'),
        [subType]: texts(subType),
      }),
    ),
    email: texts('email'),
    collaborationId: texts(collaborationId),
    photoUrl: texts('photoUrl'),
    anonymous: flag('anonymous'),
    tags: unlessEmpty(list('tag', record({ name: text('name'), value: text('value') }))),
  });
  const groupMember = record<GroupMember>({
    identity: within('identity', party),
    right: texts('right'),
    logRole: texts('logRole'),
    masked: flag('masked'),
  });
  return {
    outside,
    texts,
    flag,
    party,
    members: (name: string) => list(name, groupMember),
    named: { name: outside(MEMBERS, 'name'), type: outside(MEMBERS, 'type') },
  };
}

const answered = xmlReaders(unprefixed, 'collaborationid', 'subType');
const pushed = xmlReaders(asWritten, 'collaborationId', 'subtype');

/** A group in an answer of the supervision service. */
export const soapGroup = record<Group>({
  identifier: unprefixed.text('identifier'),
  ...answered.named,
  members: unlessEmpty(answered.members('member')),
});

export const soapCapabilities = record<SupervisionCapabilities>({
  get: answered.flag('get'),
  log: answered.flag('log'),
  mask: answered.flag('mask'),
});

const pushedHead = { identifier: asWritten.text('identifier'), groupType: () => SUPERVISION, ...pushed.named };

/** The records of the pushed events that come as XML, which are all about supervision. */
export const pushedGroups = {
  group: record<Group>({ ...pushedHead, members: pushed.members('member') }),
  change: record<GroupChange>({
    ...pushedHead,
    groupMembersAdded: unlessEmpty(pushed.members('memberAdded')),
    groupMembersRemoved: unlessEmpty(pushed.members('memberRemoved')),
    groupMembersModified: unlessEmpty(pushed.members('memberModified')),
  }),
  supervisedUser: record<SupervisedUser>({
    login: pushed.outside(['dynState'], 'login'),
    groupId: asWritten.text('groupId'),
    dynState: asWritten.within(
      'dynState',
      record<SupervisedUser['dynState']>({
        telState: asWritten.text('telState'),
        calls: unlessEmpty(
          asWritten.list(
            'calls',
            record<SupervisedCall>({
              callRef: asWritten.text('callRef'),
              caller: (call) => asWritten.list('caller', pushed.party)(call).at(-1),
              initialCallee: (call) => asWritten.list('initialCallee', pushed.party)(call).at(-1),
            }),
          ),
        ),
        fwdType: pushed.texts('fwdType'),
      }),
    ),
  }),
};

const jsonParty = jsonRecord<PartyInfo>({
  firstName: filled('firstName'),
  lastName: filled('lastName'),
  displayName: filled('displayName'),
  vcardUrl: filled('vcardUrl'),
  login: inside('id', filled('loginName')),
  phones: inside('id', (id) => {
    const number = filled<string>('phoneNumber')(id);
    return number ? { number } : undefined;
  }),
  email: inside('id', filled('companyEmail')),
  collaborationId: inside('id', filled('instantMessagingId')),
});

const roles = {
  identity: inside('partyInfo', jsonParty),
  right: inside('rights', roleOf),
  logRole: inside('roles', roleOf),
};
const supervisionMember = jsonRecord<GroupMember>(roles);
const otherMember = jsonRecord<GroupMember>({
  ...roles,
  l_right: inside('rights', flagsOf),
  l_role: inside('roles', flagsOf),
});

const groupType = inside('props', member<string>('type'));
const jsonMembers = (name: string) =>
  unlessEmpty((group: unknown) =>
    each(name, groupType(group) === SUPERVISION ? supervisionMember : otherMember)(group),
  );

const whichGroup = { identifier: member<string>('identifier'), loginName: filled<string>('loginName') };
const whatGroup = {
  groupType,
  type: inside('props', (props) => (member('userManaged')(props) === true ? 'USER' : 'MANAGED')),
  groupMode: inside('props', filled<string>('mode')),
};

/** The other party of a call, who stands first in its list. */
const otherParty: JsonReader<unknown> = (call) => {
  const [participant] = each('participants', (entry) => entry)(call);
  return member('identity')(participant) ? participant : undefined;
};
const jsonCall = jsonRecord<SupervisedCall>({
  callRef: member('callRef'),
  caller: (call) => inside('identity', jsonParty)(otherParty(call)),
  initialCallee: inside('callData', (data) => {
    const party = inside('initialCalled', jsonParty)(data);
    return member('anonymous')(data) === true ? { ...party, anonymous: true } : party;
  }),
  participantId: (call) => filled<string>('participantId')(otherParty(call)),
});

/** The records of groups in JSON, of answers and of pushed events. A group without properties gives none. */
export const jsonGroups = {
  group: withProperties(
    jsonRecord<Group>({ ...whichGroup, name: filled('name'), ...whatGroup, members: jsonMembers('members') }),
  ),
  change: withProperties(
    jsonRecord<GroupChange>({
      ...whichGroup,
      name: filled('name'),
      ...whatGroup,
      groupMembersAdded: jsonMembers('addedMembers'),
      groupMembersRemoved: jsonMembers('removedMembers'),
      groupMembersModified: jsonMembers('modifiedMembers'),
    }),
  ),
  removal: withProperties(jsonRecord<Group>({ ...whichGroup, ...whatGroup })),
  supervisedUser: jsonRecord<SupervisedUser>({
    login: member('loginName'),
    phoneNumber: filled('phoneNumber'),
    dynState: recordOf<unknown, SupervisedUser['dynState']>({
      telState: member('telPresenceState'),
      calls: unlessEmpty(each('calls', jsonCall)),
    }),
  }),
};

function withProperties<T>(read: JsonReader<T | undefined>): JsonReader<T | undefined> {
  return (group) => (isRecord(member('props')(group)) ? read(group) : undefined);
}

/** One text for a list of rights or roles: the first, unless supervisor and supervised make both. */
function roleOf(list: unknown): string | undefined {
  if (!Array.isArray(list)) return undefined;
  return list.length === 2 && list.includes('SUPERVISOR') && list.includes('SUPERVISED') ? 'BOTH' : list[0];
}

function flagsOf(list: unknown): number | undefined {
  if (!Array.isArray(list)) return undefined;
  const flags = Object.entries(ROLE_FLAGS);
  const roles = list.filter((role) => typeof role === 'string');
  return roles.reduce((sum, role) => sum + (flags.find(([name]) => role.startsWith(name))?.[1] ?? 0), 0);
}
