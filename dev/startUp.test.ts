/*
 * Checks how the middleware comes up: what the host sees on the bridge, the order in which
 * managers are built and initialised, what fills the slot of a manager that isn't started, and
 * what the system manager learns at sign-in. The early tests record steps or notices in one list
 * and compare it whole, so an extra or misplaced step fails them. The tests of the system manager
 * share a sign-in helper that listens before it logs in and gathers events by name. Several tests
 * empty a record halfway, and their counts hold only from that point on.
 */
import { describe, expect, test, vi } from 'vitest';
import type { CCoreLibrary } from '../web/src/infrastructure/library';
import type { CRoutingManager } from '../web/src/services/routingManager';
import type { Reply } from './server';
import { Company } from './server/company';
import { PRIVATE } from './server/webServices';
import { acceptServers, logIn, seconds, startMiddleware } from './testing/middleware';
import { RecordingHost } from './testing/platform';

/**
 * Slots that the usual start leaves to a mock. All but nativeApp are on the start list of the
 * order test below.
 */
const MOCKED = [
  'contactListManager',
  'socialNetworksManager',
  'webRTCManager',
  'dicoManager',
  'newsReaderMgr',
  'nativeApp',
] as const;

/** Writes down everything that passes the bridge, in order. Of the log it keeps what the start itself says. */
class AttentiveHost extends RecordingHost {
  /**
   * Bridge calls, registrations and log lines share this one list, which is what makes their
   * relative order testable. Tests empty it with splice(0) between phases.
   */
  readonly heard: string[] = [];

  override notify(action: string, payload: { message?: string } = {}): void {
    super.notify(action, payload);
    // Takes the text behind the prefix and drops a leading method name: "INFO. - QOR - init(...) -
    // Done" gives "Done". A message of another form matches nothing and leaves the line undefined.
    const [, line] = /INFO\. - QOR - (?:\w+\(\.\.\.\) - )?(.*)/.exec(payload.message ?? '') ?? [];
    // An action other than a log call is kept with its payload, and a call without one is written
    // as {}, as in "QORGap.onCordovaInit {}".
    if (action !== 'QORGap.log') this.heard.push(`${action} ${JSON.stringify(payload)}`);
    else if (line && !line.includes('is a MOCK')) this.heard.push(line);
  }
  override register(name: string, object: object): void {
    super.register(name, object);
    this.heard.push(`+ ${name}`);
  }
}

