/*
 * Runs the SOAP and the REST routing client against a test server that is started anew for each
 * test. Operations are asked first, then `seconds` lets time pass, and only then are the requests
 * that arrived and the arguments that came back compared. The shared callback `done` gathers those
 * arguments in `calls`; tests with several phases empty that list in between, so that each
 * comparison sees only its own phase. The two clients are held side by side because they differ in
 * what they send, fill in and report as errors.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveRouting } from '../../../../dev/server/services/routing';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import type { Route } from '../records/routing';

let company: Services;
let calls: unknown[][];
/**
 * Keeps the whole argument list, so a callback without arguments leaves [] and differs from one
 * that was given undefined.
 */
const done = (...args: unknown[]) => void calls.push(args);

beforeEach(async () => {
  company = await startServices();
  serveRouting(company.services);
  calls = [];
});
// Runs after a failed test too, so that a faked clock doesn't reach the next one.
afterEach(() => vi.useRealTimers());

/**
 * Functions rather than values: `company` is set only before each test, and to new services each
 * time.
 */
const soap = () => company.core.getRoutingManagement();
const rest = () => company.core.getRoutingRest();

/** What has reached the REST service since the last look. */
function restAsked(): string[] {
  // Taking the requests out of the list makes the next look start empty.
  return company.server.requests.splice(0).map(({ method, path, query, body }) => {
    // The number under `_` doesn't take part in the comparison: "details=true&_=17" becomes
    // "details=true", and "_=17" alone becomes empty, which also drops the question mark.
    const parameters = query.replace(/&?_=\d+/, '');
    // At the root of the service the path is empty, so a body follows two spaces, as in "POST  {",
    // while a request without a body is trimmed to "GET".
    return `${method} ${path.replace('/api/rest/1.0/routing', '')}${parameters && `?${parameters}`} ${body}`.trim();
  });
}

const DESK = { type: 'OFFICE', deviceId: 'desk1', number: '5000', acceptable: false, selected: true };
/**
 * The empty email tells the clients apart: SOAP leaves it out, REST sends it as it is.
 */
const BO = { type: 'USER', information: { login: 'bo', name: 'O<Ek', email: '' } };
/**
 * Values of the wrong type, as a host may pass them: the text "yes" is sent as true, the text
 * "false" as an empty element, and the null destination not at all.
 */
const HOST_ROUTE = {
  destination: [{ type: 'MOBILE', selected: 'false', acceptable: 'yes' }, null],
} as unknown as Route;
/**
 * REST drops this destination from presentation and forward routes, where a route with nothing
 * else becomes {} or keeps just its other destinations. In overflow routes both clients send it.
 */
const UNKNOWN = { type: 'UNKNOWN' };
const BUSY = { overflowType: 'BUSY', destination: [UNKNOWN] };
/**
 * A route without destinations puts no route element into a SOAP request.
 */
const NOWHERE = { destination: [] };
/** Hosts give null where they have no value. */
const ABSENT = null as unknown as undefined;

/**
 * `acceptable` is false in DESK and therefore missing here; a false flag isn't written.
 */
const SOAP_DESK =
  '<destination><type>OFFICE</type><deviceId>desk1</deviceId><number>5000</number><selected>true</selected></destination>';

