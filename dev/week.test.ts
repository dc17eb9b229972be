/*
 * Plays five working days from one seed and returns the problems found together with the story of
 * what happened. Weighted deeds of the three colleagues are drawn at random with pauses between
 * them; each evening the connections are mended, the calls compared and ended, and some colleagues
 * sign out for the night. At the end each screen is compared, line by line, with that of a newly
 * signed-in phone. Choices come from dice made from the seed, so a failing week can be played
 * again.
 */
import { vi } from 'vitest';
import type { CHistoryManager } from '../web/src/services/historyManager';
import type { CMeetingManager } from '../web/src/services/meetingManager';
import type { CMessagingManager } from '../web/src/services/messagingManager';
import type { CRoutingManager } from '../web/src/services/routingManager';
import { type Calling, startCalling } from './calling';
import { CallingUser } from './callingUser';
import { logIn, seconds, startSignedIn } from './middlewareTesting';
import { Screen } from './screen';
import { Company } from './server/company';
import { type Day, type Deed, type Dice, diary, dice, readAll, testDays, Weather } from './weather';

/**
 * A week in the office: three colleagues, each with his own phone, call and write to each other, meet, forward their phones
 * and look at their histories, on good days and bad. Then all is well, and each phone has to show what the company knows:
 * the same as a new phone of its user that has just signed in.
 *
 *     CHAOS=1-100 npx vitest run dev/week.test.ts
 */
const KNOWN = [1];

const COLLEAGUES = ['al', 'bo', 'cy'];
/**
 * Both the phones of the week and the new phones start these managers, so that their screens have
 * the same things to show.
 */
const FOLLOWED = [
  'participantManager',
  'meetingManager',
  'historyManager',
  'messagingManager',
  'routingManager',
  'supervisionManager',
  'huntingGroupManager',
  'sharingManager',
  'presentationManager',
] as const;

const HOUR = 3600;
const passwordOf = (login: string) => `geheim-${login}`;

/**
 * One user with his phone and what acts on it or watches it. The network behind `weather` is his
 * own, so one colleague can be cut off while the others stay connected.
 */
interface Colleague {
  readonly login: string;
  readonly phone: Calling;
  readonly calls: CallingUser;
  readonly screen: Screen;
  readonly weather: Weather;
  readonly deeds: readonly Deed[];
}

