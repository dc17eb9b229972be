/*
 * Checks the messaging client against the development server: first the repeated question for
 * buddies and what it leaves in the list, then the requests and callbacks for sessions and
 * presence. The fake clock decides when a question is due, and reading `asked` empties the list of
 * requests, so each count covers the time since the last reading.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { BO } from '../../../../dev/server/people';
import { serveContacts } from '../../../../dev/server/services/contacts';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { el } from '../formats/xmlWriter';
import type { ZUKInstantMessaging } from './ZUKInstantMessaging';

/**
 * Taking the names from an empty object gives three typed variables; `beforeEach` fills them
 * before a test runs.
 */
let { services, core, asked } = {} as Services;
let messaging: ZUKInstantMessaging;

beforeEach(async () => {
  ({ services, core, asked } = await startServices());
  serveContacts(services);
  messaging = core.getInstantMessaging();
  return () => vi.useRealTimers();
});

test('the buddies are asked for every 20 s until it fails', async () => {
  const lists: unknown[] = [];
  core.getHub().listen(messaging.E_BUDDIES_UPDATED, (buddies) => lists.push(buddies));
  expect(messaging.getBuddiesPresences()).toEqual({});
  messaging.updateBuddies();
  // The next question comes 20 s after the first answer, so the reply can still be changed for it
  // here.
  await seconds(19);
  services.soap('ZukInstantMessaging', 'getBuddies', [
    el('buddy', { name: 'a', nickName: 'Nick', presenceState: 'AWAY' }),
    el('buddy', { name: 'a', presenceState: 'ONLINE' }),
  ]);
  expect(asked()).toHaveLength(1);
  await seconds(2);
  expect(asked()).toHaveLength(1);
  const buddy = {
    firstName: '',
    lastName: '',
    displayName: BO.email,
    phoneNumbers: [],
    mails: [BO.email],
    login: BO.email,
    directory: 'BUDDY_LIST',
    directoryType: 'BUDDY_LIST',
    photo: '',
    imPres: 'ONLINE',
  };
  const later = messaging.getBuddies();
  expect(lists).toEqual([[buddy], later]);
  expect(later.map(({ displayName }) => displayName)).toEqual(['Nick', 'a']);
  // Both buddies have the login `a`, and the later one wins.
  expect(messaging.getBuddiesPresences()).toEqual({ a: { imPres: 'ONLINE' } });
  services.soap('ZukInstantMessaging', 'getBuddies', new Refusal('ERROR_X'));
  // Time for several rounds, but the refused question sets no new timer, so just one is counted.
  // The list is still the same array.
  await seconds(100);
  expect(asked().filter((body) => body.includes('getBuddies'))).toHaveLength(1);
  expect(messaging.getBuddies()).toBe(later);
});

test('sessions and presences are carried as the caller gives them', async () => {
  const told: unknown[][] = [];
  const tell = (...args: unknown[]) => told.push(args);
  const never = () => told.push(['never']);
  messaging.createSession(tell);
  messaging.sendIm('im1', ['a', 'b'], '<b>&', never);
  messaging.addParticipants('im1', ['c']);
  messaging.exitImSession('im1');
  messaging.setPresence('AWAY', (_document, status) => tell(status));
  await seconds(1);
  services.soap('ZukInstantMessaging', 'createImSession', new Refusal('ERROR_X'));
  messaging.createSession(tell);
  await seconds(1);
  expect(told).toEqual([['success', 'im1'], ['ERROR_UNEXPECTED'], ['ERROR_X', '']]);
  // The part that each request carries for the user; without it only what the method itself adds
  // is compared.
  const user = '<fwSessionId>SID</fwSessionId><loginName>al</loginName>';
  expect(asked().map((body) => body.replace(user, ''))).toEqual([
    '<createImSessionRequest></createImSessionRequest>',
    '<sendImRequest><imSessionId>im1</imSessionId><message><b>&</message><recipients>a</recipients><recipients>b</recipients></sendImRequest>',
    '<addParticipantsRequest><imSessionId>im1</imSessionId><participants>c</participants></addParticipantsRequest>',
    '<exitImSessionRequest><imSessionId>im1</imSessionId></exitImSessionRequest>',
    '<updatePresenceRequest><presence>AWAY</presence></updatePresenceRequest>',
    '<createImSessionRequest></createImSessionRequest>',
  ]);
});
