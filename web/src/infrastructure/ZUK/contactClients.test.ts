/*
 * Runs the core's clients for callback requests, contact lists, managers and assistants, contact
 * profiles and event counters against simulated services. Most tests hand their operations to
 * `run`, which carries them out in turn on one server, so a later operation sees what an earlier
 * one has changed. They compare the XML sent and the arguments called back. Where a special answer
 * is needed, a test registers it with `services.soap` before it asks.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { BO } from '../../../../dev/server/people';
import { serveContacts } from '../../../../dev/server/services/contacts';
import { Refusal } from '../../../../dev/server/webServices';
import { seconds, startServices } from '../../../../dev/testing/services';
import { el, type XmlContent } from '../formats/xmlWriter';
import type { ZUKCore } from './ZUKCore';

afterEach(() => vi.useRealTimers());

/**
 * `api` is the version that the server announces; without it `startServices` chooses.
 */
async function start(api?: string) {
  const started = await startServices({ api });
  serveContacts(started.services);
  return started;
}

/** What one operation after the other asks and calls back with. */
async function run(
  { core, asked }: Awaited<ReturnType<typeof start>>,
  operations: ((core: ZUKCore, tell: (...args: unknown[]) => void) => void)[],
) {
  const results: { sent: string; got: unknown[] | undefined }[] = [];
  for (const operate of operations) {
    // Declared anew for each operation, so it stays undefined when no callback comes. A callback
    // without arguments would give an empty array instead.
    let got: unknown[] | undefined;
    operate(core, (...args) => {
      got = args;
    });
    // Gives the answer time to arrive before the next operation starts; otherwise requests and
    // results of two operations could mix.
    await seconds(1);
    // The session's element is cut out to keep the expected texts short. An operation that sends
    // nothing leaves an empty string here.
    results.push({ sent: asked().join().replace('<fwSessionId>SID</fwSessionId>', ''), got });
  }
  return results;
}

test('callback requests are made, listed and deleted', async () => {
  const results = await run(await start(), [
    (core, tell) => core.getCallBackRequest().requestForCallBack('5001', tell),
    (core, tell) => core.getCallBackRequest().getCallBackRequests(tell),
    (core, tell) => core.getCallBackRequest().deleteCallBackRequest('5001', 'ON_BUSY', tell),
    (core, tell) => core.getCallBackRequest().deleteAllCallBackRequests(tell),
    (core, tell) => core.getCallBackRequest().getCallBackRequests(tell),
  ]);
  const user = '<loginName>al</loginName>';
  const request = { type: 'ON_FREE_SET', phoneNumber: '5001', login: 'bo', name: 'Ek', firstName: '' };
  // The list and the refusal both come as the first argument, so a caller has to tell them apart
  // by their members. The last list is empty because of `deleteAllCallBackRequests`: the deletion
  // before it was refused.
  expect(results).toEqual([
    { sent: `<requestForCallBack>${user}<callee>5001</callee></requestForCallBack>`, got: [undefined, undefined] },
    { sent: `<getCallBackRequests>${user}</getCallBackRequests>`, got: [{ callbackRequestsArray: [request] }] },
    {
      sent: `<deleteCallBackRequest>${user}<requesterPhoneNumber>5001</requesterPhoneNumber><cbrType>ON_BUSY</cbrType></deleteCallBackRequest>`,
      got: [{ resultCode: 'ERROR_UNKNOWN_REQUEST', comment: "5001 hasn't asked" }],
    },
    { sent: `<deleteAllCallBackRequests>${user}</deleteAllCallBackRequests>`, got: [undefined, undefined] },
    { sent: `<getCallBackRequests>${user}</getCallBackRequests>`, got: [{ callbackRequestsArray: [] }] },
  ]);
});

test('contact lists are read in order, written and removed', async () => {
  const started = await start();
  const results = await run(started, [
    (core, tell) => core.getContactList().setContactList('12', ['5003'], tell),
    (core, tell) => core.getContactList().setContactList('7', [], tell),
    (core, tell) => core.getContactList().getContactLists(tell),
    (core, tell) => core.getContactList().removeContactList('private', tell),
    (core, tell) => core.getContactList().getContactList('private', tell),
    (core, tell) => core.getContactList().setContactList('x', undefined, tell),
  ]);
  const user = '<loginName>al</loginName>';
  // An empty array writes an empty list, while undefined sends nothing and never calls back. A
  // list that can't be read still gives an empty Map beside the error.
  expect(results).toEqual([
    {
      sent: `<setContactListRequest>${user}<contactList><name>12</name><contact><phoneNumber>5003</phoneNumber></contact></contactList></setContactListRequest>`,
      got: [undefined, 'SUCCESS'],
    },
    {
      sent: `<setContactListRequest>${user}<contactList><name>7</name></contactList></setContactListRequest>`,
      got: [undefined, 'SUCCESS'],
    },
    { sent: `<getContactListsRequest>${user}</getContactListsRequest>`, got: [undefined, expect.any(Map)] },
    {
      sent: `<removeContactListRequest>${user}<listName>private</listName></removeContactListRequest>`,
      got: [undefined, 'SUCCESS'],
    },
    {
      sent: `<getContactListRequest>${user}<listName>private</listName></getContactListRequest>`,
      got: [{ resultCode: 'ERROR_UNKNOWN_LIST', comment: 'There is no list private', cause: '' }, new Map()],
    },
    { sent: '', got: undefined },
  ]);
  // The third operation read the lists before `private` was removed, so it is still among them.
  const lists = results[2]?.got?.[1];
  // `toEqual` doesn't look at the order of a Map's entries, so they are spread into an array. The
  // names are numeric on purpose: a plain object would put `7` before `12`, and both before
  // `private`.
  expect([...(lists as Map<string, string[]>)]).toEqual([
    ['private', ['5001', '5002']],
    ['12', ['5003']],
    ['7', []],
  ]);
});

