/*
 * Tests what the host sees of calls, messages, documents and presentations when the connection to
 * the servers breaks and comes back. `breakOff` cuts the connection, lets something happen
 * meanwhile, restores it, and returns the host's events with the word `back` between those from
 * before and after the return. The `start…` helpers set up the situations: a ringing call, a talk
 * with messages, shared files, a phone that is away. Reading the events also empties them, so
 * `heard` is often called just to discard earlier ones. The waits belong to the scenarios, since
 * they decide on which side of a break something falls.
 */
import { expect, test, vi } from 'vitest';
import type { Reply } from '../../../../dev/server';
import type { Conversation } from '../../../../dev/server/conversations';
import { type Command, line } from '../../../../dev/server/sessionServer';
import { PRIVATE, Refusal } from '../../../../dev/server/webServices';
import { startCalling } from '../../../../dev/testing/calling';
import {
  logIn,
  type Middleware,
  type SignedIn,
  seconds,
  startMiddleware,
  startSignedIn,
} from '../../../../dev/testing/middleware';
import { plugIn, startWithSoftphone } from '../../../../dev/testing/softphone';
import { el } from '../../infrastructure/formats/xmlWriter';
import { CIM } from '../../infrastructure/model/im';
import type { MessagesSource } from '../historyManager';
import type { CCommunicationManager } from '.';
import { pretendLegDropped } from './pretendedMessages';

const AL = 'al@example.com';
const BO = 'bo@example.com';

/** What the host has heard of calls, messages and people, in short. */
function heard({ events }: SignedIn): string[] {
  return events().flatMap(([name, info]) => {
    // `Object(info)` turns a missing argument into an empty object, so that events without data
    // can be taken apart, too.
    const { callState, imDatas, removedParticipant } = Object(info);
    // The greedy pattern cuts up to the last underscore: `onComMg_newCommunication` becomes
    // `newCommunication`. State, message text and removed person follow where the event has them,
    // as in `updateCallMediaState Hold`.
    const short = name.replace(/.*_/, '');
    // These kinds are left out, so an exact list in a test says nothing about them.
    if (/Capabilities|offlineImCount|participantStatus|updateMedia|communicationInfo/.test(short)) return [];
    return [short, callState, imDatas?.message, removedParticipant?.userid].filter(Boolean).join(' ');
  });
}

/** The connection breaks, something happens just before that or later, and it comes back. Gives what the host hears. */
async function breakOff(phone: SignedIn, step: () => unknown = () => {}, before = () => {}): Promise<string[]> {
  const { company } = phone;
  heard(phone);
  // Set before the pipe is cut, or the phone could connect again at once. `before` runs while the
  // pipe still stands but the company can't be reached any more; `step` runs a second after the
  // cut.
  company.reachable = false;
  before();
  company.session.pipe?.cut();
  await seconds(1);
  await step();
  // Gives the phone time to end by itself what it can't keep without a connection. Such events
  // then stand in front of `back`.
  await seconds(5);
  const told = [...heard(phone), 'back'];
  company.reachable = true;
  // Covers the new connection and what follows from it, such as the questions to the servers about
  // what still lives.
  await seconds(60);
  return [...told, ...heard(phone)];
}

/** "al", whom "bo" calls on his softphone, or at his desk only. */
async function startRinging(place: 'softphone' | 'desk' = 'softphone') {
  const phone = await startWithSoftphone('communicationManager');
  const { root, softphone, company } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  // Plugged in, the softphone gets the call as a session of its own, `sip1`. Otherwise only the
  // server tells of the call, and nothing on the phone itself carries it.
  if (place === 'softphone') plugIn(softphone, company, 'al');
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const [context] = Object.values(manager.conversationContexts);
  if (!context) throw new Error('Nobody has called');
  return {
    ...phone,
    manager,
    context,
    phone,
    async answer() {
      root.startedManager('localSipManager')?.AcceptCall('sip1');
      await seconds(1);
    },
    /** "bo" hangs up, and the softphone doesn't hear of it. */
    hangUpUnheard() {
      softphone.play = () => {};
      company.calls.act('bo', 'dropMe');
    },
  };
}

test('a call goes on through a break of the connection, and ends when it has ended meanwhile', async () => {
  const { phone, answer, hangUpUnheard, manager, context, softphone } = await startRinging();
  await answer();
  // The session has carried the call through the break, so the host is told nothing at all,
  // neither before nor after `back`.
  expect(await breakOff(phone)).toEqual(['back']);
  expect([context.tag, context.audioFsm.current, context.SIPSessionId]).toEqual(['connected', 'Conversation', 'sip1']);
  expect(await breakOff(phone, hangUpUnheard)).toEqual([
    'back',
    `removeParticipant ${BO}`,
    'closeInvitation',
    'sipCallIdLinkage',
    'updateCallMediaState Idle',
    'closeCommunication',
  ]);
  // The softphone hasn't heard that "bo" has hung up and would keep its session. Once the server
  // no longer has the call, the manager must end the session itself.
  expect(softphone.commands().at(-1)).toEqual(['HangupCall', 'sip1']);
  expect([manager.conversationContexts, manager.library.conversations.conversations]).toEqual([{}, {}]);
});

test('who has answered and was sent on during a break talks on, and sees no notice', async () => {
  const { phone, answer, company } = await startRinging();
  const sendOn = async () => {
    await answer();
    // "al" has answered while the server was away, so the host hears of the connected session
    // before `back`. Then "cy" is in the call in place of "bo": one participant comes, the other
    // goes, and the call opens directly as `Conversation`, with no new invitation.
    company.calls.act('bo', 'blindTransfer', { transferTo: '5002' });
  };
  expect(await breakOff(phone, sendOn)).toEqual([
    'closeInvitation',
    'sipSessionConnected',
    'back',
    'addParticipant',
    'closeInvitation',
    'callMediaOpened Conversation',
    `removeParticipant ${BO}`,
  ]);
});

