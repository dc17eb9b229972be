/*
 * Pushes events of a server through a simulated session, and compares what `CJebEventsDispatcher`
 * announces and logs. `listen` signs in to such a session, subscribes to each name in `EVENTS` and
 * gives back `push`, which returns the announcements of the payloads it was handed. Old servers
 * send XML, and its families must be enabled first; newer ones send JSON for some of them.
 * `webServices` plays the versions by which the decoder chooses between the two. The long tables
 * hold one payload in each row, followed by the announcements expected of it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CJebEventsDispatcher, EVENTS, type WebServices } from '../web/src/infrastructure/jebEvents';
import { xmlDocpreParsingAmpersand } from '../web/src/infrastructure/jebEvents/payload';
import { startSession, wait } from './testing/session';

// Gives the real clock back, so that fake timers of one test don't reach the next.
afterEach(() => vi.useRealTimers());

/**
 * Split at any whitespace, since the text runs over two lines. These are the names for
 * `subscribeToEvents`, and also the XML elements in which the events of a family stand.
 */
const FAMILIES = `framework communicationLog eventSummary messaging telephony routingManagement supervision
  managerAssistant contactList`.split(/\s+/);

/** The web services of a server with that API and product version, to which "al" has logged in. */
function webServices(api: number, product = 0, isPyxUser = false): WebServices {
  // The versions are compared as plain numbers: 8.1 meets both questions about the API, 8 just the
  // first. The product version is independent of them, so `webServices(7, 11)` is a server with an
  // old API and a new product.
  return {
    isVersionIsSuperiorOrEqualsToVersion8: () => api >= 8,
    isVersionIsSuperiorOrEqualsToVersion8_1: () => api >= 8.1,
    isKVserverVersionSuperiorOrEqualToVersion11: () => product >= 11,
    isPyxUser: () => isPyxUser,
    getZUKUserInfos: () => ({ loginName: 'al' }),
  };
}
/**
 * Meets all three version questions, so whatever can come as JSON is expected as JSON.
 */
const NEW = webServices(8.1, 11);

/**
 * Without arguments this is an old server: the library has no web services to ask for a version,
 * and all families are enabled. The tests that pass a list of families want to see what happens
 * without the others.
 */
async function listen(zukProtocol?: WebServices, families = FAMILIES) {
  const { server, session, host } = await startSession();
  const library = { zukProtocol: undefined as WebServices | undefined };
  const decoder = new CJebEventsDispatcher(server, library);
  // Set after the decoder was made, so the decoder has to look the web services up when an event
  // comes. If it kept what it found in its constructor, it would treat each server as an old one.
  library.zukProtocol = zukProtocol;
  for (const family of families) decoder.subscribeToEvents(family);
  // Each announcement is kept as the event's name followed by its arguments. An event without
  // arguments thus gives a list of one, such as `['onAllCommunicationLogDeleted']`.
  const told: unknown[][] = [];
  for (const event of Object.keys(EVENTS) as (keyof typeof EVENTS)[])
    decoder.subscribe(undefined, event, (...args) => told.push([event, ...args]));
  // The login comes after the subscriptions, so nothing that the session brings can be missed.
  server.logIn();
  wait(1);
  host.notices.length = 0;
  // The log is shortened for comparison: `INFO. - JebEvents - read(...) - Done` becomes `INFO
  // Done`. Lines that don't have this form are dropped, and so are those for debugging.
  return {
    server,
    decoder,
    /** Pushes the events, and gives what was announced of them. */
    push(...payloads: (string | object)[]): unknown[][] {
      // Empties the one list that the subscribers write to, so that each push is judged by itself.
      told.length = 0;
      for (const payload of payloads) {
        // Strings go out as they are, which allows XML and also text that is broken on purpose.
        // Objects are written as JSON.
        session.push('JebEvent', '', typeof payload === 'string' ? payload : JSON.stringify(payload));
      }
      wait(1);
      // A copy, because the next push empties the list and would take the earlier result with it.
      return [...told];
    },
    /** The latest lines of the log but those for debugging. */
    log: () =>
      host.log
        .flatMap((line) => /([A-Z]+)\. - JebEvents - (?:\w+\(\.{3}\) - )?(.*)/s.exec(line)?.slice(1).join(' ') ?? [])
        .filter((line) => !line.startsWith('DEBUG')),
  };
}

/**
 * Wraps content into an event of a family. The event has a namespace prefix and the family has
 * none, so a decoder that looked for the full tag name would not find the event.
 */
function xml(family: string, event: string, content = ''): string {
  // The content is inserted without escaping: callers pass markup, and one test an ampersand that
  // makes the document unreadable.
  return `<?xml version="1.0" encoding="UTF-8"?>
<jebEvent xmlns:e="urn:events">
  <${family}><e:${event}>${content}</e:${event}></${family}>
</jebEvent>`;
}

/**
 * What a participant holds when the XML says nothing of him: blank texts, and `false` for
 * `hidden`. The rows below spread this and add what their XML does contain.
 */
