import { expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { type StartOptions, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { pyxCompany } from '../../../../../dev/testing/routing';
import type { CCommunicationManager } from '..';

const [BO, CY] = ['5001', '5002'];
const HEARD = /callbackRequest|ErrorOccurred/;

async function start(options: StartOptions = {}) {
  const phone = await startSignedIn('communicationManager', options);
  const { company, root, events } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  /** What the host hears of a step, in short. */
  const told = async (step: () => void, duration = 1) => {
    step();
    await seconds(duration);
    return events().flatMap(([name, info]) => {
      if (!HEARD.test(name)) return [];
      const { callbackAdded, callbackDeleted, requestId = '', labelKey = '' } = info as Record<string, unknown>;
      const wish = (callbackAdded ?? callbackDeleted ?? {}) as Partial<Record<string, { phoneNumber?: string }>>;
      const who = wish['requesterParticipant']?.phoneNumber ?? wish['requesterPhoneNumber'] ?? labelKey;
      const isAutomatic = /^QOR_MDW_getCallbackRequests_\d+$/.test(String(requestId));
      const short = name.replace(/onComMg_(callbackRequest)?/, '');
      return [[short, who, isAutomatic ? '#' : requestId].filter(Boolean).join(' ')];
    });
  };
  /** The exchange counts anew what waits for the user. */
  const count = (number: number, isResynchronization = false) => {
    const counts = `<callBackRequestsNb>${number}</callBackRequestsNb>`;
    const flag = `<forResynchronization>${isResynchronization}</forResynchronization>`;
    const event = `<onEventSummaryUpdated><eventSummary>${counts}${flag}</eventSummary></onEventSummaryUpdated>`;
    company.session.pushTo('al', 'JebEvent', '', `<jebEvent><eventSummary>${event}</eventSummary></jebEvent>`);
  };
  events();
  return { ...phone, manager, told, count };
}

test('the host follows who wishes to be called back', async () => {
  const { manager, told, count, company } = await start({ company: pyxCompany() });
  // In this company everybody who is asked to call back asks the user, too.
  const ask = (calleeNumber: string) => manager.requestCallbackInFreeState({ calleeNumber }, 'r');
  expect(await told(() => ask(BO))).toEqual([]);
  expect(await told(() => company.session.pipe?.cut(), 20)).toEqual([`Added ${BO}`]);
  for (const number of [CY, CY]) ask(number);
  expect(await told(() => count(3, true))).toEqual([]);
  expect(await told(() => count(3))).toEqual([`Added ${CY}`]);
  // "cy" is known by more than a number now.
  expect(await told(() => count(3))).toEqual([]);

  const callbackToDelete = { requesterPhoneNumber: BO, cbrType: 'ON_FREE_SET' };
  expect(await told(() => manager.deleteCallBackRequest({ callbackToDelete }, 'r1'))).toEqual([`Deleted ${BO} r1`]);
  expect(await told(() => count(1))).toEqual([`Deleted ${BO} #`]);
  expect(await told(() => manager.deleteCallBackRequest({ callbackToDelete }, 'r2'))).toEqual([
    'ErrorOccurred GLOBAL_ZUK_ERROR r2',
  ]);
  expect(await told(() => manager.deleteCallBackRequest({ deleteAll: true, callbackToDelete }, 'r3'))).toEqual([]);
  company.web.soap('ZukCallBackRequest', 'getCallBackRequests', () => new Refusal('ERROR_SERVICE', 'Busy'));
  expect(await told(() => count(0))).toEqual(['ErrorOccurred GLOBAL_ZUK_ERROR #']);
  company.web.soap('ZukCallBackRequest', 'getCallBackRequests', []);
  expect(await told(() => count(0))).toEqual([`Deleted ${CY} #`]);
});

test('users of other call servers have no such list', async () => {
  const { manager, told, count } = await start();
  manager.requestCallbackInFreeState({ calleeNumber: BO });
  expect(await told(() => count(1))).toEqual([]);
});

test('whoever is called is asked to call back, and the call ends', async () => {
  const { manager, told, company, events } = await start();
  company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: BO });
  await seconds(1);
  const [callId = ''] = Object.keys(manager.conversationContexts);
  events();
  const ask = (callId: string, requestId: string) => () => manager.requestCallbackForCall({ callId }, requestId);
  expect(await told(ask('', 'r1'))).toEqual(['ErrorOccurred MISSING_CALLID_PARAMETER r1']);
  expect(await told(ask('c7', 'r2'))).toEqual([]);
  await told(ask(callId, 'r3'));
  expect(company.calls.callsOf('al')).toEqual([]);

  company.calls.act('al', 'makeCall', { deviceId: 'desk1', callee: BO });
  await seconds(1);
  company.calls.act('bo', 'answer');
  await seconds(1);
  events();
  const [talk = ''] = Object.keys(manager.conversationContexts);
  expect(await told(ask(talk, 'r4'))).toEqual(['ErrorOccurred GLOBAL_ZUK_ERROR r4']);
  expect(company.calls.callsOf('al')).toHaveLength(1);
});

test('a wish without a number, or of a kind that there is not, is refused', async () => {
  const { manager, told } = await start();
  const remove = (requesterPhoneNumber: string, cbrType: string) => () =>
    manager.deleteCallBackRequest({ callbackToDelete: { requesterPhoneNumber, cbrType } }, 'r');
  const error = (label: string) => [`ErrorOccurred ${label} r`];
  expect(await told(remove('', 'ON_BUSY'))).toEqual(error('MISSING_REQUESTERPHONENUMBER_PARAMETER'));
  expect(await told(remove(BO, 'ON_HOLD'))).toEqual(error('INVALID_CBR_TYPE_PARAMETER'));
  expect(await told(() => manager.deleteCallBackRequest({}, 'r'))).toEqual([]);
  expect(await told(() => manager.requestCallbackInFreeState({}, 'r'))).toEqual(
    error('MISSING_CALLEE_NUMBER_PARAMETER'),
  );
});
