/*
 * Checks the CZUKProtocol facade against a simulated server, operation by operation: what it
 * sends, and what its callbacks or its return value then give. OPERATIONS pairs calls with
 * expected outcomes; one test runs the whole table for several pairs of versions, another runs it
 * before sign-in and expects refusals. start builds a new server and facade, and signIn goes on
 * from there to a session. Both leave their results in shared variables, which the table's
 * functions read when they are called. Answers gather in heard by way of told, requests in
 * server.requests, and the table's tests empty heard after every row so that rows don't mix.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { find, textOf } from '../web/src/infrastructure/formats/xmlReader';
import { el } from '../web/src/infrastructure/formats/xmlWriter';
import { SOAPProxy } from '../web/src/infrastructure/ZUK/SOAPProxy';
import { CZUKProtocol } from '../web/src/infrastructure/ZUKProtocol';
import type { XmlNode } from '../web/src/platform';
import { parseXml } from '../web/src/platform/node';
import { CompanyServer, type ServerRequest } from './server';
import { serveContacts } from './server/services/contacts';
import { serveDirectory } from './server/services/directory';
import { serveGroups } from './server/services/groups';
import { CommunicationLog, serveHistory } from './server/services/history';
import { serveRouting } from './server/services/routing';
import { serveTelephony } from './server/services/telephony';
import { serveUsers } from './server/services/users';
import { serveVoicemail } from './server/services/voicemail';
import { PRIVATE, WebServices } from './server/webServices';
import { seconds, startLog } from './testing/platform';

/** What the server receives, and each answer that comes of it: a callback's arguments, or the value returned. */
type Outcome = [received: string, ...answers: unknown[][]];

/** The versions with which some operations ask the server in another way: of the services' API, and the last of the product. */
const VERSIONS = ['7', '8', '8.0.2', '8.1', '11'] as const;
/**
 * An outcome holds from its version until the next one listed. With entries for 7 and 11, the runs
 * for 8, 8.0.2 and 8.1 expect what stands under 7. An entry for 7 is needed in every such row,
 * since nothing else applies to the oldest version.
 */
type Outcomes = Partial<Record<(typeof VERSIONS)[number], Outcome>>;

/**
 * start replaces these three for each test. The functions in OPERATIONS look zuk up only when they
 * run, so one table, built while the module loads, serves every facade.
 */
let server: CompanyServer;
let services: WebServices;
let zuk: CZUKProtocol;
/**
 * Emptied in place, by splice(0) or by setting its length, and never replaced, because told pushes
 * to this very array.
 */
const heard: unknown[][] = [];
/**
 * Stands in for every callback. One call becomes one entry with all its arguments, so an entry []
 * means that the callback was called with none, while no entry means that it wasn't called.
 */
const told = (...answer: unknown[]): void => {
  heard.push(answer);
};

beforeEach(() => {
  // Months count from 0, so this is 13 September 2016. The clock has to stand still at a known day
  // because loadCommunicationsLogSinceYesterdayAtMidNight derives its date from it: its rows
  // expect 2016-09-12.
  vi.useFakeTimers({ now: new Date(2016, 8, 13, 14) });
  // Vitest runs a function returned from beforeEach after the test, so the real timers come back
  // even when the test fails.
  return () => vi.useRealTimers();
});

/**
 * Gets everything ready up to a facade without a session. The services are registered before the
 * facade is created, and the defaults also apply when signIn passes on undefined, so a test that
 * names no versions runs with API 8.1 and product 11.
 */
async function start(api = '8.1', product = '11') {
  SOAPProxy.clearAll();
  server = new CompanyServer();
  services = new WebServices(server, { api, product });
  for (const serve of [serveContacts, serveDirectory, serveGroups, serveRouting, serveTelephony, serveUsers]) {
    serve(services);
  }
  // The updateCounters row expects these two numbers back, still as texts: calls '2' and vm '1'.
  services.soap('ZukEventSummary', 'getEventSummary', { missedCallsNb: '2', voiceMessagesNb: '1' });
  // The log holds a single record. Its id '1' is the one in MISSED, and the one that the rows for
  // acknowledging and deleting name.
  serveHistory(services, new CommunicationLog(services, [{ id: '1', date: '2016-09-13T10:00:00Z' }]));
  serveVoicemail(services);
  await startLog({ http: server.client() });
  zuk = new CZUKProtocol({ ui_type: 'ui_android' });
  zuk.createZukCore();
  // Drops whatever was told during the start or left over from an earlier test.
  heard.length = 0;
}

/**
 * Goes from a fresh facade to a signed-in one, in the order that a session needs: listeners,
 * locators, sign-in, then the REST session where the version has one. The waits let each step be
 * answered before the next begins. Afterwards both records are empty, so the caller sees only what
 * its own calls cause.
 */
