/*
 * Runs whole calls against a simulated company and checks how `releaseCall` ends them at the
 * softphone, the exchange and the session server. A test sets up a call, disturbs one or more of
 * these roads, releases the call, lets time pass with `seconds` and then reads what was asked,
 * what the host heard and what is left. `asked` and `events` return what has gathered since they
 * were last read, so a bare call to either of them marks where the next check begins. Checks
 * without a wait after the release hold for what happens at once; those after a wait also cover
 * answers and repeats.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import type { Conversation } from '../../../../../dev/server/conversations';
import { Refusal } from '../../../../../dev/server/webServices';
import { startAtComputer, startCalling } from '../../../../../dev/testing/calling';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { place, pyxCompany } from '../../../../../dev/testing/routing';
import type { CCommunicationManager } from '..';

/** "bo" calls "al", who answers on his phone: in the softphone's session "sip1". */
async function startTalking(company = new Company()) {
  // The leg's id and reference are taken while the call still stands, since a release removes the
  // context they come from. Commands and events of the setup are read away before returning, so a
  // test's first reading starts at its own deeds.
  const phone = await startCalling({ company });
  const { manager, talkTo, asked, events } = phone;
  const callId = await talkTo('bo');
  const leg = manager.myAudio(callId);
  asked();
  events();
  return {
    ...phone,
    callId,
    context: manager.needConversationContext(callId),
    // Looked up anew at each use, because the server's conversation is only wanted by tests that
    // change it later.
    conversation: () => company.conversations.all.get(callId) as Conversation,
    legId: leg?.id,
    callRef: leg?.wuz_call_ref,
  };
}

test('a call on the phone ends on every road that carries it', async () => {
  const { manager, context, callId, callRef, legId, asked, company, events } = await startTalking();
  // Nothing has been awaited yet: the session id is cleared and the mark for the hang-up is set
  // within the call itself. The result is false because no messages would outlive the audio.
  expect(manager.releaseCall(callId, 'sip1')).toBe(false);
  expect([context.SIPSessionId, context.hangUpUsingTamsa]).toEqual([undefined, 'hangUpShouldBeDone']);
  await seconds(1);
  // The whole list is compared, so each road must be asked exactly once and in this order. A
  // repeated `dropMe` within the second would fail here.
  expect(asked()).toEqual(['softphone HangupCall sip1', `exchange dropMe ${callRef}`, `server drop ${legId}`]);
  expect([company.calls.callsOf('al'), manager.conversationContexts]).toEqual([[], {}]);
  // Answers that come after the call's end are no errors for the host.
  expect(events().filter(([name]) => name === 'onComMg_ErrorOccurred')).toEqual([]);
});

test('a call that the exchange has forgotten ends here', async () => {
  const { manager, context, callId, company, softphone } = await startTalking();
  // Every road is made useless: the softphone ignores commands, the exchange denies knowing the
  // call, and the session server says 200 but drops nothing. No event can end the call, so only
  // the manager's own decision is left.
  softphone.onCommand = () => {};
  context.audioFsm.current = 'Conversation';
  company.web.soap('ZukTelephony', 'dropMe', () => new Refusal('ERROR_SERVICE', 'Call Reference not found : call:1'));
  company.session.answer('control_call', (_command, reply) => reply.send(200));
  manager.releaseCall(callId);
  // The context has to survive 1.7 seconds and be gone at 2.0, which pins the moment of giving up
  // between the two. Changing that delay in the manager means changing both waits.
  await seconds(1.7);
  expect(manager.getConversationContext(callId)).toBe(context);
  await seconds(0.3);
  expect(manager.getConversationContext(callId)).toBeUndefined();
});

test('a call that the exchange has ended is over, though the event pipe has fallen silent', async () => {
  const { manager, callId, company, events } = await startTalking();
  // The server goes on working but its events no longer reach the user. The end must therefore be
  // found out by other means than a pushed event.
  for (const pipe of company.session.pipesOf('al')) pipe.write = () => {};
  manager.releaseCall(callId);
  await seconds(1);
  expect(manager.getConversationContext(callId)).toBeDefined();
  events();
  await seconds(1);
  expect(events().at(-1)).toEqual(['onComMg_closeCommunication', { callId, nbParticipantsLess: 0 }]);
});

