/*
 * Loses the server's answers to what the user does and checks which requests are sent again. Each
 * test follows the same path: answers are cut off, something is set or done, a tenth of a second
 * passes, answers return, and in most cases something newer follows before a wait of twenty
 * seconds. Actions such as holding a call must not be repeated at all. Settings are repeated, but
 * without the parts that a newer setting has replaced.
 */
import { expect, test } from 'vitest';
import type { ZUKCore } from '../web/src/infrastructure/ZUK/ZUKCore';
import type { CCommunicationManager } from '../web/src/services/communicationManager';
import type { CMessagingManager } from '../web/src/services/messagingManager';
import type { CRoutingManager } from '../web/src/services/routingManager';
import { Company } from './server/company';
import { startCalling } from './testing/calling';
import { seconds } from './testing/middleware';
import { place } from './testing/routing';
import { startServices } from './testing/services';

/**
 * What a deed can act on. It is built anew for each row, with `callId` naming a call that is
 * already going on.
 */
interface User {
  readonly calls: CCommunicationManager;
  readonly routing: CRoutingManager;
  readonly voicemail: CMessagingManager;
  readonly callId: string;
}
/**
 * Deeds are not awaited and their results are ignored. The tests judge by the requests and events
 * alone.
 */
type Deed = (user: User) => void;

/**
 * The outer call fixes the destination when the table is built; the inner function runs later,
 * with the managers of the row's own phone.
 */
const forward =
  (type: string, number?: string): Deed =>
  ({ routing }) =>
    routing.setRoutes(undefined, { destination: [place(type, number, true)] }, undefined, 'r');
/**
 * The names are limited to methods that take the call in an object, followed by the reference.
 */
const onCall =
  (name: 'holdCall' | 'retrieveCall' | 'alternateCall' | 'startRecord' | 'stopRecord'): Deed =>
  ({ calls, callId }) =>
    calls[name]({ callId }, 'r');
const switchTo =
  (device: string): Deed =>
  ({ calls, callId }) =>
    calls.switchDevice(callId, device, 'r');

/**
 * Goes to the protocol directly, with a fixed call id instead of the user's own. The table drops
 * '+49 30 123 45 67' and then adds '00049301234567': written differently, but both end in
 * 49301234567, so the second deed concerns the same party.
 */
const party =
  (name: 'addParticipant' | 'dropParticipant', number: string): Deed =>
  ({ calls }) =>
    calls.library.zukProtocol[name]('call:1', number, () => {});

/** What the user does, and what next, with what the server is asked and the failures that the host hears of. */
const CHANGES: [name: string, deed: Deed, next: Deed, asked: string, failures?: string[], api?: string][] = [
  [
    'a forward',
    forward('NUMBER', '5001'),
    forward('VOICEMAIL'),
    'setRoutes setRoutes',
    ['onRoutingMgr_SetRoutesError', 'onRoutingMgr_ErrorOccurred'],
    '8.0',
  ],
  ['a recording', onCall('startRecord'), onCall('stopRecord'), 'startRecord stopRecord'],
  ['a call put on hold', onCall('holdCall'), onCall('retrieveCall'), 'hold retrieve'],
  ['a held call, alternated next,', onCall('holdCall'), onCall('alternateCall'), 'hold alternate'],
  [
    'the removal of a party who is called again next',
    party('dropParticipant', '+49 30 123 45 67'),
    party('addParticipant', '00049301234567'),
    'dropParticipant addParticipant',
  ],
  ['a move to another device', switchTo('65000'), switchTo('desk1'), 'switchDevice switchDevice'],
  [
    'the reading of all voice messages',
    ({ voicemail }) => voicemail.acknowledgeAllMessages('r'),
    () => {},
    'updateMessages',
    ['onMessagingMgr_ErrorOccurred'],
  ],
  [
    'a voice message played on his phone',
    ({ voicemail }) => voicemail.playMessage('m0', 'r'),
    ({ voicemail }) => voicemail.hangupMessage('r'),
    'play hangup',
    ['onMessagingMgr_ErrorOccurred'],
  ],
  [
    'a call that records a voice message',
    ({ voicemail }) => voicemail.recordMessage({ phoneNumber: '5000' }, 'r'),
    ({ voicemail }) => voicemail.hangupMessage('r'),
    'record hangup',
    ['onMessagingMgr_ErrorOccurred'],
  ],
  [
    'the deletion of all callback requests',
    ({ calls }) => calls.deleteCallBackRequest({ deleteAll: true }, 'r'),
    () => {},
    'deleteAllCallBackRequests',
    ['onComMg_ErrorOccurred'],
  ],
  [
    'the deletion of all routing profiles',
    ({ routing }) => routing.deleteAllRoutingProfiles('r'),
    () => {},
    'deleteAllProfiles',
    ['onRoutingMgr_DeleteAllRoutingProfilesError', 'onRoutingMgr_ErrorOccurred'],
    '8.0',
  ],
];

