import { vi } from 'vitest';
import type { CCoreLibrary } from '../../web/src/infrastructure/library';
import type { CallEntry } from '../../web/src/services/participantManager/identification/callParty';
import { serveContacts } from '../server/services/contacts';
import { PRIVATE, Refusal } from '../server/webServices';
import { logIn, seconds, startSignedIn } from '../testing/middleware';
import { type Day, type Deed, diary, dice, readAll, testDays, Weather } from './weather';

/**
 * Bad days with people: whoever deals with somebody names him in his own way, the user chooses his favourites, and the
 * connection has its moods. Then all is well: everybody is known, under each of his names as the same person, and whoever
 * has asked for somebody has been answered once.
 *
 *     CHAOS=1-400 npx vitest run dev/days/people.test.ts
 */
/** Days on which somebody once waited for ever. */
const KNOWN = [3, 13, 19, 51];
/** Days on which colleagues once stayed strangers. */
const KNOWN_FAILING = [7, 57];
/** Days after which a desk's former number led to somebody who had left it. */
const KNOWN_MOVING = [2, 9];

const NUMBERS = ['5001', '5002', '4711', '0891234567', '+33612345678', 'sip:x@else.org', 'sip:5001@uc.example.com'];
const ADDRESSES = ['bo@example.com', 'CY@example.com', 'dee@example.com', 'zoe@x.org', 'guest@x.temp'];
const LOGINS = ['bo', 'cy', 'dee', 'nobody'];

async function live(seed: number, { hasFailingDirectory = false, areMoving = false } = {}): Promise<Day> {
  const decide = dice(seed);
  const { random, chance, pick, upTo, happen } = decide;
  const { company, root, host } = await startSignedIn('participantManager');
  company.people.hire('dee', { officePhone: '' });
  vi.spyOn(Math, 'random').mockImplementation(random);
  const { note, story } = diary();
  const weather = new Weather(company, dice(-seed), note);
  const { participantManager: people, connectManager } = root;
  const { buddies } = root.getProtectedObject('core') as CCoreLibrary;
  const problems: string[] = [];
  readAll(host, (problem) => problems.push(problem));

  /** Questions without an answer yet. */
  const waiting = new Set<string>();
  /** Looks for somebody. Unless he is known at once, an answer has to come later. */
  function look(who: object, from: (found: () => void) => object | undefined): void {
    const question = `${JSON.stringify(who)} at ${Date.now()}`;
    let isAnswered = false;
    const party = from(() => {
      if (isAnswered) problems.push(`${question} is answered again`);
      isAnswered = true;
      waiting.delete(question);
    });
    const isPending = !!party && 'type' in party && party.type === 'PENDING';
    if (isPending && !isAnswered) waiting.add(question);
    note(`  ${question} is ${isPending ? 'looked for' : 'there'}`);
  }
  const anybody = () =>
    pick({ phoneNumber: pick(...NUMBERS) }, { userid: pick(...ADDRESSES) }, { login: pick(...LOGINS) });
  function ask(): void {
    const who = anybody();
    look(who, (found) => people.getParticipant(who, undefined, found));
  }
  function call(): void {
    const entry: CallEntry = pick<CallEntry>(
      { phoneNumbers: [pick(...NUMBERS)] },
      { login: pick(...LOGINS) },
      { mails: ['zoe@x.org'], phoneNumbers: ['0891234567'] },
    );
    look(entry, (found) => people.getParticipantToPassA_Call(entry, found));
  }
  function comeAgain(): void {
    connectManager.logout();
    connectManager.login('al', 'pw', false, undefined, PRIVATE);
  }
  /** Somebody who is no favourite gets another desk, or none. Of favourites the session server would tell. */
  function move(): void {
    const person = company.people.get(pick('bo', 'cy', 'dee'));
    const officePhone = pick('5001', '5002', '5009', '');
    const isTold = !!buddies.getUser(person?.email);
    if (person && !isTold && !company.people.find(officePhone)) person.officePhone = officePhone;
  }
  const serveDirectory = () => serveContacts(company.web, company.session, company.assistants);
  const failDirectory = () =>
    company.web.soap(
      'ZukContactProfile',
      'getContactProfile',
      new Refusal(pick('ERROR_UNEXPECTED', 'ERROR_SERVICE', '')),
    );
  const deeds: Deed[] = [
    [6, 'somebody is named', () => people.getParticipant(anybody())],
    [4, 'somebody is asked for', ask],
    [4, 'somebody is called', call],
    [
      2,
      'something is learnt',
      () => people.updateParticipant({ phoneNumber: pick(...NUMBERS), nickname: 'Nick' }, 'phoneNumber'),
    ],
    [4, 'a new favourite', () => people.createFavourite(anybody())],
    [3, 'a favourite goes', () => people.deleteFavourite({ userid: pick(...Object.keys(buddies.users)) })],
    [3, 'a presence', () => people.getCollaborationPresence(anybody())],
    [1, 'the network is away', () => weather.breakOff()],
    [2, 'the servers have their moods', () => Object.assign(weather, { faults: pick(0, 0.3) })],
    [1, 'the web services forget their sessions', () => company.web.loseSessions()],
    [1, 'the user comes again', comeAgain],
  ];
  if (hasFailingDirectory) {
    deeds.push([1, 'the directory fails', failDirectory], [2, 'the directory answers', serveDirectory]);
  }
  if (areMoving) deeds.push([3, 'a colleague moves', move]);
  for (let count = upTo(90); count > 0; count--) {
    happen(deeds, note);
    if (chance(0.6)) await seconds(upTo(0.01, 0.1, 2, 20));
  }
  note('all is well');
  weather.clear();
  serveDirectory();
  comeAgain();
  await seconds(400);
  if (areMoving) {
    for (const { email } of company.people.values()) people.getZUKParticipant(email, 'userid');
    await seconds(60);
    // Signing in as somebody else and back again makes the phone forget what it knew of people.
    for (const user of ['cy', 'al']) {
      connectManager.logout();
      await logIn(root, user);
    }
    for (const number of ['5001', '5002', '5009']) {
      const { type, login } = people.getInfoParticipant(number) ?? {};
      if (type === 'USER' && login !== company.people.find(number)?.loginName) problems.push(`${number} is ${login}`);
    }
  }
  const names = [...NUMBERS, ...ADDRESSES, ...LOGINS];
  for (const name of names) people.party(name);
  await seconds(60);
  for (const name of names) if (people.party(name)?.type === 'PENDING') problems.push(`nobody says who ${name} is`);
  for (const login of ['bo', 'cy', 'dee']) {
    const found = [login, company.people.get(login)?.officePhone || login, `${login}@example.com`].flatMap((name) => {
      const { type, userid } = people.party(name) ?? {};
      // Of a favourite who was added while the directory failed only the number is known.
      return type === 'SPEED_DIAL' ? [] : userid;
    });
    if (new Set(found).size > 1) problems.push(`${login} is ${found.join()}`);
  }
  if (waiting.size) problems.push(`no answer for ${[...waiting].join()}`);
  return { problems, story: story() };
}

testDays('day %i with people ends well', KNOWN, (seed) => live(seed));
testDays('day %i with a failing directory ends well', KNOWN_FAILING, (seed) =>
  live(seed, { hasFailingDirectory: true }),
);
testDays('day %i on which colleagues move ends well', KNOWN_MOVING, (seed) => live(seed, { areMoving: true }));