test('each SOAP request has its own texts in the order of the service', async () => {
  // Elements follow the order that the service expects, not that of the arguments: setRoutes takes
  // the device third but sends it first. A missing name still gives createProfile an empty
  // element, whereas setProfile omits an empty one. Repeated ids stay repeated.
  const requests: [ask: () => void, sent: string][] = [
    [() => soap().getProfiles(done), 'getProfiles '],
    [() => soap().getProfile('1', done), 'getProfile <profileId>1</profileId>'],
    [() => soap().createProfile(undefined, NOWHERE, undefined, '', done), 'createProfile <profileName></profileName>'],
    [
      () => soap().createProfile('A<&', { destination: [DESK] }, { destination: [BO] }, 'd', done),
      `createProfile <profileName>A<&</profileName><currentDeviceId>d</currentDeviceId><presentationRoute>${SOAP_DESK}</presentationRoute><forwardRoute><destination><type>USER</type><information><login>bo</login><name>O<Ek</name></information></destination></forwardRoute>`,
    ],
    [() => soap().setProfile('1', '', undefined, undefined, undefined, done), 'setProfile <profileId>1</profileId>'],
    [() => soap().deleteProfiles(['1', '1'], done), 'deleteProfiles <profileId>1</profileId><profileId>1</profileId>'],
    [() => soap().deleteAllProfiles(done), 'deleteAllProfiles '],
    [
      () => soap().applyProfileRoutes('1', 'r', done),
      'applyProfileRoutes <profileId>1</profileId><requestId>r</requestId>',
    ],
    [() => soap().getRoutingState(done), 'getRoutingState '],
    [
      () => soap().setRoutes(HOST_ROUTE, undefined, 'd', 'r', done),
      'setRoutes <currentDeviceId>d</currentDeviceId><presentationRoute><destination><type>MOBILE</type><acceptable>true</acceptable><selected></selected></destination></presentationRoute><requestId>r</requestId>',
    ],
    [
      () => soap().setOverflowRoutes(BUSY, undefined, done),
      'setOverflowRoutes <overflowRoute><overflowType>BUSY</overflowType><destination><type>UNKNOWN</type></destination></overflowRoute>',
    ],
    [() => soap().setOverflowRoutes(NOWHERE, 'r', done), 'setOverflowRoutes <requestId>r</requestId>'],
    [() => soap().cancelOverflowRoutes('r', done), 'cancelOverflowRoutes <requestId>r</requestId>'],
    [() => soap().getCapabilities(done), 'getCapabilities '],
  ];
  for (const [ask] of requests) ask();
  await seconds(1);
  const asked = company.asked().map((body) => {
    // The back reference demands that the closing tag names the same action. A body of another
    // shape yields "undefined undefined", so it fails the comparison below instead of throwing
    // here.
    const [, action, content] =
      /^<(\w+)Request><fwSessionId>SID<\/fwSessionId><loginName>al<\/loginName>(.*)<\/\1Request>$/.exec(body) ?? [];
    return `${action} ${content}`;
  });
  expect(asked).toEqual(requests.map(([, sent]) => sent));
  expect(calls).toHaveLength(requests.length);
});