const PARTICIPANT = { login: '', firstName: '', name: '', displayName: '', photoUrl: '', email: '', hidden: false };
/**
 * The same for the destination of a route: a missing `acceptable` or `selected` is `false`, and
 * never undefined.
 */
const DESTINATION = { deviceId: '', number: '', acceptable: false, selected: false };
/**
 * The XML of a filtered call; `CALL` is the record that must come of it. Most rows of the
 * `managerAssistant` family use the two together.
 */
const FILTERED = '<manager>bo</manager><assistant>cy</assistant><callRef>c1</callRef>';
const CALL = { manager: 'bo', assistant: 'cy', callRef: 'c1' };
/**
 * Two fields are left out and `callable` is `1`, to show how flags are read: the word `true` gives
 * true, while `1` and a missing element give false.
 */
const MESSAGE = `<loginName>al</loginName><mailboxId>m1</mailboxId><message><msgId>7</msgId><type>VOICE</type>
  <length>12</length><from>21</from><date>2016-09-13T14:02:03.000Z</date><priority>NORMAL</priority>
  <unRead>true</unRead><callable>1</callable></message>`;
/**
 * What is expected of the message above. Just the flags are converted; the length `12` and the id
 * `7` stay strings.
 */
const messageInfo = {
  loginName: 'al',
  mailboxId: 'm1',
  message: {
    msgId: '7',
    type: 'VOICE',
    length: '12',
    from: '21',
    date: '2016-09-13T14:02:03.000Z',
    priority: 'NORMAL',
    unRead: true,
    callable: false,
    forwardable: false,
    replyAllowed: false,
  },
};

