/*
 * Drives the communication manager against a simulated company and network, and compares what the
 * softphone, the exchange and the host are told with the expected lines. `told` runs an action,
 * lets some time pass and returns the lines that came meanwhile. The first tests lead from a party
 * to an address or to a failure. The later ones slow the servers down and change the call during
 * the lookup of a number, because the manager chooses how to place a call only once the number is
 * there. Calls and stubbed answers carry over from step to step within a test, so the order of
 * steps matters.
 */
import { expect, test, vi } from 'vitest';
import { Network } from '../../../../../dev/server';
import { Company } from '../../../../../dev/server/company';
import { Refusal } from '../../../../../dev/server/webServices';
import { type Calling, startCalling } from '../../../../../dev/testing/calling';
import { seconds } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';
import type { RemoteParty } from './placingParties';

const BO = { target: 'PART_MAIN_PHONE', participant: { userid: 'bo@example.com' } };

function numbered(numberToCall: string): RemoteParty {
  return { target: 'NUMBER_TO_CALL', numberToCall };
}

const numbers: [string, RemoteParty, string][] = [
  ['a number inside the company', numbered('50 01'), 'sip:5001'],
  [
    'one outside, of whom the host knows nothing else',
    { ...numbered('+49 30 1234567'), participant: null, additionalInfo: null } as never,
    'sip:00049301234567',
  ],
  ['a SIP address', numbered('sip:bo @elsewhere.com'), 'sip:bo@elsewhere.com'],
  ['a colleague', BO, 'sip:5001'],
  [
    'a colleague whom a search has found',
    { target: 'PART_MAIN_PHONE', participant: { type: 'NOT_PARTICIPANT', login: 'bo' } },
    'sip:5001',
  ],
  [
    "a colleague's mobile",
    { target: 'PART_COMPANY_MOBILE', participant: { userid: 'bo@example.com' } },
    'sip:000491701',
  ],
  [
    'a speed dial',
    { target: 'PART_MAIN_PHONE', participant: { phoneNumber: '+1 (555) 010-9912' } },
    'sip:00015550109912',
  ],
  ["a favourite's service code", { target: 'PART_MAIN_PHONE', participant: { userid: '*98' } }, 'sip:*98'],
];

test('the phone calls whomever the user names', async () => {
  const { told, manager, company, root } = await startCalling();
  root.participantManager.party('bo@example.com');
  root.participantManager.storeLocalInformation(
    root.participantManager.newParticipant('s', { phoneNumber: '+1 (555) 010-9912', type: 'SPEED_DIAL' }),
  );
  // The code `*98` is set up twice, as an office phone in the company and as a buddy, before the
  // row with the favourite calls it. The second that follows leaves time for answers to arrive.
  company.people.hire('voicemail', { officePhone: '*98' });
  manager.library.buddies.addUsers([{ userid: '*98', alias: 'Voicemail', type: 'phone' }]);
  await seconds(1);
  const dialled = [];
  for (const [name, party] of numbers) {
    dialled.push([name, party, (await told(() => manager.createAudioCall(party, 'r1'))).join()]);
    // The call has to end before the next row, because `createAudioCall` first checks that the
    // user's device is free.
    company.calls.act('al', 'dropMe');
    await seconds(1);
  }
  // Title and party stand in both lists so that a mismatch shows its row. As the lines of a call
  // are joined, a second line would fail the test as well.
  expect(dialled).toEqual(
    numbers.map(([name, party, address]) => [name, party, `softphone MakeAudioCall ${address} r1`]),
  );
  expect(await told(() => manager.createVideoCall(BO, 'r2'))).toEqual(['softphone MakeVideoCall sip:5001 r2']);
});

