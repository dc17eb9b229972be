/*
 * Plays the phone's cellular events together with calls on a simulated company server, and checks
 * what the host shows. A call on the mobile can reach the middleware twice, from the phone as a
 * GSM event and from the server as a call, in either order, so several tests run both orders.
 * `listen` gives the events that follow one GSM event, while `startWithMobile` adds all events up
 * to the calls that are shown and that ring. The first three tests compare events, the later ones
 * these sums.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { startCalling } from '../../../../../dev/testing/calling';
import { logIn, type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { plugIn, startWithSoftphone } from '../../../../../dev/testing/softphone';

/** What the host has heard since the last look, by the events' short names. */
function listen({ events, root }: SignedIn) {
  // Sends one GSM event and reads the host's events at once, so anything told since the last look
  // is in the result too. 'onComMg_closeInvitation' comes out as 'closeInvitation'.
  return (state: 'incoming' | 'connected' | 'disconnected', number = '') => {
    root.nativeInterface.dispatch('onNativeInterface_GSMEvent', [{ state, number }]);
    return events().map(([name, info]) => [name.replace('onComMg_', ''), info]);
  };
}

test('a private call rings, is spoken in and ends, and the server has no part in it', async () => {
  const phone = await startSignedIn('communicationManager');
  phone.events();
  const tell = listen(phone);
  const [[name, invitation]] = tell('incoming', '0701') as [[string, { gsmId: number }]];
  // The id is made when the call begins, so it is taken from the invitation. The later events must
  // carry the same one.
  const { gsmId } = invitation;
  expect([name, invitation]).toEqual([
    'audioMediaInvitation',
    {
      callerInfo: expect.objectContaining({
        phoneNumber: '0701',
        nickname: '0701',
        type: 'UNKNOWN',
        isAnonymous: false,
      }),
      capabilities: expect.objectContaining({ ableToAnswer: true, ableToReject: true, devicesInService: [] }),
      participants: [],
      gsmId,
    },
  ]);
  const remotePartyInfo = expect.objectContaining({ phoneNumber: '0701' });
  // toEqual checks the order as well: both participants come first, then the invitation closes,
  // and only then the call opens.
  const connected = [
    ['addParticipant', { gsmId, newParticipantInfo: remotePartyInfo }],
    ['addParticipant', { gsmId, newParticipantInfo: expect.objectContaining({ userid: 'al@example.com' }) }],
    ['closeInvitation', { callId: '', sipSessionId: '', gsmId }],
    ['callMediaOpened', { callState: 'Conversation', remotePartyInfo, localSipUsed: false, localGSMUsed: true, gsmId }],
  ];
  expect(tell('connected')).toEqual(connected);
  expect(tell('disconnected')).toEqual([
    ['closeInvitation', { callId: '', sipSessionId: '', gsmId }],
    ['closeCommunication', { callId: '', nbParticipantsLess: 0, gsmId }],
  ]);
  // The first end has cleared the cellular call, so a repeated one finds nothing to close.
  expect(tell('disconnected')).toEqual([]);
});

test('a call that rings on the cellular line too goes on ringing on the softphone', async () => {
  const phone = await startWithSoftphone('communicationManager');
  plugIn(phone.softphone, phone.company, 'al');
  const tell = listen(phone);
  // The line rings before the server's call is there, so it begins as a call of its own. The
  // server's call then takes it over, which shows in the `gsmId` of its invitation.
  tell('incoming', '5001');
  phone.company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const invitation = { callId: 'conv-1', sipSessionId: 'sip1', gsmId: expect.any(Number) };
  expect(phone.events()).toContainEqual(['onComMg_audioMediaInvitation', expect.objectContaining(invitation)]);
  // The softphone's session still rings, so the end of the line must not close the notice.
  expect(tell('disconnected')).toEqual([]);
});

test('another call takes the place of one whose end the phone has not told', async () => {
  const phone = await startSignedIn('communicationManager');
  phone.events();
  const tell = listen(phone);
  const names = (told: unknown[][]) => told.map(([name]) => name);
  expect(names(tell('incoming', '0701'))).toEqual(['audioMediaInvitation']);
  // The first call was never connected, so its replacement brings no closeCommunication. After
  // 'connected' below, it does.
  expect(names(tell('incoming', '0702'))).toEqual(['audioMediaInvitation']);
  tell('connected');
  expect(names(tell('incoming'))).toEqual(['closeCommunication', 'audioMediaInvitation']);
  tell('disconnected');
  // The phone tells of a call only when it is connected, and without a number.
  expect(tell('connected')[0]).toMatchObject(['addParticipant', { newParticipantInfo: { type: 'ANONYMOUS' } }]);
});