// The columns after the content are the expected announcements in order, and a row without any
// expects silence, like `onMessageAdded`, which lacks the `Request` of its siblings. Some rows
// show what becomes of incomplete or repeated content: a missing or empty number in the summary
// gives -1, so the first one announces 3, 0, -1, -1; of two `deviceResult` elements the last one
// counts; an empty `phoneNumber` is left out of the list; and deleting call records without naming
// one means all of them.
test.each<[family: string, event: string, content: string, ...announced: unknown[][]]>([
  [
    'telephony',
    'onDeviceStateModified',
    '<loginName>al</loginName><deviceId>d1</deviceId><state>IN_SERVICE</state>',
    ['onDeviceStateModified', { loginName: 'al', deviceId: 'd1', state: 'IN_SERVICE' }],
  ],
  [
    'telephony',
    'onDeviceEthernetConfigResult',
    `<loginName>al</loginName><deviceResult><deviceId>d1</deviceId><result>KO</result></deviceResult>
     <deviceResult><deviceId>d2</deviceId><result>OK</result></deviceResult>`,
    ['onDeviceEthernetConfigResult', { loginName: 'al', deviceEthernetConfigResult: { deviceId: 'd2', result: 'OK' } }],
  ],
  [
    'eventSummary',
    'onEventSummaryUpdated',
    `<eventSummary><missedCallsNb>3</missedCallsNb><voiceMessagesNb>0</voiceMessagesNb><callBackRequestsNb/>
     <eventWaiting>true</eventWaiting></eventSummary>`,
    ['onEventSummaryUpdated', 3, 0, -1, -1, true, false],
  ],
  ['eventSummary', 'onEventSummaryUpdated', '', ['onEventSummaryUpdated', -1, -1, -1, -1, false, false]],
  ['messaging', 'onMessageAddedRequest', MESSAGE, ['jebEvents_onMessageAdded', { messageInfo }]],
  ['messaging', 'onMessageUpdatedRequest', MESSAGE, ['jebEvents_onMessageUpdated', { messageInfo }]],
  [
    'messaging',
    'onMessageDeletedRequest',
    '<loginName>al</loginName><mailboxId>m1</mailboxId><messageId>7</messageId>',
    ['jebEvents_onMessageDeleted', { messageInfo: { loginName: 'al', mailboxId: 'm1', messageId: '7' } }],
  ],
  ['messaging', 'onMessageAdded', MESSAGE],
  ...['onContactListCreated', 'onContactListModified'].map((event): [string, string, string, unknown[]] => [
    'contactList',
    event,
    `<loginName>al</loginName><contactList><name>Team</name><contact><phoneNumber>21</phoneNumber></contact>
     <contact><phoneNumber/></contact><contact><e:phoneNumber>22</e:phoneNumber></contact></contactList>`,
    [event, { loginName: 'al', contactListName: 'Team', phoneNumbers: ['21', '22'] }],
  ]),
  [
    'contactList',
    'onContactListRemoved',
    '<loginName>al</loginName><contactListName>Team</contactListName>',
    ['onContactListRemoved', { loginName: 'al', contactListName: 'Team' }],
  ],
  [
    'managerAssistant',
    'onMAFilteringLevelChanged',
    '<manager>bo</manager><assistant>cy</assistant>',
    ['onMAFilteringLevelChanged', { managerLogin: 'bo', assistantLogin: 'cy', filteringLevel: '' }],
  ],
  [
    'managerAssistant',
    'onClearMANotificationContexts',
    FILTERED,
    ['onClearMANotificationContexts', { manager: 'bo', assistant: 'cy' }],
  ],
  ['managerAssistant', 'onMANotificationContextRemoved', FILTERED, ['onMANotificationContextRemoved', CALL]],
  ...['onMANotificationContextCreated', 'onMANotificationContextModified'].map(
    (event): [string, string, string, unknown[]] => [
      'managerAssistant',
      event,
      `<context xmlns:c="urn:c">${FILTERED}<c:canBeIntruded>true</c:canBeIntruded><callState>RINGING</callState>
       <c:participant><participantId>p1</participantId><anonymous>true</anonymous></c:participant>
       <tag><name>t</name><value>v</value></tag></context>`,
      [
        event,
        {
          ...CALL,
          previousCallRef: '',
          canBeIntruded: true,
          canBePickedUp: false,
          callState: 'RINGING',
          participant: [{ ...PARTICIPANT, participantId: 'p1', anonymous: true, phoneNumber: '' }],
          initialCalled: '',
          tag: [{ name: 't', value: 'v' }],
        },
      ],
    ],
  ),
  ...['onParticipantAddedToMANotificationContext', 'onParticipantModifiedInMANotificationContext'].map(
    (event): [string, string, string, unknown[]] => [
      'managerAssistant',
      event,
      `${FILTERED}<participant><participantId>p1</participantId><phoneNumber>21</phoneNumber></participant>
       <participant><participantId>p2</participantId><anonymous>false</anonymous></participant>`,
      [
        event,
        {
          ...CALL,
          participant: [
            { ...PARTICIPANT, participantId: 'p1', anonymous: false, phoneNumber: '21' },
            { ...PARTICIPANT, participantId: 'p2', anonymous: false, phoneNumber: '' },
          ],
        },
      ],
    ],
  ),
  [
    'managerAssistant',
    'onParticipantRemovedFromMANotificationContext',
    `${FILTERED}<participantId>p1</participantId><participantId>p2</participantId>`,
    ['onParticipantRemovedFromMANotificationContext', { ...CALL, participantId: ['p1', 'p2'] }],
  ],
  [
    'communicationLog',
    'onCallRecordsDeleted',
    '<recordId>1</recordId><recordId>2</recordId>',
    ['onCommunicationLogDeleted', '1'],
    ['onCommunicationLogDeleted', '2'],
  ],
  ['communicationLog', 'onCallRecordsDeleted', '', ['onAllCommunicationLogDeleted']],
  [
    'communicationLog',
    'onCallRecordsAck',
    '<recordId>1</recordId>',
    ['onCommunicationLogModified', { recordId: '1', acknowledged: 'true' }],
  ],
  [
    'communicationLog',
    'onCallRecordsUnAck',
    '<recordId>1</recordId>',
    ['onCommunicationLogModified', { recordId: '1', acknowledged: 'false' }],
  ],
  ['communicationLog', 'onCallRecordsModified', '<recordId>1</recordId>'],
  [
    'communicationLog',
    'onCallRecordCreated',
    `<callRecord><recordId>5</recordId><outgoing>true</outgoing><initialCalledNumber>3000</initialCalledNumber>
     <remoteParty><userType>SERVICE</userType></remoteParty>
     <remoteParty><displayName>Bo</displayName><login>bo</login><phone><number>21</number><type>USER</type></phone>
     </remoteParty><tag><name>APP_TAG_QAD_CALL</name><value>q7</value></tag></callRecord>`,
    [
      'onCommunicationLogCreated',
      {
        id: '5',
        remoteParties: [
          {
            firstname: '',
            lastname: '',
            login: '',
            displayName: '3000',
            phoneNumber: '3000',
            gsmCanonicalNumber: '',
            anonymous: '',
            userType: 'SERVICE',
          },
          {
            firstname: '',
            lastname: '',
            login: 'bo',
            displayName: 'Bo',
            phoneNumber: '21',
            gsmCanonicalNumber: '',
            anonymous: '',
            userType: 'USER',
            subType: '',
          },
        ],
        phoneNumber: '3000',
        callRef: '',
        beginDate: '',
        endDate: '',
        answered: '',
        acknowledged: '',
        outgoing: 'true',
        mediaType: '',
        confCallId: 'q7',
      },
    ],
  ],
  [
    'routingManagement',
    'onRoutingStateChanged',
    `<requestId>r1</requestId><routingState><activableProfile><id>1</id><name>A &amp;amp; B</name></activableProfile>
     <forwardRoute><destination><type>USER</type><information><name>Bo</name></information></destination></forwardRoute>
     <overflowRoute><overflowType>BUSY</overflowType><destination><type>VOICEMAIL</type></destination></overflowRoute>
     <overflowRoute><destination><type>NUMBER</type><number>21</number><selected>true</selected></destination>
     </overflowRoute></routingState>`,
    [
      'onRoutingStateChanged',
      'r1',
      {
        activableProfile: [{ id: '1', name: 'A &amp; B', defaultp: false }],
        currentDeviceId: '',
        presentationRoute: [],
        forwardRoute: [
          {
            destination: [
              {
                ...DESTINATION,
                type: 'USER',
                information: { phoneNumber: '', login: '', name: 'Bo', firstName: '', email: '' },
              },
            ],
          },
        ],
        overflowRoute: [
          { overflowType: 'BUSY', destination: [{ ...DESTINATION, type: 'VOICEMAIL' }] },
          { overflowType: '', destination: [{ ...DESTINATION, type: 'NUMBER', number: '21', selected: true }] },
        ],
        advancedRoute: [],
      },
    ],
  ],
  ['routingManagement', 'onRoutingProfilesChanged', '', ['onRoutingProfilesChanged', []]],
  [
    'routingManagement',
    'onRoutingManagementFailed',
    '<requestId>r1</requestId><resultCode>ERROR</resultCode><cause>C</cause><comment>No</comment>',
    ['onRoutingManagementFailed', 'r1', 'ERROR', 'C', '', 'No'],
  ],
  [
    'supervision',
    'onSupervisedUpdated',
    `<supervised><login>bo</login><groupId>g1</groupId><dynState><telState>BUSY</telState>
     <calls><callRef>c1</callRef><caller><login>cy</login></caller></calls></dynState></supervised>
     <supervised><groupId>g1</groupId></supervised>`,
    [
      'onSupervisedUpdated',
      [
        {
          login: 'bo',
          groupId: 'g1',
          dynState: { telState: 'BUSY', calls: [{ callRef: 'c1', caller: { login: 'cy' } }] },
        },
        { groupId: 'g1', dynState: { telState: '' } },
      ],
    ],
  ],
  ['supervision', 'onSupervisedUpdated', '', ['onSupervisedUpdated', []]],
  ['supervision', 'onSupervisionGroupDeleted', ''],
  [
    'supervision',
    'onSupervisionGroupDeleted',
    '<identifier>g1</identifier>',
    ['onGroupRemoved', { identifier: 'g1', groupType: 'SUPERVISION' }],
  ],
  [
    'supervision',
    'onSupervisionGroupMemberInserted',
    `<identifier>g1</identifier><name>Desk</name><type>USER</type><member><identity><login>bo</login>
     <phone><number>21</number><type>MAIN</type></phone><phone><number>22</number><type>GSM</type></phone>
     <tag><name>t</name><value>v</value></tag></identity><masked>true</masked></member>`,
    [
      'onGroupCreated',
      {
        identifier: 'g1',
        groupType: 'SUPERVISION',
        name: 'Desk',
        type: 'USER',
        members: [
          {
            identity: { login: 'bo', phones: { number: '21', type: 'MAIN' }, tags: [{ name: 't', value: 'v' }] },
            masked: true,
          },
        ],
      },
    ],
  ],
  [
    'supervision',
    'onSupervisionGroupModified',
    `<identifier>g1</identifier><memberRemoved><identity><login>bo</login><tag><name>t</name><value>v</value></tag>
     </identity></memberRemoved>`,
    [
      'onGroupModified',
      {
        identifier: 'g1',
        groupType: 'SUPERVISION',
        groupMembersRemoved: [{ identity: { login: 'bo', tags: [{ name: 't', value: 'v' }] } }],
      },
    ],
  ],
])('an old server pushes %s %s as XML', async (family, event, content, ...announced) => {
  // No web services are given, so the decoder takes the server for an old one and reads these
  // families from XML.
  const { push } = await listen();
  // The strict comparison also tells a missing field from one that is undefined. A supervised user
  // without a login must therefore have no `login` at all.
  expect(push(xml(family, event, content))).toStrictEqual(announced);
});