test('a colleague from the search is looked up by his login, and by nothing else', async () => {
  const { told, manager, company } = await startCalling();
  // The number and the user id contradict the login on purpose: if either were used, `bo` would
  // not lead to `5001`. The login doubles as the request id, which is why it ends up in the
  // expected lines.
  const call = (login: string, phoneNumber = '+49 (30) 1234567') => {
    const participant = { type: 'NOT_PARTICIPANT', login, phoneNumber, userid: 'old@example.com' };
    manager.createAudioCall({ target: 'PART_MAIN_PHONE', participant }, login);
  };
  expect(await told(() => call('bo'))).toEqual(['softphone MakeAudioCall sip:5001 bo']);
  expect(await told(() => call('nobody'))).toEqual(['dialingFailure nobody CALLEE_CANNOT_BE_DETERMINED']);
  // The same login fails with another cause the second time. `CALLEE_CANNOT_BE_DETERMINED` stands
  // for no callee, or a pending one without a number; `CALLEE_NUMBER_NOT_DEFINED` needs a callee
  // that is no longer pending and still has no number.
  expect(await told(() => call('nobody'))).toEqual(['dialingFailure nobody CALLEE_NUMBER_NOT_DEFINED']);
  expect(await told(() => call(''))).toEqual(['dialingFailure  CALLEE_CANNOT_BE_DETERMINED']);
  // "cy" is called again before it is known who that is.
  company.delayRequests(3);
  // Both calls wait for the same person under the same request id. The second must not replace the
  // first, so two lines are expected once the delayed answers are in.
  const twice = () => {
    call('cy');
    call('cy');
  };
  expect(await told(twice, 10)).toEqual(Array(2).fill('softphone MakeAudioCall sip:5002 cy'));
});

