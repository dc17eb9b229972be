/*
 * Gives up calls of the user at various moments and checks that nothing of them remains at the
 * server, in the manager or for the host. The first test sweeps the time between placing and
 * releasing a call. The others slow the number lookup or let a call fail, and then use the same
 * request id again, since a release there names its call by that id alone.
 */
import { expect, test } from 'vitest';
import { Network } from '../../../../../dev/server';
import { Company } from '../../../../../dev/server/company';
import { startCalling } from '../../../../../dev/testing/calling';
import { seconds } from '../../../../../dev/testing/middleware';

/**
 * Milliseconds between placing and releasing a call: 150 becomes `seconds(0.15)`.
 */
const MOMENTS = [0, 1, 2, 5, 10, 11, 15, 20, 25, 30, 50, 90, 100, 101, 110, 120, 150, 300, 500, 1000, 3000];

test.each(['phone', 'exchange'])('a call that the %s places can be given up at any moment', async (road) => {
  const { company, root, onEvent, manager } = await startCalling();
  manager.setDialFromMode(road === 'exchange');
  root.participantManager.localParticipant.dialFrom = 'desk1';
  /** The host hangs up by what it has been told last. */
  let known: { callId?: string; sipSessionId?: string } = {};
  // Communications that the host has seen open but not close. One that is left over here would
  // stay on his screen.
  const open = new Set<string | undefined>();
  onEvent(({ name, data }) => {
    const { callId, sipSessionId } = data[0] as typeof known;
    if (name === 'onComMg_newCommunication') open.add(callId);
    if (name === 'onComMg_closeCommunication') open.delete(callId);
    // A call id stays known once it has been told, while the session id is replaced by that of the
    // latest event, even by none.
    if (/DialingInProgress|newCommunication|Linkage/.test(name))
      known = { callId: callId ?? known.callId, sipSessionId };
  });
  for (const moment of MOMENTS) {
    // Without this reset, a release after 0 ms would name the call of the moment before.
    known = {};
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5002' }, `r${moment}`);
    await seconds(moment / 1000);
    manager.releaseCall(known.callId, known.sipSessionId, undefined, `r${moment}`);
    await seconds(10);
    const { conversationContexts, sipContextsStorage, postConversationContexts } = manager;
    const left = [conversationContexts, sipContextsStorage, postConversationContexts].flatMap(Object.keys);
    const calls = ['al', 'cy'].flatMap((login) => company.calls.callsOf(login));
    expect([calls, left, [...open]], `given up after ${moment} ms`).toEqual([[], [], []]);
  }
});

test('nobody is called whom the user has given up while his number was looked for', async () => {
  const company = new Company();
  const network = new Network((request, reply) => {
    // The number lookup alone takes three seconds, so the first release comes while its answer is
    // still out.
    const isNumber = request.path.includes('ZukNumbering');
    setTimeout(() => company.handle(request, reply), isNumber ? 3000 : 0);
  });
  const { manager, told } = await startCalling({ company, network });
  const call = (numberToCall = '030 987') => manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall }, 'r1');
  const giveUp = () => manager.releaseCall(undefined, undefined, undefined, 'r1');
  expect(await told(call)).toEqual([]);
  expect(await told(giveUp, 10)).toEqual([]);
  // He taps twice.
  giveUp();
  expect(await told(call)).toEqual(['softphone MakeAudioCall sip:030987 r1']);
  manager.releaseCall(undefined, 'sip1');
  await seconds(10);

  const change = () => {
    call('030 111');
    giveUp();
    call('030 222');
  };
  // The three steps run without a pause: the release may stop 030 111, but not 030 222, which has
  // the same request id.
  expect(await told(change, 10)).toEqual(['softphone MakeAudioCall sip:030222 r1']);
});

test.each([
  ['nobody could be called', ''],
  ['the other one had rejected it', '5001'],
])('a call that was given up when %s holds up no later one with its request id', async (_name, numberToCall) => {
  const { manager, company, told } = await startCalling();
  manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall }, 'r1');
  await seconds(1);
  company.calls.act('bo', 'reject');
  await seconds(5);
  // The call is over by now. This late release must not be kept and applied to the next call with
  // "r1".
  manager.releaseCall(undefined, undefined, undefined, 'r1');
  await told(() => manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5002' }, 'r1'));
  expect(company.calls.callsOf('cy')).toHaveLength(1);
});
