/*
 * Drives the communication manager of a signed-in user, "al", against a simulated company, and
 * checks what the host hears of his calls. Most steps act through the company's server
 * (`company.calls.act`, `company.conversations.change`), through the softphone or through events
 * of the cellular line, and the news then takes its way through the audio machine and its entry
 * actions to the host. `about` adds the helpers that several tests share. Reading `events()` also
 * empties it, so a bare call to it marks the point from which a test begins to listen. Time has to
 * pass through `seconds` before the outcome of a step can be read.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { startCalling } from '../../../../../dev/testing/calling';
import { type SignedIn, type StartOptions, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { pyxCompany, pyxSoftphoneCompany } from '../../../../../dev/testing/routing';
import { plugIn, startWithSoftphone } from '../../../../../dev/testing/softphone';
import type { CCommunicationManager } from '..';
import { CLocalSIPConversationContext } from '../records';

/**
 * They are reached at the numbers 5000, 5001 and 5002, in this order. The devices "desk2" and
 * "desk3" belong to Bo and Cy.
 */
const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'] as const;

/** What the tests look at, about "al". */
function about({ root, company, events }: SignedIn) {
  const manager = root.communicationManager as CCommunicationManager;
  /** What the host hears of a step: the call states by name, and other events that are asked for. */
  const told = async (step: () => unknown, ...names: string[]) => {
    // Throws away what was told before the step, so that the result belongs to this step alone.
    events();
    step();
    // The step itself isn't awaited. This second is what lets the server's news come in and reach
    // the host.
    await seconds(1);
    // An event that carries a call state counts as that state, even if its name is asked for. So
    // the end of a call, asked for with "updateMedia", gives "updateMedia" for the event without a
    // state and "Idle" for the one with it.
    return events().flatMap(([event, info]) => {
      const name = event.replace('onComMg_', '');
      const { callState } = info as { callState?: string };
      return callState ? [callState] : names.includes(name) ? [name] : [];
    });
  };
  /** He asks for a call, as the session server places it. */
  const ask = (id: string, ...called: string[]) => {
    const { call } = manager.library.conversations.add(id);
    const phone = company.people.hire('al').devices[0]?.id;
    // The user comes first and alone has a phone, because the server calls him before the others.
    // `onWaitMakeCallRinging` takes the second recipient for the called party.
    const recipients = [AL, ...called].map((userid, index) => {
      return { user: { userid, alias: '' }, type: ['audio'], leader: true, ...(!index && { phone }) };
    });
    // The machine has to be in "WaitMakeCallRinging" before the server answers the request below:
    // `ev_makeCallRinging` changes nothing in "Idle", and the call would not go on from there.
    manager.needConversationContext(id).audioFsm.ev_makeCall(recipients);
    call.makeCall(recipients);
    return manager.needConversationContext(id);
  };
  const callFrom = (login: string, deviceId: string) =>
    company.calls.act(login, 'makeCall', { deviceId, callee: '5000' });
  const contexts = () => Object.values(manager.conversationContexts);
  return { manager, told, ask, callFrom, contexts };
}

async function startAtDesk(options: StartOptions = {}) {
  const phone = await startSignedIn('communicationManager', options);
  return { ...phone, ...about(phone) };
}

/**
 * Other than `startAtDesk`, this gives the user a softphone and connects it to the company as his,
 * so that it takes part when the server calls him.
 */
async function startOnPhone() {
  const phone = await startWithSoftphone('communicationManager');
  plugIn(phone.softphone, phone.company, 'al');
  return { ...phone, ...about(phone) };
}

test('the server first calls whoever asks for a call, and his phone answers for him', async () => {
  const { told, ask, softphone, company, contexts } = await startOnPhone();
  // The invitation is asked for so that its absence counts: the server's call to his own phone
  // must not be shown as somebody calling him.
  expect(await told(() => ask('c1', BO), 'newCommunication', 'audioMediaInvitation')).toEqual([
    'newCommunication',
    'Dialing',
    'Calling',
    'Conversation',
  ]);
  // Nobody has told the softphone to answer. The command comes from the manager, which recognises
  // the session as the one it has been waiting for.
  expect(softphone.commands()).toEqual([['AcceptCall', 'sip1']]);
  expect(await told(() => company.calls.act('bo', 'dropMe'), 'updateMedia')).toEqual(['updateMedia', 'Idle']);
  expect(contexts()).toEqual([]);
});

