/*
 * Plays random days on the phone against a simulated company and compares what the exchange knows
 * with what the host was told. One seed drives the deeds, the weather and Math.random, so a
 * failing day can be played again. A day has three parts: random deeds with pauses, a long calm
 * after which both sides must agree, and a general hang-up after which nothing may be left. What
 * the host shows is rebuilt only from the events that the middleware sends, in shown and notices.
 * Each mismatch goes into problems, and the story tells what led there.
 */
import { vi } from 'vitest';
import { startCalling } from './calling';
import { seconds } from './middlewareTesting';
import { type Day, dice, testDays, Weather } from './weather';

/**
 * Bad days on the phone: the user and his colleagues call each other, hold, transfer, merge and hang up at any moment, and
 * the connection has its moods. Then all is well, and everybody hangs up: no call, notice or session may be left at the
 * host, and the next call has to reach the user.
 *
 *     CHAOS=1-400 npx vitest run dev/callDays.test.ts
 */
/** Days full of calls and breaks. */
const KNOWN = [14, 241, 1001, 1055, 1182, 1297];

/** How the host shows the states of the exchange. */
const STATES = {
  DIALING: 'Calling',
  RINGING_OUTGOING: 'Calling',
  RINGING_INCOMING: 'rings',
  ACTIVE: 'Conversation',
  HELD: 'Hold',
  GONE: '',
};

/**
 * Identifies a ringing notice. Either id may be missing, so both have to be looked at when notices
 * are compared.
 */
interface Line {
  readonly callId?: string;
  readonly sipSessionId?: string;
}

/**
 * Lives one day and gives its problems, which are empty if all went well, together with the story
 * for reading a failure.
 */
