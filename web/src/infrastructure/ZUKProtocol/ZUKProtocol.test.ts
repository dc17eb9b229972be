/*
 * Runs the facade against the development company server under faked timers, so logins and
 * keep-alives make progress while `seconds` is awaited. Before each test there is a fresh server,
 * log and facade, but no core: `createZukCore` or `signIn` has to make one first. Outcomes are
 * judged by what callbacks receive and by the error lines that `errors` takes from the log.
 * Looking at the log also empties it, so the place of those calls matters.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CompanyServer } from '../../../../dev/server';
import { GATE, PRIVATE, PUBLIC, WebServices } from '../../../../dev/server/webServices';
import { seconds, startLog } from '../../../../dev/testing/platform';
import { SOAPProxy } from '../ZUK/SOAPProxy';
import { ZUKApiFwk } from '../ZUK/ZUKApiFwk';
import { CZUKProtocol } from '.';

let server: CompanyServer;
let services: WebServices;
let zuk: CZUKProtocol;
let host: Awaited<ReturnType<typeof startLog>>['host'];

beforeEach(async () => {
  vi.useFakeTimers();
  SOAPProxy.clearAll();
  server = new CompanyServer();
  services = new WebServices(server);
  ({ host } = await startLog({ http: server.client() }));
  zuk = new CZUKProtocol({ ui_type: 'ui_android' });
  // Vitest runs a function returned from `beforeEach` as cleanup after the test, so the real
  // timers come back even when the test fails.
  return () => vi.useRealTimers();
});

async function signIn(publicInfo?: typeof GATE) {
  // A core that exists is kept, because listeners subscribe through the current core's hub and
  // `createZukCore` puts a new core in its place. The listener test subscribes before it signs in.
  if (!zuk.getCore()) zuk.createZukCore();
  zuk.startLocators(PRIVATE, publicInfo);
  await seconds(10);
  zuk.start(PRIVATE, 'al', 'pw');
  await seconds(1);
}

/** The errors that the log has got since the last look, without date, level and category. */
function errors(): string[] {
  // The lines have to be read before `notices` is emptied, which makes the next look begin with
  // later lines.
  const lines = host.log;
  host.notices.length = 0;
  // The optional group drops a leading operation name: "ERROR. - ZUKProtocol - getQadUrl(...) - x"
  // yields "x". Lines that don't match yield an empty list and so vanish from the result.
  return lines.flatMap((line) => /ERROR\. - ZUKProtocol - (?:\w+\(\.\.\.\) - )?(.*)/.exec(line)?.[1] ?? []);
}

// The columns are the front end, the page's query, the expected application name and the expected
// domain. In the second row the name is translated by the `APPLICATIONS` map and %2E is decoded to
// a dot. "constructor" comes through unchanged because the lookup is in a Map, where a plain
// object would find an inherited property. The last row takes the domain from the page's own
// address, with its port.
test.each([
  ['ui_android', '', 'QOR_PC_WINDOWS', undefined],
  ['ui_android', '?device_name=QOR_MOBILE_ANDROID&domain=uc%2Eexample.com', 'QOR_PHONE_IOS', 'uc.example.com'],
  ['ui_ipad', '?device_name=QOR_TABLET', 'ZOBO_TABLET', undefined],
  ['ui_qt', '?device_name=constructor&domain=', 'constructor', undefined],
  ['ui_desktop', '?device_name=QOR_TABLET&domain=other', 'QOR_PC_WINDOWS', undefined],
  ['ui_entry', '?domain=other', 'KV_ENTRY', undefined],
  ['ui_qort', '?device_name=QOR_TABLET&domain=other', 'ZOBO_DESKTOP', 'page.example.com:8080'],
])('%s opened with "%s" logs in as %s', async (ui_type, query, name, domain) => {
  await startLog({ address: `https://page.example.com:8080/index.html${query}` });
  // The name is static and outlives a facade, so each row starts from a known value. With no name
  // from the front end or the page, `createZukCore` leaves it as it is.
  ZUKApiFwk.applicationName = 'QOR_PC_WINDOWS';
  const facade = new CZUKProtocol({ ui_type });
  facade.createZukCore();
  expect([ZUKApiFwk.applicationName, facade.getDomain()]).toEqual([name, domain]);
});