test('a call that the server never begins ends, and leaves the messages open', async () => {
  const { told, ask, company, events, softphone } = await startOnPhone();
  // The server accepts the request but does nothing with it, so that the watchdog set by
  // `awaitSetup` is what ends the call.
  company.session.answer('control_call', (_command, reply) => reply.send(200));
  const [alone, written] = [ask('c1', BO), ask('c2', '5002')];
  // A message makes `im` true for "c2". `endSetup` then leaves that communication open, while
  // "c1", which has no messages, is closed.
  company.session.pushTo('al', 'AddIM', 'c2', '', CY, 'Cy Ek', AL, 'Hello', false, 1, 'text/plain');
  // The limit is 20 seconds. The events of the first 19 are dropped, at 19.9 nothing may have come
  // yet, and at 20.1 both calls have been given up.
  await seconds(19);
  events();
  await seconds(0.9);
  expect(events()).toEqual([]);
  await seconds(0.2);
  const cause = 'TIMEOUT_DUE_NO_RESPONSE_FROM_KORVANE';
  // The failure is told before the audio is dropped, so the host knows the cause when "Idle"
  // arrives. "c1" was called by user id and is still reported by number, because the party is
  // looked up when time runs out. The fourth event has no counterpart for "c2".
  expect(events()).toMatchObject([
    ['onComMg_dialingFailure', { callid: 'c1', calleeNumber: '5001', cause }],
    ['onComMg_updateMedia', { callId: 'c1', mediasStatus: { audio: false, im: false }, localSipUsed: false }],
    ['onComMg_updateCallMediaState', { callId: 'c1', callState: 'Idle' }],
    ['onComMg_closeCommunication', { callId: 'c1', nbParticipantsLess: 0 }],
    ['onComMg_dialingFailure', { callid: 'c2', calleeNumber: '5002', cause }],
    ['onComMg_updateMedia', { callId: 'c2', mediasStatus: { audio: false, im: true }, localSipUsed: false }],
    ['onComMg_updateCallMediaState', { callId: 'c2', callState: 'Idle' }],
  ]);
  expect([alone.audioFsm.current, written.audioFsm.current]).toEqual(['Idle', 'Idle']);
  expect(await told(() => seconds(60))).toEqual([]);

  // When a colleague calls him from the same conversation he is asked: his phone answers only what he has asked for.
  const ring = () =>
    company.conversations.change(() => {
      // The call begins in the conversation whose setup has just failed, so a request left over
      // from it would make the phone answer by itself.
      const call = company.conversations.begin(BO, 'c1');
      company.calls.open(call);
      company.calls.invite(call, BO, BO).state = 'ACTIVE';
      company.calls.invite(call, AL, BO);
    });
  expect(await told(ring, 'audioMediaInvitation')).toContain('audioMediaInvitation');
  // The empty list of commands shows that nothing was accepted for him: the machine waits in
  // "IncomingRing" for his own answer.
  expect([alone.audioFsm.current, softphone.commands()]).toEqual(['IncomingRing', []]);
});

test('a cellular call is the line of a call that rings, unless somebody speaks on it', async () => {
  const { manager, root, told, callFrom, contexts, company } = await startAtDesk();
  const cellular = (state: 'incoming' | 'connected' | 'disconnected') =>
    root.nativeInterface.dispatch('onNativeInterface_GSMEvent', [{ state, number: '030' }]);
  // Somebody is speaking on the cellular line once it is connected, so the server's call that
  // follows must be a different one.
  cellular('incoming');
  cellular('connected');
  const gsmId = manager.gsmContext?.gsmId;
  expect(await told(() => callFrom('bo', 'desk2'), 'audioMediaInvitation')).toEqual([]);
  // The link has two ends, the line's `callId` and the context's `gsmId`, and neither may be set.
  expect([manager.gsmContext?.callId, contexts()[0]?.gsmId]).toEqual([undefined, undefined]);
  company.calls.act('bo', 'dropMe');
  await seconds(1);
  // The end of the server's call must leave the line as it was, since the two were not joined.
  expect(manager.gsmContext?.gsmId).toBe(gsmId);
  cellular('disconnected');

  // This time the line still rings when the server's call comes in, so both are taken for one call
  // and each end names the other.
  cellular('incoming');
  expect(await told(() => callFrom('bo', 'desk2'), 'audioMediaInvitation')).toEqual(['audioMediaInvitation']);
  expect([manager.gsmContext?.callId, contexts()[0]?.gsmId]).toEqual([contexts()[0]?.id, manager.gsmContext?.gsmId]);
});

