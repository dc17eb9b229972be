/*
 * Runs the search client against the development server and checks both what it announces over the
 * hub and what it requests. The two listeners set up before each test write the announcements into
 * `told`, while `asked` turns the request bodies into short lines. Most tests first call
 * `becomeReady`, because a search can't start until directories and attributes are known. The
 * clock is a fake one that `seconds` moves on, so the delay between steps decides which answers
 * are still on their way.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Reply } from '../../../../dev/server';
import { serveDirectory } from '../../../../dev/server/services/directory';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { text } from '../formats/xmlReader';
import { el } from '../formats/xmlWriter';
import type { ZUKFep } from './ZUKFep';

let services: Services;
let client: ZUKFep;
/** What was announced: the entries' first names, with the status where a search ended, and who asked. */
let told: string[];

beforeEach(async () => {
  services = await startServices();
  client = services.core.getFep();
  told = [];
  const hub = services.core.getHub();
  const names = (entries: { firstName: string }[]) => entries.map(({ firstName }) => firstName).join('+');
  hub.listen(client.E_UPDATED, ([entries, id]) => told.push(`${id}: ${names(entries)}`));
  hub.listen(client.E_COMPLETE, ([status, entries, id]) => told.push(`${id} ended ${status}: ${names(entries)}`));
  // Vitest runs the returned function after the test, which gives the real clock back.
  return () => vi.useRealTimers();
});

/**
 * Brings the client to the point where a search starts at once. Learning the directories and
 * attributes ends in a search for the empty text under `FEP_Ready`; its announcements and the
 * requests so far are dropped here, so that a test sees just its own.
 */
async function becomeReady() {
  serveDirectory(services.services);
  client.initStatics();
  await seconds(1);
  told = [];
  services.asked();
}

/** The searches that the server was asked to begin, read on and stop. */
function asked(): string[] {
  return services
    .asked()
    .map((body) => `${/^<(\w+)Request/.exec(body)?.[1]} ${/<searchId>ZoboOffice(\d+)</.exec(body)?.[1]}`);
}

test('a search waits for what can be searched, and then runs by name', async () => {
  // Nothing is known yet, so this ends with status 2 within the call, but `Bo` stays the current
  // text.
  client.setCurrentSearchByMail('Bo', false, 'one');
  expect(told.splice(0)).toEqual(['one ended 2: ']);
  serveDirectory(services.services);
  // The search above has already asked for directories and attributes. This call replaces that set
  // of questions, and answers to the older set are ignored, so that `FEP_Ready` runs once.
  client.initStatics();
  await seconds(1);
  expect(told).toEqual(['FEP_Ready: Bo', 'FEP_Ready: Bo+Boris', 'FEP_Ready ended 0: Bo+Boris']);
  // Only the text is kept for the search that follows, not the criterion: what began as a search
  // by mail goes out by full name.
  const search = services.asked().find((body) => body.startsWith('<searchByFullName'));
  expect(search).toBe(
    `<searchByFullNameRequest><fwSessionId>SID</fwSessionId><fullName>Bo</fullName><searchId>ZoboOffice0</searchId>${['SN', 'GIVENNAME', 'TELEPHONENUMBER', 'MAIL', 'ATTRIBUTE3'].map((name) => `<attributes>${name}</attributes>`).join('')}<directories>d1</directories></searchByFullNameRequest>`,
  );
});

test('a search that finds nothing to search in asks for it again, once at a time', async () => {
  client.setCurrentSearch('Bo', false, 'one');
  // The questions of the first search are still open, so this one ends with 2 without asking them
  // again.
  client.setCurrentSearch('Bor', false, 'two');
  await seconds(1);
  const questions = services.asked().map((body) => /^<(\w+)Request/.exec(body)?.[1]);
  expect([told.splice(0), questions]).toEqual([
    ['one ended 2: ', 'two ended 2: '],
    ['getDirectories', 'getAttributes'],
  ]);
  serveDirectory(services.services);
  // A question counts as open until its answer or failure arrives. Both have failed by now, so
  // this search ends with 2 but asks again, and the answers then start `Bo` under `FEP_Ready`.
  client.setCurrentSearch('Bo', false, 'three');
  await seconds(1);
  client.setCurrentSearch('Boris', false, 'four');
  await seconds(1);
  expect(told.filter((event) => event.includes('ended'))).toEqual([
    'three ended 2: ',
    'FEP_Ready ended 0: Bo+Boris',
    'four ended 0: Boris',
  ]);
});