async function signIn(api?: string, product?: string) {
  await start(api, product);
  // These listeners stay registered while the operations run. Through them come the answers of
  // operations that take no callback, such as updateCounters, and they are why the search by mail
  // has two answers in its row.
  zuk.listenMessages_Completed('listener', told, told);
  zuk.listenCommunicationsLog_Completed('listener', told, told);
  zuk.getEventSummary_Completed('listener', told);
  zuk.listenFEPResult_Updated('listener', told);
  zuk.listenFEPResult_Completed('listener', told);
  zuk.startLocators(PRIVATE);
  await seconds(1);
  zuk.start(PRIVATE, 'al', 'pw');
  await seconds(1);
  zuk.listenCalls_Updated('listener', told);
  // Below version 8 the facade gets no REST session here, and the rows for version 7 accordingly
  // expect SOAP actions or nothing at all.
  if (zuk.isVersionIsSuperiorOrEqualsToVersion8()) {
    // Success is told without arguments, which makes the last two entries empty arrays. Only the
    // last two are compared, since the listeners may have been told something before.
    zuk.openRestSession(false, told);
    await seconds(1);
    zuk.getRESTLocators(told);
    await seconds(1);
    // The REST session is open, and its services are found.
    expect(heard.slice(-2)).toEqual([[], []]);
  }
  // Without this, the requests and answers of the sign-in would count as the first operation's
  // outcome.
  heard.length = 0;
  server.requests.length = 0;
}

/** A request in short: its action or address with the texts sent, but for the session's id. Flags in a row count as one. */
function show({ method, path, query, headers, body }: ServerRequest): string {
  // This header tells SOAP from REST: a SOAP request is shown by its action, any other by its
  // method and address.
  const action = headers['soapaction'];
  if (action) {
    // The first element in the SOAP body holds the operation's parameters. If there is none,
    // textsOf returns an empty list and the action stands alone.
    const question = find('Body', parseXml(body).document)[0]?.firstChild;
    const texts = textsOf(question).filter((text) => text !== zuk.getSessionID());
    // Neighbouring flags are folded: blindTransfer is called with true, true and shows as
    // 'blindTransfer al call:1 7 true'. A false is kept as it is, so rows can still tell the two
    // values of a single flag apart.
    return [action, ...texts].join(' ').replace(/( true)+/g, ' true');
  }
  // The parameter _ carries a number that the table can't foresee, so it is cut out along with the
  // & before it: 'limit=200&_=17' becomes 'limit=200'. Decoding comes second, so that an encoded &
  // inside a value isn't mistaken for a separator.
  const parameters = decodeURIComponent(query.replace(/&?_=\d+/, ''));
  // Empty parts are left out, so a request without parameters and body ends after its path. An
  // address outside /api/rest/1.0 keeps its full path, as 'GET /api/rest/locator/servers' does.
  return [method, path.replace('/api/rest/1.0', ''), parameters, body].filter(Boolean).join(' ');
}

/**
 * Collects the texts of the leaves, depth first and thus in document order. The names of elements
 * don't appear, so a row checks the values and their order, not the tags around them.
 */
function textsOf(node: XmlNode | null | undefined): string[] {
  const texts: string[] = [];
  for (let child = node?.firstChild; child; child = child.nextSibling) texts.push(...textsOf(child));
  // A node without children is a leaf and gives its own text, which may be empty. A missing node
  // gives an empty list instead, and that also ends the recursion.
  return texts.length || !node ? texts : [textOf(node)];
}

/**
 * The expected objects below name only the properties that matter, because the table is compared
 * with toMatchObject, which lets the actual objects have more.
 */
const BO = { loginName: 'bo', firstName: 'Bo', lastName: 'Ek', userId: 'bo@example.com' };
const PRESENCE = { imPres: 'UNKNOWN', telPres: 'FREE' };
const FOUND = [{ displayName: 'Bo Ek', phoneNumbers: ['5001'], mobilePhone: '+491701' }];
/**
 * Both flags are true, so the SOAP rows show this route as 'NUMBER 7 true', with the two folded
 * into one. The REST rows contain it in full, as SENT.
 */
const ROUTE = { destination: [{ type: 'NUMBER', deviceId: '', number: '7', acceptable: true, selected: true }] };
/**
 * show copies a REST body as it was sent, so the order of the keys and the absence of spaces count
 * here.
 */
const SENT = '{"type":"NUMBER","deviceId":"","number":"7","acceptable":true,"selected":true}';
/**
 * The name contains & and angle brackets, so the profile rows also check that such characters come
 * through XML and JSON unchanged.
 */