test('the host opens the start address and hears when the bridge objects exist', async () => {
  // With false the host isn't ready yet, so the start stops short of creating the bridge objects
  // until becomeReady.
  const host = new AttentiveHost(false);
  // The password holds an encoded space and a bracket, so a mask that ended at either would leave
  // a rest for the search further down to find.
  const address = '&qor_pass=a%20secret(b&device_name=QOR_MOBILE_ANDROID';
  const { root } = await startMiddleware({ host, address });
  expect(host.heard.splice(0)).toEqual([
    'Creation of CIDroidMain ....',
    'file:///index.html?consoleLogger=false&qor_user=al&qor_pass=XXXXXX&device_name=QOR_MOBILE_ANDROID',
    expect.stringMatching(/^Node\.js/),
    'Reception of event onQOR_MiddlewareReady ; go now to create QORGap',
  ]);
  // QORGap is registered only now, so the lookup below can't come earlier.
  host.becomeReady();
  expect(host.heard.splice(0)).toEqual([
    'CDispatcherGap creation is running .....QORGap',
    '+ QORGap',
    'QORGap is now declared',
    'Go now to create NativeApplication',
    'CNativeApplication creation is running .....QORGap',
    '+ nativeApplication',
    'nativeApplication is now declared',
    'QORGap.onCordovaInit goes to the host',
    'QORGap.onCordovaInit {}',
  ]);
  const gap = host.lookup('QORGap') as { subscribe(path: string, event: string): boolean };
  expect(gap.subscribe('systemManager', 'onSystemMgr_initApplication')).toBe(true);
  root.systemManager.dispatch('onSystemMgr_initApplication', [{ key: 'X' }]);
  // The data travels as JSON text inside the JSON payload, hence the doubled escapes.
  expect(host.heard).toEqual([
    'CDispatcherGap::subscribe(systemManager, onSystemMgr_initApplication)',
    'QORGap.dispatcherEvent {"id":2,"name":"onSystemMgr_initApplication","data":"[{\\"key\\":\\"X\\"}]"}',
  ]);
  // Searches notices as well as calls, for the word and for the tail behind the encoded space.
  expect(JSON.stringify([host.notices, host.calls])).not.toMatch(/secret|\(b/);
  expect(root.logger?.getSessionId()).toBe('al');
});

test("a host's own command object stays in its place", async () => {
  const host = new AttentiveHost();
  const own = {};
  // The object has to be there before the start, which would otherwise register its own under this
  // name.
  host.objects.set('nativeApplication', own);
  await startMiddleware({ host });
  expect(host.lookup('nativeApplication')).toBe(own);
  // The start still runs to its last step.
  expect(host.heard.at(-1)).toBe('QORGap.onCordovaInit {}');
});

test('a host can play a message of the server', async () => {
  const { root, host } = await startMiddleware();
  const core = root.getProtectedObject('core') as CCoreLibrary;
  // The parameters are passed as JSON text, as one string. The second of them becomes the user
  // name.
  core.mockEventPipeEvent.injectEventPipeEvent({ e: 'Initialize', params: '["11.1", "al"]' });
  expect(core.server.settings.username).toBe('al');
  // Without an event the call doesn't throw; it logs how to use it.
  core.mockEventPipeEvent.injectEventPipeEvent();
  expect(host.log.at(-1)).toContain('Need to declare your parameter as follow : {e:"",params:[]}.');
});

test('managers are built as the start list says, and initialised in an order of their own', async () => {
  // This start only supplies the classes. The instance under test is built further down, with its
  // own start list.
  const { modules } = await startMiddleware();
  const { CQOR, MockManager } = modules;
  const steps: string[] = [];
  const note = (step: string) => steps.push(step);
  vi.spyOn(MockManager.prototype, 'init').mockImplementation(() => void note('init mock'));

  // The exact reverse of the order in which these managers are initialised, so an init that merely
  // followed the list would fail.
  const started = [
    ...['newsReaderMgr', 'dicoManager', 'webRTCManager', 'socialNetworksManager', 'huntingGroupManager'],
    ...['contactListManager', 'managerAssistantManager', 'supervisionManager', 'presentationManager'],
    ...['localSipManager', 'nativeInterface', 'sharingManager'],
  ];
  // These aren't on the list that is passed in. They are built after the listed ones and yet
  // initialised before them.
  const usual = [
    ...['directorySearchManager', 'communicationManager', 'messagingManager', 'routingManager'],
    ...['meetingManager', 'historyManager'],
  ];
  // The list is passed as a copy, so the expectation reads an array that the middleware can't have
  // changed.
  const root = new CQOR({ zukAccess: 'ui_android', managersToStart: [...started] });
  const { server, jebEvents } = root.getProtectedObject('core') as CCoreLibrary;
  vi.spyOn(server, 'setCallDataFilters').mockImplementation(() => void note('filters'));
  vi.spyOn(jebEvents, 'subscribeToEvents').mockImplementation((family) => void note(`hear ${family}`));
  // Keeps the real method before the spy takes its place; calling root's method from inside the
  // spy would call the spy again without end.
  const assemble = root.createAndInitAllManagers.bind(root);
  vi.spyOn(root, 'createAndInitAllManagers').mockImplementation((names) => {
    // For these three only the init is noted, which is why they are missing among the
    // constructions below.
    for (const slot of ['connectManager', 'participantManager', 'systemManager'] as const) {
      vi.spyOn(root[slot], 'init').mockImplementation(() => void note(`init ${slot}`));
    }
    const unit = (name: string) =>
      class {
        constructor() {
          note(name);
        }
        init(): void {
          note(`init ${name}`);
        }
      };
    // Classes and names match by position. The names already contain the usual managers behind the
    // listed ones.
    assemble(names, names.map(unit));
  });
  root.subscribe(null, 'onQOR_MiddlewareReady', () => note('ready'));
  root.init();
  // The second call must add nothing: the filters are set once, and each manager is built once.
  root.init();
  note('init has returned');
  // Lets the deferred part run. The note above lands before the first construction because init
  // returns before it builds anything.
  await seconds(0);
  // The phases don't overlap: construction, then the inits, then the subscriptions to event
  // families, and the ready event last. "init mock" comes once, since nativeApp is the one name of
  // MOCKED that isn't started here.
  expect(steps).toEqual([
    ...['filters', 'init has returned'],
    ...[...started, ...usual],
    ...['init systemManager', 'init connectManager', 'init participantManager'],
    ...usual.map((name) => `init ${name}`),
    ...['init sharingManager', 'init nativeInterface', 'init localSipManager', 'init presentationManager'],
    ...['init supervisionManager', 'init managerAssistantManager', 'init contactListManager'],
    ...['init huntingGroupManager', 'init socialNetworksManager', 'init webRTCManager', 'init dicoManager'],
    ...['init newsReaderMgr', 'init mock'],
    ...['hear framework', 'hear communicationLog', 'hear eventSummary', 'hear messaging', 'hear telephony'],
    ...['hear routingManagement', 'hear supervision', 'hear managerAssistant', 'hear contactList'],
    'ready',
  ]);
  // The manager can also be reached under a second name, and it is the same object.
  expect((root as unknown as Record<string, unknown>)['localSIP']).toBe(root.localSipManager);
});

test('who is not started has a mock in his slot', async () => {
  const { root, host } = await startMiddleware();
  const { interfaceServicesRestrictions, managers_status } = root.systemManager;
  expect(Object.keys(managers_status)).toHaveLength(22);
  expect(Object.keys(interfaceServicesRestrictions)).toHaveLength(20);
  expect(interfaceServicesRestrictions['contactListManager']).toEqual({ accessibleInterface: false });
  // A mock counts as completely started, so nobody waits for it.
  expect(MOCKED.every((name) => managers_status[name]?.startCompleted)).toBe(true);

  // The log is read from the notices, so emptying them restarts its count.
  host.notices.length = 0;
  const mock = root.dicoManager;
  // Assigning undefined doesn't empty the slot; the next read returns the same mock.
  root.dicoManager = undefined as never;
  expect(root.dicoManager).toBe(mock);
  // One line for each of the two reads of the slot; the assignment between them logs nothing.
  expect(host.log).toHaveLength(2);
  expect(host.log[0]).toContain('Manager dicoManager is a MOCK, you are accessing it from the method : ...()');
  // startedManager answers undefined for a mock and, unlike a read of the slot, leaves no line in
  // the log.
  expect([root.startedManager('dicoManager'), host.log.length]).toEqual([undefined, 2]);
});

// The columns are the kind of interface, its start list, whether it gets ready, and the number of
// failures logged. The same supervisionManager starts on ui_web_mw but fails on ui_qort and
// ui_test_web.
test.each([
  ['ui_test', ['nativeApp'], true, 0],
  ['ui_qort', [], true, 0],
  ['ui_web_mw', ['supervisionManager'], true, 0],
  ['ui_qort', ['supervisionManager'], false, 1],
  ['ui_test_web', ['supervisionManager'], false, 1],
])('on %s the start list %j is ready: %s', async (zukAccess, managersToStart, isReady, failures) => {
  const { host, modules } = await startMiddleware();
  // Drops the notices of the first start, so only failures of the root built next are counted.
  host.notices.length = 0;
  const root = new modules.CQOR({ zukAccess, managersToStart });
  const onReady = vi.fn();
  root.subscribe(null, 'onQOR_MiddlewareReady', onReady);
  root.init();
  await seconds(1);
  // A failed start shows in two ways: the ready event stays away, and one line is logged. Nothing
  // is thrown out of init, or the test would end there.
  expect(onReady).toHaveBeenCalledTimes(isReady ? 1 : 0);
  expect(host.log.filter((line) => /Catch Error QOR|Exception thrown/.test(line))).toHaveLength(failures);
});

describe('the system manager', () => {
  const PARAMETERS = 'onSystemMgr_systemParametersChange';

  // Signs a user in and returns the middleware with its events, gathered from before the login.
  // Options go to startMiddleware unchanged, so a test can bring its own company.
  async function signIn(options?: Parameters<typeof startMiddleware>[0]) {
    const middleware = await startMiddleware(options);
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
    // Keeps the first value of each event under its name, in order of arrival. A name that was
    // never heard has no entry, so looking it up gives undefined and not an empty list.
    middleware.onEvent(({ name, data: [record] }) => {
      events.set(name, [...(events.get(name) ?? []), record]);
    });
    // The route must exist before the login, during which the list of servers is fetched.
    middleware.company.web.rest('GET', '/locator/servers', () => ({
      servers: [{ type: 'EXT_COLLABORATION', subType: 'ROOMS' }],
    }));
    acceptServers(middleware.root);
    await logIn(middleware.root);
    return { ...middleware, events, system: middleware.root.systemManager };
  }

  test("keeps the server's parameters, asked once for each user", async () => {
    const { events, system, company } = await signIn();
    expect(events.get(PARAMETERS)).toHaveLength(1);
    // The build comes from the server's greeting: 11.1.2b003 is split into 11, 1, 2 and 3.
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
    // A pushed domain makes the manager announce its parameters a second time, without asking for
    // them again, as the last check of this test shows.
    company.session.push('SetFederatedServer', 'server_name=s', 'domain_name=other.example.com');
    await seconds(1);
    expect(events.get(PARAMETERS)).toHaveLength(2);
    // An address counts by what follows the @, and a bare domain counts too. Case matters, so
    // Other.example.com is unknown, and so is an empty text.
    expect(
      ['bo@other.example.com', 'other.example.com', 'bo@Other.example.com', ''].map((url) =>
        system.isThisUrlInFedaratedDomains(url),
      ),
    ).toEqual([true, true, false, false]);
    expect(company.session.commands.filter(({ fields }) => fields['settings']?.startsWith('global'))).toHaveLength(1);
  });

  test('knows a server that was changed while its preferences stayed the same', async () => {
    const { events, system, company, root } = await signIn();
    // The changed greeting takes effect at the next login; the session that is open has already
    // read the old one.
    company.session.greeting = company.session.greeting.map((line) => line.replace('11.1.2b003', '10.0.2b001'));
    events.clear();
    root.connectManager.logout();
    await seconds(3);
    await logIn(root);
    expect(system.systemParameters.KorvaneVersion).toEqual([2, 0, 2]);
    // One announcement although the preferences are the same as before: the new version alone is
    // reason enough.
    expect(events.get(PARAMETERS)).toHaveLength(1);
    // This older server doesn't offer presence, whereas the usual one does, as the next test
    // shows.
    expect(events.get('onSystemMgr_servicesInterfaceRestrictions')?.[0]).toMatchObject({
      servicesInterfaceRestrictions: { participantManager: { subscribePresence: false } },
    });
  });

  test('knows what the server allows, and its collaboration server', async () => {
    const { events, system } = await signIn();
    expect(system.systemParameters.serverForExternalCollaboration).toBe('ROOMS');
    // The id is made from the time: a year, a three-letter month and four groups of two digits.
    expect(events.get('onSystemMgr_serversLoaded')?.[0]).toMatchObject({
      requestId: expect.stringMatching(/^requestId_20\d\d_[A-Z][a-z]{2}(_\d\d){4}$/),
    });
    expect(system.interfaceServicesRestrictions['participantManager']).toMatchObject({ subscribePresence: true });
    expect(system.interfaceServicesRestrictions).toMatchObject({
      communicationManager: { holdCall: true },
      historyManager: { deleteElementsInHistory: true },
    });
    events.clear();
    // Of the two names only socialNetworksManager is a mock, so exactly one error is expected.
    system.areMandatoriesManagersCreated('x', ['socialNetworksManager', 'systemManager']);
    expect(events.get('onSystemMgr_ErrorOccurred')).toHaveLength(1);
  });

  test('announces limits and policies only when they change', async () => {
    const { events, system } = await signIn();
    // Asks for the settings again. They come back unchanged, so the policy is still announced just
    // once.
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
    // Zero and negative numbers leave a limit as it is, so only the third, for scheduled
    // conferences, changes to 7200.
    system.setMaximumConferenceDuration(0, -1, 7200);
    // Undefined leaves its limit alone too; 60 goes to the reservationless one, and the scheduled
    // limit keeps its 7200.
    system.setMaximumConferenceDuration(undefined, 60);
    expect(events.get('onSystemMgr_maxConferenceDurationChange')).toEqual([
      { maximumConferenceDuration: { recurring: 16070400, reservationless: 16070400, scheduled: 86400 } },
      { maximumConferenceDuration: { recurring: 16070400, reservationless: 16070400, scheduled: 7200 } },
      { maximumConferenceDuration: { recurring: 16070400, reservationless: 60, scheduled: 7200 } },
    ]);
    // Both values are already in force, so neither call announces anything. The opposite value
    // further down does.
    system.setPresentationsTypesAllowed(true);
    system.setBasicPresentationsTypesAllowed(false);
    expect(events.get('onSystemMgr_presentationsTypesChange')).toBeUndefined();
    system.setPresentationsTypesAllowed(false);
    expect(events.get('onSystemMgr_presentationsTypesChange')).toHaveLength(1);
  });

  test('downloads pictures with the session, but sends it to no other server and never in clear', async () => {
    const { events, system, company } = await signIn({ company: new Company({ scheme: 'http' }) });
    company.route('/pictures', ({ headers }, reply) => reply.send(200, headers['cookie'] ?? 'nobody'));
    // Forgets the requests and events of the sign-in, so that the lists below hold the pictures
    // alone.
    company.requests.length = 0;
    events.clear();
    // One address on another host, and one that names the user's own server but spells out plain
    // http.
    const others = ['https://evil.example.com/pictures/c', `http://${PRIVATE}/pictures/d`];
    for (const imageURL of ['pictures/a', '/pictures/b', ...others, '/none']) {
      // The address serves as request id as well, which lets the error below be traced to /none.
      system.downloadImage({ imageURL }, imageURL);
    }
    await seconds(1);
    // Relative addresses go to the user's server with the cookie, with or without a leading slash.
    // Both absolute ones are still requested, but without it.
    expect(company.requests.map(({ host, path, headers }) => [host, path, !!headers['cookie']])).toEqual([
      [PRIVATE, '/pictures/a', true],
      [PRIVATE, '/pictures/b', true],
      ['evil.example.com', '/pictures/c', false],
      [PRIVATE, '/pictures/d', false],
      [PRIVATE, '/none', true],
    ]);
    // Four of the five arrive, including the two without a cookie; only the path that has no route
    // fails.
    expect(events.get('onSystemMgr_downloadImageLoaded')).toHaveLength(4);
    expect(events.get('onSystemMgr_ErrorOccurred')).toEqual([
      expect.objectContaining({ requestId: '/none', calledApi: 'downloadImage' }),
    ]);

    // With a port in the server's address, a relative picture goes to that same port and still
    // carries the session.
    const { system: behindPort, company: withPort } = await signIn({ company: new Company({ port: ':8443' }) });
    behindPort.downloadImage({ imageURL: 'pictures/a' });
    await seconds(1);
    const { host, path, headers } = withPort.requests.at(-1) ?? {};
    expect([host, path, !!headers?.['cookie']]).toEqual([`${PRIVATE}:8443`, '/pictures/a', true]);
  });

  test('pictures that do not come hold up nothing else', async () => {
    const { events, root, system, company } = await signIn();
    const held: Reply[] = [];
    // Holds the replies back, so the downloads stay open while the routing state is asked for.
    company.route('/pictures', (_request, reply) => held.push(reply));
    for (let picture = 0; picture < 30; picture++) system.downloadImage({ imageURL: `pictures/${picture}` });
    company.requests.length = 0;
    (root.routingManager as CRoutingManager).getRoutingState();
    await seconds(1);
    expect(company.requests.map(({ path }) => path)).toContain('/api/rest/1.0/routing/state');
    // The route has to change before the held replies go out. A download that starts only when
    // another ends is then answered at once and not held as well.
    company.route('/pictures', (_request, reply) => reply.send(200));
    for (const reply of held) reply.send(200);
    await seconds(1);
    expect(events.get('onSystemMgr_downloadImageLoaded')).toHaveLength(30);
  });
});
