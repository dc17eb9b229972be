/*
 * Starts front ends with the managers that they can start, signs a user in to a simulated company
 * and checks that the host is told `APPLICATION_READY`. `signIn` does this for both tests: it has
 * requests answered normally until the connection succeeds, and hands later ones to `spoil`, which
 * answers, refuses or ignores them. The first test runs it undisturbed for ten front ends. The
 * second one collects the questions of the Android phone, then starts a new phone for each pair of
 * question and fault.
 */
import { expect, test } from 'vitest';
import { frontEnd } from '../web/src/infrastructure/frontEnds';
import { USUAL_MANAGERS } from '../web/src/services/managers';
import { MODULES_PATH } from '../web/src/services/unitPaths';
import { nameOf } from './days/weather';
import type { Network, ServerRequest } from './server';
import { Company } from './server/company';
import { PRIVATE } from './server/webServices';
import { acceptServers, logIn, type Middleware, seconds, startMiddleware } from './testing/middleware';
import { RecordingHost } from './testing/platform';

/** The slots that hosts fill themselves. */
const OF_HOSTS = ['viewerForApplicationsSharingManager', 'nativeApp'];

/** All managers that a front end can start. */
function managersOf(zukAccess: string): string[] {
  const { units = 'others' } = frontEnd(zukAccess);
  return Object.keys(MODULES_PATH[units]).filter((name) => !OF_HOSTS.includes(name));
}

/** The tablet's host opens the event pipe itself, with the page's own cookies. */
function openPipes(host: RecordingHost, network: Network, phone: () => Middleware): void {
  // One client serves the host and the middleware alike, because whoever asks the network for a
  // client from now on gets this one. This has to be done before the phone starts and asks for its
  // own.
  const client = network.client();
  network.client = () => client;
  const send = (url: string, onText?: (text: string) => void) =>
    new Promise((done) => void client.send({ method: 'GET', url, cookies: true, onText }, done));
  const handOn = (text: string) =>
    phone().root.nativeInterface.dispatch('onNativeInterface_QadEventPipeNewEvents', [text]);
  host.register('nativeApplication', {
    openEventPipe: (signIn: string, pipe: string) => void send(signIn).then(() => send(pipe, handOn)),
    killEventPipe() {},
  });
}

/** Decides what comes of each request after the sign-in. Unless the step calls `answer` or `refuse`, nobody answers. */
type Spoil = (name: string, answer: () => void, refuse: () => void) => void;

/** Starts a front end with all its managers, and signs its user in. Gives what the host hears of the start's progress. */
async function signIn(zukAccess: string, spoil: Spoil = (_name, answer) => answer()) {
  // The usual managers are left out of the list unless the front end wants it complete; the check
  // of the slots below still expects them to be there.
  const usual: readonly string[] = frontEnd(zukAccess).completeStartList ? [] : USUAL_MANAGERS;
  const managersToStart = managersOf(zukAccess).filter((name) => !usual.includes(name));
  const [company, host] = [new Company(), new RecordingHost()];
  const network = company.network();
  // The phone is passed as a function because it doesn't exist yet: the constant is set below, and
  // is first read when text arrives on the pipe.
  if (frontEnd(zukAccess).hostPipe) openPipes(host, network, () => phone);
  const phone: Middleware = await startMiddleware({
    ...{ company, host, network, address: `&domain=${PRIVATE}` },
    // The phone has a start script of its own.
    ...(zukAccess !== 'ui_android' && { frontEnd: { zukAccess, managersToStart } }),
  });
  const { root } = phone;
  const progress: string[] = [];
  let isConnected = false;
  phone.follow('systemManager', 'onSystemMgr_initApplication');
  phone.follow('connectManager', 'onConnectionMgr_ConnectSuccess');
  phone.onEvent(({ name, data: [told] }) => {
    if (name === 'onConnectionMgr_ConnectSuccess') isConnected = true;
    else progress.push((told as { key: string }).key);
  });
  const handle = company.handle.bind(company);
  company.handle = (request, reply) => {
    const answer = () => handle(request, reply);
    // The flag is read anew for each request, so the same question can be answered before the
    // connection succeeds and spoilt after it.
    if (isConnected) spoil(questionOf(request), answer, () => reply.send(500, 'Oops'));
    else answer();
  };
  acceptServers(root);
  if (!frontEnd(zukAccess).refusesLogin) await logIn(root);
  else root.connectManager.joinConfUsingAccessCode('Guest', { accessCode: company.accessCode });
  await seconds(60);
  return { phone, progress };
}

/**
 * Adds the first `settings=…` of the body to the name, so that requests which differ in nothing
 * but the settings they concern are spoilt one by one.
 */
function questionOf(request: ServerRequest): string {
  return [nameOf(request), ...(/settings=\w+/.exec(request.body) ?? [])].join(' ');
}

test.each([
  'ui_android',
  'ui_qt',
  'ui_ipad',
  'ui_desktop',
  'ui_web',
  'ui_web_mw',
  'ui_qort',
  'ui_entry',
  'ui_TEMPLATE',
  'ui_test',
])('%s gets ready, with all managers that it can start', async (zukAccess) => {
  const { phone, progress } = await signIn(zukAccess);
  expect(progress.at(-1)).toBe('APPLICATION_READY');
  const slots = phone.root as unknown as Record<string, object>;
  // The class must come from this phone's own modules: they are loaded anew for each phone, so an
  // instance would not match a `MockManager` that the test imported itself.
  const isMissing = (name: string) => !slots[name] || slots[name] instanceof phone.modules.MockManager;
  const own = ['socialNetworksManager', 'contactListManager', 'dicoManager', 'newsReaderMgr', 'webRTCManager'];
  expect(managersOf(zukAccess).filter(isMissing).sort()).toEqual(zukAccess === 'ui_android' ? own.sort() : []);
});

test('the phone gets ready, whichever of its questions nobody answers', { timeout: 60_000 }, async () => {
  const questions = new Set<string>();
  await signIn('ui_android', (name, answer) => {
    questions.add(name);
    answer();
  });
  // Without this, a run that collected no questions would pass with nothing tested.
  expect(questions.size).toBeGreaterThan(10);
  const late: string[] = [];
  for (const spoilt of questions) {
    for (const fault of ['refused', 'lost']) {
      const { progress } = await signIn('ui_android', (name, answer, refuse) => {
        // For `lost` neither function is called, so the request stays open without an answer.
        if (name !== spoilt) answer();
        else if (fault === 'refused') refuse();
      });
      if (!progress.includes('APPLICATION_READY')) late.push(`${spoilt} ${fault}`);
    }
  }
  expect(late).toEqual([]);
});