test('each REST request has the address and the body of its operation', async () => {
  // Asked before REST is open, this adds one callback, the + 1 in the count below, but no request
  // to the expected ones.
  rest().getRoutingState(done);
  await company.openRest();
  // Routes given as null and as undefined both become empty lists, and a missing device is left
  // out.
  const BODY = '{"profileName":"A","presentationRoutes":[],"forwardRoutes":[]}';
  // A row may expect several requests or none. Deleting takes one request per id, but a single
  // unusable id such as ".." or an empty one holds back the whole list, the valid "1" included.
  const requests: [ask: () => void, ...sent: string[]][] = [
    [() => rest().getProfile('1/x', done), 'GET /profiles/1%2Fx'],
    [() => rest().getProfiles(done), 'GET /profiles'],
    [() => rest().createProfile('A', ABSENT, ABSENT, ABSENT, done), `PUT /profiles?details=true ${BODY}`],
    [() => rest().setProfile('1', 'A', undefined, undefined, undefined), `POST /profiles/1?details=true ${BODY}`],
    [() => rest().deleteProfiles(['1', '2'], done), 'DELETE /profiles/1', 'DELETE /profiles/2'],
    [() => rest().deleteProfiles(['1', '..'], done)],
    [() => rest().deleteProfiles(['1', ''], done)],
    [() => rest().deleteProfiles([], done)],
    [() => rest().deleteAllProfiles(done), 'DELETE /profiles'],
    [() => rest().applyProfileRoutes('1', 'r', done, ''), 'PUT /profiles/1 {"requestId":"r"}'],
    [() => rest().applyProfileRoutes('1', 'r', done, '7'), 'PUT /profiles/1 {"requestId":"r","otherNumber":"7"}'],
    [() => rest().getRoutingState(done), 'GET /state'],
    [
      () => rest().setRoutes({ destination: [UNKNOWN] }, undefined, undefined, 'r', done, false),
      'POST  {"presentationRoutes":[{}],"forwardRoutes":[],"requestId":"r"}',
    ],
    [
      () => rest().setRoutes(undefined, { forwardType: 'F', destination: [UNKNOWN, BO] }, 'd', 'r', done, true),
      `POST ?sipNomadic=true {"presentationRoutes":[],"forwardRoutes":[{"forwardType":"F","destinations":[${JSON.stringify(BO)}]}],"currentDeviceId":"d","requestId":"r"}`,
    ],
    [
      () => rest().setOverflowRoutes(BUSY, 'r', done),
      'POST /overflowroute {"overflowRoutes":[{"overflowType":"BUSY","destinations":[{"type":"UNKNOWN"}]}],"requestId":"r"}',
    ],
    [() => rest().setOverflowRoutes(undefined as unknown as Route, 'r', done)],
    [() => rest().cancelOverflowRoutes(undefined, done), 'DELETE /overflowroute'],
    [() => rest().cancelOverflowRoutes('r&s', done), 'DELETE /overflowroute?requestId=r%26s'],
    [() => rest().getCapabilities(done), 'GET'],
    [() => rest().getPersonalComputerMode(done), 'GET /personalComputerMode'],
    [() => rest().getSipNomadicNumber(done), 'POST /sipNomadicNumber'],
  ];
  for (const [ask] of requests) ask();
  await seconds(1);
  expect(restAsked()).toEqual(requests.flatMap(([, ...sent]) => sent));
  // Five don't call back: one has no callback, three can't be asked, and one has nothing to ask.
  expect(calls).toHaveLength(requests.length - 5 + 1);
  // The missing route fails inside the client and ends in the log. Had it been thrown at the
  // caller, the loop above would have stopped there.
  expect(company.host.log.join()).toMatch(/!!! CATCH ERROR in ZUKRestRouting::setOverflowRoutes : /);
});

const PROFILE = { id: '1', name: 'Office & <more>', defaultp: true, updatable: true };
const DESTINATION = { type: 'OFFICE', deviceId: 'desk1', number: '5000', acceptable: true, selected: true };
/**
 * What the SOAP client fills in for members without a value. The REST records leave such members
 * out.
 */
const EMPTY = { deviceId: '', number: '', acceptable: false, selected: false };
const SUMMARY = { id: '1', name: 'Office & <more>', defaultp: true };