test('a nomadic user leaves a call until it is gone, under whatever reference', async () => {
  const company = pyxCompany();
  company.routing.of('al').presentation = { destination: [place('HOME', '030', true)] };
  const { manager, callId, callRef, asked, softphone } = await startTalking(company);
  softphone.onCommand = () => {};
  company.session.answer('control_call', (_command, reply) => reply.send(200));
  const next = manager.library.conversations.add('c2');
  // Makes "c2" the continuation of the running call: `previousCallId` holds the reference under
  // which the exchange knew it before. The pushed leg then gives it the new reference "call:new".
  Object.assign(manager.getConversationContext('c2') ?? {}, { previousCallId: callRef });
  company.session.pushTo('al', 'UpdateCall', 'c2');
  const pairs = ['userid=al@example.com', 'statustype=answered', 'wuz_call_ref=call:new'];
  company.session.pushTo('al', 'UpdateCallLeg', 'c2', 'p', 'l', 'audio', ...pairs);
  await seconds(0.1);
  // Guards the setup: without this leg nothing would link "c2" to "call:new", and the check below
  // would fail for the wrong reason.
  expect(next.call.getMyLeg('audio')).toBeDefined();
  manager.releaseCall(callId);
  await seconds(1);
  const again = [`exchange dropMe ${callRef}`, 'exchange dropMe call:new'];
  // Seven commands within a second: first the old reference alone, then three rounds of old and
  // new, 1 + 3 × 2. The rounds go on because neither the softphone nor the session server ends the
  // call here.
  expect(asked().filter((text) => text.startsWith('exchange'))).toEqual([again[0], ...again, ...again, ...again]);
});

test('messages that nobody has used close with the call', async () => {
  const { manager, context, callId, company, asked, conversation } = await startTalking();
  const messages = conversation();
  const open = () =>
    company.conversations.change(() => {
      // Only the user himself gets a leg for messages, and nobody writes anything, so the
      // conversation holds no message worth keeping.
      const leg = { type: 'im', userid: 'al@example.com', creator: 'al@example.com', state: 'ACTIVE' } as const;
      return company.conversations.addLeg(messages, leg).id;
    });
  const leg = open();
  await seconds(0.1);
  context.mediasStatus.im = true;
  const { mediasStatus } = context;
  // The same object is switched between two releases with no wait in between, so only
  // `presentation` differs. While something is presented the result is false; with messages alone
  // it is true.
  mediasStatus.presentation = true;
  expect(manager.releaseCall(callId)).toBe(false);
  mediasStatus.presentation = false;
  expect(manager.releaseCall(callId)).toBe(true);
  asked();
  await seconds(1);
  // Two releases were made, yet the unused leg may be dropped only once.
  expect(asked().filter((text) => text === `server drop ${leg}`)).toHaveLength(1);
});

test('what comes right after a call stays: a message, and the next call', async () => {
  const phone = await startCalling();
  const { manager, company, events } = phone;
  const [al, bo] = ['al@example.com', 'bo@example.com'];
  company.conversations.change(() => {
    const messages = company.conversations.begin(al, 'c1');
    for (const userid of [al, bo]) {
      company.conversations.addLeg(messages, { type: 'im', userid, creator: al, state: 'ACTIVE', isLeader: true });
    }
  });
  // Used twice on the same conversation "c1", so the second call meets whatever timers and marks
  // the first one's release has left behind.
  const talk = async () => {
    await seconds(0.3);
    manager.addAudioMedia({ callId: 'c1' });
    await seconds(0.3);
    company.calls.act('bo', 'answer');
    await seconds(0.3);
  };
  await talk();
  // The other party hangs up at the same moment.
  const unknown = new Refusal('ERROR_SERVICE', 'Call Reference not found : call:1');
  company.web.soap('ZukTelephony', 'dropMe', () => unknown);
  expect(manager.releaseCall('c1')).toBe(true);
  // Pushed without a wait after the release, so the message arrives while the call is still being
  // ended. It must keep the messages open although the user has just left.
  company.session.pushTo('al', 'AddIM', 'c1', '', bo, 'Bo', al, 'One more thing', false, 7, 'text/plain');
  await seconds(0.6);
  expect(manager.getConversationContext('c1')?.mediasStatus.im).toBe(true);
  await talk();
  events();
  // A call unknown to the exchange is given up within two seconds of its release. The next call is
  // up after 0.6 + 0.9 = 1.5 seconds, so a leftover timer would strike half a second into this
  // wait.
  await seconds(3);
  expect(manager.getConversationContext('c1')?.audioFsm.current).toBe('Conversation');
  expect(events()).toEqual([]);
});

