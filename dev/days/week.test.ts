import { vi } from 'vitest';
import { Company } from '../server/company';
import { collectGarbage, countHeld } from '../testing/memory';
import { logIn, seconds, startSignedIn } from '../testing/middleware';
import { COLLEAGUES, type Colleague, FOLLOWED, followMessages, passwordOf, startColleague } from './colleague';
import { Screen } from './screen';
import { type Day, diary, dice, testDays } from './weather';

/**
 * A week in the office: three colleagues, each with his own phone, call and write to each other, meet, forward their phones
 * and look at their histories, on good days and bad. Then all is well, and each phone has to show what the company knows:
 * the same as a new phone of its user that has just signed in, and what others have written to him, in its order.
 *
 *     CHAOS=1-100 npx vitest run dev/days/week.test.ts
 */
const KNOWN = [3, 7];

const HOUR = 3600;

async function live(seed: number): Promise<Day> {
  const decide = dice(seed);
  const { chance, upTo, happen, random } = decide;
  const company = new Company();
  const { note, story } = diary();
  const problems: string[] = [];
  for (const login of COLLEAGUES) {
    company.groups.set('g1', login, { rights: ['SUPERVISOR', 'SUPERVISED'], roles: ['SUPERVISED'] });
    company.groups.set('g2', login, { rights: ['AGENT'], roles: [] });
  }
  const roster = COLLEAGUES.slice(1).map((login) => company.people.userIdOf(login));
  company.conferences.add({ owner: company.people.userIdOf('al'), roster: roster.join(';') });
  const colleagues: Colleague[] = [];
  for (const login of COLLEAGUES) {
    colleagues.push(await startColleague({ company, login, seed, decide, note, problems }));
  }
  vi.spyOn(Math, 'random').mockImplementation(random);

  const wrongMessages = followMessages(company, colleagues);
  // The first count is to hold whatever a new sign-in brings, since everybody signs in anew during the week.
  for (const { login, phone } of colleagues) {
    phone.root.connectManager.logout();
    await seconds(5);
    await logIn(phone.root, login, passwordOf(login));
  }
  const before = await countAll(colleagues);
  // The engine takes long to tell what is in memory.
  const isMemoryRead = !!process.env['CHAOS'] && seed % 10 === 0;
  const heldBefore = isMemoryRead ? await countHeld() : undefined;

  const everyday = colleagues.flatMap(({ deeds }) => deeds);
  const spendDay = async (name: string) => {
    note(name);
    for (let count = upTo(30, 60, 150, 400); count > 0; count--) {
      happen(everyday, note);
      await seconds(upTo(0, 0.01, 0.05, 0.3, 2, 5, 10, 60, 600));
    }
    note('the evening');
    for (const { phone } of colleagues) {
      phone.events();
      phone.softphone.commands();
    }
    for (const { weather, phone } of colleagues) {
      weather.clear();
      phone.root.connectManager.checkNetworkConnection();
    }
    await seconds(600);
    // Whoever could not sign in tries it again. A login may have ended without a word.
    for (const { login, phone } of colleagues) {
      const { connectManager } = phone.root;
      if (connectManager.isQadConnected()) continue;
      connectManager.logout();
      await seconds(15);
      await logIn(phone.root, login, passwordOf(login));
    }
    await seconds(600);
    for (const { calls } of colleagues) problems.push(...calls.compare());
    // Messages that a phone couldn't read from the text history are asked for again after the next break.
    if (wrongMessages().length) {
      for (const { weather } of colleagues) weather.breakPipes();
      await seconds(120);
    }
    problems.push(...wrongMessages());
    for (const login of [...COLLEAGUES, '+49301234567']) {
      while (company.calls.callsOf(login).length) company.calls.act(login, 'dropMe');
    }
    await seconds(60);
    const leaving = colleagues.filter(() => chance(0.8));
    for (const { login, phone } of leaving) {
      note(`${login} signs out`);
      phone.root.connectManager.logout();
    }
    await seconds(14 * HOUR);
    for (const { login, phone } of leaving) await logIn(phone.root, login, passwordOf(login));
  };

  for (const day of ['Monday', 'Tuesday', 'Wednesday', 'Thursday']) await spendDay(day);
  for (const { phone } of colleagues) {
    for (const callId of Object.keys(phone.manager.conversationContexts)) phone.manager.closeIMSession(callId);
  }
  const more = [...(await countAll(colleagues))].filter(([name, count]) => count > (before.get(name) ?? 0));
  if (more.length) problems.push(`more than after the first hour: ${more.join('; ')}`);
  for (const [name, count] of heldBefore ? await countHeld() : []) {
    const growth = count - (heldBefore?.get(name) ?? 0);
    if (growth > 30 && !KEPT.test(name)) problems.push(`${growth} more ${name} are held`);
  }
  await spendDay('Friday');
  for (const { calls } of colleagues) problems.push(...calls.problems);
  for (const colleague of colleagues) problems.push(...(await compareWithNew(colleague, company)));
  return { problems, story: story() };
}

