import { afterEach, describe, expect, test, vi } from 'vitest';
import type { CQOR } from '../web/src/services/qor';
import { type Middleware, seconds, startMiddleware } from './middlewareTesting';
import { PRIVATE } from './server/webServices';

afterEach(() => {
  vi.useRealTimers();
});

/** What the host was told, without its log. */
const told = ({ host }: Middleware) => host.notices.filter(({ action }) => action !== 'QORGap.log');

const MOCKED = [
  'contactListManager',
  'socialNetworksManager',
  'webRTCManager',
  'dicoManager',
  'newsReaderMgr',
  'nativeApp',
] as const;

test('the host opens the start address and hears when the bridge objects exist', async () => {
  const middleware = await startMiddleware({ address: '&qor_pass=a%20secret(b&device_name=QOR_MOBILE_ANDROID' });
  const { host, root } = middleware;
  expect(told(middleware)).toEqual([{ action: 'QORGap.onCordovaInit', payload: {} }]);
  expect([...host.objects.keys()]).toEqual(['QORGap', 'nativeApplication']);
  expect(root.logger?.getSessionId()).toBe('al');
  expect(host.log.join()).toContain('qor_pass=XXXXXX&');
  expect(host.log.join()).not.toMatch(/secret|\(b/);
});

test('every manager is built or mocked, and initialised once in a fixed order', async () => {
  const { root, host } = await startMiddleware();
  const lines = host.log.map((line) => line.replace(/^.{26}/, ''));
  const order = lines.flatMap((line) => /Manager (\w+) is a MOCK, init method called/.exec(line)?.[1] ?? []);
  expect(order.filter((name) => (MOCKED as readonly string[]).includes(name))).toEqual(MOCKED);
  const inited = lines.findIndex((line) => line.includes('init successfull for CSystemManager'));
  expect(inited).toBeLessThan(lines.findIndex((line) => line.includes('connection mode')));
  expect(lines.findIndex((line) => line.includes('Middleware has been started'))).toBeGreaterThan(inited);

  const { interfaceServicesRestrictions, managers_status } = root.systemManager;
  expect(Object.keys(managers_status)).toHaveLength(22);
  expect(Object.keys(interfaceServicesRestrictions)).toHaveLength(20);
  expect(interfaceServicesRestrictions['contactListManager']).toEqual({ accessibleInterface: false });
  expect(MOCKED.every((name) => managers_status[name]?.startCompleted)).toBe(true);

  host.notices.length = 0;
  const mock = root.dicoManager;
  root.dicoManager = undefined as never;
  expect(root.dicoManager).toBe(mock);
  expect(host.log).toHaveLength(2);
  expect(host.log[0]).toContain('Manager dicoManager is a MOCK, you are accessing it from the method : ...()');
});

test.each([
  ['ui_test', ['nativeApp'], true, 0],
  ['ui_qort', [], true, 0],
  ['ui_web_mw', ['supervisionManager'], true, 0],
  ['ui_qort', ['supervisionManager'], false, 1],
  ['ui_test_web', ['supervisionManager'], false, 1],
])('on %s the start list %j is ready: %s', async (zukAccess, managersToStart, isReady, failures) => {
  const { host } = await startMiddleware();
  const { CQOR } = await import('../web/src/services/qor');
  host.notices.length = 0;
  const root: CQOR = new CQOR({ zukAccess, managersToStart });
  const onReady = vi.fn();
  root.subscribe(null, 'onQOR_MiddlewareReady', onReady);
  root.init();
  await seconds(1);
  expect(onReady).toHaveBeenCalledTimes(isReady ? 1 : 0);
  expect(host.log.filter((line) => /Catch Error QOR|Exception thrown/.test(line))).toHaveLength(failures);
});

describe('the system manager', () => {
  const PARAMETERS = 'onSystemMgr_systemParametersChange';

  async function signIn() {
    const middleware = await startMiddleware();
    const events = new Map<string, unknown[]>();
    middleware.follow(
      'systemManager',
      PARAMETERS,
      'onSystemMgr_servicesInterfaceRestrictions',
      'onSystemMgr_maxConferenceDurationChange',
      'onSystemMgr_meetingPasswordPolicyChange',
      'onSystemMgr_presentationsTypesChange',
      'onSystemMgr_serversLoaded',
      'onSystemMgr_downloadImageLoaded',
      'onSystemMgr_ErrorOccurred',
    );
    middleware.follow('connectManager', 'onConnectionMgr_ServersInfosLoaded');
    middleware.onEvent(({ name, data: [record] }) => {
      events.set(name, [...(events.get(name) ?? []), record]);
      if (name === 'onConnectionMgr_ServersInfosLoaded') {
        queueMicrotask(() => middleware.root.connectManager.login_After_GetServers());
      }
    });
    middleware.company.web.rest('GET', '/locator/servers', () => ({
      servers: [{ type: 'EXT_COLLABORATION', subType: 'ROOMS' }],
    }));
    middleware.root.connectManager.login('al', 'pw', false, undefined, PRIVATE);
    await seconds(3);
    return { ...middleware, events, system: middleware.root.systemManager };
  }

  test("keeps the server's parameters, asked once for each user", async () => {
    const { events, system, company } = await signIn();
    expect(events.get(PARAMETERS)).toHaveLength(1);
    expect(events.get(PARAMETERS)?.[0]).toMatchObject({
      parameters: {
        qadBuild: [11, 1, 2, 3],
        KorvaneVersion: [2, 2, 0],
        federatedDomains: [],
        timezones: ['Europe/Paris'],
        invitationPhones: [
          { phone: 'x3314000', format: 'PHONE', name: 'Paris', language: 'fr' },
          { phone: 'sip:conf@uc.example.com', format: 'SIP_URI', name: 'Web', language: 'en' },
        ],
      },
    });
    expect([system.isNumberToCallIsABridgeNumber('x3314000'), system.isNumberToCallIsABridgeNumber('1')]).toEqual([
      true,
      false,
    ]);
    company.session.push('SetFederatedServer', 'server_name=s', 'domain_name=other.example.com');
    await seconds(1);
    expect(events.get(PARAMETERS)).toHaveLength(2);
    expect(
      ['bo@other.example.com', 'other.example.com', 'bo@Other.example.com', ''].map((url) =>
        system.isThisUrlInFedaratedDomains(url),
      ),
    ).toEqual([true, true, false, false]);
    expect(company.session.commands.filter(({ fields }) => fields['settings']?.startsWith('global'))).toHaveLength(1);
  });

  test('knows what the server allows, and its collaboration server', async () => {
    const { events, system } = await signIn();
    expect(system.systemParameters.serverForExternalCollaboration).toBe('ROOMS');
    expect(events.get('onSystemMgr_serversLoaded')?.[0]).toMatchObject({
      requestId: expect.stringMatching(/^requestId_20\d\d_[A-Z][a-z]{2}(_\d\d){4}$/),
    });
    expect(system.interfaceServicesRestrictions['participantManager']).toMatchObject({ subscribePresence: true });
    expect(system.interfaceServicesRestrictions['communicationManager']).toMatchObject({ holdCall: false });
    system.areMandatoriesManagersCreated('x', ['meetingManager', 'systemManager']);
    expect(events.get('onSystemMgr_ErrorOccurred')).toHaveLength(1);
  });

  test('announces limits and policies only when they change', async () => {
    const { events, system } = await signIn();
    system.getBixLocalUserSettings();
    await seconds(1);
    expect(events.get('onSystemMgr_meetingPasswordPolicyChange')).toEqual([
      {
        meetingPassword: {
          audio: { isRequired: false, rules: { minLength: 4 } },
          web: {
            isRequired: true,
            rules: { minLength: 6, isDigit: true, isLowercase: false, isUppercase: false, isSpecial: false },
          },
        },
      },
    ]);
    system.initMaximumConferenceDuration();
    system.setMaximumConferenceDuration(0, -1, 7200);
    system.setMaximumConferenceDuration(undefined, 60);
    expect(events.get('onSystemMgr_maxConferenceDurationChange')).toEqual([
      { maximumConferenceDuration: { recurring: 16070400, reservationless: 16070400, scheduled: 7200 } },
      { maximumConferenceDuration: { recurring: 16070400, reservationless: 60, scheduled: 7200 } },
    ]);
    system.setPresentationsTypesAllowed(true);
    system.setBasicPresentationsTypesAllowed(false);
    expect(events.get('onSystemMgr_presentationsTypesChange')).toBeUndefined();
    system.setPresentationsTypesAllowed(false);
    expect(events.get('onSystemMgr_presentationsTypesChange')).toHaveLength(1);
  });

  test('downloads pictures with the session, but sends it to no other server', async () => {
    const { events, system, company } = await signIn();
    company.route('/pictures', ({ headers }, reply) => reply.send(200, headers['cookie'] ?? 'nobody'));
    company.requests.length = 0;
    for (const imageURL of ['pictures/a', '/pictures/b', 'https://evil.example.com/pictures/c', '/none']) {
      system.downloadImage({ imageURL }, imageURL);
    }
    await seconds(1);
    expect(company.requests.map(({ host, path, headers }) => [host, path, !!headers['cookie']])).toEqual([
      [PRIVATE, '/pictures/a', true],
      [PRIVATE, '/pictures/b', true],
      ['evil.example.com', '/pictures/c', false],
      [PRIVATE, '/none', true],
    ]);
    expect(events.get('onSystemMgr_downloadImageLoaded')).toHaveLength(3);
    expect(events.get('onSystemMgr_ErrorOccurred')).toEqual([
      expect.objectContaining({ requestId: '/none', calledApi: 'downloadImage' }),
    ]);
  });
});