/**
 * An identity as JSON brings it, with the login and number inside `id`. In group and supervision
 * records it becomes flat, with `login` and `phones`, while the `vcardUrl` passes unchanged, even
 * with `null` in its text.
 */
const COLLEAGUE = { id: { loginName: 'bo', phoneNumber: '21' }, displayName: 'Bo', vcardUrl: 'photo:null' };
const CALLED = { id: { loginName: 'al', phoneNumber: '20' } };

// The first row brings two announcements of the same name: one with the parties in detail, and one
// with times in seconds, where 14:02:03.500 on that day gives 1473775323.5. Its `participants`
// take the mail address first, then the number, then the login: `di@x` although di has the number
// 23, `al` because the number is the text `null`, and `21` for bo. The second row has neither
// dates nor participants and brings one announcement. Among the groups, `userManaged` gives the
// type `USER`, and its absence `MANAGED`.
test.each<[event: string, content: object, ...announced: unknown[][]]>([
  [
    'OnComRecordCreated',
    {
      record: {
        recordId: 5,
        medias: ['AUDIO', 'VIDEO', 'IM'],
        beginDate: '2016-09-13T14:02:03.500Z',
        endDate: '2016-09-13T14:02:04.000Z',
        participants: [
          { identity: { id: { loginName: 'di', phoneNumber: '23', companyEmail: 'di@x' } }, role: 'CALLER' },
          { identity: { id: { loginName: 'al', phoneNumber: 'null' } }, role: 'CALLEE' },
          { identity: COLLEAGUE, role: 'CALLEE', answered: true, anonymous: false, initialCalled: CALLED },
        ],
      },
    },
    [
      'onCommunicationLogCreated',
      {
        id: '5',
        recordId: '5',
        beginDate: '2016-09-13T14:02:03.500Z',
        endDate: '2016-09-13T14:02:04.000Z',
        mediaType: 'AUDIO',
        outgoing: 'false',
        answered: 'true',
        acknowledged: 'true',
        phoneNumber: '21',
        remoteParties: [{ login: 'di', phoneNumber: '23', gsmCanonicalNumber: '', anonymous: 'true' }],
        initialCalled: CALLED,
        participantWhoFinallyAnswered: {
          login: 'bo',
          displayName: 'Bo',
          phoneNumber: '21',
          gsmCanonicalNumber: '',
          anonymous: 'false',
        },
      },
    ],
    [
      'onCommunicationLogCreated',
      {
        startUtc: 1473775323.5,
        endUtc: 1473775324,
        id: '5',
        recordId: '5',
        subject: '',
        features: 'audio;im',
        participants: 'di@x;al;21',
      },
    ],
  ],
  [
    'OnComRecordModified',
    { record: { recordId: 5, medias: ['AUDIO'], acknowledged: false } },
    [
      'onCommunicationLogCreated',
      {
        id: '5',
        recordId: '5',
        mediaType: 'AUDIO',
        outgoing: 'false',
        answered: 'false',
        acknowledged: 'false',
        remoteParties: [],
      },
    ],
  ],
  [
    'OnComRecordsDeleted',
    { recordIds: [1, 2] },
    ['onCommunicationLogDeleted', '1'],
    ['onCommunicationLogDeleted', '2'],
  ],
  ['OnComRecordsDeleted', { recordIds: [] }, ['onAllCommunicationLogDeleted']],
  ['OnComRecordsAck', { recordIds: [1] }, ['onCommunicationLogModified', { recordId: '1', acknowledged: 'true' }]],
  ['OnComRecordsUnAck', { recordIds: [1] }, ['onCommunicationLogModified', { recordId: '1', acknowledged: 'false' }]],
  [
    'OnRoutingStateChanged',
    {
      routingState: {
        appliedProfile: { id: 1, defaultProfile: false },
        presentationRoutes: [{ destinations: [{ type: 'MOBILE', acceptable: false }] }],
        forwardRoutes: [{ destinations: [] }],
        advancedRoutes: [{ description: 'Night' }],
      },
    },
    [
      'onRoutingStateChanged',
      undefined,
      {
        appliedProfile: { id: 1, defaultp: false },
        activableProfile: [],
        presentationRoute: [{ destination: [{ type: 'MOBILE', acceptable: false }] }],
        forwardRoute: [{ destination: [] }],
        advancedRoute: ['Night'],
      },
    ],
  ],
  ['OnRoutingStateChanged', { requestId: 'r1' }, ['onRoutingStateChanged', 'r1', {}]],
  ['OnRoutingProfilesChanged', {}, ['onRoutingProfilesChanged', []]],
  [
    'OnRoutingProfilesChanged',
    { profiles: [null, { id: '1', name: 'Night', activable: false }] },
    ['onRoutingProfilesChanged', [{ id: '1', name: 'Night', activable: false, presentationRoute: [] }]],
  ],
  [
    'OnRoutingManagementFailed',
    { requestId: 'r1', resultCode: 'ERROR', cause: 'C', destinationType: 'D', comment: 'No' },
    ['onRoutingManagementFailed', 'r1', 'ERROR', 'C', 'D', 'No'],
  ],
  ['OnGroupCreated', { identifier: 'g1' }],
  ['OnGroupCreated', { identifier: 'g1', props: { type: 'SUPERVISION' } }],
  [
    'OnGroupCreated',
    { identifier: 'g1', loginName: 'al', name: 'Desk', props: { type: 'HUNTING_GROUP', userManaged: true } },
    ['onGroupCreated', { identifier: 'g1', loginName: 'al', name: 'Desk', groupType: 'HUNTING_GROUP', type: 'USER' }],
  ],
  [
    'OnGroupModified',
    {
      identifier: 'g1',
      props: { type: 'HUNTING_GROUP', mode: 'REGULAR' },
      addedMembers: [{ partyInfo: COLLEAGUE, rights: ['SUPERVISED', 'SUPERVISOR'], roles: ['AGENT'] }, { rights: [] }],
    },
    [
      'onGroupModified',
      {
        identifier: 'g1',
        groupType: 'HUNTING_GROUP',
        type: 'MANAGED',
        groupMode: 'REGULAR',
        groupMembersAdded: [
          {
            identity: { displayName: 'Bo', vcardUrl: 'photo:null', login: 'bo', phones: { number: '21' } },
            right: 'BOTH',
            logRole: 'AGENT',
            l_right: 11,
            l_role: 100,
          },
          { l_right: 0 },
        ],
      },
    ],
  ],
  [
    'OnGroupRemoved',
    { identifier: 'g1', name: 'Desk', props: { type: 'HUNTING_GROUP' } },
    ['onGroupRemoved', { identifier: 'g1', groupType: 'HUNTING_GROUP', type: 'MANAGED' }],
  ],
])('a new server pushes %s as JSON, whatever is enabled', async (eventName, content, ...announced) => {
  // No family is enabled here, so each announcement also shows that JSON events, unlike those in
  // XML, don't depend on `subscribeToEvents`.
  const { push } = await listen(NEW, []);
  // The name and the content share one object, since `eventName` stands beside the other fields of
  // the event.
  expect(push({ eventName, ...content })).toStrictEqual(announced);
});