test('without a core nothing answers, and whoever asks for a service is refused', () => {
  errors();
  const called = vi.fn();
  expect(zuk.isZukConnected('me')).toBe(false);
  // Without a core `callZukMethod` runs its step synchronously, so the refusals below are there
  // without waiting. Of these operations just this one hands the refusal to its callback; the
  // others only log it.
  zuk.deleteAllMessages(called);
  // Two names appear in the log for this call: the session line has `callee`, which is answerCall,
  // and the refusal has the member's own name.
  zuk.takeCall_rcc('c', 'd', called);
  zuk.getGroup('g', called);
  zuk.start(PRIVATE, 'al', 'pw');
  zuk.getEventSummary_Completed(undefined, called);
  zuk.callZukMethod('me');
  const comment = 'ERROR in CZUKProtocol::deleteAllMessages_callback : ZUK Not Connected!';
  expect(called.mock.calls).toEqual([[{ resultCode: 'ZukMdwError', comment }]]);
  expect(errors()).toEqual([
    "!!! ZUK core isn't created and is called by me",
    "!!! ZUK core isn't created and is called by deleteAllMessages",
    comment,
    "!!! ZUK core isn't created and is called by answerCall",
    'ERROR in CZUKProtocol::takeCall_rcc_callback : ZUK Not Connected!',
    "!!! ZUK core isn't created and is called by getGroup",
    'ERROR in CZUKProtocol::getSupervisionGroup_callback : ZUK Not Connected!',
    'ERROR in CZUKProtocol::start : No ZUK core!',
    'ERROR in CZUKProtocol::getEventSummary_Completed : zukCore null!',
    'zukProtocol.callZukMethod no callback defined, can not call it ! ',
  ]);
  expect(zuk.getUserLoginName()).toBeUndefined();
  expect(zuk.listenLogout(undefined, called)).toBeUndefined();
  expect(zuk.getQadUrl()).toBeUndefined();
  expect([zuk.isPyxUser(), zuk.isRemoteWorker(), zuk.isAvailableFeatureRightProfile()]).toEqual([false, false, false]);
});

test('an operation on a lost session logs in first, and is refused when that fails', async () => {
  await signIn();
  services.soap('ZukManagerAssistant', 'getFilteringLevel', { filteringLevel: 'ALL' });
  const told: unknown[][] = [];
  const ask = () => zuk.getFilteringLevel('bo', (...answer) => told.push(answer));
  // The session is lost on this side while the server can still be reached, so the question waits
  // for a new login and is then answered on the second session, `sessions[1]`.
  zuk.resetSessionId();
  ask();
  const step = vi.fn();
  zuk.callZukMethod('me', step);
  await seconds(1);
  expect([told, zuk.getSessionID()]).toEqual([[[undefined, 'ALL']], services.sessions[1]]);
  // After a successful login the step gets an empty record in place of an error.
  expect(step.mock.calls).toEqual([[{}]]);
  zuk.resetSessionId();
  server.reachable = false;
  // Drops the lines logged by the first half, so that the list below holds just those of the
  // failed login.
  errors();
  ask();
  await seconds(10);
  expect(errors()).toEqual([
    "!!! ZUK isn't connected and is called by getFilteringLevel",
    'ERROR in CZUKProtocol::getFilteringLevel_callback : ZUK Not Connected!',
  ]);
  // The gate has started a keep-alive, which goes on until the server is back.
  server.reachable = true;
  await seconds(30);
  // There is still one answer. `getFilteringLevel` has no `refused` option, so its refusal was
  // only logged, and the question isn't repeated when the third session opens.
  expect([told.length, zuk.getSessionID()]).toEqual([1, services.sessions[2]]);
});