const PROFILE = { id: '1', name: 'Office & <more>', defaultp: true };
const GROUP = { identifier: 'g1', name: 'Sales', members: [{ right: 'BOTH', logRole: 'SUPERVISOR' }] };
/**
 * Leaves out acknowledged, whose value depends on the version: the getCommunicationsLog row adds
 * 'false' for 7 and 'true' from 8 on.
 */
const MISSED = { id: '1', outgoing: 'false', answered: 'false' };
const MESSAGE = { from: '5001', type: 'VOICE' };
/**
 * From version 8 on, loading the log takes two requests, and this is the second. The rows put it
 * after a comma, as the test joins requests.
 */
const UNSEEN = 'GET /comlog unacknowledged=true&unanswered=true&role=CALLEE';
const SESSION = { position: '0', mediaSessionState: 'PLAYING' };

/** Each operation, with its outcome from every version on that changes it. */
const OPERATIONS: [call: () => unknown, outcomes: Outcome | Outcomes][] = [
  // The signed-in user and his server
  [
    () => zuk.getServers(told, 'r'),
    { 7: [''], 11: ['GET /api/rest/locator/servers', [{ servers: [{ subType: 'SAMETIME' }] }, 'r']] },
  ],
  [() => zuk.getRightsForLocalParticipant(told), ['getRights', [{ VOICE_MAIL: 'true' }]]],
  [() => zuk.getProfileForLocalParticipant(told), ['getProfile', [{ NICKNAME: 'Al' }]]],
  [
    () => zuk.updateProfileForLocalParticipant({ nickname: 'B' }, told, 'r'),
    ['updateProfile NICKNAME B', [undefined, 'r']],
  ],

  // Other people
  [() => zuk.getContactProfile('bo@example.com', told), ['getContactProfile bo@example.com EMAIL true', [BO]]],
  [() => zuk.getContactProfileUsingLOGIN_NAME('bo', told), ['getContactProfile bo LOGIN_NAME true', [BO]]],
  [() => zuk.getContactProfileUsingPHONE_NUMBER('5001', told), ['getContactProfile 5001 PHONE_NUMBER true', [BO]]],
  [() => zuk.asyncRetrieveContactProfile('bo', 'LOGIN_NAME', told), ['getContactProfile bo LOGIN_NAME true', [BO]]],
  [() => zuk.asyncRetrieveContactProfile('', 'LOGIN_NAME', told), ['']],
  [() => zuk.requestCallbackInFreeState('5001', told), { 7: [''], '8.1': ['requestForCallBack al 5001', []] }],
  [
    () => zuk.getCallbackRequests(told),
    { 7: [''], '8.1': ['getCallBackRequests al', [{ callbackRequestsArray: [{ phoneNumber: '5001' }] }]] },
  ],
  [
    () => zuk.deleteCallBackRequest('5001', 'ON_FREE_SET', told),
    { 7: [''], '8.1': ['deleteCallBackRequest al 5001 ON_FREE_SET', []] },
  ],
  [() => zuk.deleteAllCallBackRequests(told), { 7: [''], '8.1': ['deleteAllCallBackRequests al', []] }],
  [() => zuk.getRichPresenceForParticipant('bo', '', told), ['getRichPresence al bo EMAIL', [{ bo: PRESENCE }, {}]]],
  [
    () => zuk.getTelephonicAvailabilityForParticipant('', '5001', told),
    ['getTelephonicAvailability al 5001 PHONE_NUMBER', [{ 5001: PRESENCE }, {}]],
  ],
  [
    () => zuk.getRichPresenceForParticipants([{ userid: 'bo' }], told),
    ['getRichPresence al bo EMAIL', [{ bo: PRESENCE }, {}]],
  ],
  [
    () => zuk.getTelephonicAvailabilityForParticipants([{ userid: 'bo' }], told),
    ['getTelephonicAvailability al bo EMAIL', [{ bo: PRESENCE }, {}]],
  ],
  [() => zuk.getAssistants('al', told), ['getAssistants al', [undefined, ['bo']]]],
  [() => zuk.getManagers('bo', told), ['getManagers bo', [undefined, ['al']]]],
  [() => zuk.setFilteringLevel('al', 'bo', 'ALL', told), ['setFilteringLevel al bo ALL', [undefined, 'SUCCESS']]],
  [() => zuk.getFilteringLevel('al', told), ['getFilteringLevel al', [undefined, 'ALL']]],
  [() => zuk.getNotificationContexts('al', told), ['getNotificationContexts al', [undefined, [{ callRef: 'c1' }]]]],
  [() => zuk.setContactList('l', ['1', '2'], told), ['setContactList al l 1 2', [undefined, 'SUCCESS']]],
  [() => zuk.getContactList('l', told), ['getContactList al l', [undefined, new Map([['l', ['1', '2']]])]]],
  [() => zuk.removeContactList('l', told), ['removeContactList al l', [undefined, 'SUCCESS']]],
  [() => zuk.getContactLists(told), ['getContactLists al', [undefined, new Map([['private', ['5001', '5002']]])]]],
  [
    () => zuk.startServerSearchByMail('bo@example.com', false, 'r'),
    [
      'search MAIL EQUAL bo@example.com ZoboOffice0 SN GIVENNAME TELEPHONENUMBER MAIL ATTRIBUTE3 d1, getNextResults ZoboOffice0',
      [[FOUND, 'r']],
      [[0, FOUND, 'r']],
    ],
  ],
  [() => zuk.startServerSearchByName('', false, 'r'), ['', [[[], 'r']], [[0, [], 'r']]]],

  // Numbers
  [() => zuk.makeDialable('x5001', told), ['makeDialablePhoneNumber 5001', ['success', '5001']]],
  [() => zuk.makeDialable('', told), ['', ['error', '']]],
  [
    () => zuk.makeCanonical('xx1', false, told),
    ['makeDialablePhoneNumber false x1', ['ERROR_INVALID_NUMBER', '', { comment: 'x1 is no number: strPhoneNumber' }]],
  ],
  [
    () => zuk.makeCanonicalWithPattern('5001', true, 'p', told),
    ['makeDialablePhoneNumber true 5001 p', ['success', '+5001']],
  ],
  [() => zuk.getDialingRule(told, 'r'), ['getDialingRule', [{ countryCode: '49' }, undefined, 'r']]],

  // Calls
  [() => zuk.makeCall('5001'), ['makeCall desk1 5001']],
  [
    () => zuk.createCall('desk1', '5001', told, true),
    ['makeCall desk1 5001 true', [{ ZUKRequestId: 'r1', callRef: 'call:1' }]],
  ],
  [() => zuk.pickUpCall('call:1', 'desk1', '5001', true, told), ['pickup call:1 desk1 5001 true', []]],
  [() => zuk.takeCall_rcc('call:1', 'desk1', told), ['answer call:1 desk1', []]],
  [() => zuk.rejectCall('call:1', told), ['reject al call:1', []]],
  [() => zuk.redirect('call:1', '7', told), ['redirect al call:1 7', []]],
  [() => zuk.redirectToVoiceMail('call:1', told), ['redirectToVoiceMail al call:1', []]],
  [() => zuk.overflowToVoiceMail('call:1', told), ['overflowToVoiceMail call:1', []]],
  [() => zuk.requestCallbackForCall('call:1', told), { 7: [''], '8.1': ['POST /telephony/call:1/callback', [{}]] }],
  [() => zuk.holdCall('desk1', 'call:1', told), ['hold desk1 call:1', []]],
  [() => zuk.retrieveCall('desk1', 'call:1', told), ['retrieve desk1 call:1', []]],
  [() => zuk.alternateCall('desk1', 'call:1', told), ['alternate desk1 call:1', []]],
  [() => zuk.transferCall('call:1', 'call:2', told), ['transfer al call:1 call:2', []]],
  [() => zuk.blindTransfer('call:1', '7', true, true, told), ['blindTransfer al call:1 7 true', []]],
  [() => zuk.mergeCall('call:1', 'call:2', told), ['merge al call:1 call:2', []]],
  [() => zuk.switchDevice('call:1', 'desk1', 'dect', told), ['switchDevice call:1 desk1 dect', []]],
  [
    () => zuk.sendDTMF('call:1', 'desk1', '12'),
    { 7: ['sendDtmf call:1 desk1 12'], '8.1': ['POST /telephony/call:1/sendDtmf {"deviceId":"desk1","number":"12"}'] },
  ],
  [() => zuk.startRecord('call:1', told), ['startRecord call:1', []]],
  [() => zuk.stopRecord('call:1', told), ['stopRecord call:1', []]],
  [() => zuk.pauseRecord('call:1', told), ['pauseRecord call:1', []]],
  [() => zuk.resumeRecord('call:1', told), ['resumeRecord call:1', []]],
  [() => zuk.addParticipant('call:1', '7', told), ['addParticipant call:1 7', []]],
  [() => zuk.holdParticipantCall('call:1', 'p', told), ['holdParticipant al call:1 p', []]],
  [() => zuk.retrieveParticipantCall('call:1', 'p', told), ['retrieveParticipant al call:1 p', []]],
  [() => zuk.dropParticipant('call:1', 'p', told), ['dropParticipant al call:1 p', []]],
  [
    () => zuk.dropMe('call:2', told),
    ['dropMe al call:2', [{ resultCode: 'ERROR_CALL_NOT_FOUND', comment: 'There is no call call:2' }]],
  ],
  [() => zuk.dropMe('call:1'), ['dropMe al call:1']],
  [() => zuk.terminateCall('call:1'), ['terminate al call:1']],
  [() => zuk.getTelephonicState(told), ['getTelephonicState al', [[{ callRef: 'call:1' }]]]],
  [() => zuk.updateCallsState(), ['getTelephonicState al', [{ calls: [{ callRef: 'call:1', device: 'desk1' }] }]]],
  [() => zuk.refreshDevicesState(told), ['getDevicesState al al', []]],
  [() => zuk.putInService('desk1', 'mac', told), ['putInService desk1 mac', []]],
  [() => zuk.putOutOfService('desk1', told, 'r'), ['putOutOfService desk1', []]],

  // Where calls go
  [
    () => zuk.getRoutingState(told),
    {
      7: ['getRoutingState al', [{ appliedProfile: PROFILE }]],
      '8.1': ['GET /routing/state', [{ appliedProfile: PROFILE }]],
    },
  ],
  [
    () => zuk.setRoutes(ROUTE, undefined, 'desk1', 'r', told, true),
    {
      7: ['setRoutes al desk1 NUMBER 7 true r', []],
      '8.1': [
        `POST /routing sipNomadic=true {"presentationRoutes":[{"destinations":[${SENT}]}],"forwardRoutes":[],"currentDeviceId":"desk1","requestId":"r"}`,
        [],
      ],
    },
  ],
  [
    () => zuk.setOverflowRoutes(ROUTE, 'r', told),
    {
      7: ['setOverflowRoutes al NUMBER 7 true r', []],
      '8.1': [`POST /routing/overflowroute {"overflowRoutes":[{"destinations":[${SENT}]}],"requestId":"r"}`, []],
    },
  ],
  [
    () => zuk.cancelOverflowRoutes('r', told),
    { 7: ['cancelOverflowRoutes al r', []], '8.1': ['DELETE /routing/overflowroute requestId=r', []] },
  ],
  [
    () => zuk.getCapabilities(told),
    {
      7: ['getCapabilities al', [true, true, true, true, true, false, '5']],
      '8.1': ['GET /routing', [true, true, true, true, true, false, 5]],
    },
  ],
  [
    () => zuk.getProfiles(told, 'r'),
    { 7: ['getProfiles al', [[PROFILE]]], '8.1': ['GET /routing/profiles', [[PROFILE]]] },
  ],
  [
    () => zuk.getProfile('1', told),
    { 7: ['getProfile al 1', [PROFILE]], '8.1': ['GET /routing/profiles/1', [PROFILE]] },
  ],
  [
    () => zuk.getProfile('2', told),
    {
      7: ['getProfile al 2', [undefined, { resultCode: 'ERROR_UNKNOWN_PROFILE', cause: '' }]],
      '8.1': ['GET /routing/profiles/2', [undefined, { resultCode: 'ERROR_UNKNOWN_PROFILE' }]],
    },
  ],
  [
    () => zuk.setProfile('1', 'n', ROUTE, undefined, 'desk1', told),
    {
      7: ['setProfile al 1 n desk1 NUMBER 7 true', [{ ...PROFILE, name: 'n' }]],
      '8.1': [
        `POST /routing/profiles/1 details=true {"profileName":"n","presentationRoutes":[{"destinations":[${SENT}]}],"forwardRoutes":[],"currentDeviceId":"desk1"}`,
        [{ ...PROFILE, name: 'n' }],
      ],
    },
  ],
  [
    () => zuk.createProfile('new', undefined, ROUTE, 'desk1', told),
    {
      7: ['createProfile al new desk1 NUMBER 7 true', [{ id: '2', name: 'new' }]],
      '8.1': [
        `PUT /routing/profiles details=true {"profileName":"new","presentationRoutes":[],"forwardRoutes":[{"destinations":[${SENT}]}],"currentDeviceId":"desk1"}`,
        [{ id: '2', name: 'new' }],
      ],
    },
  ],
  [
    () => zuk.applyProfileRoutes('1', 'r', told, '7'),
    {
      7: ['applyProfileRoutes al 1 r', []],
      '8.1': ['PUT /routing/profiles/1 {"requestId":"r","otherNumber":"7"}', []],
    },
  ],
  [
    () => zuk.deleteProfiles(['2'], told),
    { 7: ['deleteProfiles al 2', []], '8.1': ['DELETE /routing/profiles/2', []] },
  ],
  [() => zuk.deleteAllProfiles(told), { 7: ['deleteAllProfiles al', []], '8.1': ['DELETE /routing/profiles', []] }],
  [
    () => zuk.getPersonalComputerMode(told),
    { 7: ['', []], 11: ['GET /routing/personalComputerMode', ['NOMADIC_SIP']] },
  ],
  [() => zuk.getSipNomadicNumber(told), { 7: ['', []], 11: ['POST /routing/sipNomadicNumber', ['5099']] }],

  // Groups
  [
    () => zuk.getSupervisionCapabilities(told),
    {
      7: ['getCapabilities', [{ get: true, log: true, mask: false }]],
      11: ['', [{}, { resultCode: 'ERROR_INVALID_OPERATION' }]],
    },
  ],
  [
    () => zuk.getGroup('g1', told),
    { 7: ['getGroup g1', [GROUP]], 11: ['GET /supervision/g1 {"loginName":"al"}', [GROUP]] },
  ],
  [
    () => zuk.getMyGroups(told),
    { 7: ['getMyGroups', [[GROUP]]], 11: ['GET /supervision {"loginName":"al"}', [[GROUP, { identifier: 'g2' }]]] },
  ],
  [() => zuk.getGroupMode('g1', told), { 7: ['', []], '8.0.2': ['getGroupMode g1', ['REGULAR']], 11: ['', []] }],
  [
    () => zuk.loginGroup('g1', 'BOTH', told, { login: 'al' }),
    {
      7: ['loginGroup g1 BOTH', []],
      11: [
        'POST /supervision/g1/changeRole {"newMemberRoles":[{"memberId":{"loginName":"al"},"roles":["SUPERVISOR","SUPERVISED"]}]}',
      ],
    },
  ],
  [
    () => zuk.logoffGroup('g1', told, { login: 'al' }),
    {
      7: ['logoffGroup g1', []],
      11: ['POST /supervision/g1/changeRole {"newMemberRoles":[{"memberId":{"loginName":"al"}}]}'],
    },
  ],
  [() => zuk.refreshSupervised('g1', told), { 7: ['refreshSupervised g1', []], 11: ['POST /supervision/refresh'] }],

  // What has happened
  [
    () => zuk.loadCommunicationsLogSinceYesterdayAtMidNight(10, 0, told),
    {
      7: ['getCallRecordsByFilter al 0 10 2016-09-12T00:00:00.000Z', [0]],
      8: [`GET /comlog afterDate=2016-09-12T00:00:00.000Z&limit=200, ${UNSEEN}`, [[MISSED]]],
    },
  ],
  [
    () => zuk.loadCommunicationsLog(20, undefined, told),
    { 7: ['getCallRecordsByFilter al 0 10', [0]], 8: [`GET /comlog limit=200, ${UNSEEN}`, [[MISSED]]] },
  ],
  [() => zuk.acknowledgeComLog(['1'], told), ['acknowledgeCallRecords al 1', []]],
  [() => zuk.updateAcknowledgedItemInComLogArray('1', 'true'), ['']],
  [
    () => zuk.getCommunicationsLog(0),
    { 7: ['', [[{ ...MISSED, acknowledged: 'false' }]]], 8: ['', [[{ ...MISSED, acknowledged: 'true' }]]] },
  ],
  [
    () => zuk.deleteElementsInHistory({ recordIdArray: ['1', '2'] }, told),
    { 7: ['', [{ resultCode: 'UNSENT' }]], 8: ['DELETE /comlog recordIdList=1,2', []] },
  ],
  [() => zuk.updateCounters(), ['getEventSummary al', [{ calls: '2', vm: '1' }]]],

  // Voice messages
  [() => zuk.loadMessages(2, 1), ['getMessages al 2 2', [1]]],
  [() => zuk.getMessages(1), ['', [[{ id: 'm2' }]]]],
  [() => zuk.clearMessagesCache(), ['']],
  [() => zuk.getMessages(1), ['getMessages al 2 2', [1], [[]]]],
  [() => zuk.loadVoiceMsg(told), ['loadMessages al VOICE', [undefined, '3', '1', '1', '', '', '']]],
  [
    () => zuk.getAllVoiceMsg(told),
    ['loadMessages al VOICE, getMessages al 3', [undefined, [MESSAGE, MESSAGE, MESSAGE], '3', '1']],
  ],
  [() => zuk.getMessagingCapabilities(told), ['getCapabilities al', [undefined, { play: true, record: false }]]],
  [() => zuk.acknowledgeAllMessages('r', told), ['updateMessages al * true', ['r']]],
  [
    () => zuk.getMessageUrl('m1', told),
    ['getMessageUrl al m1', ['m1', undefined, ['https://uc.example.com/mailbox/m1']]],
  ],
  [() => zuk.deleteMessages(['m1'], told), ['deleteMessages al m1', [undefined, ['m1']]]],
  [() => zuk.playMessage('m0', '7', 3, told), ['play al m0 3 7', [undefined, SESSION]]],
  [() => zuk.pauseMessage(told), ['pause al', [undefined, SESSION]]],
  [() => zuk.stopMessage(told), ['stop al', [undefined, SESSION]]],
  [() => zuk.hangupMessage(told), ['hangup al', [undefined, SESSION]]],
  [() => zuk.recordMessage('7', told), ['record al 7', [undefined, SESSION]]],
  [
    () => zuk.getNewRecordedVoiceMessage(told),
    ['getDraftUrl al', [undefined, { ...SESSION, urls: ['https://uc.example.com/draft'] }]],
  ],
  [() => zuk.deleteAllMessages(told), ['deleteAllMessages al', []]],
];