test('the account comes whole, with its main device', async () => {
  // Just the type and id vary, so a mistake in choosing or ordering the devices shows in these
  // two.
  const device = (type: string, id: string) =>
    `<e:devices><type>${type}</type><id>${id}</id><label>L</label><subType>S</subType></e:devices>`;
  // The argument is put behind the other elements, for the one field that the second check adds.
  const account = (more = '') => {
    // The desk phone comes second and twice. It must still be the main device instead of the
    // softphone before it, and the list must keep both of its entries.
    const devices = device('SOFTPHONE', 'd1') + device('DESKPHONE', 'd2') + device('DESKPHONE', 'd2');
    const person = '<loginName>al</loginName><firstName>Al</firstName><name>Ba</name><phoneNumber>20</phoneNumber>';
    // Two `mail` elements must give a list of two addresses. The element `personnalPhone` has a
    // double n, unlike the field `personalPhone` that is filled from it.
    const mails = '<mail>a@x</mail><mail>b@x</mail><personnalPhone>06</personnalPhone>';
    return xml('framework', 'onFrameworkAccountInfoChanged', person + devices + mails + more);
  };
  const record = (type: string, id: string) => ({ type, id, label: 'L', subType: 'S' });
  // The whole record for the account above. What the XML leaves out is blank, except for the
  // password and the session ids, which are null. The display name is put together from first and
  // last name: `Al` and `Ba` give `Al Ba`.
  const USER_INFOS = {
    username: 'al',
    pwd: null,
    sid: null,
    kerberosSessionId: null,
    firstName: 'Al',
    lastName: 'Ba',
    displayName: 'Al Ba',
    lang: '',
    userType: '',
    mainDevice: 'd2',
    colleaguePhone: '',
    personalPhone: '06',
    personalMobile: '',
    devicesList: [record('SOFTPHONE', 'd1'), record('DESKPHONE', 'd2'), record('DESKPHONE', 'd2')],
    emailsList: ['a@x', 'b@x'],
    collaborationId: '',
    voiceMail: '',
    voiceMailType: '',
    phoneNumber: '20',
  };
  const event = 'jebEvents_onFrameworkAccountInfoChanged';
  // Without a `clirMode` element the record must not have such a field, not even an undefined one.
  expect((await listen()).push(account())).toStrictEqual([[event, { USER_INFOS }]]);
  // For a PYX user the main device is his phone number, here `20`, whatever devices are listed.
  // The empty `clirMode` element now gives a field with an empty string.
  const { push } = await listen(webServices(8.1, 11, true));
  expect(push(account('<clirMode/>'))).toStrictEqual([
    [event, { USER_INFOS: { ...USER_INFOS, mainDevice: '20', clirMode: '' } }],
  ]);
});