async function live(seed: number): Promise<Day> {
  const decide = dice(seed);
  const { chance, upTo, happen, random } = decide;
  const company = new Company();
  const problems: string[] = [];
  const colleagues: Colleague[] = [];
  let diaryOfWeek: ReturnType<typeof diary> | undefined;
  for (const login of COLLEAGUES) {
    company.people.hire(login, { password: passwordOf(login) });
    const network = company.network();
    const phone = await startCalling({ company, login, network }, ...FOLLOWED);
    diaryOfWeek ??= diary();
    const { note } = diaryOfWeek;
    const noteHis = (text: string) => note(`${login}: ${text}`);
    // He can call the office phones of the others and one outside number, but not himself.
    const numbers = ['5000', '5001', '5002'].filter((number) => number !== company.people.get(login)?.officePhone);
    const calls = new CallingUser({ login, phone, numbers: [...numbers, '+49301234567'] }, decide, noteHis);
    // Each weather has its own dice, so its draws don't shift those of the deeds.
    // `colleagues.length` is still 0, 1 or 2 here: seed 1 gives -3, -4 and -5, seed 2 gives -6, -7
    // and -8, so no two share a seed.
    const weather = new Weather(network, dice(-seed * 3 - colleagues.length), noteHis);
    const deeds = [...calls.deeds, ...deedsOf(login, phone, decide), ...moodsOf(login, weather, decide)];
    readAll(phone.host, (problem) => problems.push(`${login}: ${problem}`));
    colleagues.push({ login, phone, calls, weather, deeds, screen: new Screen(phone) });
  }
  const { note, story } = diaryOfWeek as ReturnType<typeof diary>;
  // From here on the middleware's own random choices follow the seed as well.
  vi.spyOn(Math, 'random').mockImplementation(random);

  // What others delete while somebody is away stays on his phone.
  const missed = new Set<string>();
  const { conferences } = company;
  // Bound before the spy takes its place, so that the spy can still do the real deletion.
  const forget = conferences.delete.bind(conferences);
  vi.spyOn(conferences, 'delete').mockImplementation((vanities) => {
    for (const conference of conferences.all.filter(({ vanity }) => vanities.includes(vanity))) {
      const members = conferences.membersOf(conference);
      for (const { login, weather } of colleagues) {
        const isAway = members.includes(company.people.userIdOf(login)) && !weather.hearsPushes;
        // This is the beginning of a line that `compareWithNew` may report, and such lines are
        // dropped at the end. The colon belongs to it: without it, meeting 1 would also excuse
        // meeting 12.
        if (isAway) missed.add(`${login} sees meeting ${conference.id}:`);
      }
    }
    // Deleted last, because the members have to be looked up while the conference still exists.
    forget(vanities);
  });

  const everyday = colleagues.flatMap(({ deeds }) => deeds);
  for (let day = 1; day <= 5; day++) {
    note(`day ${day}`);
    for (let count = upTo(60); count > 0; count--) {
      happen(everyday, note);
      // Without a pause, deeds run into one another; a long one gives the phone time to settle or
      // to notice a lost connection.
      await seconds(upTo(0, 0.01, 0.05, 0.3, 2, 5, 10, 60, 600));
    }
    note('the evening');
    for (const { weather, phone } of colleagues) {
      weather.clear();
      // Makes the phone look at its connection now that the line is good again.
      phone.root.connectManager.checkNetworkConnection();
    }
    await seconds(1200);
    // Compared before the calls are dropped, so that calls still standing are checked too.
    for (const { calls } of colleagues) problems.push(...calls.compare());
    for (const login of [...COLLEAGUES, '+49301234567']) {
      // Somebody can be in several calls, so this repeats until none is left; it ends because each
      // `dropMe` has to take one away.
      while (company.calls.callsOf(login).length) company.calls.act(login, 'dropMe');
    }
    await seconds(60);
    // Whoever isn't drawn stays signed in overnight, so both a long idle session and a new login
    // are tried.
    const leaving = colleagues.filter(() => chance(0.8));
    for (const { login, phone } of leaving) {
      note(`${login} signs out`);
      phone.root.connectManager.logout();
    }
    await seconds(14 * HOUR);
    // This happens after the fifth day too, so that each phone is signed in when it is compared.
    for (const { login, phone } of leaving) await logIn(phone.root, login, passwordOf(login));
  }
  for (const { calls } of colleagues) problems.push(...calls.problems);
  for (const colleague of colleagues) {
    const differences = await compareWithNew(colleague, company);
    problems.push(...differences.filter((text) => ![...missed].some((known) => text.startsWith(known))));
  }
  return { problems, story: story() };
}

/** What the phone shows otherwise than a new one does. */
async function compareWithNew({ login, screen }: Colleague, company: Company): Promise<string[]> {
  const phone = await startSignedIn(...FOLLOWED, 'communicationManager', { company, login });
  await seconds(30);
  // Both screens are read before the new phone signs out, which would change what it shows.
  const [old, fresh] = [screen.lines, new Screen(phone).lines];
  phone.root.connectManager.logout();
  // A new phone also shows messages that he has left, where they are his own.
  const own = company.people.userIdOf(login);
  // A line beginning with `writes in` ends with a user. It counts only if the same screen has that
  // line with his own id at the end, so conversations he has left are ignored on either side.
  const read = (lines: typeof old, name: string) =>
    name.startsWith('writes in') && !lines.has(name.replace(/\S+$/, own)) ? undefined : lines.get(name);
  // Goes through the names of both screens, so that a line which only one of them has is reported,
  // with `undefined` for the other.
  return [...new Set([...old.keys(), ...fresh.keys()])].flatMap((name) => {
    const [shown, known] = [read(old, name), read(fresh, name)];
    return shown === known ? [] : `${login} sees ${name}: ${shown}, and on a new phone ${known}`;
  });
}