test('a call is over that was answered, held and ended during a break, where its messages go on', async () => {
  const { phone, answer, company, context } = await startRinging();
  const { calls } = company;
  // The messages keep the conversation open once the call is over. A text is written in them as
  // well, since messages without any count as unused for `closeUnusedMessages`.
  beginWriting(phone, AL, context.id);
  context.conversation?.IMs.send(Object.assign(new CIM(), { message: 'Hello' }));
  await seconds(1);
  const live = async () => {
    await answer();
    calls.act('al', 'hold');
    await seconds(1);
    calls.act('bo', 'dropMe');
  };
  const told = await breakOff(phone, live);
  const states = told.filter((text) => text.startsWith('updateCall'));
  // The hold and the end both have to reach the host, in this order, though the server could tell
  // of neither while it was away.
  expect(states).toEqual(['updateCallMediaState Hold', 'updateCallMediaState Idle']);
  expect(context.mediasStatus).toMatchObject({ audio: false, im: true });
});

test('a call that only the server lets ring ends with the connection, and comes again after it', async () => {
  const { phone } = await startRinging('desk');
  // The user hasn't answered, and no session of the softphone stands behind the ringing. It is
  // therefore closed at the break and told afterwards as a new communication with its
  // participants.
  const again = ['newCommunication', 'addParticipant', 'addParticipant'];
  expect(await breakOff(phone)).toEqual(['closeInvitation', 'closeCommunication', 'back', ...again]);
});