/**
 * Logged when a family comes as XML from a server that is expected to send it as JSON. The XML is
 * then ignored, as the same event would otherwise be announced twice.
 */
const ROUTING_DONE =
  'Subscribe of JebEvent (Routing part) : This event has been already treated with JSON format ! => Do nothing !';
const CALLS_DONE =
  'Subscribe of JebEvent (Call Log part) : This event has been already treated with JSON format ! => Do nothing !';

// The rows stand on both sides of each limit. Routing is read from JSON with an API from 8.1 on
// and from XML below, call records from JSON from 8 on, and groups by the product version 11, even
// with an API of 7. Updates of supervised users are announced from XML even for the newest server,
// and not from JSON. A row without a log text expects that nothing but debugging lines was
// written.
test.each<[payload: string | object, server: WebServices | undefined, told: string[], log?: string]>([
  [{ eventName: 'OnRoutingProfilesChanged' }, webServices(8), []],
  [{ eventName: 'OnRoutingProfilesChanged' }, webServices(8.1), ['onRoutingProfilesChanged']],
  [xml('routingManagement', 'onRoutingProfilesChanged'), webServices(8), ['onRoutingProfilesChanged']],
  [xml('routingManagement', 'onRoutingProfilesChanged'), webServices(8.1), [], `INFO ${ROUTING_DONE}`],
  [{ eventName: 'OnComRecordsDeleted' }, undefined, []],
  [{ eventName: 'OnComRecordsDeleted' }, webServices(8), ['onAllCommunicationLogDeleted']],
  [xml('communicationLog', 'onCallRecordCreated'), webServices(8), [], `INFO ${CALLS_DONE}`],
  [{ eventName: 'OnGroupRemoved', props: {} }, webServices(8.1, 10), []],
  [{ eventName: 'OnGroupRemoved', props: {} }, webServices(7, 11), ['onGroupRemoved']],
  [xml('supervision', 'onSupervisedUpdated'), NEW, ['onSupervisedUpdated']],
  [{ eventName: 'OnSupervisedUpdated', supervisedUsers: [{ loginName: 'bo' }] }, NEW, []],
  // An event's name anywhere in the text decides whether it is read as JSON or XML, but only `eventName` says what it is.
  [{ eventName: 'OnComRecordsDeleted', by: 'OnGroupCreated' }, NEW, ['onAllCommunicationLogDeleted']],
  [{ eventName: 'constructor', by: 'OnGroupCreated' }, NEW, []],
])('%j is read as the server sends such events (%#)', async (payload, server, told, log) => {
  // The name `constructor` is one that each ordinary object inherits, so a careless lookup of
  // handlers by `eventName` would find a function there and call it.
  const pipe = await listen(server);
  expect(pipe.push(payload).map(([event]) => event)).toEqual(told);
  // Silence in the log matters as much as the text: an event that isn't meant for this version is
  // dropped without a warning.
  expect(pipe.log()).toEqual(log ? [log] : []);
});

