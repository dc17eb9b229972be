/*
 * Follows the fetching of a softphone's configuration against a simulated company: which file is
 * asked for, which events the host gets, and when the stored copy takes over. `start` hires a user
 * with the given devices and signs him in, which already starts a first fetch. Most tests then
 * discard what that left behind, by calling `told`, `events` or `asked`, since each of them
 * empties what it reads. After a step they wait with `seconds` for the answers to arrive.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { SOFTPHONE } from '../../../../dev/server/services/deviceManagement';
import { GATE, PRIVATE, PUBLIC } from '../../../../dev/server/webServices';
import { acceptServers, seconds, startMiddleware, startSignedIn } from '../../../../dev/testing/middleware';
import type { CLocalSipManager } from '.';

const LOADED = 'onLocalSipMgr_SIPConfigurationLoaded';
const PHONE_LOADED = 'onLocalSipMgr_SIPConfigurationLoadedMobileAndroid';
const FAILED = 'onLocalSipMgr_ErrorOccurred';

interface Options {
  api?: string;
  device?: string;
  devices?: { id: string; subType?: string; type?: string }[];
  /** Runs before the phone signs in. */
  prepare?: (company: Company) => void;
}

async function start({
  api = '8.1',
  device = 'QOR_MOBILE_ANDROID',
  devices = [{ id: '6000' }],
  prepare,
}: Options = {}) {
  const company = new Company({ api });
  // Each device starts as a complete softphone, and the test overrides just what matters to it.
  company.people.hire('al', { devices: devices.map((own) => ({ ...SOFTPHONE, ...own })) });
  // This must come before the sign-in, which fetches the file at once: a route set later would
  // miss the first request.
  prepare?.(company);
  const phone = await startSignedIn('localSipManager', { company, address: `&device_name=${device}` });
  const manager = phone.root.localSipManager as CLocalSipManager;
  /** The files that were asked for since the last look. */
  const asked = () =>
    company.requests
      .splice(0)
      .filter(({ path }) => path.startsWith('/DM') || path.startsWith('/UnifiedLogin/auth'))
      .map(({ host, path, query }) => `${host}${path}?${query.replace(/&?_=\d+/, '')}`);
  const told = () => phone.events().map(([name]) => name);
  return { ...phone, manager, asked, told, zuk: manager.library.zukProtocol };
}

test('the configuration is fetched with each connection, for the first device of the right type', async () => {
  // The desk phone comes first but has the wrong type, and 6001 fits but comes too late, so 6000
  // is chosen.
  const devices = [{ id: 'desk', type: 'DESKPHONE', subType: '' }, { id: '6000' }, { id: '6001' }];
  const { asked, events, manager, company, told } = await start({ devices });
  expect(asked()).toEqual([`${PRIVATE}/DM/VIQMobile/6000@${PRIVATE}.xml?type=QOR_TABLET_ANDROID`]);
  expect(events()).toMatchObject([
    [PHONE_LOADED, { sipUser: { user_name: '6000', user_password: 'sip-secret-1' } }],
    ['onLocalSipMgr_DeviceManagementIphoneLoaded', expect.stringContaining('<Mobile:Mobile')],
  ]);
  expect(manager.localDeviceNumber).toBe('6000');
  // After the cut the middleware connects again, and the file is fetched anew: both events come a
  // second time.
  company.session.pipe?.cut();
  await seconds(60);
  expect(told()).toHaveLength(2);
});

// Each row takes away one condition: a device name that gets a file, a device at all, a fitting
// subtype, or the right to use the service. None of them counts as an error, so the host hears
// nothing.
test.each([
  [{ device: 'QOR_MOBILE_WINDOWS' }],
  [{ devices: [] }],
  [{ devices: [{ id: '6000', subType: 'ZOBOSIP' }] }],
  [{ prepare: (company: Company) => void company.web.forbidden.add('DeviceManagement') }],
])('with %j there is nothing to fetch', async (options) => {
  const { asked, told } = await start(options);
  expect([asked(), told()]).toEqual([[], []]);
});