test('the host hears why nobody is called', async () => {
  const { told, manager, root, company } = await startCalling();
  const participant = { userid: 'cy@example.com' };
  // The causes depend on how far a party gets. Without a target `createCall` gives up before it
  // searches; the other rows pass that check and fail in the search for a callee or a number.
  const parties: [RemoteParty, string][] = [
    [{}, 'CALLEE_CANNOT_BE_DETERMINED'],
    [numbered(''), 'CALLEE_NUMBER_NOT_DEFINED'],
    [numbered('nobody'), 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL'],
    [{ target: 'PART_MAIN_PHONE' }, 'CALLEE_CANNOT_BE_DETERMINED'],
    [
      { target: 'PART_MAIN_PHONE', participant: { type: 'NOT_PARTICIPANT', ...participant } },
      'CALLEE_CANNOT_BE_DETERMINED',
    ],
    [{ target: 'PART_MAIN_PHONE', participant: { userid: 'x@example.com' } }, 'CALLEE_CANNOT_BE_DETERMINED'],
    [{ target: 'PART_COMPANY_MOBILE', participant }, 'CALLEE_CANNOT_BE_DETERMINED'],
  ];
  const failures = [];
  for (const [party] of parties)
    failures.push([party, (await told(() => manager.createAudioCall(party, 'r1'))).join()]);
  expect(failures).toEqual(parties.map(([party, cause]) => [party, `dialingFailure r1 ${cause}`]));
  // A target that is filled but unknown passes the check for a missing one, and then nothing at
  // all is told: neither a call nor a failure.
  expect(await told(() => manager.createAudioCall({ target: 'ELSEWHERE' }, 'r1'))).toEqual([]);
  // Taking `undefined` apart throws inside `createCall`, which reaches the host as a general
  // error. No `dialingFailure` follows, since that is added just for the two methods that hand a
  // number to the softphone.
  expect(await told(() => manager.createAudioCall(undefined as never, 'r1'))).toEqual([
    'ErrorOccurred r1 GLOBAL_CATCH_ERROR',
  ]);

  company.web.soap('ZukNumbering', 'makeDialablePhoneNumber', {});
  const empty = await told(() => manager.createAudioCall(numbered('03012345'), 'r2'));
  expect(empty).toContain('dialingFailure r2 EMPTY_DIALABLE_ERROR_NO_WAY_TO_PASS_A_CALL');
  const noWay = 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL';
  // Here the exception comes from building the address, in one of those two methods, so the host
  // hears the error first and then that no call comes.
  const withoutNumber = () => manager._createAudioMediaIn1PCC(undefined as never, 'r3');
  expect(await told(withoutNumber)).toEqual(['ErrorOccurred r3 GLOBAL_CATCH_ERROR', `dialingFailure r3 ${noWay}`]);

  // Makes `5990` a bridge number, which `addOneAudioParticipantMore` turns down. That check comes
  // after the one for the call id, so `c1` has to exist before it can be reached.
  root.systemManager.systemParameters.invitationPhones = [{ phone: '5990', label: '' }] as never;
  const add = (...args: Parameters<CCommunicationManager['addOneAudioParticipantMore']>) =>
    told(() => manager.addOneAudioParticipantMore(...args));
  const both = (cause: string) => [`ErrorOccurred r4 ${cause}`, `dialingFailure r4 ${cause}`];
  // The text `(null)` counts as a missing call id, while `c7` is a proper id for which there is no
  // conversation.
  expect(await add(BO, '(null)', 'r4')).toEqual(both('MISSING_CALLID_PARAMETER'));
  expect(await add(BO, 'c7', 'r4')).toEqual(both('WRONG_CALLID_PARAMETER'));
  manager.library.conversations.add('c1');
  expect(await add(numbered('5990'), 'c1', 'r4')).toEqual(both(noWay));

  root.nativeInterface.dispatch('onNativeInterface_SIPRegisterChange', ['disconnect', 'success']);
  expect(await told(() => manager.createAudioCall(BO, 'r5'))).toEqual([
    'dialingFailure r5 SIP_NOT_REGISTERED_COULD_BE_A_LINK_ISSUE',
  ]);
  // The registration is still lost at this point. The cause changes nevertheless, because the
  // configuration is checked before the registration.
  Object.assign(root.localSipManager, { sipConfig: undefined });
  expect(await told(() => manager.createAudioCall(BO, 'r5'))).toEqual([
    'dialingFailure r5 SIP_CONFIGURATION_NOT_LOADED',
  ]);
});

test('a number does not wait until somebody says whose it is, but whoever has none yet is waited for', async () => {
  const { told, manager, company } = await startCalling();
  const { handle } = company;
  // Holds back contact profiles for five seconds and lets other requests through. `handle` is
  // called with `company` as its `this`, since it was taken off the object.
  company.handle = (request, reply) => {
    const delay = request.body.includes('getContactProfile') ? 5000 : 0;
    setTimeout(() => handle.call(company, request, reply), delay);
  };
  // The call to a bare number must come between 1.9 and 2.9 seconds after the request, well before
  // the profile arrives at five. The colleague in the next step has no number until then, so his
  // call comes after 4.9 seconds.
  expect(await told(() => manager.createAudioCall(numbered('5002'), 'r1'), 1.9)).toEqual([]);
  expect(await told(() => {}, 1)).toEqual(['softphone MakeAudioCall sip:5002 r1']);
  expect(await told(() => manager.createAudioCall(BO, 'r2'), 4.9)).toEqual([]);
  expect(await told(() => {}, 1)).toEqual(['softphone MakeAudioCall sip:5001 r2']);
  company.handle = () => {};
  const nobody = { target: 'PART_MAIN_PHONE', participant: { login: 'x' } };
  const ask = () => {
    manager.createAudioCall(nobody, 'r3');
    manager.createAudioCall(numbered('030123456'), 'r4');
  };
  const failures = (await told(ask, 21)).filter((line) => line.startsWith('dialingFailure'));
  // Sorted because the two searches run side by side, and which of them gives up first is not part
  // of the rule.
  expect(failures.sort()).toEqual([
    'dialingFailure r3 CALLEE_CANNOT_BE_DETERMINED',
    'dialingFailure r4 GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL',
  ]);
});

/** Numbers are looked up slowly. */
async function startAdding() {
  const company = new Company();
  const network = new Network((request, reply) => {
    setTimeout(() => company.handle(request, reply), request.path.includes('ZukNumbering') ? 3000 : 0);
  });
  const phone = await startCalling({ company, network });
  // Gives the conversation `callId` message legs for both users and sends a message in it. It
  // returns the id, so it can start a conversation of its own or be chained after `talkTo`.
  const write = async (callId: string) => {
    const userids = ['al@example.com', 'bo@example.com'];
    company.conversations.change(() => {
      const call = company.conversations.begin('bo@example.com', callId);
      for (const userid of userids) {
        company.conversations.addLeg(call, { type: 'im', userid, creator: userid, state: 'ACTIVE' });
      }
    });
    phone.manager.sendIM({ sessionId: callId, message: 'Hello' });
    await seconds(1);
    return callId;
  };
  const add = (callId: string) => phone.manager.addOneAudioParticipantMore(numbered('030 987'), callId, 'r1');
  return { ...phone, write, add };
}

const hangUp = ({ company }: Calling) => void company.calls.act('bo', 'dropMe');
const NEW_CALL = 'softphone MakeAudioCall sip:030987 r1';
const FAILED = 'dialingFailure r1 ADD_PARTICIPANT_FAILURE';

// Each row has a title, a way to begin that returns the call id, what happens during the lookup,
// and the outcome. Whether the user had audio is noted when he asks and compared when the number
// is there: if the call has ended, adding fails, but a conversation that had messages alone leads
// to a new call.
test.each<[string, (phone: Awaited<ReturnType<typeof startAdding>>) => Promise<string>, typeof hangUp, string[]]>([
  ['a call that ends meanwhile', ({ talkTo }) => talkTo('bo'), hangUp, [FAILED]],
  ['one whose messages go on', async ({ talkTo, write }) => write(await talkTo('bo')), hangUp, [FAILED]],
  [
    'one on his desk phone in which the user hangs up, though the servers are slow to end it',
    ({ talkTo }) => talkTo('bo', 'desk1'),
    ({ company, manager }) => {
      // The exchange refuses to drop the call, so no end is reported from there. The failure has
      // to follow from the user's own `releaseCall`.
      vi.spyOn(company.calls, 'act').mockReturnValue(new Refusal('ERROR_SERVICE', 'Busy'));
      company.session.answer('control_call', '');
      manager.releaseCall(Object.keys(manager.conversationContexts)[0]);
    },
    [FAILED],
  ],
  [
    'one that ends, when the user has thought better of it',
    ({ talkTo }) => talkTo('bo'),
    (phone) => {
      // Giving up request `r1` is checked before the state of the call. The placing stops there
      // silently, although the call ends as well and would otherwise bring
      // `ADD_PARTICIPANT_FAILURE`.
      phone.manager.releaseCall(undefined, undefined, undefined, 'r1');
      hangUp(phone);
    },
    [],
  ],
  ['messages without a call', ({ write }) => write('c1'), () => {}, [NEW_CALL]],
  ['a call that goes on', ({ talkTo }) => talkTo('bo'), () => {}, ['exchange addParticipant']],
])('somebody whose number is still looked up is added to %s', async (_name, begin, meanwhile, expected) => {
  const phone = await startAdding();
  const callId = await begin(phone);
  await phone.told(() => phone.add(callId));
  // Five seconds cover the three that the lookup takes, so the decision falls within this wait.
  const told = await phone.told(() => meanwhile(phone), 5);
  const outcome = told.filter((line) => /Failure|MakeAudioCall|addParticipant/.test(line));
  // Cuts off what follows `addParticipant`, such as the call's reference, which differs from run
  // to run.
  expect(outcome.map((line) => line.replace(/(addParticipant).*/, '$1'))).toEqual(expected);
});

// Leaving the conference makes the pending request fail, whereas giving up `r1` itself ends it
// without a word to the host.
test.each<[string, (manager: Calling['manager']) => void, string[]]>([
  ['that the user has left', (manager) => manager.releaseCall('conf1'), [FAILED]],
  ['when he has thought better of it', (manager) => manager.releaseCall(undefined, undefined, 'r2', 'r1'), []],
])('nobody is called into a conference %s while the number was looked up', async (_name, meanwhile, expected) => {
  const { manager, company, told, add } = await startAdding();
  company.conferences.announce(company.conferences.add({ owner: 'al@example.com' }), ['al@example.com']);
  await seconds(1);
  manager.joinMeetingWithAudio('conf1', 'r0');
  await seconds(3);
  add('conf1');
  // The number can be dialled now, and its canonical form is asked for.
  await seconds(6);
  const outcome = await told(() => meanwhile(manager), 5);
  // Lines with `987` are kept too, so the test also fails if the number is called or added in
  // spite of the user's change of mind.
  expect(outcome.filter((line) => /Failure|987/.test(line))).toEqual(expected);
});