test('a search by mail wants the whole address, and an empty one asks nothing', async () => {
  await becomeReady();
  client.setCurrentSearchByMail('bo@example.com', false, 'one');
  // The text is already the current one and nothing forces it, so neither a request nor an event
  // follows.
  client.setCurrentSearchByMail('bo@example.com', false, 'same');
  await seconds(1);
  const [search] = services.asked();
  expect(search).toContain(
    '<filters><filters><attribute>MAIL</attribute><operator>EQUAL</operator><value>bo@example.com</value></filters></filters><searchId>',
  );
  // The empty text is told as an empty, finished result within the call, which is why the events
  // are compared before the clock moves.
  client.setCurrentSearch('', true, 'none');
  expect(told).toEqual(['one: Bo', 'one ended 0: Bo', 'none: ', 'none ended 0: ']);
  await seconds(1);
  expect(asked()).toEqual([]);
});

test('a search that is no longer wanted is stopped at its next page, and its place is taken again', async () => {
  await becomeReady();
  client.setCurrentSearch('Bo', false, 'old');
  // The first page is on its way.
  await vi.advanceTimersByTimeAsync(3);
  // Slot 0 is still held by the old search, so this one gets slot 1. When the old page arrives it
  // isn't the last one, so `stopSearch 0` goes out, and its answer frees slot 0 for the third
  // search.
  client.setCurrentSearch('Boris', false, 'new');
  await seconds(1);
  client.setCurrentSearch('Bo', false, 'third');
  await seconds(1);
  expect(told).toEqual(['new: Boris', 'new ended 0: Boris', 'third: Bo', 'third: Bo+Boris', 'third ended 0: Bo+Boris']);
  expect(asked()).toEqual([
    'searchByFullName 0',
    'getNextResults 0',
    'searchByFullName 1',
    'stopSearch 0',
    'getNextResults 1',
    'searchByFullName 0',
    'getNextResults 0',
    'getNextResults 0',
  ]);
});

test('a search that begins anew finds everybody once', async () => {
  await becomeReady();
  client.setCurrentSearch('Bo', false, 'old');
  await vi.advanceTimersByTimeAsync(3);
  // Same text, so it has to be forced. The results start empty and the old page is dropped on
  // arrival; if it were added, `Bo` would appear twice.
  client.setCurrentSearch('Bo', true, 'new');
  await seconds(1);
  expect(told).toEqual(['new: Bo', 'new: Bo+Boris', 'new ended 0: Bo+Boris']);
});

test('a search whose answer comes too late keeps its place', async () => {
  await becomeReady();
  client.setCurrentSearch('Bo');
  // Replaces the first search before the server has confirmed it. That confirmation then leads to
  // no page request and no stop, so slot 0 stays taken. `Boris` runs in slot 1 and frees it at its
  // end, and `X` gets 1 again.
  client.setCurrentSearch('Boris');
  await seconds(1);
  client.setCurrentSearch('X');
  await seconds(1);
  expect(asked().filter((request) => request.startsWith('search'))).toEqual([
    'searchByFullName 0',
    'searchByFullName 1',
    'searchByFullName 1',
  ]);
});