test('managers, assistants and the calls between them', async () => {
  const results = await run(await start(), [
    (core, tell) => core.getManagetAssistant().getManagers('bo', tell),
    (core, tell) => core.getManagetAssistant().getAssistants('al', tell),
    (core, tell) => core.getManagetAssistant().getAssistants('bo', tell),
    (core, tell) => core.getManagetAssistant().setFilteringLevel('al', 'bo', 'ALL', tell),
    (core, tell) => core.getManagetAssistant().getFilteringLevel('al', tell),
    (core, tell) => core.getManagetAssistant().getNotificationContexts('al', tell),
  ]);
  // The last result is compared on its own below, without its request. These operations name the
  // people concerned and send no `loginName`.
  expect(results.slice(0, -1)).toEqual([
    { sent: '<getManagersRequest><assistant>bo</assistant></getManagersRequest>', got: [undefined, ['al']] },
    { sent: '<getAssistantsRequest><manager>al</manager></getAssistantsRequest>', got: [undefined, ['bo']] },
    { sent: '<getAssistantsRequest><manager>bo</manager></getAssistantsRequest>', got: [undefined, []] },
    {
      sent: '<setFilteringLevelRequest><manager>al</manager><assistant>bo</assistant><filteringLevel>ALL</filteringLevel></setFilteringLevelRequest>',
      got: [undefined, 'SUCCESS'],
    },
    { sent: '<getFilteringLevelRequest><manager>al</manager></getFilteringLevelRequest>', got: [undefined, 'ALL'] },
  ]);
  // Hides the module's constant of the same name, which stands for an empty profile and has other
  // members.
  const nobody = { phoneNumber: '', firstName: '', name: '', displayName: '', photoUrl: '', email: '' };
  expect(results.at(-1)?.got).toEqual([
    undefined,
    [
      {
        manager: 'al',
        assistant: 'bo',
        callRef: 'c1',
        previousCallRef: '',
        canBeIntruded: false,
        canBePickedUp: true,
        callState: '',
        participant: [{ ...nobody, participantId: 'p1', anonymous: false, login: 'cy', hidden: false }],
        initialCalled: '',
        tag: [{ name: 'subject', value: 'x' }],
      },
    ],
  ]);
});

// Logins are taken from `manager` and `assistant` elements alike. An empty one keeps its place
// among others, but when all are empty the result is an empty array.
test.each<[string, XmlContent, unknown[]]>([
  ['several', [el('manager', 'a'), el('manager', ''), el('assistant', 'b'), el('assistant', 'c')], ['a', '', 'b', 'c']],
  ['empty ones', [el('manager', ''), el('manager', '')], []],
])('%s logins stay apart', async (_name, content, logins) => {
  const started = await start();
  // Registered after `start`, so that it takes the place of the usual answer.
  started.services.soap('ZukManagerAssistant', 'getManagers', content);
  const [result] = await run(started, [(core, tell) => core.getManagetAssistant().getManagers('bo', tell)]);
  expect(result?.got).toEqual([undefined, logins]);
});

/**
 * The order counts: the mask is compared as text, and `photoUrl` follows `email` where it is asked
 * for.
 */
const FIELDS = [
  'firstName',
  'loginName',
  'name',
  'timezone',
  'officePhone',
  'companyMobile',
  'collaborationId',
  'email',
];
/**
 * The profile called back when nobody is found. It has no `email`, `collaborationId` or
 * `photoUrl`, and `toStrictEqual` would notice them even as undefined.
 */
const nobody = {
  loginName: '',
  firstName: '',
  lastName: '',
  timezone: '',
  officePhone: '',
  companyMobile: '',
  userId: '',
};