test('at a desk phone of its own kind a call is known by the reference of the exchange', async () => {
  const frontEnd = { zukAccess: 'ui_entry', managersToStart: [] };
  const { root, company, events } = await startSignedIn('communicationManager', { company: pyxCompany(), frontEnd });
  const manager = root.communicationManager as CCommunicationManager;
  vi.spyOn(manager.library.zukProtocol, 'isKVserverVersionSuperiorOrEqualToVersion11').mockReturnValue(false);
  manager.me.local.dialFrom = '5000';
  manager.setDialFromMode(true);
  const place = async () => {
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5001' }, 'r1');
    await seconds(1);
    const { callRef } = company.calls.callsOf('al')[0] ?? {};
    // `placed` announces the dialling with a successor's id, a conversation's id or the bare
    // reference, in that order. Here the call is named by reference, so `callId` must equal
    // `callRef`.
    const names = events().flatMap(([name, info]) => (name.includes('3Pcc') ? [info] : []));
    expect(names).toEqual([{ requestId: 'r1', dialingDevice: '5000', callId: callRef }]);
    return callRef;
  };
  manager.releaseCall(await place());
  expect(events()).toEqual([]);
  await seconds(1);
  expect(company.calls.callsOf('al')).toEqual([]);

  // Once the server has told of the call, it can also be named by its conversation's id.
  await place();
  const [callId] = Object.keys(manager.conversationContexts);
  manager.releaseCall(callId);
  await seconds(1);
  expect(company.calls.callsOf('al')).toEqual([]);
});

test('a call that has no id yet is remembered until it shows, and whoever names none is told so', async () => {
  const { manager, events, asked } = await startTalking();
  const closed = (info: object) => ['onComMg_closeCommunication', { nbParticipantsLess: 0, ...info }];
  // The last two arguments differ: "r2" belongs to this release, while "r1" is the request that
  // created the call. With no other name known, "r1" is kept as closing and no server is asked.
  manager.releaseCall(undefined, undefined, 'r2', 'r1');
  expect([manager.isClosing('r1'), asked()]).toEqual([true, []]);
  manager.releaseCall(undefined, 'sip7', 'r3');
  manager.releaseCall('c7', 'sip8', 'r4');
  expect(asked()).toEqual(['softphone HangupCall sip7', 'softphone HangupCall sip8']);
  // One name is reported for each call, and the call's id goes before the session's: for "c7" with
  // "sip8" only `callId` appears.
  expect(events()).toEqual([
    closed({ requestIdUsedDuringCallCreation: 'r1' }),
    closed({ sipSessionId: 'sip7' }),
    closed({ callId: 'c7' }),
  ]);
  manager.releaseCall(undefined, undefined, 'r5');
  const error = { labelKey: 'GLOBAL_PARAMETER_ERROR', requestId: 'r5', calledApi: 'releaseCall' };
  expect(events()).toMatchObject([['onComMg_ErrorOccurred', error]]);
});

test('a call that the server is still placing is over for the host at once', async () => {
  const { manager, events } = await startTalking();
  manager.library.conversations.add('c2');
  const context = manager.getConversationContext('c2');
  Object.assign(context?.audioFsm ?? {}, { current: 'WaitMakeCallRinging' });
  Object.assign(context ?? {}, { SIPSessionId: 'NotYetDefined' });
  manager.releaseCall('c2');
  const closed = { callId: 'c2', nbParticipantsLess: 0, sipSessionId: 'NotYetDefined' };
  expect([events(), manager.isClosing('c2')]).toEqual([[['onComMg_closeCommunication', closed]], true]);
});

test.each(['before', 'after'])('the user hangs up %s the softphone has begun to dial', async (when) => {
  const { manager, events, company, root } = await startTalking();
  // The first call has to be gone, or its contexts would still fill the stores that must be empty
  // at the end.
  company.calls.act('bo', 'dropMe');
  await seconds(1);
  const softphone = root.startedManager('localSipManager');
  if (when === 'after') softphone?.MakeAudioCall('sip:5002@uc.example.com', 'r1');
  manager.releaseCall(undefined, undefined, 'r2', 'r1');
  if (when === 'before') softphone?.MakeAudioCall('sip:5002@uc.example.com', 'r1');
  await seconds(1);
  expect([company.calls.callsOf('cy'), manager.sipContextsStorage, manager.postConversationContexts]).toEqual([
    [],
    {},
    {},
  ]);
  expect(events()).toContainEqual([
    'onComMg_closeCommunication',
    { nbParticipantsLess: 0, requestIdUsedDuringCallCreation: 'r1' },
  ]);
});

