import { vi } from 'vitest';
import { startAtComputer, startAtDeskPhone, startCalling, startOnDesktop } from '../testing/calling';
import { seconds } from '../testing/middleware';
import { pyxSoftphoneCompany } from '../testing/routing';
import { CallingUser } from './callingUser';
import { type Day, type Deed, diary, dice, testDays, Weather } from './weather';

/**
 * Bad days on the phone: the user and his colleagues call each other, hold, transfer, merge and hang up at any moment, and
 * the connection has its moods. All the while he is to be heard, or not, as the host shows it. Then all is well, and
 * everybody hangs up: no call, notice or session may be left at the host, and the next call has to reach the user.
 *
 *     CHAOS=1-400 npx vitest run dev/days/calls.test.ts
 */
/** Days full of calls and breaks. */
const KNOWN = [14, 241, 1001, 1055, 1182, 1297];
/**
 * Such days of a PYX user, who is called while nobody can say who calls, takes a call back that is held again, and answers one of
 * a caller's two calls during a break.
 */
const KNOWN_PYX = [111, 64301, 5050];
/** Such days of a PYX user at his computer, who is called, hands a call on, and gets it back, while the connection is broken. */
const KNOWN_COMPUTER = [12, 50, 50372];
/** Days at a computer that takes his desk phone's calls: one rings as the last one ends, and he hangs up during a break. */
const KNOWN_NOMADIC = [57, 165];
const KNOWN_DESKTOP = [4];
/** Days on which calls are held, sent on and taken back at the desk phone alone. */
const KNOWN_DESK_PHONE = [4, 1318];

async function live(seed: number, starting = startCalling()): Promise<Day> {
  const decide = dice(seed);
  const { random, pick, upTo, happen } = decide;
  const phone = await starting;
  const { company, manager, root, softphone } = phone;
  vi.spyOn(Math, 'random').mockImplementation(random);
  const { note, story } = diary();
  const weather = new Weather(company, dice(-seed), note);
  root.participantManager.localParticipant.dialFrom = 'desk1';
  // On each fourth day he also answers from here what rings on his other phones.
  manager.setRemoteCallControlMode(seed % 4 === 0);

  const numbers = ['5001', '5002', '5003', '77', '+49301234567'];
  const al = new CallingUser({ login: 'al', phone, numbers }, decide, note);
  const { problems } = al;
  // The microphone has dice of its own, so that using it changes nothing else about a day.
  const hand = dice(seed + 0.5);

  // What others do

  function act(login: string, action: string, args = {}): void {
    note(`${login} ${action}`);
    company.calls.act(login, action, args);
  }
  const colleague = () => pick('bo', 'cy');
  /** Somebody whom a colleague doesn't talk with yet. */
  const stranger = (login: string) => {
    const known = company.calls
      .callsOf(login)
      .flatMap(({ participants }) => participants.map(({ phoneNumber }) => phoneNumber));
    const own = company.people.hire(login).officePhone;
    return pick(...['5000', '5001', '5002', '0301234567'].filter((other) => other !== own && !known.includes(other)));
  };
  const deeds: Deed[] = [
    ...al.deeds,
    [
      8,
      'a colleague calls',
      () => {
        const login = colleague();
        act(login, 'makeCall', { deviceId: login === 'bo' ? 'desk2' : 'desk3', callee: pick('5000', '5000', '5001') });
      },
    ],
    [8, 'a colleague', () => act(colleague(), pick('answer', 'answer', 'dropMe', 'hold', 'retrieve', 'reject'))],
    [
      2,
      'a colleague hands on',
      () => {
        const login = colleague();
        const number = stranger(login);
        const [action, name] = pick(
          ['blindTransfer', 'transferTo'],
          ['redirect', 'redirectTo'],
          ['addParticipant', 'callee'],
        );
        if (number) act(login, action, { [name]: number });
      },
    ],
    [2, 'somebody from outside', () => act('0301234567', pick('makeCall', 'answer', 'dropMe'), { callee: '5000' })],
    [1, 'al on his desk phone', () => act('al', pick('answer', 'dropMe', 'hold', 'retrieve'))],
    [3, 'the network is away', () => weather.breakOff()],
    [1, 'the network swallows everything', () => weather.swallow()],
    [1, 'the servers have their moods', () => Object.assign(weather, { faults: pick(0, 0.05, 0.2) })],
    [1, 'the web services forget their sessions', () => company.web.loseSessions()],
    [3, 'the pipe breaks', () => company.session.pipe?.cut()],
  ];
  for (let count = upTo(90); count > 0; count--) {
    happen(deeds, note);
    if (hand.chance(0.35)) al.mute(hand);
    const rest = upTo(0, 0.01, 0.05, 0.3, 2, 5, 10, 60);
    await seconds(rest);
    if (rest > 3) problems.push(...al.listen());
  }
  note('all is well');
  weather.clear();
  root.connectManager.checkNetworkConnection();
  await seconds(1200);
  problems.push(...al.compare(), ...al.listen());
  note('everybody hangs up');
  const people = ['al', 'bo', 'cy', '0301234567'];
  for (const login of people) while (company.calls.callsOf(login).length) company.calls.act(login, 'dropMe');
  await seconds(60);
  const left = {
    shown: [...al.shown.keys()],
    notices: al.notices,
    calls: Object.values(manager.conversationContexts).filter(({ conversation }) => conversation?.call.legCount),
    sessions: Object.keys(manager.sipContextsStorage),
  };
  if (Object.values(left).flat().length) problems.push(`left: ${JSON.stringify(left)}`);
  softphone.commands();
  act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(5);
  if (al.notices.length !== 1) problems.push(`the user is deaf: ${JSON.stringify(al.notices)}`);
  return { problems, story: story() };
}

testDays('day %i on the phone ends well', KNOWN, live);
testDays('day %i on a PYX phone ends well', KNOWN_PYX, (seed) =>
  live(seed, startCalling({ company: pyxSoftphoneCompany() })),
);
testDays('day %i at a PYX computer ends well', KNOWN_COMPUTER, (seed) => live(seed, startAtComputer()));
testDays('day %i at a computer that takes the calls of the desk phone ends well', KNOWN_NOMADIC, (seed) =>
  live(seed, startAtComputer('NOMADIC_SIP')),
);
testDays('day %i on the desktop ends well', KNOWN_DESKTOP, (seed) => live(seed, startOnDesktop()));
testDays('day %i at the desk phone ends well', KNOWN_DESK_PHONE, (seed) => live(seed, startAtDeskPhone()));