test.each(['his phone', 'a PYX phone'])(
  'a call that rings on %s and on his mobile is one call, on whichever he answers',
  async (kind) => {
    const company = kind === 'his phone' ? new Company() : pyxSoftphoneCompany();
    const { devices } = company.people.hire('al');
    // `followAnswer` joins the cellular line to the call when the answering device is the user's
    // mobile, so he needs one with the id "7000". The PYX company gets none added here.
    if (kind === 'his phone') devices.push({ type: 'MOBILE', id: '7000', label: '', subType: '' });
    const { manager, root, callFrom, events } = await startCalling({ company });
    const cellular = (state: 'incoming' | 'connected' | 'disconnected') =>
      root.nativeInterface.dispatch('onNativeInterface_GSMEvent', [{ state, number: '5001' }]);
    /** What the host hears of the server's call. */
    const answer = async (deviceId?: string) => {
      const callId = await callFrom('bo');
      cellular('incoming');
      // Noted while the line rings, to be compared later with the id that the host is given for
      // the answered call.
      const gsmId = manager.gsmContext?.gsmId;
      // With a device he answers on the mobile and the line is connected. Without one the line
      // falls silent, and the call is answered on the softphone.
      cellular(deviceId ? 'connected' : 'disconnected');
      events();
      // The server tells of the answer before the softphone falls silent.
      company.calls.act('al', 'answer', { deviceId });
      await seconds(1);
      const opened = events().flatMap(([name, info]) => (name === 'onComMg_callMediaOpened' ? [info] : []));
      company.calls.act('bo', 'dropMe');
      await seconds(1);
      // After an answer on the mobile the line is still connected. It has to end here, or the
      // second run would begin with somebody speaking on it.
      cellular('disconnected');
      return { callId, gsmId, opened };
    };
    // The same manager serves both runs, so the second also shows that nothing of the cellular
    // line sticks to the next call.
    const { callId, gsmId, opened } = await answer('7000');
    expect(opened).toMatchObject([{ callId, gsmId, localGSMUsed: true, localSipUsed: false }]);
    expect((await answer()).opened).toMatchObject([{ localGSMUsed: false, localSipUsed: true }]);
  },
);

test('the notice of the cellular line goes when the exchange tells before the phone that he has answered there', async () => {
  const { manager, root, callFrom, company, events } = await startCalling({ company: pyxSoftphoneCompany() });
  const cellular = (state: 'incoming' | 'connected') =>
    root.nativeInterface.dispatch('onNativeInterface_GSMEvent', [{ state, number: '5001' }]);
  await callFrom('bo');
  events();
  cellular('incoming');
  const gsmId = manager.gsmContext?.gsmId;
  // The line has a notice of its own, under its own id, which is the one that has to go later.
  expect(events()).toMatchObject([['onComMg_audioMediaInvitation', { gsmId }]]);
  // The server's news comes first: at this point the line is still shown and not connected, which
  // is the case in which `followAnswer` closes its notice before it carries the line over to the
  // call.
  company.calls.act('al', 'answer', { deviceId: '7000' });
  await seconds(0.1);
  cellular('connected');
  expect(events()).toContainEqual(['onComMg_closeInvitation', { callId: '', sipSessionId: '', gsmId }]);
});