/**
 * What may become more: the history, voice messages, people, meetings with their documents, each of which has an
 * undertaking, past sessions, and what is made at its first use.
 */
const KEPT =
  /^(C(HistoryItem|MessagingManager\.voiceMessages|CommunicationsLog|Conference|Document|QORServer\.#|NetDebug|User|Participant|NativeUser|Presence))|^C(QOR|SipXABParser)\.|^Undertaking$/;

const OF_DOCUMENTS = /Document|UpdatePresentation|UpdateAnnotation/;

/** Counts the timers that run while nothing happens, and each phone's subscriptions by event. */
async function countAll(colleagues: readonly Colleague[]): Promise<Map<string, number>> {
  await seconds(HOUR);
  const timers: number[] = [];
  for (let minute = 0; minute < 5; minute++) {
    timers.push(vi.getTimerCount());
    await seconds(60);
  }
  collectGarbage();
  const counts = new Map([['timers', Math.min(...timers)]]);
  for (const { login, phone, subscriptions } of colleagues) {
    // Each meeting that is planned follows its documents.
    const meetings = Object.keys(phone.manager.library.conferences.conference).length;
    for (const [event, count] of subscriptions.count()) {
      counts.set(`${login}'s ${event}`, OF_DOCUMENTS.test(event) ? count - meetings : count);
    }
  }
  return counts;
}

/** What the phone shows otherwise than a new one does. */
async function compareWithNew({ login, phone, screen }: Colleague, company: Company): Promise<string[]> {
  const newPhone = await startSignedIn(...FOLLOWED, 'communicationManager', { company, login });
  // It is for the host to ask what the members of a group do at their phones.
  for (const { root } of [phone, newPhone]) {
    root.startedManager('supervisionManager')?.refreshSupervised({ groupId: 'g1' });
  }
  for (const callId of Object.keys(phone.manager.conversationContexts)) phone.manager.getAllIMs(callId);
  await seconds(30);
  const [old, fresh] = [screen.lines, new Screen(newPhone).lines];
  newPhone.root.connectManager.logout();
  const own = company.people.userIdOf(login);
  const ownMeetings = company.conferences.all.filter(({ owner }) => owner === own);
  const isLeftOut = (lines: typeof old, name: string) =>
    // A new phone also shows a conversation of his own that he has left.
    (name.startsWith('in ') && !lines.has(name.replace(/^(in \S+ ).*/, `$1${own}`))) ||
    // Of his own messages the host has also heard those that never went out.
    name.endsWith(`" of ${own}`) ||
    name.endsWith(' all messages') ||
    // Documents of his own meetings are told as they are added, and not again at a sign-in.
    ownMeetings.some(({ id }) => name.startsWith(`meeting ${id} document`));
  const read = (lines: typeof old, name: string) => (isLeftOut(lines, name) ? undefined : lines.get(name));
  /** Whoever has left a conversation's messages and come back hears of those in between only when he asks for all. */
  const isAnswered = (name: string) => {
    const [, place, message] = /^(in \S+ )(".*)/.exec(name) ?? [];
    return !!message && !!old.get(`${place}all messages`)?.includes(message);
  };
  const { conferenceById } = phone.manager.library.conferences;
  return [...new Set([...old.keys(), ...fresh.keys()])].flatMap((name) => {
    const [shown, known] = [read(old, name), read(fresh, name)];
    // A past meeting stays on the phone, though it was deleted during a break.
    const isPast = known === undefined && conferenceById[name.replace('meeting ', '')]?.time.isExpired();
    const isKnown = shown === undefined && isAnswered(name);
    return shown === known || isPast || isKnown ? [] : `${login} sees ${name}: ${shown}, and on a new phone ${known}`;
  });
}

testDays('week %i ends well', KNOWN, live);