test('the failure of a replaced search is not told, and leaves the current one its results', async () => {
  await becomeReady();
  const { services: web, server } = services;
  // The slot tells the two searches apart: 0 is the old one and gets refused, 1 is the new one and
  // gets accepted.
  web.soap('ZukFep', 'searchByFullName', ({ body }) =>
    text('searchId')(body) === 'ZoboOffice0' ? new Refusal('ERROR_NOT_READY') : {},
  );
  // The first page is `OK`, then each one is `WAIT` until the test sets `FINISH`. Every page
  // carries the same entry, but the client takes entries only with `OK` and `FINISH`: one `Bo`,
  // then two.
  const statuses = ['OK'];
  let status = 'WAIT';
  const result = el('results', [el('values', [el('attribute', 'GIVENNAME'), el('values', 'Bo')])]);
  web.soap('ZukFep', 'getNextResults', () => [el('status', statuses.shift() ?? status), result]);
  server.reachable = false;
  client.setCurrentSearch('Bo', false, 'old');
  await seconds(0.1);
  // The transport sends the old search once more while the new one is running.
  server.reachable = true;
  client.setCurrentSearch('Bo', true, 'new');
  // Long enough for the old search to be sent again and refused while the new one keeps asking for
  // pages.
  await seconds(6);
  status = 'FINISH';
  await seconds(1);
  expect(told.splice(0)).toEqual(['new: Bo', 'new: Bo+Bo', 'new ended 0: Bo+Bo']);
  server.reachable = false;
  client.setCurrentSearch('x', false, 'x');
  // With no connection the search ends with status 1, once the transport has given up.
  await seconds(10);
  expect(told).toEqual(['x ended 1: ']);
});

test('other failures are silent, and a search that the server gives up is stopped', async () => {
  await becomeReady();
  // `TIMEOUT` makes the client stop the search without announcing an end. The stop frees slot 0
  // for the next search.
  services.services.soap('ZukFep', 'getNextResults', [el('status', 'TIMEOUT')]);
  client.setCurrentSearch('slow');
  await seconds(1);
  // A page refused with a reason isn't a lost page: the search is neither stopped nor begun anew,
  // and it keeps slot 0. The next search therefore gets slot 1.
  services.services.soap('ZukFep', 'getNextResults', new Refusal('ERROR_ODD'));
  client.setCurrentSearch('unread');
  await seconds(1);
  services.services.soap('ZukFep', 'searchByFullName', new Refusal('ERROR_ODD'));
  client.setCurrentSearch('refused');
  await seconds(1);
  expect(told).toEqual([]);
  expect(asked().join()).toBe(
    'searchByFullName 0,getNextResults 0,stopSearch 0,searchByFullName 0,getNextResults 0,searchByFullName 1',
  );
});

test('a search of which a page gets lost begins anew, once', async () => {
  await becomeReady();
  const { server } = services;
  // Bound, because it is called as a plain function once `server.handle` has been replaced.
  const handle = server.handle.bind(server);
  // One entry for each page to lose, first by a cut connection, then by a status 500. Once the
  // list is empty, replies go through untouched.
  const lost: ((reply: Reply) => void)[] = [({ cut }) => cut(), ({ send }) => send(500, 'Oops')];
  server.handle = (request, reply) => {
    const lose = request.headers['soapaction'] === 'getNextResults' && lost.shift();
    // The server has told the page, and goes on with the next one.
    handle(request, lose ? { ...reply, send: () => lose(reply) } : reply);
  };
  // The first loss stops slot 0 and begins anew at once, before that stop is answered, hence slot
  // 1. The second loss stops slot 1, and there is no further attempt and no event.
  client.setCurrentSearch('Bo', false, 'one');
  await seconds(10);
  expect(told).toEqual([]);
  expect(asked()).toEqual([
    'searchByFullName 0',
    'getNextResults 0',
    'stopSearch 0',
    'searchByFullName 1',
    'getNextResults 1',
    'stopSearch 1',
  ]);
  lost.push(({ cut }) => cut());
  // A new search may begin anew once again, so a single loss still leads to the full result.
  client.setCurrentSearch('Bo', true, 'two');
  await seconds(10);
  expect(told).toEqual(['two: Bo', 'two: Bo+Boris', 'two ended 0: Bo+Boris']);
});