test.each([
  ['', 0],
  ['', 1],
  ['desk1', 0],
  ['desk1', 1],
])('a request id that is used again names the new call (from "%s", given up after %i s)', async (dialFrom, delay) => {
  const { manager, company } = await startCalling();
  const call = (numberToCall: string) => manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall }, 'r1');
  manager.setDialFromMode(true);
  manager.me.local.dialFrom = dialFrom;
  call('5001');
  await seconds(1);
  company.calls.act('bo', 'answer');
  await seconds(1);
  call('5002');
  await seconds(delay);
  manager.releaseCall(undefined, undefined, undefined, 'r1');
  // When the exchange answers only after the release, `placed` learns from `endClosing` that the
  // call is unwanted and has it dropped by `giveUp`. That repeats up to 1.5 seconds later, well
  // within this wait.
  await seconds(5);
  expect(['bo', 'cy'].map((login) => company.calls.callsOf(login).length)).toEqual([1, 0]);
});

test('without a connection the call ends on the phone, and at the server once it is back', async () => {
  const { manager, context, callId, company, asked, events } = await startTalking();
  company.reachable = false;
  await seconds(1);
  asked();
  events();
  manager.releaseCall(callId);
  expect(events()).toEqual([['onComMg_closeCommunication', { callId, nbParticipantsLess: 0 }]]);
  // The mark differs from the one set with a connection, "hangUpShouldBeDone": here no server
  // could be told.
  expect([asked(), context.hangUpUsingTamsa]).toEqual([['softphone HangupCall sip1'], 'HangUpMustBeDone']);
});

test('the notice of a call that he hangs up without a connection goes before the call', async () => {
  const { manager, callFrom, company, events } = await startCalling();
  const callId = await callFrom('bo');
  company.reachable = false;
  await seconds(1);
  events();
  manager.releaseCall(callId);
  expect(events().map(([name]) => name)).toEqual(['onComMg_closeInvitation', 'onComMg_closeCommunication']);
});

test('behind a call of the desk phone the microphone closes, though the exchange hears of nothing', async () => {
  const { manager, talkTo, company, told, root } = await startAtComputer('NOMADIC_SIP');
  const hangUp = (callId: string) => told(() => manager.releaseCall(callId), 10);
  const isConnected = vi.spyOn(root.connectManager, 'isQadConnected').mockReturnValue(false);
  // The exchange hears that he hangs up, and ends the session with its last call.
  const asked = await hangUp(await talkTo('bo'));
  expect([asked[0]?.split(' ')[1], asked.join().includes('softphone')]).toEqual(['dropMe', false]);
  isConnected.mockRestore();

  const only = await talkTo('bo');
  company.reachable = false;
  expect(await hangUp(only)).toEqual(['softphone HangupCall sip2']);
  company.reachable = true;
  await seconds(60);
  // With two calls the session ends after the second one. By then the break is known, and the exchange isn't asked.
  const [first, second] = [await talkTo('bo'), await talkTo('cy', '5000')];
  company.reachable = false;
  // Both calls speak through one softphone session, so hanging it up with the first would silence
  // the second.
  expect(await hangUp(first)).toEqual([]);
  const state = vi.spyOn(root.connectManager, 'zukConnectionState', 'get').mockReturnValue('reconnecting');
  expect(await hangUp(second)).toEqual(['softphone HangupCall sip3']);
  state.mockRestore();
  company.reachable = true;
  await seconds(60);
  expect([company.calls.callsOf('al'), manager.conversationContexts]).toEqual([[], {}]);
});

test.each(['hangs up', 'declines'])('what he %s during a break is over when it ends', async (deed) => {
  const { manager, talkTo, callFrom, company, events } = await startAtComputer('NOMADIC_SIP');
  const going = await talkTo('cy');
  const callId = deed === 'declines' ? await callFrom('bo') : await talkTo('bo', '5000');
  company.reachable = false;
  await seconds(5);
  if (deed === 'declines') manager.declineCall(callId);
  else manager.releaseCall(callId);
  await seconds(5);
  events();
  company.reachable = true;
  await seconds(60);
  expect(Object.keys(manager.conversationContexts)).toEqual([going]);
  // Cutting "closeInv" out turns "onComMg_closeInvitation" into "onComMg_itation", which no longer
  // matches. Notices that close are thus let through, and only those that would show the finished
  // call again are counted.
  const shown = events().filter(([name]) => /Invitation$|MediaOpened|newComm/.test(name.replace('closeInv', '')));
  expect([company.calls.callsOf('bo'), shown]).toEqual([[], []]);
});