// The wording picks the case: "PYX" chooses the company, and "hold" puts the call on hold before
// the server's news arrives.
test.each([
  ['his phone', ['Conversation', 'Conversation', 'Conversation']],
  ['his phone, and put on hold,', ['Conversation', 'Hold', 'Hold', 'Hold']],
  ['a PYX phone', ['Conversation', 'Conversation', 'Conversation']],
])(
  'a call dialled on %s rings no more once it is answered, however late the server tells of it',
  async (how, states) => {
    const company = how.includes('PYX') ? pyxSoftphoneCompany() : new Company();
    const { manager, delayNews, softphone, events } = await startCalling({ company });
    // The server's news is held back, so the softphone knows of the answer before the manager
    // hears that the call rings. Without `answeredState` the host would go back from
    // "Conversation" to "Calling".
    delayNews(2);
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5001' }, 'r1');
    await seconds(0.5);
    // It goes on to another phone of Bo's: the server tells twice that it rings.
    const [call] = company.conversations.all.values();
    company.conversations.change(() => Object.assign(call?.legOf(BO, 'audio') ?? {}, { deviceId: 'mobile2' }));
    await seconds(0.1);
    company.calls.act('bo', 'answer');
    await seconds(0.1);
    // The session is then held when the late ringing is told, and `answeredState` has to give
    // "Hold" instead of "Conversation".
    if (how.includes('hold')) softphone.onCommand('HoldCall', 'sip1');
    // Long enough for all the delayed news, the ringing as well as the answer, to have come in.
    await seconds(5);
    const told = events().flatMap(([, info]) => {
      const { callState, sipSessionId } = info as { callState?: string; sipSessionId?: string };
      return callState ? [{ callState, sipSessionId }] : [];
    });
    expect(told.map(({ callState }) => callState)).toEqual(states);
    // The session that the host shows already is that of the server's call.
    expect(told[1]?.sipSessionId).toBe('sip1');
  },
);

test('on the desktop the host hears that a call is dialled before it rings', async () => {
  // This front end is told of dialled calls. `goOnWithSetup` therefore sends "DialingDone" where
  // the softphone test above gets "Calling".
  const { told, ask, company } = await startAtDesk({ frontEnd: { zukAccess: 'ui_qt', managersToStart: [] } });
  expect(await told(() => ask('c1', BO))).toEqual(['Dialing', 'DialingDone']);
  // There is no softphone to answer for him, so he takes up his own phone first, and the called
  // party rings after that.
  expect(await told(() => company.calls.act('al', 'answer'))).toEqual(['Calling', 'Conversation']);
});

test('who is sent on hears that it rings there', async () => {
  const { told, callFrom, company } = await startAtDesk();
  callFrom('bo', 'desk2');
  await seconds(1);
  company.calls.act('al', 'answer');
  company.calls.act('bo', 'hold');
  await seconds(1);
  // He was talking, and goes back to "Calling" while Cy's phone rings.
  expect(await told(() => company.calls.act('bo', 'blindTransfer', { transferTo: '5002' }))).toEqual(['Calling']);
  expect(await told(() => company.calls.act('cy', 'answer'))).toEqual(['Conversation']);

  // A colleague connects the user, whose call she holds, with somebody whom she calls.
  company.calls.act('cy', 'hold');
  company.calls.act('cy', 'makeCall', { deviceId: 'desk3', callee: '5001' });
  await seconds(1);
  // His call with Cy ends and he is put into the one she has begun with Bo, whose phone still
  // rings: hence "Idle" first, and then "Calling".
  expect(await told(() => company.calls.act('cy', 'transfer'))).toEqual(['Idle', 'Calling']);
  expect(await told(() => company.calls.act('bo', 'answer'))).toEqual(['Conversation']);
});

test('who is taken into a conference with a call that he has dialled on his softphone hears that it rings there', async () => {
  const { manager, company, events } = await startCalling();
  manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5001' }, 'r1');
  for (const action of ['', 'answer', 'hold']) {
    company.calls.act('bo', action);
    await seconds(1);
  }
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
  await seconds(1);
  events();
  company.calls.act('bo', 'merge');
  await seconds(1);
  const states = events().flatMap(([, info]) => (info as { callState?: string }).callState ?? []);
  // The softphone's session was dialled and has long been answered, which by itself would give
  // "Conversation". `answeredState` makes an exception for somebody who has moved to another call.
  // What follows these two states is left open.
  expect(states.slice(0, 2)).toEqual(['Idle', 'Calling']);
});

test('who is sent on in a call that he has dialled on his softphone hears that it rings there', async () => {
  const { manager, company, softphone, events } = await startCalling();
  manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5001' }, 'r1');
  for (const action of ['', 'answer', 'hold']) {
    company.calls.act('bo', action);
    await seconds(1);
  }
  // He stays connected there.
  softphone.play = () => {};
  company.calls.act('bo', 'blindTransfer', { transferTo: '5002' });
  await seconds(1);
  const states = events().flatMap(([, info]) => (info as { callState?: string }).callState ?? []);
  // Bo had put him on hold, so "Hold" is the last state before the transfer. The session lives on,
  // and the host must still hear that the next phone rings.
  expect(states.slice(-2)).toEqual(['Hold', 'Calling']);
});