/** Somebody does something, and the server tells of the call and its legs, and of nothing after them. */
async function tellHalf({ company: { calls, session } }: SignedIn, login: string, action: string): Promise<void> {
  const pipe = session.pipe as Reply;
  const { write } = pipe;
  // A text with one of the end marks is swallowed: the test gives `true` and `write` isn't called.
  // The phone then knows the call and its legs but not that the update is complete. This lasts as
  // long as the pipe, so the next connection tells everything again.
  pipe.write = (text) => /UpdateCallEnd|ConversationEnded/.test(String(text)) || write(text);
  calls.act(login, action, { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
}

test('a change within which the pipe breaks is shown after the break, as far as it still holds', async () => {
  const phone = await startSignedIn('communicationManager');
  const { calls } = phone.company;
  const cutOff = (login: string, action: string) => tellHalf(phone, login, action);
  const hangUp = () => void calls.act('bo', 'dropMe');
  await cutOff('bo', 'makeCall');
  // "bo" has hung up during the break, so nothing may be shown as new afterwards: what was half
  // told is only closed.
  expect(await breakOff(phone, hangUp)).toEqual(['back', 'closeInvitation', 'closeCommunication']);
  await cutOff('bo', 'makeCall');
  // The same half-told call, but this time it still rings after the break and has to be shown.
  expect(await breakOff(phone)).toEqual(['back', 'newCommunication', 'addParticipant', 'addParticipant']);
  calls.act('al', 'answer', { deviceId: 'desk1' });
  await seconds(1);
  await cutOff('bo', 'dropMe');
  // Now an answered call is half told to be over. Only the last event is compared, as what matters
  // is that the communication closes.
  expect((await breakOff(phone)).at(-1)).toBe('closeCommunication');
  expect((phone.root.communicationManager as CCommunicationManager).conversationContexts).toEqual({});
});

test('a call whose end was told as the pipe broke is over, also where its messages go on', async () => {
  const { phone, company, context } = await startRinging('desk');
  company.calls.act('al', 'answer', { deviceId: 'desk1' });
  beginWriting(phone, AL, context.id);
  await seconds(1);
  // The server's news of the end lacks its end mark when the pipe breaks. The messages keep the
  // context alive, so the end has to show as `Idle` and not by the communication closing.
  await tellHalf(phone, 'bo', 'dropMe');
  expect(await breakOff(phone)).toContain('updateCallMediaState Idle');
});

test('a call that came over a connection which broke before it stood ends when it has ended meanwhile', async () => {
  const phone = await startSignedIn('communicationManager');
  const { session, calls } = phone.company;
  const { greeting } = session;
  // The greeting lacks its last part, so the connection after the first break is never complete,
  // though the call does come over it. The greeting is whole again before the second break, after
  // which the phone must still notice that this call has ended.
  session.greeting = greeting.slice(0, -1);
  calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  expect(await breakOff(phone)).toContain('newCommunication');
  session.greeting = greeting;
  expect(await breakOff(phone, () => calls.act('bo', 'dropMe'))).toContain('closeCommunication');
});

test('without the web services alone nothing ends, and nothing is told again', async () => {
  const { phone, manager, company, context } = await startRinging('desk');
  heard(phone);
  // Only the sessions of the web services are lost, while the event pipe stands. Five minutes
  // later the host must have heard nothing, and the context must still be `connected`.
  company.web.loseSessions();
  await seconds(300);
  expect([heard(phone), Object.values(manager.conversationContexts), context.tag]).toEqual([
    [],
    [context],
    'connected',
  ]);
});

test.each(['as the connection breaks', 'during the break'])(
  'whoever hangs up %s has done so, and the server hears of it later',
  async (when) => {
    const { phone, answer, manager, context, company, softphone } = await startRinging();
    await answer();
    // The mocked answer holds for one request only: the next one to the exchange is swallowed,
    // whereas the `hold` of "bo" 100 ms later is carried out. That one makes the server tell of a
    // call which is over for the user, and none of it may reach the host.
    const hangUp = () => {
      // The softphone has no connection either.
      vi.spyOn(company.calls, 'act').mockReturnValueOnce({});
      manager.releaseCall(context.id, 'sip1');
      softphone.end('sip1');
      // "bo" doesn't know that he has hung up.
      setTimeout(() => company.calls.act('bo', 'hold'), 100);
    };
    const told = await (when === 'during the break' ? breakOff(phone, hangUp) : breakOff(phone, undefined, hangUp));
    // The host sees the end at once, before the connection is back, and doesn't have to wait for
    // the server to confirm it.
    expect(told.slice(0, 2)).toEqual(['closeCommunication', 'back']);
    expect(told.filter((text) => /Conversation|Hold/.test(text))).toEqual([]);
    // After the break the exchange must have been told as well, or "al" would still have a call
    // there.
    expect([company.calls.callsOf('al'), manager.conversationContexts]).toEqual([[], {}]);
  },
);

/** "al" talks to "bo" and "cy", and writes there: the messages go on without a call. */
async function startTalking(deviceId?: string) {
  const phone = await startCalling();
  const callId = await phone.talkTo('bo', deviceId);
  const act = async (login: string, action: string, args = {}) => {
    phone.company.calls.act(login, action, args);
    await seconds(0.5);
  };
  // `5002` is the number of "cy", who becomes the third one in the call.
  await act('bo', 'addParticipant', { callee: '5002' });
  await act('cy', 'answer');
  beginWriting(phone, AL, callId);
  // With a text in them the messages don't count as unused, so they stay open when the user leaves
  // the call.
  phone.company.session.pushTo('al', 'AddIM', callId, '', BO, 'Bo', AL, 'Hello', false, 7, 'text/plain');
  return { phone, callId, act };
}

test.each([
  ['during a break', undefined],
  ['at his desk during a break', 'desk1'],
  ['while his pipe is silent', undefined],
])(
  'whoever leaves a call %s is asked when he is called into it again, and can leave it later',
  async (when, deviceId) => {
    const { phone, callId, act } = await startTalking(deviceId);
    const { company, manager, softphone } = phone;
    const context = manager.getConversationContext(callId);
    softphone.commands();
    const comeBack = async () => {
      await act('al', 'dropMe');
      heard(phone);
      await act('bo', 'addParticipant', { callee: '5000' });
      // He has left this call himself, so being called into it again needs his consent: the host
      // is asked, and the softphone gets no command to answer.
      expect([heard(phone), softphone.commands()]).toEqual([['audioMediaInvitation'], []]);
      // He accepts on a second session, `sip2`; the first one belonged to the call he has left.
      softphone.onCommand('AcceptCall', 'sip2');
    };
    const isNoticed = when.endsWith('break');
    if (!isNoticed) {
      // The pipe looks whole but delivers nothing, since `write` only claims success. In this case
      // he leaves and comes back before the break, and nothing happens during the break itself.
      Object.assign(company.session.pipe ?? {}, { write: () => true });
      await comeBack();
    }
    // He is in the call again by then. The end of his earlier part in it must not be told late, as
    // it would close the running call for the host.
    expect(await breakOff(phone, isNoticed ? comeBack : undefined)).not.toContain('updateCallMediaState Idle');
    await act('al', 'dropMe');
    // Whatever has kept the late end away must not hide a real one: the same step has to give
    // `Idle` now.
    expect([heard(phone).includes('updateCallMediaState Idle'), context?.audioFsm.current]).toEqual([true, 'Idle']);
  },
);

// The rows place the break differently against ringing and hanging up: before both, between the
// two, at the hang-up, and after a time in which the pipe was silent. In each the notice must
// close without the server's help.
test.each<[string, (phone: SignedIn, ring: () => Promise<void>, hangUp: () => void) => Promise<string[]>]>([
  [
    'connection breaks before it rings',
    (phone, ring, hangUp) =>
      breakOff(phone, async () => {
        await ring();
        hangUp();
      }),
  ],
  [
    'connection breaks while it rings',
    async (phone, ring, hangUp) => {
      await ring();
      return breakOff(phone, hangUp);
    },
  ],
  [
    'connection breaks as he hangs up',
    async (phone, ring, hangUp) => {
      await ring();
      return breakOff(phone, undefined, hangUp);
    },
  ],
  [
    'event pipe falls silent before it rings',
    async (phone, ring, hangUp) => {
      // As no event comes through this pipe any more, the invitation that `ring` expects can't
      // rest on the server's news.
      Object.assign(phone.company.session.pipe ?? {}, { write: () => true });
      await ring();
      return breakOff(phone, undefined, hangUp);
    },
  ],
])('a call rings where he writes, he hangs up, and its notice goes, though the %s', async (_when, live) => {
  const { phone, callId, act } = await startTalking();
  await act('al', 'dropMe');
  const ring = async () => {
    heard(phone);
    await act('bo', 'addParticipant', { callee: '5000' });
    // Makes sure that there was a notice at all, or its closing would prove nothing.
    expect(heard(phone)).toContain('audioMediaInvitation');
  };
  const told = await live(phone, ring, () => phone.manager.releaseCall(callId));
  // Only what stands before `back` counts: the notice must not wait for the new connection. The
  // communication itself stays, because its messages go on.
  expect(told.slice(0, told.indexOf('back'))).toContain('closeInvitation');
  expect(told).not.toContain('closeCommunication');
});

test('a call that he hangs up during a break stays over for his host, though the server hears of it late', async () => {
  const { phone, callId, act } = await startTalking();
  const { company, manager, softphone } = phone;
  await seconds(1);
  const told = await breakOff(phone, async () => {
    // The softphone has no connection either.
    softphone.onCommand = () => {};
    manager.releaseCall(callId);
    softphone.end('sip1');
    await seconds(1);
    // The timing is what is tested. The company is reachable again five seconds after this step,
    // and the requests to hang up then take five more. The recording starts eight seconds from
    // here, in between, so the server's news still has him in the call. That news must not bring
    // the call back for the host.
    company.delayRequests(5, ({ body }) => /control_call|dropMe/.test(body));
    // Before it hears of that, the server tells that he still talks.
    setTimeout(() => act('al', 'startRecord'), 8000);
  });
  expect(told).not.toContain('updateCallMediaState Conversation');
});

// What he has hung up himself is ended once more at the next connection, and told then, too.
test.each([
  ['the caller', 1],
  ['he', 2],
])(
  'a call that he answers during a break has ended for his host when %s hangs up in it, though the messages stay',
  async (who, times) => {
    const phone = await startCalling();
    const { company, manager } = phone;
    const callId = await phone.callFrom('bo');
    const conversation = company.conversations.all.get(callId) as Conversation;
    // Both get a leg for messages, so the conversation outlives the call. The end of the call then
    // has to be told as `Idle`, as no closing of the communication would show it.
    company.conversations.change(() => {
      for (const userid of [AL, BO]) {
        company.conversations.addLeg(conversation, { type: 'im', userid, creator: BO, state: 'ACTIVE' });
      }
    });
    await seconds(1);
    const told = await breakOff(phone, async () => {
      manager.takeCall({ callId });
      await seconds(3);
      if (who === 'he') manager.releaseCall(callId);
      company.calls.act('bo', 'dropMe');
    });
    const ends = Array(times).fill('updateCallMediaState Idle');
    // `sipSessionConnected` stands first: the call was answered on the phone before its end was
    // told, though the server was away all the time.
    expect(told.filter((text) => /sipSessionConnected|updateCall/.test(text))).toEqual([
      'sipSessionConnected',
      ...ends,
    ]);
  },
);

test('whoever logs out during a call sees its end at once, and is left alone when he is back in it at his desk phone', async () => {
  const { phone, callId, act } = await startTalking();
  const { root, company } = phone;
  await seconds(1);
  heard(phone);
  root.connectManager.logout();
  await seconds(10);
  expect(heard(phone)).toContain('updateCallMediaState Idle');
  // Somebody has written there.
  expect(company.conversations.all.get(callId)?.legOf(AL, 'im')).toMatchObject({ state: 'ACTIVE' });
  // He comes back into the same conversation while he is logged out, and answers at his desk.
  await act('bo', 'addParticipant', { callee: '5000' });
  await act('al', 'answer', { deviceId: 'desk1' });
  await logIn(root);
  await seconds(60);
  // The end of his earlier call was meant for a leg that is gone. Signing in must not apply it to
  // the new one, which has the same conversation id.
  expect(company.conversations.all.get(callId)?.legOf(AL, 'audio')).toMatchObject({ state: 'ACTIVE' });
});

test('a call at his desk phone goes on when he logs out, and one on his phone ends with its unused messages', async () => {
  const { talkTo, manager, root, company } = await startCalling();
  // The first call is on "desk1", the second on the phone itself. Messages are opened in both
  // below, but nobody writes any.
  const callIds = [await talkTo('bo', 'desk1'), await talkTo('cy')];
  for (const callId of callIds) manager.openIMSessionMultipleUsers([BO], callId);
  await seconds(1);
  root.connectManager.logout();
  await seconds(10);
  expect(Object.keys(manager.conversationContexts)).toEqual(callIds.slice(0, 1));
  const isWriting = (callId: string) => !!company.conversations.all.get(callId)?.legOf(AL, 'im');
  // The desk phone carries its call without the app, so that call keeps its messages. The other
  // call ends at the logout, and its messages, in which nothing was written, are closed on the
  // server.
  expect(callIds.map(isWriting)).toEqual([true, false]);
});

test('whoever hangs up during a break is asked when he is called again in it, also under remote call control', async () => {
  const { phone, callId, act } = await startTalking();
  phone.manager.setRemoteCallControlMode(true);
  await act('al', 'dropMe');
  const ring = () => act('bo', 'addParticipant', { callee: '5000' });
  await ring();
  const live = async () => {
    // It rings already when the connection breaks. He declines, what that tells is discarded, and
    // he is called once more. The second invitation has to come before `back`, so declining the
    // first must not silence it.
    phone.manager.releaseCall(callId);
    await seconds(1);
    heard(phone);
    await ring();
  };
  const told = await breakOff(phone, live);
  expect(told.slice(0, told.indexOf('back'))).toContain('audioMediaInvitation');
});

test('a call stays while nobody says which ones live, and is on hold as the exchange says', async () => {
  const { phone, answer, hangUpUnheard, manager, context, company } = await startRinging();
  await answer();
  const { web } = company;
  // The exchange refuses to say which calls live. The session server doesn't tell this one again,
  // but that alone isn't proof of its end: the context is kept as `disconnected`, its audio still
  // in `Conversation`, and only "bo" goes.
  web.soap('ZukTelephony', 'getTelephonicState', () => new Refusal('ERROR_SERVICE', 'Busy'));
  expect(await breakOff(phone, hangUpUnheard)).toEqual(['back', `removeParticipant ${BO}`]);
  expect([context.tag, context.audioFsm.current]).toEqual(['disconnected', 'Conversation']);
  // Lets the exchange report this call alone, with the given state. The call reference is looked
  // up at each question, not when `say` is called.
  const say = (state: string) =>
    web.soap('ZukTelephony', 'getTelephonicState', () => {
      const callRef = el('callRef', manager.getMyWuzAudioCallRef(context.id));
      return [el('call', [callRef, el('leg', { media: 'AUDIO', state })])];
    });
  say('HELD');
  expect(await breakOff(phone)).toEqual(['back', 'updateCallMediaState Hold']);
  // The softphone has told that the call was taken back, and the exchange says that it is on hold.
  const takeBack = () => manager.sendOnUpdateCommunication(context.id, 'Conversation');
  expect((await breakOff(phone, takeBack)).slice(-2)).toEqual(['back', 'updateCallMediaState Hold']);
  say('ACTIVE');
  expect(await breakOff(phone)).toEqual(['back', 'updateCallMediaState Conversation']);

  // The exchange is asked until it answers.
  web.soap('ZukTelephony', 'getTelephonicState', () => new Refusal('ERROR_SERVICE', 'Busy'));
  expect(await breakOff(phone)).toEqual(['back']);
  // An empty list is an answer, other than a refusal: the call isn't among the living ones and is
  // closed. No further break is needed for that, because the question is repeated.
  web.soap('ZukTelephony', 'getTelephonicState', () => []);
  await seconds(60);
  expect(heard(phone).at(-1)).toBe('closeCommunication');
});

test('whoever holds his call before the exchange has said which ones live keeps it on hold', async () => {
  const { talkTo, softphone, company, root, events } = await startCalling();
  await talkTo('bo');
  const isQuestion = ({ body }: { body: string }) => body.includes('getTelephonicState');
  // The exchange takes three seconds to answer, and he holds the call one second after the
  // connection has come back. The answer on its way then may still describe the call as it was
  // before the hold.
  company.delayAnswers(3, isQuestion);
  root.connectManager.subscribe(null, 'onConnectionMgr_ConnectSuccess', () => {
    setTimeout(() => softphone.onCommand('HoldCall', 'sip1'), 1000);
  });
  events();
  const before = company.requests.length;
  company.session.pipe?.cut();
  await seconds(60);
  const states = events().flatMap(([, info]) => (info as { callState?: string }).callState ?? []);
  // `Conversation` must not appear even for a moment, as it would if the late answer were applied.
  expect(new Set(states)).toEqual(new Set(['Hold']));
  // The first answer is out of date because of the hold, so the exchange is asked exactly once
  // more.
  expect(company.requests.slice(before).filter(isQuestion)).toHaveLength(2);
});

test('a call that has ended during a break goes, though he speaks in another one and the exchange is slow', async () => {
  const phone = await startCalling();
  const { company, manager, talkTo } = phone;
  const [ended, callId] = [await talkTo('bo', 'desk1'), await talkTo('cy')];
  const legId = manager.myAudio(callId)?.id ?? '';
  let isSpeaking = false;
  // Tells every second that he begins or stops speaking in the living call. These changes of a leg
  // keep coming during the three seconds that the exchange needs, and they must not put off the
  // end of the other call again and again.
  const speak = () => {
    isSpeaking = !isSpeaking;
    const pairs = [`userid=${AL}`, `isactive=${isSpeaking}`];
    company.session.push('UpdateCallLeg', callId, `party-${AL}`, legId, 'audio', ...pairs);
  };
  setInterval(speak, 1000);
  company.delayAnswers(3, ({ body }) => body.includes('getTelephonicState'));
  await breakOff(phone, () => company.calls.act('bo', 'dropMe'));
  // The ended call goes and the other one stays, so the news about one call must not be taken as
  // news about both.
  expect([ended, callId].map((id) => id in manager.conversationContexts)).toEqual([false, true]);
});

/** Somebody and "bo" write to each other. */
function beginWriting({ company: { conversations } }: Middleware, writer: string, callId = 'c1'): void {
  // `writer` begins the conversation and is the creator of both legs. These are active from the
  // start, and no text is written.
  conversations.change(() => {
    const chat = conversations.begin(writer, callId);
    for (const userid of [writer, BO]) {
      conversations.addLeg(chat, { type: 'im', userid, creator: writer, state: 'ACTIVE' });
    }
  });
}

async function startWriting() {
  const phone = await startSignedIn('communicationManager');
  const { conversations } = phone.company;
  beginWriting(phone, AL);
  await seconds(1);
  return {
    phone,
    manager: phone.root.communicationManager as CCommunicationManager,
    end: () =>
      conversations.change(() => {
        // All legs go within one change, so the server ends the whole conversation and not just
        // one part in it.
        for (const leg of conversations.all.get('c1')?.legs ?? []) leg.state = 'GONE';
      }),
  };
}

/** "Old.zip" and "New.zip" are in "c1". Breaks follow each other, and each host event about a document is noted. */
async function startSharing() {
  const { phone, manager } = await startWriting();
  const { session } = phone.company;
  const listFiles = ['Old.zip', 'New.zip'].map((name) => new File(['x'], name));
  manager.addDocument({ callId: 'c1', listFiles });
  await seconds(1);
  const documents = Object.values(manager.library.conversations.getConversation('c1')?.documents.docs ?? {});
  // The server's usual answer is kept, so that a test can replace it, give it late or put it back.
  const refresh = session.answerOf('get_document_list');
  return {
    company: phone.company,
    session,
    refresh,
    deleteOld() {
      const id = documents.find(({ name }) => name === 'Old.zip')?.id ?? '';
      // "bo" deletes the file directly at the simulated server. Nobody waits for a reply, hence
      // the empty `send`.
      const command = { action: 'delete_document', login: 'bo', fields: { callid: 'c1', id } } as unknown as Command;
      session.answerOf('delete_document')(command, { send() {} } as unknown as Reply);
    },
    /** The pipe breaks, and what happens then is told a few seconds later. */
    async breakPipe(duration: number, step = () => {}) {
      phone.events();
      session.pipe?.cut();
      step();
      await seconds(duration);
      return phone.events().flatMap(([name, info]) => {
        const { document } = Object(info);
        // A deletion reads `Old.zip deleted`, any other event about a document gives just its
        // name, and events without a document vanish as empty arrays.
        return name === 'onComMg_documentDeleted' ? [`${document.name} deleted`] : (document?.name ?? []);
      });
    },
  };
}

/**
 * The possible outcomes of a break: both files are told again, only the remaining one, or the
 * remaining one and then the deletion of the other.
 */
const [BOTH, NEW, GONE] = [['Old.zip', 'New.zip'], ['New.zip'], ['New.zip', 'Old.zip deleted']];

test('a document that was deleted during a break is gone half a minute after it', async () => {
  const { breakPipe, deleteOld } = await startSharing();
  expect(await breakPipe(60)).toEqual(BOTH);
  // The 30 seconds count from the cut, so the phone's own wait after the new connection isn't over
  // yet: the file isn't told again, but it isn't taken for deleted either. That comes within the
  // next minute.
  expect(await breakPipe(30, deleteOld)).toEqual(NEW);
  expect(await breakPipe(60)).toEqual(GONE);
  // The deletion is told once; after a further break the file is simply absent.
  expect(await breakPipe(60)).toEqual(NEW);
});

test('no document is taken for deleted because the server does not answer, or is slow', async () => {
  const { breakPipe, deleteOld, session, refresh } = await startSharing();
  // With an error in place of the list there is nothing to compare, so even the file that was
  // really deleted must not be reported.
  session.answer('get_document_list', (_command, reply) => reply.send(500));
  expect(await breakPipe(60, deleteOld)).toEqual([]);
  session.answer('get_document_list', (command, reply) => {
    // The request succeeds at once, but the list follows only after 20 seconds. That is still in
    // time: `New.zip` must not be reported as deleted, while `Old.zip`, gone since the previous
    // break, is.
    reply.send(200);
    setTimeout(refresh, 20_000, command, { send() {} });
  });
  expect(await breakPipe(60)).toEqual(GONE);
});

test('no document is taken for deleted while the connection is broken again', async () => {
  const { breakPipe, session, refresh, company } = await startSharing();
  // The request succeeds, yet no list follows. Ten seconds later the phone still waits, and then
  // the connection breaks for a whole minute. A wait that runs out without a connection proves
  // nothing about the files.
  session.answer('get_document_list', (_command, reply) => reply.send(200));
  expect(await breakPipe(10)).toEqual([]);
  const leave = () => {
    company.reachable = false;
  };
  expect(await breakPipe(60, leave)).toEqual([]);
  session.answer('get_document_list', refresh);
  company.reachable = true;
  expect(await breakPipe(120)).toEqual(BOTH);
});

test('messages go on as the server tells, and a presentation that it does not tell of has ended', async () => {
  const { phone, manager, end } = await startWriting();
  const { conversations } = manager.library;
  // Set by hand: the phone believes in a presentation of which the server knows nothing.
  Object.assign(manager.conversationContexts['c1']?.mediasStatus ?? {}, { presentation: true });
  const pages: unknown[] = [];
  conversations.getConversation('c1')?.documents.subscribe(undefined, 'onPageChange', (page) => pages.push(page));
  // The page `undefined` stands for the end of the presentation. It comes through the documents of
  // the conversation, and the host events noted here show nothing of it.
  expect([await breakOff(phone), pages]).toEqual([['back'], [undefined]]);
  const ended = ['closeCommunication', `removeParticipant ${BO}`, 'closeInvitation', 'closeCommunication'];
  expect(await breakOff(phone, end)).toEqual(['back', ...ended]);
  expect([manager.conversationContexts, conversations.conversations]).toEqual([{}, {}]);
});

test("whoever comes back into somebody else's messages sees who still writes in them", async () => {
  const phone = await startSignedIn('communicationManager');
  const { conversations } = phone.company;
  // Begins or changes the conversation of "bo", and the people named get active legs for messages.
  const join = (...userids: string[]) =>
    conversations.change(() => {
      const chat = conversations.begin(BO, 'c1');
      for (const userid of userids) conversations.addLeg(chat, { type: 'im', userid, creator: BO, state: 'ACTIVE' });
    });
  join(AL, BO);
  await seconds(1);
  heard(phone);
  const manager = phone.root.communicationManager as CCommunicationManager;
  const call = manager.library.conversations.getCall('c1');
  const leg = call?.getMyLeg('im');
  // His leg is dropped, as it is when the server doesn't tell it again after a break. Later he comes back.
  if (call && leg) pretendLegDropped(manager, call, leg);
  // No wait is needed here: `pretendLegDropped` runs all the way to the host's events before it
  // returns.
  expect(heard(phone)).toEqual(['closeCommunication']);
  join(AL);
  await seconds(1);
  // Only "al" has joined anew, as the leg of "bo" was never dropped. Both have to be told all the
  // same, because the host was told to close the communication and knows of nobody in it any more.
  expect(heard(phone)).toEqual(['newCommunication', 'addParticipant', 'addParticipant']);
});

test('messages that end after a second break end, though the first one had hardly been mended', async () => {
  const { phone, manager, end } = await startWriting();
  const { session } = phone.company;
  const { greeting } = session;
  // The greeting without its last part leaves the first new connection incomplete. The second
  // break meets the phone in that state, and the messages end during it.
  session.greeting = greeting.slice(0, -1);
  await breakOff(phone);
  session.greeting = greeting;
  expect(await breakOff(phone, end)).toContain('closeCommunication');
  expect(manager.conversationContexts).toEqual({});
});

test('on a web page the session server alone says what goes on', async () => {
  const phone = await startSignedIn('communicationManager');
  const { company, root } = phone;
  // Makes the app a web page. The exchange refuses to list the calls here as well, but other than
  // on the phone the call doesn't stay: that the session server no longer tells of it is enough.
  Object.assign(root, { applicationType: 'ui_web' });
  company.web.soap('ZukTelephony', 'getTelephonicState', () => new Refusal('ERROR_SERVICE', 'Busy'));
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  company.calls.act('al', 'answer');
  await seconds(1);
  const told = await breakOff(phone, () => company.calls.act('bo', 'dropMe'));
  expect(told).toContain('updateCallMediaState Idle');
  expect((root.communicationManager as CCommunicationManager).conversationContexts).toEqual({});
});

test('without the web services a call that the server tells no more lasts as long as its session', async () => {
  const { phone, answer, softphone, company, root, manager, context } = await startRinging();
  root.connectManager.disableZukConnectionMode();
  await answer();
  expect(await breakOff(phone)).toEqual(['back']);
  // The softphone has told that the call is on hold.
  const tellHeld = () => manager.sendOnUpdateCommunication(context.id, 'Hold');
  // Without the exchange nobody else can confirm the hold, so after the break the call has the
  // state that the session server tells.
  expect((await breakOff(phone, tellHeld)).slice(-2)).toEqual(['back', 'updateCallMediaState Conversation']);
  const { play } = softphone;
  const hangUp = () => {
    softphone.play = () => {};
    company.calls.act('bo', 'dropMe');
  };
  // The server has lost the call, but the session of the softphone still lives. "bo" is removed,
  // and the communication stays until that session ends, too.
  expect(await breakOff(phone, hangUp)).toEqual(['back', `removeParticipant ${BO}`]);
  softphone.play = play;
  softphone.end('sip1');
  expect(heard(phone).at(-1)).toBe('closeCommunication');
  expect(manager.conversationContexts).toEqual({});
});

test('without the web services a call comes to the phone after a break as before it', async () => {
  const { phone, softphone, company, root, context } = await startRinging('desk');
  root.connectManager.disableZukConnectionMode();
  company.calls.act('al', 'answer', { deviceId: 'desk1' });
  await breakOff(phone);
  // The same call UUID ties the new session to the call at the desk.
  const { callUUID } = company.conversations.all.get(context.id) ?? {};
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5001', callUUID });
  await seconds(1);
  // The session is accepted without asking him, as he is in this call already and only moves it to
  // the phone. The break must not have lost that knowledge.
  expect(softphone.commands()).toEqual([['AcceptCall', 's1']]);
});

test('older servers end the messages of whoever they lose', async () => {
  const { phone, manager } = await startWriting();
  // The failing version check stands for an older server. The messages are then closed for the
  // host at the break itself, before `back`, whereas otherwise they outlast it.
  vi.spyOn(manager.library.zukProtocol, 'isVersionIsSuperiorOrEqualsToVersion8').mockReturnValue(false);
  expect((await breakOff(phone)).slice(0, 3)).toEqual(['closeInvitation', 'closeCommunication', 'back']);
});

test("a guest goes on writing after a break, though nobody tells him the server's age", async () => {
  const phone = await startMiddleware({ address: `&domain=${PRIVATE}` });
  const { company, root, follow, onEvent } = phone;
  root.connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode });
  await seconds(2);
  beginWriting(phone, 'Guest');
  await seconds(1);
  const names: string[] = [];
  follow('communicationManager', 'onComMg_closeCommunication', 'onComMg_newCommunication');
  onEvent(({ name }) => names.push(name));
  company.session.pipe?.cut();
  await seconds(60);
  // Two openings of the server interface prove that the pipe was really cut and opened again. Only
  // the two followed events would be noted, and neither has come.
  expect([names, company.session.count('open_server_interface')]).toEqual([[], 2]);
  expect(Object.keys((root.communicationManager as CCommunicationManager).conversationContexts)).toEqual(['c1']);
});

