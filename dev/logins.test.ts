/*
 * Plays the same day of deeds twice, once where Dee's login is an ordinary word and once where it
 * equals Fay's extension, and expects both days to end alike. The table of deeds holds plain
 * functions that act on a running phone, its company or its softphone. For each run, `live` builds
 * a fresh company and phone, then clears, looks up, acts and waits, deed by deed. What it gathers
 * is shortened so that the login itself cannot make the two runs differ.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { el } from '../web/src/infrastructure/formats/xmlWriter';
import type { CManagerAssistantManager } from '../web/src/services/managerAssistantManager';
import type { ParticipantJson } from '../web/src/services/participantManager';
import { Company } from './server/company';
import { type Calling, startCalling } from './testing/calling';
import { MONDAY, newFolder, seconds } from './testing/middleware';

/** Fay's extension, and in some companies Dee's login. */
const NUMBER = '4812';

const DEE = 'dee@example.com';

/** What the user has to do with Dee in a day. Only her login names her. */
const DEEDS: Readonly<Record<string, (phone: Calling, login: string) => void>> = {
  'he sees her in the search': ({ root }, login) =>
    root.participantManager.getCollaborationPresence({ type: 'NOT_PARTICIPANT', login }, 'r1'),
  'he calls her from there': ({ manager }, login) => {
    const participant = { type: 'NOT_PARTICIPANT', login };
    manager.createAudioCall({ target: 'PART_MAIN_PHONE', participant }, 'r2');
    // The delay must stay below the ten seconds that `live` waits after a deed, or the release
    // would land in the story of the next one.
    setTimeout(() => manager.releaseCall('conv-1'), 3000);
  },
  'he supervises her while she calls': ({ company }, login) => {
    company.groups.set('g1', login, { rights: ['SUPERVISED'], roles: ['SUPERVISED'] });
    company.calls.act(login, 'makeCall', { deviceId: 'desk4', callee: '5002' });
  },
  'he becomes her assistant': ({ company }, login) => company.assistants.set(login, 'al', 'ALL'),
  'he asks whose assistant he is': ({ root }) => {
    const manager = root.managerAssistantManager as CManagerAssistantManager;
    // The answer names only people who are known.
    root.participantManager.party(DEE);
    // The two seconds leave the search for Dee time to be answered before the managers are asked
    // for.
    setTimeout(() => manager.getManagers({ assistant: { userid: 'al@example.com' } }, 'r3'), 2000);
  },
  'he gets a call for her': ({ softphone }, login) =>
    softphone.begin({ id: 'sip9', state: 'RINGING_INCOMING', party: '5002', tags: { APP_TAG_MANAGER: login } }),
  'she takes a call for another one': ({ company }, login) => {
    // The one id stands in two places of the record: for the party who answered and for the
    // `initialCalled`.
    const id = { loginName: login };
    const participants = [
      { identity: { id: { loginName: 'al' } }, role: 'CALLEE', answered: false },
      { identity: { id: { phoneNumber: '5002' } }, role: 'CALLER', anonymous: false },
      { identity: { id }, role: 'CALLEE', answered: true, initialCalled: { id } },
    ];
    const record = { recordId: 7, medias: ['AUDIO'], participants, beginDate: MONDAY, endDate: MONDAY };
    company.session.pushTo('al', 'JebEvent', '', JSON.stringify({ eventName: 'OnComRecordCreated', record }));
  },
  'she wants to be called back': ({ company, manager }, login) => {
    company.web.soap('ZukCallBackRequest', 'getCallBackRequests', [el('cbr', { type: 'ON_BUSY', login })]);
    // Asked at once and again two seconds later, so both answers belong to the story of this deed.
    manager.getCallbackRequests('r4');
    setTimeout(() => manager.getCallbackRequests('r5'), 2000);
  },
};

/**
 * Gives for each deed what the host hears, and what the softphone and the exchange are asked for. Before each deed the people
 * of these names are looked for, and if `isKnown` found.
 */
async function live(login: string, names: readonly string[], isKnown: boolean): Promise<string[][]> {
  const company = new Company();
  const dee = { firstName: 'Dee', companyMobile: '+491703', email: DEE, collaborationId: DEE, photoUrl: '' };
  company.people.hire(login, dee);
  // With '4812' as login, the same text names Dee by her login and Fay by her office phone. With
  // 'dee' it names Fay alone.
  company.people.hire('fay', { officePhone: NUMBER, companyMobile: '+491704' });
  const folder = newFolder();
  const managers = ['participantManager', 'supervisionManager', 'managerAssistantManager', 'historyManager'] as const;
  const phone = await startCalling({ company, folder }, ...managers);
  const people = phone.root.participantManager;
  const inShort = (_name: string, value: unknown) => {
    // The replacer meets each value of an event, null included, which cannot be destructured,
    // hence the empty object. `imCapabilities` marks the values to shorten; others pass unchanged.
    const { imCapabilities, type, userid, phoneNumber, login: own } = (value ?? {}) as ParticipantJson;
    // Dee's login becomes the same words in both runs, be it 'dee' or '4812', while Fay's stays
    // 'fay'. Without this the stories could not be equal.
    return imCapabilities ? `${type} ${userid ?? phoneNumber} ${own === login ? 'her login' : own}` : value;
  };
  const heard: string[] = [];
  const story: string[][] = [];
  for (const act of Object.values(DEEDS)) {
    // Both are removed before each deed, so that what an earlier deed found out does not help a
    // later one.
    for (const userid of [DEE, 'fay@example.com']) people.removeLocalInformation({ userid });
    for (const text of names) people.party(text);
    // Without this wait the deed starts while the searches are still under way, which is a case of
    // its own.
    if (isKnown) await seconds(5);
    // The results of these two calls are dropped, so that the story starts with the deed and not
    // with the searches before it.
    phone.events();
    phone.asked();
    act(phone, login);
    await seconds(10);
    const events = phone.events();
    // Kept in full, since the short form leaves out fields in which an unwanted address could
    // stand.
    heard.push(JSON.stringify(events));
    // Without the times, which differ
    const told = events.map((event) => JSON.stringify(event, inShort).replace(/\d{13}/g, ''));
    // Requests come first, then events, so the order between a request and an event is not
    // compared.
    story.push([...phone.asked(), ...told]);
  }
  // Latin1 gives a character for any byte, so plain text is found even in files that are not text.
  const stored = readdirSync(folder).map((file) => readFileSync(join(folder, file), 'latin1'));
  const sent = company.requests.map(({ path, query, body }) => path + query + body);
  expect([...heard, ...stored, ...sent].filter((text) => text.includes('@localdomain'))).toEqual([]);
  return story;
}

test.each([
  ['nobody is known', [], true],
  ['Fay is known', [NUMBER], true],
  ['Fay is looked for, too', [NUMBER], false],
  ['both are known', [NUMBER, DEE], true],
])("a day with a colleague whose login is another one's extension ends as with any login, where %s", async (...row) => {
  const [, names, isKnown] = row;
  const expected = await live('dee', names, isKnown);
  // Dee's address must occur in the story of each deed. Otherwise two runs in which nothing
  // happened would pass as equal.
  expect(expected.filter((told) => !told.join().includes(DEE))).toEqual([]);
  expect(await live(NUMBER, names, isKnown)).toEqual(expected);
});