// API version, product version, and how many entries of VERSIONS, from the oldest, these two have
// reached. API 8.1 with product 10 gives 4, so '8.1' is the newest that applies. API 10.0 gives
// the same 4: only product 11 brings in the fifth entry.
test.each([
  ['7.3', '10', 1],
  ['8.0', '10', 2],
  ['8.0.2', '10', 3],
  ['8.1', '10', 4],
  ['8.1', '11', 5],
  ['10.0', '10', 4],
  ['10.0', '11', 5],
])('API %s of product %s', async (api, product, reached) => {
  await signIn(api, product);
  // The rows run in order on one facade and one server, and some depend on those before.
  // loadMessages fills the cache that the first getMessages(1) reads without a request; after
  // clearMessagesCache the same call has to ask the server. Take care when moving or inserting
  // rows.
  for (const [call, outcomes] of OPERATIONS) {
    const returned = call();
    await seconds(0.1);
    // Recorded after the wait, so a returned value comes behind the callbacks' answers. The second
    // getMessages(1) returns an empty list at once, yet its row has the listener's [1] first and
    // [[]] last.
    if (returned !== undefined) told(returned);
    // Several requests are joined with commas, and none at all gives '', which is how a row says
    // that nothing is sent.
    const received = server.requests.splice(0).map(show).join(', ');
    // Cuts undefined values off the end of each answer but keeps those before a defined one. For
    // [undefined, 'SUCCESS', undefined] the last true is at index 1, so the first two values stay.
    // If all are undefined, lastIndexOf gives -1 and the answer becomes []. Rows therefore can't
    // tell a callback without arguments from one that got only undefined.
    const answers = heard
      .splice(0)
      .map((answer) => answer.slice(0, answer.map((value) => value !== undefined).lastIndexOf(true) + 1));
    // Finds the newest version reached that has an outcome of its own. getGroupMode lists 7, 8.0.2
    // and 11: with 2 reached it takes 7, with 4 it takes 8.0.2, and with 5 it takes 11. For a row
    // with a single outcome nothing is left, and since is undefined.
    const since = VERSIONS.slice(0, reached)
      .filter((version) => !Array.isArray(outcomes) && outcomes[version])
      .at(-1);
    const expected = Array.isArray(outcomes) ? outcomes : outcomes[since as '7'];
    // A soft expectation lets the remaining rows run after a mismatch, and the function's source
    // text, given as the message, tells which row it was. Objects may have extra properties, but
    // arrays must agree in length, so an additional answer fails the row.
    expect.soft([received, ...answers], String(call)).toMatchObject(expected as Outcome);
  }
});