test('a phone that joins later shows what was written before', async () => {
  const { company, root } = await startSignedIn('communicationManager');
  await startSignedIn({ company, login: 'bo' });
  const chat = root.participantManager.library.conversations.add();
  chat.IMs.send(Object.assign(new CIM(), { message: 'Hello', to: BO }));
  chat.IMs.send(Object.assign(new CIM(), { message: 'Bye' }));
  await seconds(2);
  const second = await startSignedIn('communicationManager', { company });
  expect(heard(second).slice(-2)).toEqual(['IM Hello', 'IM Bye']);
  // The history manager has the messages completed, too: nothing is told twice.
  const { id } = chat;
  const manager = second.root.communicationManager as CCommunicationManager;
  const item = { callId: id, allData: { replayId: id } as MessagesSource };
  // The messages are there already from the sign-in, so completing them must add nothing.
  manager.completeIMSessionIfStillActive(item);
  await seconds(1);
  expect(heard(second)).toEqual([]);
  // With its messages removed by hand the conversation has nothing left to compare with, and the
  // same item brings both of them.
  manager.library.conversations.getConversation(id)?.IMs.IMs.splice(0);
  manager.completeIMSessionIfStillActive(item);
  await seconds(1);
  expect(heard(second)).toEqual(['IM Hello', 'IM Bye']);
});

