import { vi } from 'vitest';
import { Company } from '../server/company';
import type { Conversation } from '../server/conversations';
import { type Calling, startCalling } from '../testing/calling';
import { seconds } from '../testing/middleware';
import { pyxSoftphoneCompany } from '../testing/routing';
import { CallingUser } from './callingUser';
import { type Day, type Deed, diary, dice, testDays } from './weather';

/**
 * The same calls on a prompt line and on late ones. The softphone hears of a call at once, and the server's news of it, or its
 * answers, come later: the host has to show the same steps of each call all the same, and never one back.
 *
 *     CHAOS=1-100 npx vitest run dev/days/lateNews.test.ts
 */
/** He takes a second call just after the first, and declines somebody for whom the directory is still looking. */
const KNOWN = [7, 50];
/** A PYX user comes into a meeting, and takes or dials a second call just after the first. */
const KNOWN_PYX = [2, 53, 170];

/** Seconds by which the server is late. */
interface Line {
  readonly news: number;
  readonly answers: number;
}

/** Milliseconds within which nobody sees a change that is taken back. */
const BLINK = 50;

/** Gives what the host shows of each call, step by step: "rings", "Calling", "Conversation", "Hold", and "" when it is over. */
function followSteps({ company: { conversations }, softphone, onEvent }: Calling, al: CallingUser) {
  const steps = new Map<string, string[]>();
  /** The calls that the softphone's sessions carry, or have carried. */
  const carried = new Map<string | undefined, string>();
  conversations.onChange(() => {
    for (const { id, callUUID } of conversations.all.values()) carried.set(softphone.sessionOf(callUUID), id);
  });
  const look = () => {
    const shown = [
      ...al.notices.map(({ callId, sipSessionId }) => [callId || carried.get(sipSessionId), 'rings']),
      ...[...al.sessions].map((session) => [carried.get(session), 'Conversation']),
      ...[...al.shown].filter(([, state]) => state && state !== 'Idle'),
    ];
    for (const [id = ''] of shown) if (!steps.has(id)) steps.set(id, []);
    for (const [id, known] of steps) {
      const state = shown.flatMap(([shownId, one]) => (shownId === id ? one : [])).join(' and ');
      if (known.at(-1) !== state) known.push(state);
    }
  };
  let timer: ReturnType<typeof setTimeout> | undefined;
  onEvent(() => {
    clearTimeout(timer);
    timer = setTimeout(look, BLINK);
  });
  return steps;
}

/** The steps in words, but for those before he talks: whether they are seen depends on how soon a call is answered. */
function inWords(steps: readonly string[] = []): string {
  const words: string[] = [];
  for (const state of steps) {
    const isSetUp = /^(Dialing|DialingDone|Calling)$/.test(state) && [undefined, 'over'].includes(words.at(-1));
    if (!isSetUp) words.push(state || 'over');
  }
  return words.join(', ');
}