test('a call that has begun before the user signs in is shown with whom he talks', async () => {
  const { company } = await startAtDesk({ login: 'bo' });
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  company.calls.act('al', 'answer');
  // Al signs in to the company in which the call is already running. His machine goes straight
  // from "Idle" to "Conversation", where `showRunningCall` has to find out who the other one is.
  const { events } = await startSignedIn('communicationManager', { company });
  const opened = events().flatMap(([name, info]) => (name === 'onComMg_callMediaOpened' ? [info] : []));
  expect(opened).toMatchObject([{ callState: 'Conversation', remotePartyInfo: { userid: BO } }]);
});

test('the notice of a call on the desk phone waits for the softphone only where calls are sent to it', async () => {
  const phone = await startWithSoftphone('communicationManager');
  const { manager, told, callFrom } = about(phone);
  const { devices = [] } = manager.me.local;
  const softphone = devices.find(({ type }) => type === 'SOFTPHONE');
  // Without this `ringsElsewhere` is false whatever the route, and the notice would wait in both
  // rounds.
  manager.isRCCActivated = true;
  for (const isSelectedRoute of [true, false]) {
    // The softphone isn't connected to the company here and stays silent. Where calls are sent to
    // it, the notice waits for a ring that doesn't come; otherwise it is shown at once.
    Object.assign(softphone ?? {}, { isSelectedRoute });
    const notices = await told(() => callFrom('bo', 'desk2'), 'audioMediaInvitation');
    expect(notices).toEqual(isSelectedRoute ? [] : ['audioMediaInvitation']);
    // Ends the call, so that the next round begins without one that still rings.
    phone.company.calls.act('bo', 'dropMe');
    await seconds(1);
  }
});

test('when a call ends, the host is shown anew what can be done with one that rings', async () => {
  const { told, callFrom, company } = await startOnPhone();
  callFrom('bo', 'desk2');
  await seconds(1);
  company.calls.act('al', 'answer');
  await seconds(1);
  const names = ['audioMediaInvitation', 'closeInvitation'];
  expect(await told(() => callFrom('cy', 'desk3'), ...names)).toEqual(['audioMediaInvitation']);
  // The call from Cy has had its notice already. It has to come again when the other call ends,
  // among the events that tell of that end.
  expect(await told(() => company.calls.act('bo', 'dropMe'), ...names)).toContain('audioMediaInvitation');
});

test('a session behind a call on the desk phone is shown if it lives on', async () => {
  const phone = await startWithSoftphone('communicationManager', { company: pyxCompany() });
  const { manager, events } = { ...phone, ...about(phone) };
  const begin = (id: string) => {
    manager.library.conversations.add(id);
    const context = manager.needConversationContext(id);
    // Written directly, so no entry action runs and the test sets up by hand what the context
    // would hold in a conversation.
    context.audioFsm.current = 'Conversation';
    context.mapOfDevicesStates['5000'] = 'ACTIVE';
    context.SIPSessionId = 'SIP_MdwSession_7';
    context.pyxCorrelation.realSIPSessionId = 's1';
    return context;
  };
  // Both calls refer to the same session "s1", so it may be shown only after the second has let go
  // of it.
  const contexts = ['c1', 'c2'].map(begin);
  const record = new CLocalSIPConversationContext('s1', 'u1', 'SIP_Connected');
  record.physicalSessionHiddenToUI = true;
  manager.sipContextsStorage['s1'] = record;
  for (const { audioFsm, pyxCorrelation } of contexts) {
    // In the second round 8 seconds have passed since the first call ended, more than the 7 after
    // which a freed session is shown. It is still hidden, because the other call uses it.
    await seconds(8);
    expect(record.physicalSessionHiddenToUI).toBe(true);
    events();
    audioFsm.ev_dropped();
    expect(pyxCorrelation.realSIPSessionId).toBeUndefined();
  }
  // Counted from the end of the second call: nothing is shown at 6.9 seconds, and the session is
  // there at 7.1.
  await seconds(6.9);
  const shown = () => events().some(([name]) => name === 'onComMg_sipSessionConnected');
  expect(shown()).toBe(false);
  await seconds(0.2);
  expect(shown()).toBe(true);
});
