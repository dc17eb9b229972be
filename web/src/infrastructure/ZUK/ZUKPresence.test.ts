/*
 * Runs the presence queries against simulated services and checks three things: which contacts
 * leave in the request, what the callback is given, and what reaches the log. Every test gets
 * newly started services and an empty list of callback arguments from the setup. Answers arrive as
 * time is moved on with `seconds`, so the expectations on them come after that wait.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BO } from '../../../../dev/server/people';
import { serveContacts } from '../../../../dev/server/services/contacts';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { el, type XmlContent } from '../formats/xmlWriter';
import type { Contact, ZUKPresence } from './ZUKPresence';

let { services, core, host, asked } = {} as Services;
let presence: ZUKPresence;
let told: unknown[][];
/**
 * Keeps the whole argument list as one row, so a test sees how often the callback came as well as
 * both of its arguments.
 */
const tell = (...args: unknown[]) => told.push(args);

beforeEach(async () => {
  ({ services, core, host, asked } = await startServices());
  serveContacts(services);
  presence = core.getPresence();
  told = [];
  // Vitest runs a function returned from `beforeEach` after the test, so real time comes back even
  // when an expectation fails.
  return () => vi.useRealTimers();
});

/**
 * The lazy `.*?` keeps neighbouring contacts apart. A body without a contact gives null, not an
 * empty list.
 */
const contacts = (bodies: string[]) => bodies.map((body) => body.match(/<contact>.*?<\/contact>/g));

test('one contact is asked for by user id, else by number, else not at all', async () => {
  presence.getTelephonicAvailabilityForParticipant(BO.email, '5001', tell);
  presence.getRichPresenceForParticipant('', '5001', tell);
  // An empty phone number counts as none, so this call adds neither a request nor a row in `told`.
  presence.getRichPresenceForParticipant(undefined, '', tell);
  await seconds(1);
  expect(contacts(asked())).toEqual([
    [`<contact><value>${BO.email}</value><type>EMAIL</type></contact>`],
    ['<contact><value>5001</value><type>PHONE_NUMBER</type></contact>'],
  ]);
  const known = { routingState: { type: 'NO_FORWARD', toNbr: null }, imPres: 'UNKNOWN', telPres: 'FREE' };
  expect(told).toEqual([
    [{ [BO.email]: known }, {}],
    [{ 5001: known }, {}],
  ]);
});

test('a list is asked for from its end, without those who have no id', async () => {
  presence.getTelephonicAvailabilityForParticipants([{ userid: 'a' }, { phoneNumber: '5002' }, {}], tell);
  // Unlike a single contact without an id, an empty list is still sent and still answered, here
  // with an empty record.
  presence.getRichPresenceForParticipants([], tell);
  await seconds(1);
  expect(contacts(asked())).toEqual([
    [
      '<contact><value>5002</value><type>PHONE_NUMBER</type></contact>',
      '<contact><value>a</value><type>EMAIL</type></contact>',
    ],
    null,
  ]);
  // JavaScript lists integer-like keys first, so '5002' would lead here whatever order the answer
  // had.
  expect(told.map(([presences]) => Object.keys(presences as object))).toEqual([['5002', 'a'], []]);
  expect(host.log.join()).toContain('iterparticipantsArray : 2');
  // Taking an undefined contact apart throws. The error ends in the log instead of reaching the
  // caller.
  presence.getRichPresenceForParticipants([undefined as unknown as Contact], tell);
  expect(host.log.at(-1)).toContain('!!! CATCH ERROR in ZUKPresence::getRichPresenceForParticipants : ');
});

test('an unknown presence is taken from the buddy list', async () => {
  // The buddies must be there before the presence is asked for, since they are looked up while its
  // answer is read.
  core.getInstantMessaging().updateBuddies();
  await seconds(1);
  presence.getRichPresenceForParticipants([{ userid: BO.email }, { userid: '__proto__' }], tell);
  await seconds(1);
  // The brackets make `__proto__` a key of its own; without them the literal would set the
  // prototype and the check would lose its meaning.
  expect(told[0]?.[0]).toMatchObject({ [BO.email]: { imPres: 'ONLINE' }, ['__proto__']: { imPres: 'UNKNOWN' } });
});

const forwarded = (type: string, targetType = '', targetNumber = '') =>
  el('forwardState', { type, targetType, targetNumber });

test.each<[string, XmlContent, string, string | null]>([
  ['nothing', [], 'UNSUPPORTED', null],
  ['do not disturb', [el('dnd', 'true'), forwarded('NO_FORWARD')], 'DND', null],
  ['the voice mail', [forwarded('IMMEDIATE_FORWARD', 'VOICE_MAIL', '5')], 'VOICE_MAIL', null],
  ['another target', [forwarded('IMMEDIATE_FORWARD', 'COLLEAGUE', '5000')], 'FORWARD_TO', '5000'],
  ['a later forward', [forwarded('ON_BUSY', 'NUMBER', '5000')], 'UNSUPPORTED', null],
])('a routing state with %s', async (_name, content, type, toNbr) => {
  const state = el('basicRoutingState', content);
  // The state is filed under this id; an element without one is skipped.
  state.append_child(el('contactId', 'a'));
  services.soap('ZukPresence', 'getRichPresence', [state, el('presence', { imPresence: 'ONLINE' })]);
  presence.getRichPresenceForParticipant('a', undefined, tell);
  await seconds(1);
  // The presence element above names no contact, so its ONLINE is dropped and only the routing
  // state is told.
  expect(told).toEqual([[{ a: { routingState: { type, toNbr } } }, {}]]);
});

test('a refusal brings no presences', async () => {
  services.soap('ZukPresence', 'getRichPresence', new Refusal('ERROR_X', 'why'));
  presence.getRichPresenceForParticipant('a', undefined, tell);
  await seconds(1);
  expect(told).toEqual([[{}, { resultCode: 'ERROR_X', comment: 'why' }]]);
});