/** Lives through a day of calls, none of which is over within `shortest` seconds. Gives what the host has shown of them. */
async function live(seed: number, line: Line, shortest: number, company: Company, note: (text: string) => void) {
  const decide = dice(seed);
  const { pick, upTo, happen } = decide;
  const { calls, conversations, people } = company;
  people.hire('dee');
  const me = people.userIdOf('al');
  const { id: meeting } = company.conferences.add({ owner: me, roster: people.userIdOf('bo') });

  const phone = await startCalling({ company });
  const { manager, softphone } = phone;
  vi.spyOn(Math, 'random').mockImplementation(dice(-seed).random);
  if (line.news) phone.delayNews(line.news);
  if (line.answers) company.delayAnswers(line.answers);
  note(`with news ${line.news.toFixed(1)} s late, and answers ${line.answers.toFixed(1)} s late`);
  const al = new CallingUser({ login: 'al', phone, numbers: [] }, decide, note);
  const steps = followSteps(phone, al);

  // What can happen goes by the calls that the exchange has: they are the same on each line.
  let last = 0;
  const requestId = () => `r${++last}`;
  const own = (...states: string[]) =>
    [...conversations.all.values()].filter((call) => states.includes(call.legOf(me, 'audio')?.state ?? ''));
  const isFree = (login: string) => !calls.callsOf(login).length;
  const colleague = () => people.hire(pick(...['bo', 'cy', 'dee'].filter(isFree)));
  /** As the host knows the call. */
  const nameOf = ({ id, callUUID }: Conversation) =>
    al.shown.has(id) ? { callId: id } : { sipSessionId: softphone.sessionOf(callUUID) };
  const soon = () => 0.2 + upTo(0.5, 3);
  const notSoon = () => shortest + upTo(2);
  /** Nobody does anything about a call before he sees or hears it. */
  const until = async (isSo: () => boolean, time = 0) => {
    for (let count = 0; count < 100 && !isSo(); count++) await seconds(0.1);
    await seconds(time);
  };
  const isCalled = async (time: number) => {
    const { loginName, devices } = colleague();
    const caller = pick(loginName, loginName, `08912345${++last}`);
    note(`  ${caller} calls`);
    calls.act(caller, 'makeCall', { deviceId: devices[0]?.id, callee: '5000' });
    await until(() => al.notices.length > 0, time);
    const { callId = '', sipSessionId } = al.notices.at(-1) ?? {};
    return { caller, callId, sipSessionId };
  };
  const call = async (time: number) => {
    const { loginName, officePhone } = colleague();
    note(`  al calls ${loginName}`);
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: officePhone }, requestId());
    await until(() => !isFree(loginName), time);
    return loginName;
  };
  const hangUp = (ended: Conversation) => {
    const { callId, sipSessionId } = nameOf(ended);
    manager.releaseCall(callId, sipSessionId, requestId());
  };
  const answer = async () => {
    const { callId, sipSessionId } = await isCalled(soon());
    manager.answerCall(callId, sipSessionId, requestId());
  };
  const decline = async () => {
    const { callId, sipSessionId } = await isCalled(notSoon());
    manager.declineCall(callId, sipSessionId, requestId());
  };
  const giveUp = async () => {
    await call(notSoon());
    for (const given of own('RINGING_OUTGOING')) hangUp(given);
  };
  const addAudio = async () => {
    const { loginName, email } = colleague();
    const messages = conversations.begin(me);
    conversations.change(() => {
      for (const userid of [me, email]) {
        conversations.addLeg(messages, { type: 'im', userid, creator: me, state: 'ACTIVE', isLeader: true });
      }
    });
    await seconds(shortest);
    manager.addAudioMedia({ callId: messages.id }, requestId());
    await until(() => !isFree(loginName), notSoon());
    calls.act(loginName, 'answer');
    // Only the server tells of that.
    await seconds(shortest);
  };
  const comeIn = async () => {
    // His phone may show him in it still.
    await until(() => !al.shown.has(meeting));
    manager.joinMeetingWithAudio(meeting, requestId());
    await seconds(10);
  };
  /**
   * Whoever holds a call and takes it back sooner than the server tells is shown the first for a moment after the second. He
   * knows what he has just done, and nobody else hears of it: here he takes his time.
   */
  const settled = async (change: () => unknown) => {
    await seconds(shortest);
    change();
    await seconds(shortest);
  };
  const begins: Deed[] = [
    [4, 'al answers', answer],
    [2, 'al declines', decline],
    [2, 'al misses a call', async () => calls.act((await isCalled(notSoon())).caller, 'dropMe')],
    [4, 'al is answered', async () => calls.act(await call(soon()), 'answer')],
    [1, 'al gives up', giveUp],
    [1, 'al adds audio to messages', addAudio],
  ];
  const deeds = (): Deed[] => {
    const [active] = own('ACTIVE');
    const [held] = own('HELD');
    const found: Deed[] = [];
    if (active) {
      const other = active.of('audio').find(({ userid }) => userid !== me)?.userid ?? '';
      const { loginName = other } = people.find(other) ?? {};
      const leave = () => calls.act(loginName, 'dropMe', { callRef: active.callRef });
      found.push([2, 'al holds', () => settled(() => manager.holdCall(nameOf(active), requestId()))]);
      found.push([3, 'al hangs up', () => seconds(shortest).then(() => hangUp(active))]);
      if (other) found.push([2, 'the other one hangs up', () => seconds(shortest).then(leave)]);
    }
    if (held) found.push([3, 'al retrieves', () => settled(() => manager.retrieveCall(nameOf(held), requestId()))]);
    if (active && held) {
      found.push([3, 'al alternates', () => settled(() => manager.alternateCall(nameOf(held), requestId()))]);
    }
    if (own('ACTIVE', 'HELD').length < 2) found.push(...begins);
    if (!active && !held) found.push([2, 'al comes into the meeting', comeIn]);
    return found;
  };
  for (let count = 3 + upTo(12); count > 0; count--) {
    await happen(deeds(), note);
    await seconds(0.3 + upTo(1, 6));
  }
  await seconds(shortest);
  note('everybody hangs up');
  for (const login of ['al', 'bo', 'cy', 'dee']) while (!isFree(login)) calls.act(login, 'dropMe');
  await seconds(20);
  return { steps, problems: al.problems };
}

async function compare(seed: number, newCompany: () => Company): Promise<Day> {
  const { random } = dice(seed + 0.5);
  const { note, story } = diary();
  const [news, answers] = [0.2 + random() * 1.8, 0.2 + random() * 1.8];
  const liveOn = (line: Line) => live(seed, line, news + 0.3, newCompany(), note);
  const prompt = await liveOn({ news: 0, answers: 0 });
  const problems = [...prompt.problems];
  for (const line of [
    { news, answers: 0 },
    { news: 0, answers },
    { news, answers },
  ]) {
    const late = await liveOn(line);
    problems.push(...late.problems);
    for (const id of new Set([...prompt.steps.keys(), ...late.steps.keys()])) {
      const [shown, expected] = [inWords(late.steps.get(id)), inWords(prompt.steps.get(id))];
      const lateness = `news ${line.news.toFixed(1)} answers ${line.answers.toFixed(1)}`;
      if (shown !== expected) problems.push(`${lateness}: ${id} is shown as ${shown}, and not ${expected}`);
    }
  }
  return { problems, story: story() };
}

testDays('day %i shows the same calls on a late line', KNOWN, (seed) => compare(seed, () => new Company()));
testDays('day %i shows a PYX user the same calls on a late line', KNOWN_PYX, (seed) =>
  compare(seed, pyxSoftphoneCompany),
);
