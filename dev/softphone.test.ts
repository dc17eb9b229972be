/*
 * Plays the softphone of a mobile device against the middleware and checks what the two tell each
 * other. Reports run from the softphone through the middleware to the events that a listener
 * hears; commands run the other way, and a call changes state when the softphone reports it. Some
 * tests script the softphone by hand, while the last one plugs it into the simulated exchange,
 * where a second user calls and answers. Tests with a folder start the middleware more than once
 * on the same storage, so the order of those starts matters.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { SIP_PASSWORD } from './server/services/deviceManagement';
import { PRIVATE } from './server/webServices';
import { acceptServers, logIn, type Middleware, newFolder, seconds, startMiddleware } from './testing/middleware';
import { plugIn, startWithSoftphone, TestSoftphone } from './testing/softphone';

test('a call rings, is answered on the phone and hung up', async () => {
  const { softphone, root, events, host } = await startWithSoftphone('localSipManager');
  const manager = root.startedManager('localSipManager');
  // Reading the events also empties them, so what the start itself caused doesn't count below.
  events();
  expect(manager?.getSIPRegistrationStatus()).toBe('connect');
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5001', callUUID: 'u1' });
  // AcceptCall only sends a command. The call becomes active with the softphone's own report on
  // the next line, and hanging up works the same way.
  manager?.AcceptCall('s1');
  softphone.change('s1', 'ACTIVE', { callUUID: 'u1' });
  manager?.HangupCall('s1');
  softphone.end('s1');
  expect(softphone.commands()).toEqual([
    ['AcceptCall', 's1'],
    ['HangupCall', 's1'],
  ]);
  const told = events().map(([, infos]) => infos as Record<string, string>);
  expect(told.map(({ signal_data }) => signal_data)).toEqual(['incoming', 'connected', 'disconnected']);
  expect(told[0]).toMatchObject({ user_data: 'sip:5001@uc.example.com' });
  // An ERROR line that names areMandatoriesManagersCreated is let through; another one fails the
  // test.
  const errors = host.log.filter((line) => line.includes('ERROR') && !line.includes('areMandatoriesManagersCreated'));
  expect(errors).toEqual([]);
});

test('the next day the server is down, and the stored configuration serves', async () => {
  const folder = newFolder();
  // Reads the folder anew at each call. Latin-1 gives each byte a character, so binary content
  // can't spoil the search for plain text.
  const stored = () => readdirSync(folder).map((file) => readFileSync(join(folder, file), 'latin1'));
  const today = await startWithSoftphone({ folder });
  const { company } = today;
  // Shows that something has been stored; without it the next check would pass on an empty folder.
  expect(stored().join()).toContain('QOR_LocalSIP_DM_uc.example.com');
  expect(stored().join()).not.toContain(SIP_PASSWORD);

  // The server must go after the first start, which fills the folder, and before the second, which
  // has to live on it.
  company.reachable = false;
  const tomorrow = await startMiddleware({ company, folder, address: '&device_name=QOR_MOBILE_ANDROID' });
  const heard: unknown[] = [];
  tomorrow.onEvent(({ data }) => heard.push(...data));
  // The error event is followed too, so a failure would add an entry to the list and break the
  // comparison.
  tomorrow.follow('localSipManager', 'onLocalSipMgr_SIPConfigurationLoaded', 'onLocalSipMgr_ErrorOccurred');
  tomorrow.root.connectManager.loginSipOnly();
  await seconds(1);
  // The password comes back whole, although the files don't contain it as plain text.
  expect(heard).toEqual([
    expect.objectContaining({
      sipUser: expect.objectContaining({ user_name: '65000', user_password: SIP_PASSWORD }),
      sourceConfig: 'LOCAL_STORAGE',
    }),
  ]);
  expect(stored().join()).not.toContain(SIP_PASSWORD);
  for (const { host } of [today, tomorrow]) expect(host.log.join()).not.toContain(SIP_PASSWORD);
});

test('the softphone of a start without a server stays when its user signs on with a session', async () => {
  const folder = newFolder();
  const { company } = await startWithSoftphone({ folder });
  const start = () => startMiddleware({ company, folder, address: '&device_name=QOR_MOBILE_ANDROID' });
  const signOn = async ({ root }: Middleware) => {
    acceptServers(root);
    root.connectManager.loginWithSessionID('AL@REALM', company.web.openSession('al'), undefined, PRIVATE);
    await seconds(10);
  };
  // This start goes through a complete sign-on first, and what it stores is there for the next
  // one.
  await signOn(await start());

  const phone = await start();
  const manager = phone.root.startedManager('localSipManager');
  phone.root.connectManager.loginSipOnly();
  await seconds(1);
  // The softphone registers between the two logins, so the session login meets a registration that
  // already stands.
  new TestSoftphone(phone).register();
  await signOn(phone);
  expect([phone.root.connectManager.isQadConnected(), manager?.getSIPRegistrationStatus()]).toEqual([true, 'connect']);
});

test('a page that is loaded anew during a call hears of its end, though its user has signed in meanwhile', async () => {
  const phone = await startMiddleware({ address: '&device_name=QOR_MOBILE_ANDROID' });
  const heard: string[] = [];
  phone.onEvent(({ name }) => heard.push(name));
  phone.follow('communicationManager', 'onComMg_sipSessionConnected', 'onComMg_closeCommunication');
  acceptServers(phone.root);
  const softphone = new TestSoftphone(phone);
  softphone.begin({ id: 's1', state: 'RINGING_INCOMING', party: '5001' });
  softphone.change('s1', 'ACTIVE');
  // The login falls between the connection and the end of the call. A second connected event, or a
  // lost end, would break the exact list below.
  await logIn(phone.root);
  softphone.end('s1');
  await seconds(1);
  expect(heard).toEqual(['onComMg_sipSessionConnected', 'onComMg_closeCommunication']);
});

test('a softphone that is plugged in rings for its user, and does at the exchange what it is told', async () => {
  const { softphone, root, events, company } = await startWithSoftphone('localSipManager');
  const manager = root.startedManager('localSipManager');
  plugIn(softphone, company, 'al');
  const signals = async () => {
    await seconds(1);
    return events().map(([, infos]) => (infos as Record<string, string>)['signal_data']);
  };
  // Throws away what plugging in has signalled.
  await signals();
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  const told = [await signals()];
  // The order counts: each command acts on the state that the one before has left.
  for (const command of ['AcceptCall', 'HoldCall', 'ResumeCall', 'HangupCall'] as const) {
    manager?.[command]('sip1');
    told.push(await signals());
  }
  expect(told).toEqual([['incoming'], ['connected'], ['HELD'], ['connected'], ['disconnected']]);

  manager?.MakeAudioCall('sip:5001@uc.example.com', 'r1');
  expect(await signals()).toEqual(['inprogress', 'ringing']);
  company.calls.act('bo', 'answer');
  expect([await signals(), company.calls.callsOf('bo')]).toMatchObject([['connected'], [{ leg: { state: 'ACTIVE' } }]]);
  // The call goes on at desk1, so the softphone hears a disconnection without any HangupCall.
  company.calls.act('al', 'switchDevice', { deviceId: '65000', otherDeviceId: 'desk1' });
  expect(await signals()).toEqual(['disconnected']);
});
