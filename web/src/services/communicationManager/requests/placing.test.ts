import { expect, test } from 'vitest';
import { startCalling } from '../../../../../dev/testing/calling';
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
  company.people.hire('voicemail', { officePhone: '*98' });
  manager.library.buddies.addUsers([{ userid: '*98', alias: 'Voicemail', type: 'phone' }]);
  await seconds(1);
  const dialled = [];
  for (const [name, party] of numbers) {
    dialled.push([name, party, (await told(() => manager.createAudioCall(party, 'r1'))).join()]);
    company.calls.act('al', 'dropMe');
    await seconds(1);
  }
  expect(dialled).toEqual(
    numbers.map(([name, party, address]) => [name, party, `softphone MakeAudioCall ${address} r1`]),
  );
  expect(await told(() => manager.createVideoCall(BO, 'r2'))).toEqual(['softphone MakeVideoCall sip:5001 r2']);
});

test('a colleague from the search is looked up by his login, and by nothing else', async () => {
  const { told, manager, company } = await startCalling();
  const call = (login: string, phoneNumber = '+49 (30) 1234567') => {
    const participant = { type: 'NOT_PARTICIPANT', login, phoneNumber, userid: 'old@example.com' };
    manager.createAudioCall({ target: 'PART_MAIN_PHONE', participant }, login);
  };
  expect(await told(() => call('bo'))).toEqual(['softphone MakeAudioCall sip:5001 bo']);
  expect(await told(() => call('nobody'))).toEqual(['dialingFailure nobody CALLEE_CANNOT_BE_DETERMINED']);
  expect(await told(() => call(''))).toEqual(['dialingFailure  CALLEE_CANNOT_BE_DETERMINED']);
  // He is called again before it is known who he is.
  const { handle } = company;
  company.handle = (request, reply) => void setTimeout(() => handle.call(company, request, reply), 3000);
  const twice = () => {
    call('cy');
    call('cy');
  };
  expect(await told(twice, 10)).toEqual(Array(2).fill('softphone MakeAudioCall sip:5002 cy'));
});

test('the host hears why nobody is called', async () => {
  const { told, manager, root, company } = await startCalling();
  const participant = { userid: 'cy@example.com' };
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
  expect(await told(() => manager.createAudioCall({ target: 'ELSEWHERE' }, 'r1'))).toEqual([]);
  expect(await told(() => manager.createAudioCall(undefined as never, 'r1'))).toEqual([
    'ErrorOccurred r1 GLOBAL_CATCH_ERROR',
  ]);

  company.web.soap('ZukNumbering', 'makeDialablePhoneNumber', {});
  const empty = await told(() => manager.createAudioCall(numbered('03012345'), 'r2'));
  expect(empty).toContain('dialingFailure r2 EMPTY_DIALABLE_ERROR_NO_WAY_TO_PASS_A_CALL');
  const noWay = 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL';
  const withoutNumber = () => manager._createAudioMediaIn1PCC(undefined as never, 'r3');
  expect(await told(withoutNumber)).toEqual(['ErrorOccurred r3 GLOBAL_CATCH_ERROR', `dialingFailure r3 ${noWay}`]);

  root.systemManager.systemParameters.invitationPhones = [{ phone: '5990', label: '' }] as never;
  const add = (...args: Parameters<CCommunicationManager['addOneAudioParticipantMore']>) =>
    told(() => manager.addOneAudioParticipantMore(...args));
  const both = (cause: string) => [`ErrorOccurred r4 ${cause}`, `dialingFailure r4 ${cause}`];
  expect(await add(BO, '(null)', 'r4')).toEqual(both('MISSING_CALLID_PARAMETER'));
  expect(await add(BO, 'c7', 'r4')).toEqual(both('WRONG_CALLID_PARAMETER'));
  manager.library.conversations.add('c1');
  expect(await add(numbered('5990'), 'c1', 'r4')).toEqual(both(noWay));

  root.nativeInterface.dispatch('onNativeInterface_SIPRegisterChange', ['disconnect', 'success']);
  expect(await told(() => manager.createAudioCall(BO, 'r5'))).toEqual([
    'dialingFailure r5 SIP_NOT_REGISTERED_COULD_BE_A_LINK_ISSUE',
  ]);
  Object.assign(root.localSipManager, { sipConfig: undefined });
  expect(await told(() => manager.createAudioCall(BO, 'r5'))).toEqual([
    'dialingFailure r5 SIP_CONFIGURATION_NOT_LOADED',
  ]);
});

test('a number does not wait until somebody says whose it is, but whoever has none yet is waited for', async () => {
  const { told, manager, company } = await startCalling();
  const { handle } = company;
  company.handle = (request, reply) => {
    const delay = request.body.includes('getContactProfile') ? 5000 : 0;
    setTimeout(() => handle.call(company, request, reply), delay);
  };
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
  expect(failures.sort()).toEqual([
    'dialingFailure r3 CALLEE_CANNOT_BE_DETERMINED',
    'dialingFailure r4 GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL',
  ]);
});