test('whoever starts the app again during a call and hangs up keeps the messages of that call', async () => {
  const { company } = await startSignedIn('communicationManager');
  const bo = await startSignedIn({ company, login: 'bo' });
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  company.calls.act('al', 'answer', { deviceId: 'desk1' });
  const [chat] = Object.values(bo.root.participantManager.library.conversations.conversations);
  chat?.IMs.send(Object.assign(new CIM(), { message: 'Room 12', to: AL }));
  await seconds(1);
  // The text was written before this start of the app, so this phone wasn't told of it as it was
  // sent.
  const again = await startSignedIn('communicationManager', { company });
  heard(again);
  company.calls.act('al', 'dropMe', { deviceId: 'desk1' });
  // Ten seconds leave time for closing unused messages after a call. The earlier text has to count
  // as use, or the conversation would go together with the call.
  await seconds(10);
  expect(heard(again)).not.toContain('closeCommunication');
});

/** "bo" writes to "al", who is there on his desktop, while his phone is away. */
async function startAway() {
  const phone = await startSignedIn('communicationManager');
  const { company } = phone;
  const { session } = company;
  const desktop = await startSignedIn({ company });
  const { root } = await startSignedIn({ company, login: 'bo' });
  const chat = root.participantManager.library.conversations.add();
  const manager = phone.root.communicationManager as CCommunicationManager;
  return {
    phone,
    manager,
    chat,
    session,
    desktop: desktop.root.startedManager('communicationManager'),
    display: session.answerOf('display'),
    write: (message: string, to = '') => chat.IMs.send(Object.assign(new CIM(), { message, to })),
    // The phone has signed in before the desktop, so its pipe is the first of "al".
    leave: () => session.pipesOf('al')[0]?.cut(),
    breakAgain: async () => {
      // After its return the phone has the newest pipe, behind that of the desktop.
      session.pipesOf('al').at(-1)?.cut();
      await seconds(60);
    },
    texts: () => heard(phone).filter((text) => text.startsWith('IM ')),
  };
}