async function live(seed: number): Promise<Day> {
  const { random, chance, pick, upTo } = dice(seed);
  const problems: string[] = [];
  const story: string[] = [];
  const { company, manager, root, onEvent, softphone } = await startCalling();
  // The random numbers of the middleware itself come from the same dice, since otherwise a seed
  // would not repeat its day.
  vi.spyOn(Math, 'random').mockImplementation(random);
  const begin = Date.now();
  const note = (text: string) => void story.push(`${((Date.now() - begin) / 1000).toFixed(3).padStart(10)} ${text}`);
  // The weather has dice of its own, so its draws don't shift the order of the deeds.
  const weather = new Weather(company, dice(-seed), note);
  root.participantManager.localParticipant.dialFrom = 'desk1';

  // What the host shows

  /** The state of each communication. */
  const shown = new Map<string, string>();
  let notices: Line[] = [];
  onEvent(({ name, data }) => {
    const info = data[0] as Line & Readonly<Record<string, string>>;
    const { callId, sipSessionId, callState, cause, labelKey, requestId } = info;
    const event = name.replace('onComMg_', '');
    // This only keeps frequent events out of the story. They still count for the state below.
    if (!/participant|Participant|Capab|Informations|Count|updateMedia/.test(event)) {
      note(`  ${[event, callId, sipSessionId, callState, requestId, cause ?? labelKey].filter(Boolean).join(' ')}`);
    }
    if (event === 'newCommunication') shown.set(callId ?? '', 'Idle');
    if (callId && callState) shown.set(callId, callState);
    if (event === 'closeCommunication') shown.delete(callId ?? '');
    // A notice that comes again takes the place of the old one.
    if (event === 'audioMediaInvitation' || event === 'closeInvitation') {
      // An id counts only if it is there. Otherwise two notices without a sipSessionId would be
      // taken for the same one, as undefined equals undefined.
      const isSame = (one: Line) =>
        (!!callId && one.callId === callId) || (!!sipSessionId && one.sipSessionId === sipSessionId);
      // Removing first serves both events: a closed notice is gone, and a repeated one is added
      // again without a duplicate.
      notices = notices.filter((one) => !isSame(one));
      if (event === 'audioMediaInvitation') notices.push({ callId, sipSessionId });
    }
    if (labelKey === 'GLOBAL_CATCH_ERROR')
      problems.push(`${info['calledApi']} fails: ${JSON.stringify(info['middleWareInfo']).slice(0, 160)}`);
  });

  // What people do

  let lastRequest = 0;
  // When the host shows no call, an empty or made-up id is used, so the middleware also has to
  // cope with calls that it doesn't know.
  const call = () => pick(...shown.keys()) ?? pick('', 'conv-1');
  const number = () => pick('5001', '5002', '5003', '77', '+49301234567');
  function act(login: string, action: string, args = {}): void {
    note(`${login} ${action}`);
    company.calls.act(login, action, args);
  }
  const requestId = () => `r${++lastRequest}`;
  const colleague = () => pick('bo', 'cy');
  /** Somebody whom a colleague doesn't talk with yet. */
  const stranger = (login: string) => {
    const known = company.calls
      .callsOf(login)
      .flatMap(({ participants }) => participants.map(({ phoneNumber }) => phoneNumber));
    const own = company.people.hire(login).officePhone;
    // Leaves out the colleague's own number and everybody in his calls. If nobody remains the
    // result is undefined, and the deed that asked does nothing.
    return pick(...['5000', '5001', '5002', '0301234567'].filter((other) => other !== own && !known.includes(other)));
  };
  // A deed comes up in proportion to its weight: the weights add up to 71, so 'al calls' with 5
  // has 5 chances in 71.
  const deeds: [weight: number, name: string, act: () => unknown][] = [
    [5, 'al calls', () => manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: number() }, requestId())],
    [2, 'al gives up', () => manager.releaseCall(undefined, undefined, requestId(), `r${lastRequest}`)],
    [6, 'al hangs up', () => manager.releaseCall(call(), undefined, requestId())],
    [
      6,
      'al answers',
      () => {
        // Without a notice both ids stay undefined, and nothing is answered.
        const { callId, sipSessionId } = pick(...notices) ?? {};
        if (callId || sipSessionId) manager.answerCall(callId, sipSessionId, requestId());
      },
    ],
    [
      2,
      'al declines',
      () => {
        const { callId = '', sipSessionId } = pick(...notices) ?? {};
        // With only a call id, declining makes sense just while the middleware still has a
        // conversation for it.
        if (sipSessionId || manager.getConversationContext(callId))
          manager.declineCall(callId, sipSessionId, requestId());
      },
    ],
    [1, 'al sends on', () => manager.redirect(call(), pick('5001', '65000', 'desk1'), requestId())],
    [2, 'al changes his device', () => manager.switchDevice(call(), pick('65000', 'desk1'), requestId())],
    [1, 'al ends it for everybody', () => manager.terminateCall({ callId: call() }, requestId())],
    [
      2,
      'al hands on',
      () => {
        const transferTo = { target: 'NUMBER_TO_CALL', numberToCall: number() } as const;
        manager.blindTransfer({ callId: call(), transferTo }, requestId());
      },
    ],
    [2, 'al alternates', () => manager.alternateCall({ callId: call() }, requestId())],
    [3, 'al holds', () => manager.holdCall({ callId: call() }, requestId())],
    [3, 'al retrieves', () => manager.retrieveCall({ callId: call() }, requestId())],
    [2, 'al transfers', () => manager.transferCall({ activeCallId: call(), heldCallId: call() }, requestId())],
    [2, 'al merges', () => manager.mergeCall({ activeCallId: call(), heldCallId: call() }, requestId())],
    [
      1,
      'al adds',
      () =>
        manager.addOneAudioParticipantMore({ target: 'NUMBER_TO_CALL', numberToCall: number() }, call(), requestId()),
    ],
    [1, 'al chooses his device', () => manager.setDialFromMode(chance(0.5))],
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
        // Each action expects the number under another name, so the two are picked as a pair.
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
  const whole = deeds.reduce((sum, [weight]) => sum + weight, 0);
  function doSomething(): void {
    let rest = upTo(whole);
    for (const [weight, name, step] of deeds) {
      // Takes off one weight after the other until the rest falls below zero. A draw of 6 passes
      // 'al calls' (6 - 5 = 1) and stops at 'al gives up' (1 - 2 = -1).
      rest -= weight;
      if (rest >= 0) continue;
      note(name);
      // The result is not awaited, so the next deed can arrive while this one is still under way.
      step();
      return;
    }
  }

  for (let count = upTo(90); count > 0; count--) {
    doSomething();
    await seconds(upTo(0, 0.01, 0.05, 0.3, 2, 5, 10, 60));
  }
  note('all is well');
  weather.clear();
  root.connectManager.checkNetworkConnection();
  // Twenty minutes for reconnecting and catching up. Comparing earlier would report differences
  // that are merely still being settled.
  await seconds(1200);
  // What the exchange says: one entry of call id and state for each conversation in which the user
  // has an audio leg, worded as the host words it.
  const own = [...company.conversations.all.values()].flatMap((conversation) => {
    const leg = conversation.legOf('al@example.com', 'audio');
    if (!leg) return [];
    // Whoever is sent on by others goes on talking to the host while it rings there.
    const known = leg.isSentOn ? shown.get(conversation.id) : undefined;
    return `${conversation.id} ${known ?? STATES[leg.state]}`;
  });
  // What the host says, in the same form. Idle entries are left out, as such a call has only been
  // announced, and ringing ones are added from the notices.
  const told = [...shown].filter(([callId, state]) => callId && state !== 'Idle').map((line) => line.join(' '));
  for (const { callId, sipSessionId } of notices) told.push(`${callId || sipSessionId} rings`);
  // Both lists are sorted, so only their contents matter and not the order in which the calls
  // arose.
  if (own.sort().join() !== told.sort().join()) problems.push(`the user has ${own}, and the host shows ${told}`);
  note('everybody hangs up');
  const people = ['al', 'bo', 'cy', '0301234567'];
  // Somebody may be in several calls, so he hangs up until the exchange lists none for him.
  for (const login of people) while (company.calls.callsOf(login).length) company.calls.act(login, 'dropMe');
  await seconds(60);
  // Gathers what may outlive the calls. A conversation context may stay as long as its call has no
  // legs any more.
  const left = {
    shown: [...shown.keys()],
    notices,
    calls: Object.values(manager.conversationContexts).filter(({ conversation }) => conversation?.call.legCount),
    sessions: Object.keys(manager.sipContextsStorage),
  };
  if (Object.values(left).flat().length) problems.push(`left: ${JSON.stringify(left)}`);
  softphone.commands();
  act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(5);
  // Exactly one notice has to ring: none means that the call was missed, and two that it was
  // announced twice.
  if (notices.length !== 1) problems.push(`the user is deaf: ${JSON.stringify(notices)}`);
  return { problems, story: story.join('\n') };
}

testDays('day %i on the phone ends well', KNOWN, live);
