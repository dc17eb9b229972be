import { expect, test, vi } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { place, pyxCompany } from '../../../../../dev/testing/routing';
import type { CCommunicationManager } from '..';
import { CLocalSIPConversationContext } from '../records';

test('the softphone answers the server for a while, where the calls of the desk phone come to it', async () => {
  const company = pyxCompany();
  company.routing.of('al').presentation = { destination: [place('PC', '5099', true)] };
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
  const { root } = await startSignedIn('communicationManager', { company, frontEnd });
  const manager = root.communicationManager as CCommunicationManager;
  const answers: boolean[] = [];
  const setAutoTakeCall = (isOn: boolean) => answers.push(isOn);
  root.startedManager('localSipManager')?.registerSoftPhoneInterface({ setAutoTakeCall } as never);
  root.participantManager.localParticipant.dialFrom = '5000';
  const call = async (duration: number) => {
    manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5002' });
    await seconds(duration);
    return answers.splice(0);
  };
  expect([await call(2), await call(2.9), await call(4)]).toEqual([[true], [true], [true, false]]);

  company.web.soap('ZukTelephony', 'makeCall', () => new Refusal('ERROR_SERVICE', 'No'));
  expect(await call(1)).toEqual([true, false]);
  await seconds(3);
  answers.length = 0;
  manager.sipContextsStorage['s1'] = new CLocalSIPConversationContext('s1', '', 'SIP_Connected');
  expect(await call(1)).toEqual([false]);
  manager.sipContextsStorage['s1'].zombiStatus = true;

  // The exchange can't be asked for a call, and whoever calls now isn't expected.
  vi.spyOn(root.connectManager, 'zukConnectionState', 'get').mockReturnValue('disconnected');
  vi.spyOn(manager.library.zukProtocol, 'createCall').mockReturnValue(undefined);
  expect(await call(1)).toEqual([]);
});