test('a phone that was away shows what was written in a conversation begun meanwhile, and nothing twice', async () => {
  const { session, display, write, leave, breakAgain, texts } = await startAway();
  let isWriting = true;
  // When the phone asks for the text, "bo" writes once more, and the answer is held back for a
  // second. The new message thus comes over the pipe first and then again within the answer.
  session.answer('display', (command, reply) => {
    const isText = command.fields['output'] === 'text';
    // He writes on while the phone asks.
    if (isText && isWriting) write('Are you there?\nHello?');
    setTimeout(() => display(command, reply), isText ? 1000 : 0);
  });
  leave();
  for (const text of ['Hello', 'Hello']) write(text, AL);
  await seconds(60);
  // What came over the pipe isn't repeated from the history. The two equal `Hello` are two
  // messages, however, and both have to be shown: equal text alone doesn't make a duplicate.
  expect(texts()).toEqual(['IM Are you there?\nHello?', 'IM Hello', 'IM Hello']);
  isWriting = false;
  await breakAgain();
  expect(texts()).toEqual([]);
});

test('a phone that was away shows what was written meanwhile, in its place, and nothing twice', async () => {
  const { phone, manager, desktop, chat, write, leave, breakAgain, texts } = await startAway();
  const { id: sessionId } = chat;
  write('Shall we?', AL);
  await seconds(1);
  manager.sendIM({ sessionId, message: 'Ok' });
  await seconds(1);
  expect(texts()).toEqual(['IM Shall we?', 'IM Ok']);
  leave();
  write('At one\nas always');
  await seconds(0.1);
  // His desktop sends the same word that the phone had sent before the break. It must not be taken
  // for the message already known.
  desktop?.sendIM({ sessionId, message: 'Ok' });
  await seconds(60);
  write('Bye');
  await seconds(1);
  const missed = ['IM At one\nas always', 'IM Ok'];
  expect(texts()).toEqual([...missed, 'IM Bye']);
  await breakAgain();
  expect(texts()).toEqual([]);
  manager.getAllIMs(sessionId);
  const [[, { allImDatas }]] = phone.events() as [[string, { allImDatas: { message: string }[] }]];
  // The full list has the missed messages between those from before the break and the one written
  // after it, each of them once.
  expect(allImDatas.map(({ message }) => `IM ${message}`)).toEqual(['IM Shall we?', 'IM Ok', ...missed, 'IM Bye']);
});