test('while no server can be reached nothing is tried until a new start', async () => {
  zuk.createZukCore();
  const codes: string[] = [];
  // The subscription does more than collect codes: the facade's wrapper around this callback is
  // what switches survivability mode on when the code is SERVER_FAILURE_UNREACHABLE.
  zuk.listenLoginError(undefined, ({ code }) => codes.push(code));
  server.reachable = false;
  zuk.startLocators(PRIVATE);
  await seconds(20);
  expect(codes).toEqual(['SERVER_FAILURE_UNREACHABLE']);
  zuk.resetSessionId();
  const done = vi.fn();
  // In survivability mode this returns without asking the core, and the callback is dropped rather
  // than kept for later.
  zuk.doKeepAliveZUK(done);
  await seconds(20);
  expect(done).not.toHaveBeenCalled();
  // A new start ends survivability mode. The server is still unreachable, so the callback below
  // shows that an attempt was made, not that it succeeded.
  zuk.startLocators(PRIVATE, undefined, true);
  zuk.doKeepAliveZUK(done);
  await seconds(20);
  expect(done).toHaveBeenCalledOnce();
});

test('listeners hear for their owner until they stop, and of logins with the credentials', async () => {
  zuk.createZukCore();
  const heard: unknown[][] = [];
  const owner = { name: 'owner' };
  // It has to be a function and not an arrow, since `this` is recorded to show that the callback
  // runs for its owner.
  function hear(this: unknown, ...data: unknown[]) {
    heard.push([this, ...data]);
  }
  const handle = zuk.listenLoginSuccess(owner, hear);
  zuk.listenLogout(owner, hear);
  // An error thrown by a listener is logged and doesn't stop the login, which is still announced
  // below.
  zuk.listenLocatorsLoadedSuccess(owner, () => {
    throw new Error('mine');
  });
  errors();
  await signIn();
  // `splice(0)` returns what was heard and empties the list, so the next check sees just later
  // calls.
  expect(heard.splice(0)).toEqual([[owner, 'al', 'pw', undefined]]);
  expect(errors()).toEqual([
    '!!! CATCH ERROR in CZUKProtocol::listenLocatorsLoadedSuccess zukProtocolCallbackSuccess : : mine',
  ]);
  // `startKerberos` forgets the name and password of the earlier login before it starts, so the
  // listener gets undefined for both.
  zuk.startKerberos(PRIVATE, services.openSession('al'));
  await seconds(1);
  expect(heard.splice(0)).toEqual([[owner, undefined, undefined, undefined]]);
  zuk.stopListenLoginSuccess(handle);
  zuk.startLogin();
  await seconds(1);
  zuk.stop();
  await seconds(1);
  // The login after `stopListenLoginSuccess` left no entry; this one comes from the logout
  // listener, which is still subscribed.
  expect(heard).toEqual([[owner, { cb: undefined }]]);
});

test('of two listeners to a search the latest stops with it', async () => {
  await signIn();
  const heard: string[] = [];
  for (const name of ['first', 'second']) {
    zuk.listenFEPResult_Updated(undefined, () => heard.push(`${name} updated`));
    zuk.listenFEPResult_Completed(undefined, () => heard.push(`${name} completed`));
  }
  // The facade remembers one subscription for each topic, and the second listener has overwritten
  // the first one's. So "second" is unsubscribed and "first" goes on hearing.
  zuk.stopListenServerSearchByName();
  zuk.startServerSearchByName('', true);
  expect(heard).toEqual(['first updated', 'first completed']);
});

test('outside the company the public addresses are in use', async () => {
  // The page's address must be set before `signIn`, because `createZukCore` reads the domain from
  // it once.
  await startLog({ http: server.client(), address: 'file:///index.html?domain=inside' });
  const addresses = () => [zuk.getDomain(), zuk.getQadUrl(), zuk.getQadUrl('private'), zuk.getQadUrl('public')];
  const [inside, outside] = [PRIVATE, PUBLIC].map((name) => `https://${name}`);
  await signIn(GATE);
  expect(addresses()).toEqual(['inside', inside, inside, outside]);
  server.unreachable.add(PRIVATE);
  // The core is kept and logs in again, now through the gate. The domain and the address without a
  // type switch to the public ones, while those asked for by type stay the same.
  await signIn(GATE);
  expect(addresses()).toEqual([PUBLIC, outside, inside, outside]);
  // `getZukUrl` without a type gives the private address even out here, and `getUrlParamDomain`
  // keeps the page's domain.
  expect([zuk.getZukUrl(), zuk.getZukUrl('public'), zuk.getUrlParamDomain()]).toEqual([inside, outside, 'inside']);
});