/** Somebody whose company calls can come on his phone's own line. */
async function startWithMobile(options: Parameters<typeof startCalling>[0] = {}) {
  const company = new Company();
  // A device of type MOBILE lets the server's calls count as being on the mobile.
  company.people.hire('al').devices.push({ type: 'MOBILE', id: 'mobile1', label: '', subType: '' });
  const phone = await startCalling({ company, ...options });
  const tell = listen(phone);
  /** The calls that the host shows, each with the cellular line if it goes over it. */
  const shown = new Map<unknown, string>();
  /** The calls that ring, by their ids. A notice also goes with its cellular line. */
  const notices = new Map<unknown, unknown>();
  phone.onEvent(({ name, data: [info] }) => {
    const { callId, gsmId, callState, localGSMUsed } = info as Readonly<Record<string, unknown>>;
    const line = localGSMUsed ? ' on the cellular line' : '';
    // A server call that opens with a `gsmId` replaces the private entry for that line. From { 7:
    // 'private on the cellular line' }, an event with callId 'conv-1' and gsmId 7 leaves just {
    // 'conv-1': 'company on the cellular line' }.
    if (name === 'onComMg_callMediaOpened' && callId) shown.delete(gsmId);
    if (callState) shown.set(callId ?? gsmId, callId ? `company${line}` : `private${line}`);
    if (name === 'onComMg_closeCommunication') shown.delete(callId || gsmId);
    if (name === 'onComMg_audioMediaInvitation') notices.set(callId ?? gsmId, gsmId);
    if (name !== 'onComMg_closeInvitation') return;
    // Without the check on `gsmId`, closing one notice by its call id would also remove those
    // without a line, since undefined equals undefined.
    for (const [id, line] of notices) if (id === callId || (gsmId && line === gsmId)) notices.delete(id);
  });
  return { ...phone, tell, shown: () => [...shown.values()], ringing: () => [...notices.keys()] };
}
type WithMobile = Awaited<ReturnType<typeof startWithMobile>>;
const onMobile = (phone: WithMobile) => phone.company.calls.act('al', 'answer', { deviceId: 'mobile1' });

/** The ways by which a call comes to his mobile: each ends as that rings, and gives the step that comes next. */
const WAYS: Readonly<Record<string, (phone: WithMobile) => Promise<() => unknown>>> = {
  async 'moves it there'({ talkTo, company }) {
    await talkTo('bo');
    // The server moves the call by itself here. The middleware has not asked for it, so the
    // cellular call may become the line of this one.
    return () => company.calls.act('al', 'switchDevice', { deviceId: '65000', otherDeviceId: 'mobile1' });
  },
  async 'answers there while the phone has no data'(phone) {
    const { company } = phone;
    // Set before the call begins, so that the middleware learns of neither the ringing nor the
    // answer until the next step makes the server reachable again.
    company.reachable = false;
    company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
    await seconds(1);
    onMobile(phone);
    return () => {
      company.reachable = true;
    };
  },
  async 'calls from there'({ company }) {
    company.calls.act('al', 'makeCall', { deviceId: 'mobile1', callee: '5001' });
    await seconds(1);
    return () => company.calls.act('bo', 'answer');
  },
};

/**
 * Three ways with two orders each give six cases.
 */
const CASES = Object.entries(WAYS).flatMap(([way, begin]) =>
  ['phone', 'server'].map((first) => [way, first, begin] as const),
);
test.each(CASES)(
  'a company call is one call for whoever %s, when the %s tells of it first',
  async (_way, first, begin) => {
    const phone = await startWithMobile();
    const { tell, shown, company } = phone;
    const goOn = await begin(phone);
    tell('incoming', '0305000');
    // With 'phone' the line is connected before the server's next step, with 'server' only after
    // the 60 seconds in which the server's news has arrived.
    if (first === 'phone') tell('connected');
    goOn();
    await seconds(60);
    if (first === 'server') tell('connected');
    expect(shown()).toEqual(['company on the cellular line']);
    company.calls.act('bo', 'dropMe');
    await seconds(1);
    tell('disconnected');
    expect(shown()).toEqual([]);
  },
);