test('older servers let the session in first', async () => {
  const { asked, events, zuk } = await start({
    api: '7.3',
    device: 'QOR_ANDROID',
    devices: [{ id: 'a b', subType: 'QOR_ANDROID' }],
  });
  // On such a server the file's address travels as a parameter of the authentication page, and
  // that is the one request expected. The space in the device's number is encoded as `%20`.
  const target = `https://${PRIVATE}/DM/Android/a%20b@${PRIVATE}.xml`;
  const address = `${PRIVATE}/UnifiedLogin/authenticate?VopUserId=${zuk.getSessionID()}&VopApplicationUrl=${target}`;
  expect(asked()).toEqual([address]);
  expect(events()).toMatchObject([
    [LOADED, { sipUser: { user_name: 'a b' } }],
    ['onLocalSipMgr_DeviceManagementLoaded', expect.stringContaining('<sipuriVIQPC>')],
  ]);
});

test("the server's domain is tried in small letters, then as written, then the stored copy serves", async () => {
  const { manager, asked, events, zuk, company } = await start();
  events();
  asked();
  // Capitals in the domain make the two attempts distinguishable; the port stays in the file's
  // name.
  vi.spyOn(zuk, 'getZukUrl').mockReturnValue('https://UC.example.com:443');
  // Both answers come with status 200, yet neither is a usable file: one is a login page, the
  // other breaks off in the middle of an element. The content has to decide, not the status.
  const answers = [
    '<html><body>Please log in</body></html>',
    '<Mobile:Mobile xmlns:Mobile="m"><data><sipUser><user_pass',
  ];
  company.route('/DM/', (_request, reply) => reply.send(200, answers.shift()));
  // The slash in the number is encoded as `%2F`, so it can't open another folder in the path.
  manager.retreiveDeviceManagementForSipDevice('../6000');
  await seconds(1);
  const file = (domain: string) => `${PRIVATE}/DM/VIQMobile/..%2F6000@${domain}:443.xml?type=QOR_TABLET_ANDROID`;
  expect(asked()).toEqual([file('uc.example.com'), file('UC.example.com')]);
  expect(events()).toEqual([[LOADED, expect.objectContaining({ sourceConfig: 'LOCAL_STORAGE' })]]);
  // The copy was stored by the fetch at sign-in, which explains its number 6000.
  expect(manager.sipConfig).toMatchObject({ sipUser: { user_name: '6000', user_password: 'sip-secret-1' } });
});

test('without a stored copy, and without a device, the host hears why', async () => {
  const { manager, events } = await start({
    // The connection is cut from the very first fetch on, so nothing ever gets into the store.
    prepare: (company) => company.route('/DM/', (_request, reply) => reply.cut()),
  });
  manager.retreiveDeviceManagement({ privateUrl: `https://${PRIVATE}/DM` }, '');
  await seconds(1);
  const error = (label: string, comment: string) => [
    FAILED,
    expect.objectContaining({
      category_errorKey: 'COMMON_ERROR_STARTUP',
      labelKey: label,
      middleWareInfo: expect.objectContaining({ comment }),
    }),
  ];
  // The first error comes from the sign-in, whose events nobody has read yet. The second is that
  // of the call with an empty number.
  expect(events()).toEqual([
    error('UNABLE_TO_DOWNLOAD_DM_FILE', 'No data for Device Management in local storage'),
    error('GLOBAL_STARTUP_ERROR', "Can't retrieve Device Management: Device Number is empty"),
  ]);
});

test('the stored copy serves also where nobody can tell the addresses, until somebody can', async () => {
  const { manager, told, asked, company } = await start();
  told();
  // Neither call has an address to fetch from: one gets none, the other a path without a host. The
  // second call ends the first, so the stored copy is told once.
  manager.retreiveDeviceManagement(undefined, '6000');
  manager.retreiveDeviceManagement({ privateUrl: '/DM' }, '6000');
  asked();
  await seconds(1);
  expect([told(), asked()]).toEqual([[LOADED], []]);
  const times: number[] = [];
  const begin = Date.now();
  const answerAgain = company.route('/api/services/ZukLocator', (_request, reply) => {
    times.push(Math.round((Date.now() - begin) / 1000));
    reply.send(200, '<a><resultCode>ERROR_SERVICE</resultCode></a>');
  });
  manager.retreiveDeviceManagementForSipDevice('6000');
  await seconds(200);
  // The pauses double: 20, 40 and 80 seconds. The next attempt would be due at 300, after this
  // wait has ended. Although four attempts have failed, the stored copy is told once.
  expect([times, told()]).toEqual([[0, 20, 60, 140], [LOADED]]);
  // Takes the failing route away again. The attempt at 300 seconds falls into the next wait, and
  // now leads to the file.
  answerAgain();
  await seconds(200);
  expect([asked().length, told()]).toEqual([1, [PHONE_LOADED, 'onLocalSipMgr_DeviceManagementIphoneLoaded']]);
});