test('families are announced in their own order, and only when enabled', async () => {
  const device = '<telephony><onDeviceStateModified/></telephony>';
  const account = '<framework><onFrameworkAccountInfoChanged/></framework>';
  // The telephony events stand around the account, so the order of the payload differs from that
  // of the families. The messaging event belongs to a family that this test doesn't enable.
  const events = `<list>${device}${account}${device}<messaging><onMessageAddedRequest/></messaging></list>`;
  // Only one family is enabled at first, so the account and the message in the same payload must
  // be passed over.
  const { push, log, decoder } = await listen(undefined, ['telephony']);
  const names = (payload: string) => push(payload).map(([event]) => event);
  expect(names(events)).toEqual(['onDeviceStateModified', 'onDeviceStateModified']);
  decoder.subscribeToEvents('framework');
  // Enabling a family again must change nothing: the account is announced once below, and the log
  // has one line for it.
  decoder.subscribeToEvents('framework');
  // The account comes first although a telephony event precedes it in the payload: the decoder
  // goes through the families one by one, and within a family keeps the order of the document.
  expect(names(events)).toEqual([
    'jebEvents_onFrameworkAccountInfoChanged',
    'onDeviceStateModified',
    'onDeviceStateModified',
  ]);
  // Two events inside one `telephony` element announce nothing, while two elements with one event
  // each, as above, announce both.
  expect(names('<telephony><onDeviceStateModified/><onDeviceStateModified/></telephony>')).toEqual([]);
  expect(log()).toEqual(['INFO Adding susbscriber for events : framework']);
});

test("what can't be read is mended or dropped, and the pipe goes on", async () => {
  const { push, log } = await listen(NEW);
  const list = (name: string) =>
    xml('contactList', 'onContactListRemoved', `<contactListName>${name}</contactListName>`);
  // Five payloads in one push, so that each failure has something after it. The last one is sound,
  // and its announcement proves that the errors before it didn't stop the pipe.
  const told = push(
    '<a><b></a>',
    list('A &Bobby; &lt;C'),
    '{"OnGroupCreated": &nothing}',
    { eventName: 'OnComRecordCreated' },
    list('D'),
  );
  // The text survives as it was written because the repair escapes both ampersands: `&lt;C`
  // becomes `&amp;lt;C`, which is then read as `&lt;C` and not as `<C`.
  expect(told).toEqual(
    ['A &Bobby; &lt;C', 'D'].map((contactListName) => ['onContactListRemoved', { loginName: '', contactListName }]),
  );
  const corrected = 'INFO JebEvent xml corrected to avoid parsing error of character Ampersand';
  // Builds a pattern from the text, which is why brackets are escaped in the texts below. The dot
  // at the end demands at least one more character, so that the cause of the error can't be
  // missing.
  const begins = (text: string) => expect.stringMatching(new RegExp(`^${text}.`));
  // The log tells the payloads apart. The first leaves one warning and no correction. The second
  // is corrected and then read. The third is corrected, fails again and is given up. The fourth is
  // readable but has no record, which costs an error and a warning. The last leaves no line.
  expect(log()).toEqual([
    begins('WARN JebEvent parse error: '),
    begins('WARN JebEvent parse error: '),
    corrected,
    begins('WARN JebEvent parse error: '),
    corrected,
    begins('ERROR !!! CATCH Error : JebEvent parse error BIS \\(STOP PARSING\\): '),
    begins('ERROR !!! CATCH Error : JebEvents::treatOnComRecordCreatedJSONEvent\\(\\) : Exception thrown : '),
    'WARN Reception of event OnComRecordCreated but creation Com Log from JSON failed !',
  ]);
});