test('a later call in the same conversation goes on, though the exchange has not said that the last one is over', async () => {
  const { manager, talkTo, company, asked } = await startAtComputer('NOMADIC_SIP');
  const callId = await talkTo('bo');
  const [al, bo] = ['al@example.com', 'bo@example.com'];
  const begin = async (type: 'im' | 'audio') => {
    const { conversations } = company;
    conversations.change(() => {
      const conversation = conversations.begin(bo, callId);
      for (const userid of [al, bo]) {
        const deviceId = userid === al && type === 'audio' ? '5000' : undefined;
        conversations.addLeg(conversation, { type, userid, creator: bo, state: 'ACTIVE', deviceId });
      }
    });
    await seconds(1);
  };
  await begin('im');
  company.session.pushTo('al', 'AddIM', callId, '', bo, 'Bo', al, 'Hello', false, 7, 'text/plain');
  await seconds(1);
  // Set before the release, so that the exchange's answer is cut off after three seconds and never
  // confirms the end.
  company.route('/api/services/ZukTelephony', (_request, reply) => void setTimeout(reply.cut, 3000));
  manager.releaseCall(callId);
  await seconds(1);
  expect(company.calls.callsOf('al')).toEqual([]);
  await begin('audio');
  asked();
  await seconds(30);
  // A late hang-up of the softphone would take the voice from the new call, which runs on the same
  // desk phone.
  expect(asked().filter((line) => line.startsWith('softphone'))).toEqual([]);
  expect(manager.getConversationContext(callId)?.audioFsm.current).toBe('Conversation');
});

test("the softphone's own call goes on when he hangs up one of his desk phone that no server can hear of", async () => {
  const { manager, talkTo, company, told, softphone } = await startCalling({ company: pyxCompany(), plug: () => {} });
  softphone.begin({ id: 'sip9', state: 'DIALING', party: '+49301234567' });
  softphone.change('sip9', 'ACTIVE');
  const callId = await talkTo('bo', '5000');
  company.reachable = false;
  // Not even "sip9" may be hung up: that session carries another call than the one released.
  expect(await told(() => manager.releaseCall(callId), 30)).toEqual([]);
});

test.each([false, true])(
  'a conference stays in sight in which the user shares his screen (break: %s)',
  async (isBroken) => {
    const company = new Company();
    const { id: callId } = company.conferences.add({ owner: 'al@example.com' });
    const { manager, root, events } = await startCalling({ company });
    manager.joinMeetingWithAudio(callId);
    await seconds(3);
    manager.closeIMSession(callId);
    root.startedManager('sharingManager')?.openSession({ callId }, 's1');
    await seconds(1);
    events();
    company.reachable = !isBroken;
    // Without a break the second request finds nothing to hang up.
    for (let count = 0; count < 2; count++) {
      manager.releaseCall(callId);
      await seconds(3);
    }
    company.reachable = true;
    await seconds(60);
    // The shared screen alone keeps the conference, so the host hears of changed media and not of
    // a closed call.
    expect(company.conversations.all.get(callId)?.of('appshare')).toHaveLength(1);
    const heard = events().map(([name]) => name);
    expect(heard).toContain('onComMg_updateMedia');
    expect(heard).not.toContain('onComMg_closeCommunication');
  },
);

test.each<[string, (company: Company) => void, string[]]>([
  ['neither server hears of', (company) => (company.reachable = false), ['GLOBAL_QAD_DISCONNECT_ERROR']],
  ['only the exchange hears of', ({ session }) => session.answer('control_call', (_command, reply) => reply.cut()), []],
  [
    'only the session server hears of',
    ({ web }) => web.soap('ZukTelephony', 'dropMe', () => new Refusal('ERROR_SERVICE', 'Busy')),
    [],
  ],
])('an end of a desk phone call that %s', async (_name, change, expected) => {
  const { manager, talkTo, told, company } = await startCalling();
  const callId = await talkTo('bo', 'desk1');
  change(company);
  const heard = await told(() => manager.releaseCall(callId, undefined, 'r1'), 20);
  expect(heard.filter((line) => line.startsWith('ErrorOccurred'))).toEqual(
    expected.map((key) => `ErrorOccurred r1 ${key}`),
  );
  // `expected` serves twice: one error goes with one call still standing at the exchange, and no
  // error with none. Either server is enough to end the call.
  expect(company.calls.callsOf('al')).toHaveLength(expected.length);
});