// Discovery picks the highest entry that the server's API reaches: with 7.3 the profile client is
// set up for service version 7.0, with 8.0 for 7.3. The photo is expected only in the second case.
test.each([
  ['7.3', {}],
  ['8.0', { photoUrl: BO.photoUrl }],
])('a profile from a server of version %s', async (api, photo) => {
  const started = await start(api);
  const get = (value: string, type: string) => (core: ZUKCore, tell: (...args: unknown[]) => void) =>
    core.getContactProfile().getContactProfile(value, type, tell);
  // An unknown number calls back with the empty profile and no error. An unknown type of contact
  // id isn't sent at all, and no callback comes.
  const [found, notFound, unknownType] = await run(started, [
    get('5001', 'PHONE_NUMBER'),
    get('5999', 'PHONE_NUMBER'),
    get('5001', 'NUMBER'),
  ]);
  const mask = [...FIELDS, ...Object.keys(photo)].map((field) => `<${field}>true</${field}>`).join('');
  expect(found?.sent).toBe(
    `<getContactProfileRequest><contactId><value>5001</value><type>PHONE_NUMBER</type></contactId><mask>${mask}</mask></getContactProfileRequest>`,
  );
  // The profile says `lastName` where the person's record says `name`. The photo is taken out of
  // the rest, and `photo` puts it back only for 8.0.
  const { name: lastName, photoUrl: _photoUrl, ...rest } = BO;
  expect(found?.got).toStrictEqual([{ ...rest, lastName, userId: BO.email, ...photo }]);
  expect(notFound?.got).toStrictEqual([nobody]);
  expect(unknownType).toEqual({ sent: '', got: undefined });
});

// Only the exact code `ERROR_SERVICE_UNAVAILABLE` leaves the profile out. With the others, even an
// empty code, an empty profile comes beside the error, so a caller must look at the second
// argument to know that the reading failed.
test.each([
  ['ERROR_SERVICE_UNAVAILABLE', undefined],
  ['ERROR_UNEXPECTED', nobody],
  ['ERROR_SERVICE', nobody],
  ['', nobody],
])('a service that cannot tell says why: "%s"', async (resultCode, profile) => {
  const started = await start();
  started.services.soap('ZukContactProfile', 'getContactProfile', new Refusal(resultCode, 'later'));
  const get = (core: ZUKCore, tell: (...args: unknown[]) => void) =>
    core.getContactProfile().getContactProfile('5001', 'PHONE_NUMBER', tell);
  expect((await run(started, [get]))[0]?.got).toEqual([profile, { resultCode, comment: 'later' }]);
});

test('a profile without collaboration id has the mail address in its place', async () => {
  const started = await start();
  started.services.soap('ZukContactProfile', 'getContactProfile', { email: 'a@b', userType: 'PYX' });
  // Both operations get the same answer; only `retrieveContactProfile` hands on the `userType`.
  const [found, retrieved] = await run(started, [
    (core, tell) => core.getContactProfile().getContactProfile('a@b', 'EMAIL', tell),
    (core, tell) => core.getContactProfile().retrieveContactProfile('a@b', 'EMAIL', tell),
  ]);
  // The mail address fills `userId` and `collaborationId` as well.
  const profile = { ...nobody, userId: 'a@b', email: 'a@b', collaborationId: 'a@b', photoUrl: '' };
  expect(found?.got).toStrictEqual([profile]);
  expect(retrieved?.got).toStrictEqual([{ ...profile, userType: 'PYX' }]);
});

test('the counters are announced in one record after each reading', async () => {
  const { core, services, host } = await start();
  const client = core.getEventSummary();
  // The keys are the service's own spelling: `callbackRequests` is read from `callBackRquestsNb`.
  const summary = { missedCallsNb: '2', voiceMessagesNb: '1', callBackRquestsNb: '0', eventWaiting: 'true' };
  services.soap('ZukEventSummary', 'getEventSummary', summary);
  const told: unknown[] = [];
  core.getHub().listen(client.E_COUNTERS_UP, (counters) => told.push(counters));
  // Before the first reading the counters are the number 0; afterwards they are texts, with an
  // empty one for each value that the answer lacks.
  expect(client.getCounters()).toStrictEqual({ calls: 0, vm: 0, callbackRequests: 0 });
  client.updateCounters();
  await seconds(1);
  const counters = {
    calls: '2',
    vm: '1',
    callbackRequests: '0',
    fax: '',
    eventWaiting: 'true',
    forResynchronization: '',
  };
  // Has to be compared before the next successful reading, which changes this same record.
  expect(told).toStrictEqual([counters]);
  // A refused reading is logged and announces nothing, so the listener still has one record.
  services.soap('ZukEventSummary', 'getEventSummary', new Refusal('ERROR_X', 'why'));
  client.updateCounters();
  await seconds(1);
  expect(told).toHaveLength(1);
  expect(host.log.join()).toContain('getEventSummary: Response error: {"code":"ERROR_X","comment":"why"}');
  services.soap('ZukEventSummary', 'getEventSummary', { missedCallsNb: '3' });
  client.updateCounters();
  await seconds(1);
  // The client fills one record again and again. A listener that has kept it sees `calls` go from
  // '2' to '3', and `vm` become empty because the new answer lacks it; whoever needs the former
  // values must copy them.
  expect(told[1]).toBe(told[0]);
  expect(told[0]).toMatchObject({ calls: '3', vm: '' });
});