test.each([
  ['fails', 500, 'Oops'],
  ['breaks off', 200, `AddMessage\n\tfrom:${BO}\n\tmessage:Are y`],
])('what was written meanwhile is asked for again after the next break when a part of it %s', async (...fault) => {
  const { session, display, write, leave, breakAgain, texts } = await startAway();
  write('Hello', AL);
  await seconds(1);
  // Makes one record of the history. The first answer holds two of them and refers to a further
  // part, `next`, which is where the fault lies.
  const page = (message: string) => `AddMessage\n\tfrom:${BO}\n\tmessage:${message}\n\ttime:100\n`;
  let [, status, next] = fault;
  session.answer('display', (command, reply) => {
    const { output, callid } = command.fields;
    if (output !== 'text') display(command, reply);
    else if (callid === 'next') reply.send(status, next);
    else reply.send(200, `${page('Hello')}${page('At one')}SetNextReplayID\n\tid:next`);
  });
  leave();
  await seconds(60);
  write('Bye');
  await seconds(1);
  // `At one` was received but isn't shown, as the part after it is missing. `Bye` comes over the
  // pipe and doesn't have to wait for that.
  expect(texts()).toEqual(['IM Hello', 'IM Bye']);
  // Mends the further part: the answer above reads both variables at each request.
  [status, next] = [200, page('Are you there?')];
  await breakAgain();
  // `Bye` is known by now, but it must not count as proof that everything before it has arrived.
  // The gap is still filled, and `Hello` from before the break isn't told again.
  expect(texts()).toEqual(['IM At one', 'IM Are you there?']);
});

