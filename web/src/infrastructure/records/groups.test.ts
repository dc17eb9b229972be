/*
 * Checks that groups, their members and supervised users come out of XML and JSON as the records
 * the readers promise. One builder makes the member XML and takes the two element names that
 * answers and events spell differently, so both XML readers meet the same content. The comparisons
 * are strict: a key that is present but undefined fails them, so the expected objects also tell
 * what must be left out.
 */
import { expect, test } from 'vitest';
import { parseXml } from '../../platform/node';
import { jsonGroups, pushedGroups, soapGroup } from './groups';

/**
 * The tag's name and the phone's type share element names with the group's own, and the second
 * phone must not reach the record.
 */
const member = (name: string, collaborationid: string, subType: string) => `<${name}>
  <identity><firstName>Bo</firstName><phone><number>1</number><dialable>true</dialable><type>OFFICE</type><${subType}>X</${subType}></phone>
  <phone><number>2</number></phone><${collaborationid}>bo@im</${collaborationid}><anonymous>false</anonymous>
  <tag><name>room</name><value>7</value></tag></identity><masked>true</masked></${name}>`;
const HEAD = '<identifier>g1</identifier><name>Sales</name><type>USER</type>';
const PARTY = { firstName: 'Bo', collaborationId: 'bo@im', anonymous: false, tags: [{ name: 'room', value: '7' }] };
const PHONE = { number: '1', dialable: true, type: 'OFFICE' };

test('a group keeps its own name and type, and its members their first phone', () => {
  const group = parseXml(`<group>${HEAD}${member('member', 'collaborationid', 'subType')}<member/></group>`).document;
  expect(soapGroup(group)).toStrictEqual({
    identifier: 'g1',
    name: 'Sales',
    type: 'USER',
    members: [{ identity: { ...PARTY, phones: { ...PHONE, subType: 'X' } }, masked: true }, { identity: {} }],
  });
});

test('pushed groups are read in the spelling of the events', () => {
  const added = member('memberAdded', 'collaborationId', 'subtype');
  const document = parseXml(`<event>${HEAD}${added}</event>`).document;
  const head = { identifier: 'g1', groupType: 'SUPERVISION', name: 'Sales', type: 'USER' };
  expect(pushedGroups.change(document)).toStrictEqual({
    ...head,
    groupMembersAdded: [{ identity: { ...PARTY, phones: { ...PHONE, subtype: 'X' } }, masked: true }],
  });
  // The same event has no `member` element. `group` keeps the empty list, while `change` above
  // leaves out its lists of removed and modified members.
  expect(pushedGroups.group(document)).toStrictEqual({ ...head, members: [] });
});

// An empty user still gets `groupId` and `telState` as empty texts, but no login and no calls. Of
// the two callers the last one counts, so di is expected and not cy.
test('a supervised user is read from XML and from JSON', () => {
  const read = (xml: string) => pushedGroups.supervisedUser(parseXml(`<supervised>${xml}</supervised>`).document);
  const call = '<caller><login>cy</login></caller><caller><login>di</login></caller>';
  expect(read('')).toStrictEqual({ groupId: '', dynState: { telState: '' } });
  expect(
    read(`<login>bo</login><groupId>g1</groupId><dynState><telState>BUSY</telState><calls><callRef>c</callRef>${call}</calls>
      <calls><callRef>d</callRef></calls><fwdType>BUSY</fwdType></dynState>`),
  ).toStrictEqual({
    login: 'bo',
    groupId: 'g1',
    dynState: {
      telState: 'BUSY',
      calls: [{ callRef: 'c', caller: { login: 'di' } }, { callRef: 'd' }],
      fwdType: 'BUSY',
    },
  });

  // Only the first participant is looked at. In call d he has no identity, so neither a caller nor
  // his id is read, although the second participant has an identity.
  const identity = { id: { loginName: 'cy' } };
  const calls = [
    {
      callRef: 'c',
      callData: { anonymous: true, initialCalled: identity },
      participants: [{ participantId: 'p', identity }],
    },
    { callRef: 'd', callData: { anonymous: false }, participants: [{ participantId: 'p' }, { identity }] },
  ];
  expect(
    jsonGroups.supervisedUser({ loginName: 'bo', phoneNumber: '1', telPresenceState: 'BUSY', calls }),
  ).toStrictEqual({
    login: 'bo',
    phoneNumber: '1',
    dynState: {
      telState: 'BUSY',
      calls: [
        { callRef: 'c', caller: { login: 'cy' }, initialCallee: { login: 'cy', anonymous: true }, participantId: 'p' },
        { callRef: 'd' },
      ],
    },
  });
});

// Supervisor and supervised alone make "BOTH" in either order; other lists give their first entry.
// The sum adds 1, 10 and 100, so supervisor and agent make 101. An empty list has no first entry
// but still the sum 0, and a missing list gives neither.
test.each([
  [['SUPERVISED', 'SUPERVISOR'], { right: 'BOTH', l_right: 11 }],
  [['SUPERVISOR', 'AGENT'], { right: 'SUPERVISOR', l_right: 101 }],
  [['AGENT', 'SUPERVISOR', 'SUPERVISED'], { right: 'AGENT', l_right: 111 }],
  [[], { l_right: 0 }],
  [undefined, {}],
])('the rights %j of a JSON member become %j', (rights, expected) => {
  const props = { type: 'HUNTING_GROUP', userManaged: true };
  // The null entry must be skipped, not read as an empty member.
  const group = { identifier: 'g2', loginName: 'al', props, addedMembers: [{ rights }, null] };
  const head = { identifier: 'g2', loginName: 'al', groupType: 'HUNTING_GROUP', type: 'USER' };
  expect(jsonGroups.change(group)).toStrictEqual({ ...head, groupMembersAdded: [expected] });
  // The reader for removals takes no name, so "Hotline" is dropped.
  expect(jsonGroups.removal({ ...group, name: 'Hotline' })).toStrictEqual(head);
  expect(jsonGroups.group({ ...group, props: undefined })).toBeUndefined();
});