test('a configuration that nobody waits for any more changes nothing', async () => {
  const { manager, told, root } = await start();
  told();
  const urls = { privateUrl: `https://${PRIVATE}/DM` };
  // Each round starts a fetch and ends it at once, in one of three ways: stopping the softphone,
  // another user, or a newer fetch.
  for (const end of [
    () => manager.stopLocalStackSip(),
    () => manager.library.user.replace(),
    () => manager.retreiveDeviceManagement(urls, '9999'),
  ]) {
    manager.retreiveDeviceManagement(urls, '6000');
    end();
    manager.sipConfig = undefined;
    await seconds(1);
    // Only the last of the three steps wants another file. That one is missing, and the stored copy takes its place.
    expect(told()).toEqual(manager.localDeviceNumber ? [LOADED] : []);
  }
  // When the server tells too late where the file lies, the file isn't even asked for.
  manager.retreiveDeviceManagementForSipDevice('6000');
  manager.stopLocalStackSip();
  await seconds(1);
  expect([told(), manager.localDeviceNumber]).toEqual([[], '']);
  // Logging out also ends a fetch that is under way.
  manager.retreiveDeviceManagement(urls, '6000');
  root.connectManager.logout();
  await seconds(1);
  expect(told()).toEqual([]);
});

test('from outside the file comes through the gate, with its credentials', async () => {
  const company = new Company();
  company.people.hire('al', { devices: [{ ...SOFTPHONE, id: '6000' }] });
  // With the private server out of reach the request goes to the public host. The file's name
  // still carries the private one, since it tells which file is meant, not where to get it.
  company.unreachable.add(PRIVATE);
  const { root } = await startMiddleware({ company, address: '&device_name=QOR_MOBILE_ANDROID' });
  acceptServers(root);
  root.connectManager.login('al', 'pw', false, { ...GATE }, PRIVATE);
  await seconds(10);
  const files = company.requests.filter(({ path }) => path.startsWith('/DM'));
  expect(files).toMatchObject([
    {
      host: PUBLIC,
      path: `/DM/VIQMobile/6000@${PRIVATE}.xml`,
      headers: { authorization: `Basic ${btoa('outside:in!')}` },
    },
  ]);
  expect(root.localSipManager).toMatchObject({ sipConfig: { sipUser: { user_name: '6000' } } });
});

test('what is stored, read and purged keeps its order, and a row that nobody can open counts as none', async () => {
  const { manager, events, told } = await start();
  told();
  const save = (user_name: string) => manager.storeDeviceManagementInLocalStorage({ sipUser: { user_name } });
  // The long name makes the first save far bigger than the second. None of the five steps is
  // awaited, so without a queue the small one could finish first and be overwritten.
  save('x'.repeat(100_000));
  save('6001');
  manager.loadDeviceManagementFromLocalStorage();
  manager.purgeLocalStorageDeviceManagement();
  manager.loadDeviceManagementFromLocalStorage();
  await seconds(1);
  // The first load comes before the purge and finds the later save; the second finds an empty
  // store and ends in an error.
  expect(events()).toMatchObject([
    [LOADED, { sipUser: { user_name: '6001' } }],
    [FAILED, {}],
  ]);
  const { localStorage } = manager.library;
  // A row that wasn't written by the manager itself: it exists, but its data can't be opened, and
  // the host gets the same error as for an empty store.
  localStorage.add(manager.getStorageTableNameOfDM(), [{ id: 'al', data: 'from another phone' }]);
  manager.loadDeviceManagementFromLocalStorage();
  await seconds(1);
  expect(told()).toEqual([FAILED]);
});