test('what he writes after a break waits for no question about what was written meanwhile', async () => {
  const { phone, manager, session, display, chat, write, leave } = await startAway();
  write('Hello', AL);
  manager.openIMSessionMultipleUsers(['cy@example.com']);
  await seconds(3);
  const isQuestion = ({ fields }: (typeof session.commands)[0]) => fields['display'] === 'history';
  session.answer('display', (command, reply) => {
    // Only questions about the history are held up, for three seconds each. He writes one second
    // after the connection is back, while the first of them is still open.
    if (!isQuestion(command)) display(command, reply);
    else setTimeout(() => display(command, reply), 3000);
  });
  phone.root.connectManager.subscribe(null, 'onConnectionMgr_ConnectSuccess', () => {
    setTimeout(() => manager.sendIM({ sessionId: chat.id, message: 'I am back' }), 1000);
  });
  const before = session.commands.length;
  leave();
  await seconds(60);
  const asked = session.commands.slice(before).filter((command) => isQuestion(command) || command.action === 'send_im');
  const names = asked.map(({ action, fields }) => fields['request'] ?? fields['output'] ?? action);
  // `send_im` stands right after the first question. Had it waited for the answers, it would come
  // behind the others.
  expect(names).toEqual(['get_replay_id', 'send_im', 'get_replay_id', 'text']);
});

test('without the web services, too, what was written meanwhile is shown if somebody writes during the sign-in', async () => {
  const { phone, session, chat, write, leave, texts } = await startAway();
  phone.root.connectManager.disableZukConnectionMode();
  leave();
  write('Hello', AL);
  write('Are you there?');
  // This message arrives over the pipe as part of the sign-in, before the history can have been
  // asked for. It is in the history, too, but must be shown once.
  session.welcome(() => [line('AddIM', chat.id, '', BO, 'Bo', AL, 'Are you there?', false)]);
  await seconds(60);
  expect(texts()).toEqual(['IM Are you there?', 'IM Hello']);
});

test('the connection breaks again before the phone has got what was written, and somebody writes on', async () => {
  const { session, display, write, leave, breakAgain, texts } = await startAway();
  // Questions about the history get no reply at all, so the phone still waits for one when the
  // connection breaks again.
  session.answer('display', (command, reply) => {
    if (command.fields['display'] !== 'history') display(command, reply);
  });
  leave();
  write('Hello', AL);
  await seconds(20);
  write('Are you there?');
  await seconds(1);
  session.answer('display', display);
  await breakAgain();
  await breakAgain();
  // The live message is newer than the missed `Hello`. The phone has to remember that its question
  // was never answered, and must not ask only for what came after the newest message it has.
  expect(texts()).toEqual(['IM Are you there?', 'IM Hello']);
});

test('whoever leaves a conversation before the phone has got what was written there sees no more of it', async () => {
  const { phone, chat, session, display, write, leave, texts } = await startAway();
  // The text takes 20 seconds to arrive. He closes the messages before that, and the answer then
  // finds a conversation that he has left.
  session.answer('display', (command, reply) => {
    setTimeout(() => display(command, reply), command.fields['output'] === 'text' ? 20_000 : 0);
  });
  leave();
  write('Hello', AL);
  await seconds(20);
  phone.root.startedManager('communicationManager')?.closeIMSession(chat.id);
  await seconds(30);
  expect(texts()).toEqual([]);
});
