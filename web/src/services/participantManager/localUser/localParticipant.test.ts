import { beforeEach, describe, expect, test } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { logIn, type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { el } from '../../../infrastructure/formats/xmlWriter';
import type { CLocalParticipant, RoutingState } from './localParticipant';

let al: SignedIn;
let user: CLocalParticipant;

const start = async () => {
  al = await startSignedIn('participantManager');
  user = al.root.participantManager.localParticipant;
  await seconds(1);
  al.events();
};
beforeEach(start);

const device = (id: string, type = 'DESKPHONE') => ({ id, type, subType: '', label: id, state: 'IN_SERVICE' });
const changes = () => al.events().map(([name]) => name.replace('onParticipantMgr_', ''));

test.each<[string, user: Partial<CLocalParticipant>, ids: string, state: RoutingState, dialFrom: string | undefined]>([
  ['the main device', { userType: 'PYX', mainDevice: 'A' }, 'AB', { currentDeviceId: 'B' }, 'A'],
  ['the mobile behind the main device', { userType: 'PYX', mainDevice: 'A' }, 'AB', { callFromMobile: true }, 'B'],
  ['the mobile in front of it', { userType: 'PYX_FLEXOFFICE', mainDevice: 'A' }, 'BA', { callFromMobile: true }, 'B'],
  ['no other device, where there is none', { userType: 'PYX', mainDevice: 'A' }, 'A', { callFromMobile: true }, 'X'],
  ['the current device', { userType: 'OTHER', mainDevice: 'A' }, 'AB', { currentDeviceId: 'B' }, 'B'],
  ['the same device as before', { userType: 'OTHER', mainDevice: 'A' }, 'AB', {}, 'X'],
])('calls are placed from %s', (_name, details, ids, state, dialFrom) => {
  Object.assign(user, details, { dialFrom: 'X', devices: [...ids].map((id) => device(id)) });
  user.updateDevices(state);
  user.updateDevices(state);
  expect([user.dialFrom, changes()]).toEqual([dialFrom, dialFrom === 'X' ? [] : ['localParticipantChange']]);
});

test('the call routing tells which devices ring, and where the nomadic one is', () => {
  Object.assign(user, { devices: [device('desk'), device('NOMADIC_1', 'NOMADIC')], private_mobile_number: '0170' });
  const routed = (number?: string) => {
    const destination = [
      { deviceId: 'NOMADIC_1', selected: !!number, number },
      { deviceId: 'desk', selected: true },
      { number: '1' },
    ];
    user.updateDevices({ presentationRoute: [{ destination }] });
    return user.devices?.map(({ state, number, isSelectedRoute }) => [state, number, isSelectedRoute]);
  };
  expect(routed('0891')).toEqual([
    ['IN_SERVICE', undefined, true],
    ['IN_SERVICE', '0891', true],
  ]);
  expect(user.getInlineNoRoutingDevices()).toEqual([{ id: '0170', type: 'PERSONALMOBILE' }]);
  expect(routed()).toEqual([
    ['IN_SERVICE', undefined, true],
    ['OUT_OF_SERVICE', '0891', false],
  ]);
  user.userType = 'PYX';
  expect(user.getInlineNoRoutingDevices()).toEqual([]);
  user.devices = undefined;
  user.updateDevices({ presentationRoute: [{ destination: [{ deviceId: 'desk' }] }], currentDeviceId: 'desk' });
  expect(changes()).toEqual(['ErrorOccurred']);
});

describe('the web services', () => {
  const answer = async (
    service: string,
    action: string,
    content: Parameters<SignedIn['company']['web']['soap']>[2],
  ) => {
    al.company.web.soap(service, action, content);
    await seconds(1);
  };

  test('tell what the user may do', async () => {
    const rights = { NOMADIC: 'yes', VOICE_MAIL: '0', FLYING: 'true' };
    const elements = Object.entries(rights).map(([name, value]) => el('right', { name, value }));
    al.company.web.soap('ZukUserProfile', 'getRights', elements);
    user.participantRights = { desktop: true, voice_mail: true };
    al.root.participantManager.getRights();
    await seconds(1);
    expect(user.participantRights).toEqual({ desktop: true, voice_mail: false, nomadic: true });
    await answer('ZukUserProfile', 'getRights', new Refusal('ERROR_X', 'why'));
    al.events();
    al.root.participantManager.getRights();
    await seconds(1);
    expect(al.events()).toMatchObject([
      ['onParticipantMgr_ErrorOccurred', { resultCode: 'ERROR_X', webServiceOperation: 'getRights' }],
      ['onParticipantMgr_ErrorOccurred', { labelKey: 'GLOBAL_STARTUP_ERROR' }],
    ]);
  });

  test('clear what the profile no longer has', async () => {
    Object.assign(user, { fax_number: '1', clirMode: 'ON' });
    al.root.participantManager.askProfile();
    await seconds(1);
    expect(user).toMatchObject({ fax_number: undefined, clirMode: 'ON', participant: { nickname: 'Al' } });
    expect(changes()).toEqual(['localParticipantChange']);
  });

  test('may fail to give the dialing rule: the stored one serves then', async () => {
    const { dialingRule } = user;
    expect(dialingRule).toMatchObject({ externalPrefix: '0', internationalPrefix: '00' });
    const ask = async () => {
      user.dialingRule = undefined;
      al.root.participantManager.askDialingRule('r');
      await seconds(1);
      return [user.dialingRule, ...al.events()];
    };
    await answer('ZukNumbering', 'getDialingRule', new Refusal('ERROR_X', 'why'));
    const named = { webServiceOperation: 'getDialingRule', calledApi: 'library.zukProtocol.getDialingRule' };
    const error = { requestId: 'r', resultCode: 'ERROR_X', ...named };
    expect(await ask()).toMatchObject([dialingRule as object, ['onParticipantMgr_ErrorOccurred', error]]);
    const rules: unknown[] = [];
    for (const login of ['cy', 'al']) {
      al.root.connectManager.logout();
      await seconds(1);
      await logIn(al.root, login);
      rules.push(user.dialingRule);
    }
    expect(rules).toEqual([undefined, dialingRule]);
  });
});

test('without a server the user is who he was when he last signed in', async () => {
  const { connectManager, participantManager } = al.root;
  const own = participantManager.localParticipant.serializeLocalParticipant();
  connectManager.logout();
  await seconds(1);
  connectManager.joinConfUsingAccessCode('Zoe', { accessCode: al.company.accessCode });
  await seconds(1);
  participantManager.party('0891234567');
  await seconds(1);
  connectManager.logout();
  await seconds(1);
  al.events();
  connectManager.loginSipOnly('r');
  await seconds(1);
  expect(al.events()).toMatchObject([
    ['onParticipantMgr_localParticipantChange', { localParticipant: { timezone: own?.timezone } }],
  ]);
  expect(user.participant).toMatchObject({ userid: 'al@example.com', phoneNumber: '5000', type: 'USER' });
  await new Promise<void>((done) => participantManager.restoreLocalInformation(done, undefined));
  expect(participantManager.getInfoParticipant('0891234567')).toBeUndefined();
});