test('a PYX user joins a conference on a video device that has one file for all', async () => {
  const { manager, company, asked, events, root } = await start();
  events();
  asked();
  // For a user who isn't one of a PYX the call does nothing, so the number stays as it was.
  manager.retreiveDMForVideoSipDeviceForJoinConf_PYX_User('VIDEO_6000');
  expect(manager.localDeviceNumber).toBe('6000');
  vi.spyOn(root.participantManager.localParticipant, 'isPyxUser').mockReturnValue(true);
  // The shared file names its own user, `qor_video`. In the configuration told below, the device
  // that was asked for has taken that place.
  const file = '<sipuriVIQPC><data><sipUser><user_name>qor_video</user_name></sipUser></data></sipuriVIQPC>';
  company.route('/DM/', (_request, reply) => reply.send(200, file));
  manager.retreiveDMForVideoSipDeviceForJoinConf_PYX_User('VIDEO_6000');
  await seconds(1);
  expect(asked()).toEqual([`${PRIVATE}/DM/ZOBOPCXX/qor_video@${PRIVATE}.xml?`]);
  expect(events()[0]).toMatchObject([LOADED, { sipUser: { user_name: 'VIDEO_6000' } }]);
  // The user's own configuration stays in the store.
  manager.loadDeviceManagementFromLocalStorage();
  await seconds(1);
  expect(events()).toMatchObject([[LOADED, { sipUser: { user_name: '6000' } }]]);
});

test('a PYX user has a softphone of another type, whose file only his own device may leave behind', async () => {
  // This subtype doesn't fit other users, so the sign-in fetches nothing and the test starts
  // without events.
  const pyx = { subType: 'SIP_Extension' };
  const { manager, asked, events, root, told, company } = await start({ devices: [{ id: '6000', ...pyx }] });
  const { localParticipant } = root.participantManager;
  expect(told()).toEqual([]);
  vi.spyOn(localParticipant, 'isPyxUser').mockReturnValue(true);
  Object.defineProperty(localParticipant, 'mainDevice', { value: '6000' });
  // Announces the user's devices once more, which makes the manager look for a fitting one again,
  // now as for a user of a PYX.
  const load = async () => {
    root.participantManager.dispatch('onParticipantMgr_localParticipantDevicesLoaded', [{ devicesLoaded: true }]);
    await seconds(1);
  };
  await load();
  expect(asked()).toEqual([`${PRIVATE}/DM/ZOBOPC01/6000@${PRIVATE}.xml?type=QOR_TABLET_ANDROID`]);
  expect(events()).toMatchObject([
    [LOADED, { sipUser: { sip_max_call: '3' } }],
    ['onLocalSipMgr_DeviceManagementLoaded', expect.stringContaining('<sipuriVIQPC>')],
  ]);

  // He borrows another device, and has one line on it.
  company.people.hire('bo', { devices: [{ ...SOFTPHONE, id: '7000' }] });
  // The original is bound before the spy takes its place, so that the other slots still reach it
  // and the spy doesn't call itself.
  const startedManager = root.startedManager.bind(root);
  vi.spyOn(root, 'startedManager').mockImplementation((slot) =>
    slot === 'routingManager' ? ({ getPersonalComputerMode: () => 'NOMADIC_SIP' } as never) : startedManager(slot),
  );
  manager.retreiveDeviceManagementForSipDevice('7000');
  await seconds(1);
  // On a borrowed device in this mode the number of calls is set to the number 1, whatever the
  // file says; his own file gives the text `3`.
  expect(events()[0]).toMatchObject([LOADED, { sipUser: { user_name: '7000', sip_max_call: 1 } }]);
  company.route('/DM/', (_request, reply) => reply.cut());
  manager.retreiveDeviceManagementForSipDevice('7000');
  await seconds(1);
  // The file of 7000 was fetched before, but not stored. Now that the server fails, the host gets
  // no configuration, not even the stored one of 6000, and no error either.
  expect(told()).toEqual([]);
  await load();
  // For his own device the stored copy serves, still with the number 6000 and the three calls: the
  // borrowed device hasn't overwritten it.
  expect(events()).toMatchObject([[LOADED, { sipUser: { user_name: '6000', sip_max_call: '3' } }]]);

  // The next user isn't one of a PYX.
  vi.mocked(localParticipant.isPyxUser).mockReturnValue(false);
  asked();
  manager.library.user.replace();
  await load();
  expect(asked()).toEqual([]);
});