test('both services give the same records, XML with every member', async () => {
  await company.openRest();
  soap().getProfiles(done);
  soap().getRoutingState(done);
  soap().getCapabilities(done);
  soap().deleteAllProfiles(done);
  soap().getPersonalComputerMode(done);
  soap().getSipNomadicNumber(done);
  await seconds(1);
  const person = { login: 'bo', name: "O'Ek", firstName: 'Bo' };
  const presentationRoute = [{ destination: [DESTINATION] }];
  const forwardRoute = [
    { destination: [{ type: 'USER', ...EMPTY, information: { phoneNumber: '', ...person, email: '' } }] },
  ];
  const flags = { activable: false, removable: false, renameable: false };
  // Six flags, followed in the callback by a number, which SOAP gives as the text "5" and REST as
  // 5, and by the place of the error.
  const capabilities = [true, true, true, true, true, false];
  // The two empty lists belong to the operations asked last: SOAP calls back for them without
  // arguments and ahead of the answers from the server.
  expect(calls.splice(0)).toEqual([
    [],
    [],
    [[{ ...PROFILE, ...flags, currentDeviceId: '', presentationRoute, forwardRoute }]],
    [
      {
        appliedProfile: SUMMARY,
        activableProfile: [SUMMARY],
        currentDeviceId: 'desk1',
        presentationRoute,
        forwardRoute,
        overflowRoute: [{ overflowType: 'BUSY', destination: [{ type: 'VOICEMAIL', ...EMPTY }] }],
        advancedRoute: [],
      },
    ],
    [...capabilities, '5', undefined],
    [undefined, undefined],
  ]);

  rest().getProfiles(done);
  rest().getRoutingState(done);
  rest().getCapabilities(done);
  rest().deleteAllProfiles(done);
  rest().getPersonalComputerMode(done);
  rest().getSipNomadicNumber(done);
  await seconds(1);
  const routes = {
    presentationRoute,
    forwardRoute: [{ forwardType: 'IMMEDIATE', destination: [{ type: 'USER', information: person }] }],
  };
  // Strict equality also rejects members that are present but undefined, so REST records must
  // really lack what they weren't given.
  expect(calls).toStrictEqual([
    [[{ ...PROFILE, ...routes }]],
    [
      {
        appliedProfile: SUMMARY,
        activableProfile: [SUMMARY],
        currentDeviceId: 'desk1',
        ...routes,
        overflowRoute: [{ overflowType: 'BUSY', destination: [{ type: 'VOICEMAIL' }] }],
      },
    ],
    [...capabilities, 5, undefined],
    [undefined, undefined],
    ['NOMADIC_SIP'],
    ['5099'],
  ]);
  // The log is joined by line breaks, which the s flag lets the dots cross; the request has to be
  // logged before its result.
  expect(company.host.log.join('\n')).toMatch(
    /getProfiles by Rest of user al.*ZUKRestRouting::onRoutingProfilesResultCb\(\) : result : {"profiles":/s,
  );
});

test('failures come where each operation has its error', async () => {
  await company.openRest();
  const refused = {
    resultCode: 'ERROR_UNKNOWN_PROFILE',
    cause: '',
    destinationType: '',
    comment: 'There is no profile 7',
  };
  soap().getProfile('7', done);
  soap().deleteProfiles(['7'], done);
  await seconds(1);
  // The error takes the place after the result, so it comes second for getProfile and first for
  // deleteProfiles, which has no result. SOAP errors carry `cause` and `destinationType` even when
  // empty.
  expect(calls.splice(0)).toEqual([[undefined, refused], [refused]]);
  rest().getProfile('7', done);
  // Each refused id calls back with its own error, unlike SOAP, which sends all ids in one request
  // and gets one answer.
  rest().deleteProfiles(['7', '8'], done);
  await seconds(1);
  const unknown = (id: string) => ({ resultCode: 'ERROR_UNKNOWN_PROFILE', comment: `There is no profile ${id}` });
  expect(calls.splice(0)).toEqual([[undefined, unknown('7')], [unknown('7')], [unknown('8')]]);
  company.server.reachable = false;
  // Stands for the six flags and the number of getCapabilities, so that the error stays in eighth
  // place.
  const nothing = Array(7).fill(undefined);
  const unsent = expect.objectContaining({ resultCode: 'UNSENT' });
  soap().getProfiles(done);
  soap().getCapabilities(done);
  await seconds(10);
  // Without an answer the SOAP client still gives an empty list of profiles, where REST gives
  // undefined.
  expect(calls.splice(0)).toEqual([
    [[], unsent],
    [...nothing, unsent],
  ]);
  rest().getProfiles(done);
  rest().getCapabilities(done);
  // An exception in a caller's callback must reach only the log, without keeping the other
  // callbacks from coming.
  rest().setRoutes(undefined, undefined, undefined, 'r', () => {
    throw new Error('a caller fails');
  });
  await seconds(10);
  expect(calls).toEqual([
    [undefined, unsent],
    [...nothing, unsent],
  ]);
  expect(company.host.log.join()).toContain('!!! CATCH ERROR in ZUKRestRouting::onSetRoutesErrorCb : a caller fails');
});

test('a profile or a message whose answer gets lost is not sent again', async () => {
  company.server.reachable = false;
  soap().createProfile('Home', { destination: [DESK] }, undefined, 'd', done);
  company.core.getInstantMessaging().sendIm('im1', ['bo'], 'Hello');
  // The counterpart that may be repeated: without it, an empty result would also pass if nothing
  // were ever sent again.
  soap().deleteProfiles(['1']);
  // The first attempts have to fail before the server is back, or all three would simply arrive.
  await seconds(1);
  company.server.reachable = true;
  await seconds(10);
  expect(company.asked().map((body) => /<(\w+)Request/.exec(body)?.[1])).toEqual(['deleteProfiles']);
});