/**
 * Turns the error into the list of arguments with which the callback is expected to be called,
 * since the operations differ in where they put it.
 */
type Refusal = (error: { resultCode: string; comment: string }) => unknown[];

/** What an operation's callback gets when the operation is refused. The callbacks of all others aren't called then. */
const REFUSALS = new Map<string, Refusal>([
  ...named(
    (error) => [error],
    `updateProfileForLocalParticipant setRoutes setOverflowRoutes cancelOverflowRoutes applyProfileRoutes deleteProfiles
    deleteAllProfiles acknowledgeComLog deleteElementsInHistory loadVoiceMsg getAllVoiceMsg getMessagingCapabilities
    deleteMessages deleteAllMessages playMessage pauseMessage stopMessage hangupMessage recordMessage
    getNewRecordedVoiceMessage`,
  ),
  ...named(
    (error) => [undefined, error],
    `getRightsForLocalParticipant getProfileForLocalParticipant getRoutingState getProfiles getProfile setProfile
    createProfile getContactProfile getContactProfileUsingLOGIN_NAME getContactProfileUsingPHONE_NUMBER
    asyncRetrieveContactProfile`,
  ),
  ...named(() => ['error', ''], 'makeDialable makeCanonical makeCanonicalWithPattern'),
  ['getDialingRule', (error) => [undefined, error, 'r']],
  ['getMessageUrl', (error) => ['m1', error]],
  ['acknowledgeAllMessages', ({ comment }) => ['r', { comment }]],
]);