// Each case gets `begin`, which lets the private call ring and connect, and chooses when to run
// it: after the company call is on the mobile, or before the company call gets there.
test.each<[string, (phone: WithMobile, begin: () => void) => unknown]>([
  [
    'begins while he talks on his mobile',
    async (phone, begin) => {
      await phone.callFrom('bo');
      onMobile(phone);
      await seconds(1);
      begin();
    },
  ],
  [
    'begins while he has put somebody on hold there',
    async (phone, begin) => {
      await phone.callFrom('bo');
      onMobile(phone);
      // A held call still occupies the mobile, so the new cellular call is private as it would be
      // during a conversation.
      phone.company.calls.act('al', 'hold');
      await seconds(1);
      begin();
    },
  ],
  [
    'goes on when he calls from there',
    async (phone, begin) => {
      begin();
      phone.company.calls.act('al', 'makeCall', { deviceId: 'mobile1', callee: '5001' });
      await seconds(1);
      phone.company.calls.act('bo', 'answer');
    },
  ],
  [
    'goes on when he moves the other one',
    async (phone, begin) => {
      const callId = await phone.talkTo('bo');
      begin();
      // The user moves the call through the manager, after the private one is connected. That sets
      // this case apart from 'moves it there' above, where the two become one call.
      phone.manager.switchDevice(callId, 'mobile1');
    },
  ],
  [
    'goes on when somebody else signs in',
    async (phone, begin) => {
      begin();
      const { company, root } = phone;
      company.people.hire('cy').devices.push({ type: 'MOBILE', id: 'mobile3', label: '', subType: '' });
      company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5002' });
      await seconds(1);
      // The company call is on the second user's mobile before he signs in, so he finds it there
      // together with the cellular call that began earlier.
      company.calls.act('cy', 'answer', { deviceId: 'mobile3' });
      root.connectManager.logout();
      await seconds(5);
      await logIn(root, 'cy');
      company.calls.act('cy', 'hold');
    },
  ],
])('a private call stays one that %s', async (_name, live) => {
  const phone = await startWithMobile();
  const { tell, shown } = phone;
  await live(phone, () => {
    tell('incoming', '0701');
    tell('connected');
  });
  await seconds(60);
  // Sorted because the cases begin the two calls in different orders.
  expect(shown().sort()).toEqual(['company', 'private on the cellular line']);
  tell('disconnected');
  expect(shown()).toEqual(['company']);
});

test('of two calls that ring the line rings for the first, and its end leaves the other one ringing', async () => {
  const phone = await startWithMobile();
  const { tell, shown, ringing, company } = phone;
  await phone.callFrom('bo');
  // The line rings after the first call and before the second, so it belongs to the first.
  tell('incoming', '5001');
  const second = await phone.callFrom('cy');
  onMobile(phone);
  await seconds(1);
  tell('connected');
  expect(shown()).toEqual(['company on the cellular line']);
  company.calls.act('bo', 'dropMe');
  await seconds(1);
  tell('disconnected');
  // The end of the line takes only the call that it carried. The second one keeps its notice.
  expect([shown(), ringing()]).toEqual([[], [second]]);
});

test('without a softphone the line rings for the first of two calls, and its notice goes with it', async () => {
  const { tell, ringing, callFrom } = await startWithMobile({ plug: () => {} });
  const first = await callFrom('bo');
  tell('incoming', '5001');
  await callFrom('cy');
  // The line already carries the first call, so the second one can't take it and gets no notice.
  expect(ringing()).toEqual([first]);
  tell('disconnected');
  expect(ringing()).toEqual([]);
});

test.each(['phone', 'server'])(
  'a call that rings on the line alone stays one over a break in which he answers, when the %s tells of it first',
  async (first) => {
    const phone = await startWithMobile({ plug: () => {} });
    const { tell, shown, company } = phone;
    await phone.callFrom('bo');
    tell('incoming', '5001');
    // The connection is cut before he answers, so the answer has to be learnt after the break.
    // With 'phone' the line connects during it.
    company.session.pipe?.cut();
    if (first === 'phone') tell('connected');
    onMobile(phone);
    await seconds(60);
    if (first === 'server') tell('connected');
    expect(shown()).toEqual(['company on the cellular line']);
  },
);

test('a private call that was taken for the line of one that rings ends for the host after a break', async () => {
  const { tell, shown, company, callFrom } = await startWithMobile({ plug: () => {} });
  await callFrom('bo');
  // While a company call rings, a cellular call with another number is still taken for its line.
  tell('incoming', '0701');
  company.session.pipe?.cut();
  tell('connected');
  await seconds(60);
  // After the break the company call isn't on his mobile, so the connected line must stand as a
  // private call, which its own end then closes.
  expect(shown()).toEqual(['private on the cellular line']);
  tell('disconnected');
  expect(shown()).toEqual([]);
});