test('a search that an event leads to begins once the event is over', async () => {
  await becomeReady();
  const hub = services.core.getHub();
  const handle = hub.listen(client.E_UPDATED, () => {
    hub.stopListening(client.E_UPDATED, handle);
    // The client is in the middle of handling a page, so this call only sets a timer of 100 ms.
    // The error thrown afterwards must not keep the client in that state.
    client.setCurrentSearch('Boris', false, 'next');
    throw new Error('a listener fails');
  });
  client.setCurrentSearch('Bo', false, 'one');
  // Shorter than the 100 ms, yet enough for both pages of the first search. The next 0.1 s goes
  // past the timer.
  await seconds(0.05);
  expect(told.splice(0)).toEqual(['one: Bo', 'one: Bo+Boris', 'one ended 0: Bo+Boris']);
  await seconds(0.1);
  expect(told).toEqual(['next: Boris', 'next ended 0: Boris']);
});

test("an entry has the server's attributes in their places", async () => {
  // The label `constructor` is also a property that plain objects inherit; it must not be taken
  // for a known meaning, and the value `x` appears nowhere in the entry.
  const meanings: Record<string, [type: string, label: string]> = {
    ATTRIBUTE1: ['OTHER', '50012'],
    ATTRIBUTE3: ['PHONENUMBER', '50008'],
    ATTRIBUTE4: ['PHONENUMBER', 'GSM MOBILE'],
    ATTRIBUTE5: ['PHONENUMBER', 'Lab'],
    ATTRIBUTE6: ['PHONENUMBER', '50007'],
    ATTRIBUTE7: ['OTHER', 'constructor'],
    ATTRIBUTE8: ['MAIL', ''],
  };
  // Covers how values are tidied: names match in either case, phone numbers and mails are trimmed,
  // mails become lower case and a blank number is dropped. Of two `TELEPHONENUMBER` values the
  // last, 5002, is the business phone. The job title keeps its leading space.
  serveDirectory(services.services, [
    [
      ['sn', 'Ek'],
      ['GIVENNAME', 'Bo'],
      ['TELEPHONENUMBER', ' 5001 '],
      ['TELEPHONENUMBER', '5002'],
      ['TELEPHONENUMBER', ' '],
      ['MAIL', ' Bo@Example.com'],
      ['LOGIN', 'bo'],
      ['PHOTO', ''],
      ['ATTRIBUTE1', ' Boss <&>'],
      ['ATTRIBUTE2', 'UPI:77'],
      ['ATTRIBUTE3', '0301'],
      ['ATTRIBUTE4', '+491701'],
      ['ATTRIBUTE5', '0302'],
      ['ATTRIBUTE6', '0303'],
      ['ATTRIBUTE7', 'x'],
      ['ATTRIBUTE8', 'b@x'],
    ],
  ]);
  const names = Object.keys(meanings).map((name) => el('attributes', name));
  services.services.soap('ZukFep', 'getAttributes', names);
  // Answers with two `properties` elements, of which the client reads the first.
  services.services.soap('ZukFep', 'getAttributeProperties', ({ body }) => {
    const [type, label] = meanings[text('attribute')(body)] ?? ['', ''];
    return [el('properties', { type, label }), el('properties', { type: 'SN' })];
  });
  client.initStatics();
  await seconds(1);
  const found = vi.fn();
  // Added after the client is ready, so that the end of the `FEP_Ready` search doesn't count as a
  // call.
  services.core.getHub().listen(client.E_COMPLETE, found);
  client.setCurrentSearch('Bo', true, 'one');
  await seconds(1);
  expect(found).toHaveBeenCalledExactlyOnceWith([
    0,
    [
      {
        firstName: 'Bo',
        lastName: 'Ek',
        displayName: 'Bo Ek',
        phoneNumbers: ['5001', '5002', '0301', '0302'],
        businessPhone: '5002',
        mails: ['bo@example.com', 'b@x'],
        login: 'bo',
        jobTitle: ' Boss <&>',
        companyName: '',
        directory: 'd1',
        directoryType: 'INTERNAL',
        photo: '',
        upi: '77',
        homePhone: '0301',
        mobilePhone: '+491701',
        businessFax: '0303',
      },
    ],
    'one',
  ]);
});