/**
 * Gives one refusal to many operations. Any run of white space separates names, so a list may go
 * over several lines, but it must not begin or end with a space, or an empty name would get an
 * entry too.
 */
function named(refusal: Refusal, names: string): [string, Refusal][] {
  return names.split(/\s+/).map((name) => [name, refusal]);
}

test('without a session every operation is refused in its own form, and nothing is sent', async () => {
  // Only start, not signIn: the facade exists but has neither a session nor the listeners, so an
  // answer can come only from the callback passed in the row.
  await start();
  for (const [call] of OPERATIONS) {
    // This holds even for getMessages and getCommunicationsLog, which return lists once somebody
    // is signed in.
    expect.soft(call(), String(call)).toBeUndefined();
    // Reads the operation's name from the source text of the row's function, so each row has to
    // call its operation directly as zuk.name(...). A name that isn't found would be treated as an
    // operation whose callback stays silent.
    const name = /zuk\.(\w+)/.exec(String(call))?.[1] ?? '';
    // The error names the operation that was called, so an operation that hands its work to
    // another must still report under its own name.
    const comment = `ERROR in CZUKProtocol::${name}_callback : ZUK Not Connected!`;
    const refusal = REFUSALS.get(name)?.({ resultCode: 'ZukMdwError', comment });
    // asyncRetrieveContactProfile is in REFUSALS, but its row with an empty name is an exception:
    // there the callback isn't expected to be called at all.
    const isAsked = refusal && !String(call).includes('Profile(""');
    // There is no wait between the call and this check, so a refusal has to arrive before the
    // operation returns.
    expect.soft(heard.splice(0), String(call)).toEqual(isAsked ? [refusal] : []);
  }
  // Gives a delayed request the time to show up. As start doesn't empty server.requests, the check
  // below also covers the creation of the facade.
  await seconds(1);
  expect(server.requests).toEqual([]);
});