test('an event that fails is logged, and the others of its payload are announced', async () => {
  // Stands in for two of the web services below, so that the decoder fails in the middle of its
  // work and not while it parses.
  const failing = () => {
    throw new Error('No account');
  };
  const { push, log } = await listen({ ...NEW, isPyxUser: failing, getZUKUserInfos: failing });
  const account = '<framework><onFrameworkAccountInfoChanged/></framework>';
  const removed = '<onSupervisionGroupDeleted><identifier>g1</identifier></onSupervisionGroupDeleted>';
  // The failing account and the removed group share one payload, with the account in front. The
  // call record follows in a payload of its own and fails for the same reason.
  const told = push(`<list>${account}<supervision>${removed}</supervision></list>`, {
    eventName: 'OnComRecordModified',
    record: { recordId: 5, medias: ['IM', 'AUDIO'] },
  });
  expect(told.map(([event]) => event)).toEqual(['onGroupRemoved']);
  // The account leaves one line, the call record two: the exception itself, and a warning that
  // names the event as the server sent it.
  expect(log()).toEqual([
    'ERROR !!! CATCH Error : jebEvents::treatFrameworkEvent onFrameworkAccountInfoChanged error : No account',
    'ERROR !!! CATCH Error : JebEvents::treatOnComRecordCreatedJSONEvent() : Exception thrown : No account',
    'WARN Reception of event OnComRecordModified but creation Com Log from JSON failed !',
  ]);
});

test('supervised users in JSON are announced for whoever holds them', async () => {
  // This decoder takes the server for an old one, which makes no difference here, as the method is
  // called directly and no version is asked for.
  const { decoder } = await listen();
  const told: unknown[] = [];
  decoder.subscribe(undefined, 'onSupervisedUpdated', (users) => told.push(users));
  const calls = [{ callRef: 'c1', participants: [{ participantId: 'p1', identity: COLLEAGUE }] }];
  // Called directly, because the same event announces nothing when it comes through the pipe, as a
  // row of the version table shows.
  decoder.treatOnSupervisedUpdatedJSONEvent({
    supervisedUsers: [{ loginName: 'cy', telPresenceState: 'BUSY', calls }],
  });
  // An empty list announces nothing here, whereas an empty `onSupervisedUpdated` in XML announces
  // an empty list.
  decoder.treatOnSupervisedUpdatedJSONEvent({ supervisedUsers: [] });
  // What the participant's identity must become: the login and number leave `id`, and the
  // participant's id moves up to the call itself.
  const caller = { displayName: 'Bo', vcardUrl: 'photo:null', login: 'bo', phones: { number: '21' } };
  const dynState = { telState: 'BUSY', calls: [{ callRef: 'c1', caller, participantId: 'p1' }] };
  expect(told).toEqual([[{ login: 'cy', dynState }]]);
});

test('an ampersand is escaped unless a reference of three letters, or too little, follows it', () => {
  // In `a & b cd` the ampersand is escaped. `&amp;` and `&#38;` stay, with three characters before
  // the semicolon, but `&lt;b` has just two and is escaped although it is a valid reference. In `a
  // &lt;` three characters follow and in `& \nabc` one before the line break, and both stay. Of
  // the two ampersands in `&&ab;x` each is judged by itself. The function is handed to `map`
  // directly, so it would also receive the index if it ever took a second parameter.
  const repaired = ['a & b cd', '&amp; &#38; &lt;b', 'a &lt;', '&&ab;x', '& \nabc'].map(xmlDocpreParsingAmpersand);
  expect(repaired).toEqual(['a &amp; b cd', '&amp; &#38; &amp;lt;b', 'a &lt;', '&amp;&amp;ab;x', '& \nabc']);
});

test('servers of version 8 on push what happens to messages', async () => {
  const { server, decoder } = await listen();
  // Before the server has told its version, messages count as not pushed.
  expect(decoder.isAvailableMessagingJebEvent()).toBe(false);
  // The settings are updated on the same server, so the answer must follow the latest version and
  // not be remembered. `10.1` shows that versions are compared as numbers: as text it would come
  // before `8`.
  const answers = ['7', '8', '10.1'].map((version) => {
    server.settings.updateSettings([`jeb_version=${version}`]);
    return decoder.isAvailableMessagingJebEvent();
  });
  expect(answers).toEqual([false, true, true]);
});