/** What somebody does beside calling. */
function deedsOf(login: string, { root, company, manager }: Calling, { pick, chance }: Dice): Deed[] {
  const others = COLLEAGUES.filter((name) => name !== login).map((name) => company.people.userIdOf(name));
  const meetings = root.meetingManager as CMeetingManager;
  const routing = root.routingManager as CRoutingManager;
  const history = root.historyManager as CHistoryManager;
  const messaging = root.messagingManager as CMessagingManager;
  // Counts texts and requests alike, so that none repeats. Arguments are evaluated from left to
  // right: with `last` at 4, al writes `Hello 5` under the request id `al6`.
  let last = 0;
  const requestId = () => `${login}${++last}`;
  // With no conversation open this gives an empty id, and the request is sent all the same.
  const conversation = () => pick(...Object.keys(manager.conversationContexts)) ?? '';
  const meeting = () => pick(...Object.keys(meetings.library.conferences.conferenceById)) ?? '';
  const item = () => pick(...Object.keys(history.historyLog));
  const invited = () => others.slice(0, pick(1, 2)).map((userid) => ({ userid }));
  const planned = () => {
    // Begins in an hour, a day or two weeks, and lasts an hour. The nearest can thus be over
    // within the week, while the farthest is still to come at its end.
    const start_utc = Math.floor(Date.now() / 1000) + pick(1, 24, 24 * 14) * HOUR;
    return { type: 'scheduled', timeInfo: { start_utc, end_utc: start_utc + HOUR }, listInvited: invited() };
  };
  const deeds: Deed[] = [
    [4, 'opens messages', () => manager.openIMSession(pick(...others), undefined, requestId())],
    [1, 'opens messages for all', () => manager.openIMSessionMultipleUsers(others, undefined, requestId())],
    [10, 'writes', () => manager.sendIM({ sessionId: conversation(), message: `Hello ${++last}` }, requestId())],
    [3, 'leaves messages', () => manager.closeIMSession(conversation(), requestId())],
    [2, 'plans a meeting', () => meetings.createMeeting({ subject: `Plan ${++last}`, ...planned() }, requestId())],
    [
      1,
      'changes a meeting',
      () => meetings.modifyMeeting({ callId: meeting(), subject: `Plan ${++last}` }, requestId()),
    ],
    [1, 'joins a meeting', () => meetings.joinMeeting({ callId: meeting() }, requestId())],
    [1, 'deletes a meeting', () => meetings.deleteMeeting({ callId: meeting() }, requestId())],
    [
      2,
      'forwards his phone',
      () => {
        const destination = [{ type: 'VOICEMAIL', selected: chance(0.5) }];
        routing.setRoutes(undefined, { forwardType: 'IMMEDIATE', destination }, undefined, requestId());
      },
    ],
    [1, 'looks at a call', () => history.acknowledgeHistoryItems([item() ?? 'none'], requestId())],
    [1, 'deletes a call', () => history.deleteElementsInHistory({ recordIdArray: [item() ?? 'none'] }, requestId())],
    [1, 'hears his voicemail', () => messaging.acknowledgeAllMessages(requestId())],
  ];
  // The login goes in front of each name, so that the story tells whose deed it was.
  return deeds.map(([weight, name, act]) => [weight, `${login} ${name}`, act]);
}

/** How somebody's connection can be. */
function moodsOf(login: string, weather: Weather, { pick }: Dice): Deed[] {
  // These change the connection and leave the phone to find out. Zero is among the fault rates, so
  // a later draw can also mend a bad line before the evening does.
  return [
    [2, `${login} is away`, () => weather.breakOff()],
    [1, `${login} hears nothing`, () => weather.swallow()],
    [1, `${login} has a bad line`, () => Object.assign(weather, { faults: pick(0, 0.05, 0.2) })],
  ];
}

testDays('week %i ends well', KNOWN, live);