test('hostile texts of the server reach the caller as texts', async () => {
  await signIn();
  // Pasted into XML without escaping, this would close its element and add a resultCode of its
  // own. It also has quotes, the ends of a comment and of a CDATA section, the start of a JSON
  // object and a million more characters. Its &amp; must arrive as these five characters, not as a
  // single &.
  const text = `</value><resultCode>ERROR</resultCode>"'&amp;<!--]]>{"${'x'.repeat(1_000_000)}`;
  // Assigning to the key __proto__ of an ordinary object sets its prototype instead of adding an
  // entry, so this name checks how the facade stores names that come from the server.
  services.soap('ZukUserProfile', 'getRights', [el('right', { name: '__proto__', value: text })]);
  services.soap('ZukContactList', 'getContactLists', [
    el('contactList', [el('name', '__proto__'), el('contact', { phoneNumber: text })]),
  ]);
  services.rest('GET', '/1.0/routing/profiles', { profiles: [{ id: '__proto__', name: text }] });
  // JSON.parse makes __proto__ a property like any other. Written in an object literal, it would
  // set the prototype and be missing from the answer's JSON.
  services.rest(
    'GET',
    '/1.0/supervision',
    JSON.parse('{"groups":[{"identifier":"<g>","props":{},"__proto__":{"type":"x"}}]}'),
  );
  // Object.entries lists own properties only, so the pair is heard only if the right was stored
  // under its name and not as a prototype.
  zuk.getRightsForLocalParticipant((rights) => told(...Object.entries(rights ?? {})));
  // Spreading the Map passes each entry as an argument of the form [name, numbers], which is why
  // the expected answer is nested one level deeper.
  zuk.getContactLists((_error, lists) => told(...lists));
  zuk.getProfiles((profiles) => told(profiles?.[0]?.id, profiles?.[0]?.name));
  zuk.getMyGroups((groups) => told(groups?.[0]));
  await seconds(1);
  // The answers are expected in the order of the four calls. In the last one, the type 'MANAGED'
  // shows that the 'x' under __proto__ hasn't become the group's type.
  expect(heard).toEqual([
    [['__proto__', text]],
    [['__proto__', [text]]],
    ['__proto__', text],
    [{ identifier: '<g>', type: 'MANAGED' }],
  ]);
});