test.each(CHANGES)('%s whose answer gets lost does not come again over what he does next', async (...change) => {
  // A row without `failures` demands that the host hears of none.
  const [, deed, next, asked, failures = [], api] = change;
  const phone = await startCalling({ company: new Company({ api }) }, 'routingManager', 'messagingManager');
  const { company, root, events } = phone;
  const user: User = {
    calls: phone.manager,
    routing: root.routingManager as CRoutingManager,
    voicemail: root.messagingManager as CMessagingManager,
    callId: await phone.talkTo('bo', 'desk1'),
  };
  // The call has been set up by now. Its events are dropped here and its requests are left out by
  // `seen`, so only the deeds count.
  events();
  const seen = company.requests.length;
  const loseNoMore = company.loseAnswers();
  deed(user);
  // Gives the request time to reach the server while answers are still being lost. Ended sooner,
  // the deed might be answered after all.
  await seconds(0.1);
  loseNoMore();
  // In some rows this does nothing, and the single request must still not be repeated.
  next(user);
  await seconds(20);
  const actions = company.requests.slice(seen).map(({ headers }) => headers['soapaction'] ?? '');
  // Requests that start with get, restart or make do not count. The pattern lets an empty action
  // through, so `&& action` removes those. For a call put on hold exactly 'hold' and 'retrieve'
  // must remain, in this order; a repeated 'hold' would be a third entry.
  expect(actions.filter((action) => /^(?!get|restart|make)/.test(action) && action)).toEqual(asked.split(' '));
  expect(events().flatMap(([name]) => (name.includes('Error') ? name : []))).toEqual(failures);
});

/** What the user sets for one thing of several. */
const SETTINGS: [name: string, set: (core: ZUKCore, thing: string) => void][] = [
  ['whose calls an assistant sees', (core, thing) => core.getManagetAssistant().setFilteringLevel(thing, 'bo', 'ALL')],
  ['a list of contacts', (core, thing) => core.getContactList().setContactList(thing, ['5001'])],
  ['the login to a group', (core, thing) => core.getSupervision().loginGroup(thing, 'BOTH')],
  ['a number of his own', (core, thing) => core.getUserProfile()?.updateProfile({ [thing]: '5001' })],
  ['a routing profile', (core, thing) => core.getRoutingManagement().setProfile(thing, 'x', undefined, undefined, '')],
];

test.each(SETTINGS)('%s is set again after a lost answer, but not over a newer setting', async (_name, set) => {
  const { server, core, asked } = await startServices();
  const loseNoMore = server.loseAnswers();
  set(core, 'home_number');
  set(core, 'fax_number');
  await seconds(0.1);
  loseNoMore();
  set(core, 'home_number');
  // Read before any further wait, so it holds the two lost requests only. The newer setting of
  // 'home_number' shows up in `again`.
  const first = asked();
  await seconds(20);
  const again = asked();
  // The second two are the newer 'home_number' and the repeated 'fax_number'. Had the old
  // 'home_number' been repeated as well, there would be three.
  expect([first.length, again.length]).toEqual([2, 2]);
  // The repeated request must equal the lost one to the letter.
  expect(again[1]).toBe(first[1]);
});

const to = (type: string, number = '') => ({ destination: [place(type, number, true)] });

/** Two things set at once, then the second alone. `kept` stands in a request that sets the first, `overtaken` the second. */
const SEVERAL: [name: string, set: (core: ZUKCore, isBoth: boolean) => void, kept: string, overtaken: string][] = [
  [
    'his routes',
    (core, isBoth) => core.getRoutingManagement().setRoutes(isBoth ? to('HOME') : undefined, to('VOICEMAIL'), '', 'r'),
    'presentationRoute',
    'forwardRoute',
  ],
  [
    'his numbers',
    (core, isBoth) => core.getUserProfile()?.updateProfile({ ...(isBoth && { fax_number: '1' }), home_number: '2' }),
    'FAX_NUMBER',
    'HOME_NUMBER',
  ],
];

test.each(SEVERAL)(
  'of %s only those come again that he has not set anew since',
  async (_name, set, kept, overtaken) => {
    const { server, core } = await startServices();
    // Bound to the server, because it is kept as a bare function until it is put back.
    const handle = server.handle.bind(server);
    // While this stands in, requests do not get to the real handler; their replies are just cut.
    server.handle = (_request, reply) => reply.cut();
    set(core, true);
    await seconds(0.1);
    server.handle = handle;
    set(core, false);
    await seconds(20);
    // Of the last two requests, each is reduced to the names it contains. For the routes this
    // gives 'forwardRoute' from the newer setting, then 'presentationRoute' from the repeated one.
    // A repetition of the whole first request would list both names and fail.
    const bodies = server.requests.slice(-2).map(({ body }) => [kept, overtaken].filter((name) => body.includes(name)));
    expect(bodies).toEqual([[overtaken], [kept]]);
  },
);
