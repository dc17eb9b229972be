/*
 * Tests where host and middleware meet, with a recorded host and timers that the tests move on by
 * hand. Most tests begin with `start`, which signs a phone in and gives its host just the services
 * under test. They then call the native interface and compare what reached the host, the server or
 * the callback `keep`. Answers often come a moment later, so a test first finds none, lets time
 * pass and looks again. Reading `answers()` empties it, so each check sees only what is new.
 */
import { expect, test, vi } from 'vitest';
import { seconds, startMiddleware, startSignedIn } from '../../../../dev/testing/middleware';
import { RecordingHost } from '../../../../dev/testing/platform';
import type { HostAnswer, NativeApplication } from '../hostServices';
import type { CNativeInterface } from '.';

/** The signed-in phone, whose host offers just these services. */
async function start(application?: Partial<NativeApplication>) {
  // Sign-in comes first and the host's services are set afterwards, so what the native interface
  // decides in its constructor doesn't depend on `application`.
  const phone = await startSignedIn('nativeInterface');
  const { host } = phone;
  // Leaving `application` out removes the command object altogether, which isn't the same as
  // passing `{}`, an object without any services.
  if (application) host.register('nativeApplication', application);
  else host.objects.delete('nativeApplication');
  const native = phone.root.nativeInterface as CNativeInterface;
  const answers: unknown[][] = [];
  const keep = (...answer: unknown[]) => void answers.push(answer);
  // Reads the whole log each time and, unlike `answers`, empties nothing, so the counts in a test
  // add up.
  const warnings = () => host.log.filter((line) => /WARN|ERROR/.test(line) && line.includes('nativeInterface'));
  // Forgets what the host was told during sign-in.
  host.notices.length = 0;
  return { ...phone, native, keep, answers: () => answers.splice(0), warnings };
}

test('a service that the host lacks answers all the same, or is only missed in the log', async () => {
  for (const application of [undefined, {}]) {
    const { native, keep, answers, events, warnings } = await start(application);
    native.stopSharing({ callId: 'c', sessionId: 's' });
    native.stopLocalStackSip();
    native.stopMiniUA('r1');
    native.isSessionSipStillActive('s1', keep);
    // If the host can't be asked, a session counts as still active, and the caller hears it at
    // once.
    expect(answers()).toEqual([[true]]);
    native.getMacAddress(keep);
    expect(answers()).toEqual([]);
    await vi.advanceTimersByTimeAsync(5);
    // The missing address is answered later than the session was: an empty text, with the error as
    // second argument.
    expect(answers()).toEqual([['', expect.objectContaining({ resultCode: 'ERROR_GETMACADDRESS_UNAVAILABLE' })]]);
    // Five calls so far, and five lines in the log.
    expect(warnings()).toHaveLength(5);
    // A search that the host lacks gives its caller no answer. The two calls add 2 lines without a
    // command object, 5 + 2 = 7, and none with an empty one.
    native.searchByNumber('1', keep);
    native.clearMemoryCaches();
    // Without any command object these two fail.
    expect(warnings()).toHaveLength(application ? 5 : 7);
    expect(warnings().join()).not.toContain('stopSharing is not a function');
    expect([answers(), events()]).toEqual([[], []]);
  }
});

test("the host's answers are passed on, a returned one a moment later", async () => {
  const asked: unknown[][] = [];
  const application = {
    // The host gets plain arguments in place of the caller's object: `{ callId: 'c', sessionId:
    // 's' }` arrives as `'c', 's'`.
    stopViewing: (...args: unknown[]) => void asked.push(args),
    startdoKeepAliveZUKTimer: (...args: unknown[]) => void asked.push(args),
    getMacAddress: vi.fn((): unknown => ({ macAddress: 'AA' })),
    isSipCallIdValid: vi.fn((id: string): unknown => ({ result: id === 'live' })),
    // This service answers through a callback, while the two above return their answer. Both ways
    // have to reach `keep`.
    searchByUserid: (id: string, cb?: HostAnswer) => cb?.('success', { contacts: [id] }),
    clearMemoryCaches: () => {
      throw new Error('busy');
    },
  } satisfies Partial<NativeApplication>;
  const { native, keep, answers, warnings } = await start(application);
  native.stopViewing({ callId: 'c', sessionId: 's' });
  native.startdoKeepAliveZUKTimer();
  expect(asked).toEqual([['c', 's'], [12]]);
  native.getMacAddress(keep);
  native.isSessionSipStillActive('live', keep);
  native.isSessionSipStillActive('gone', keep);
  // The host has already returned its answers here, but callers must not get them before their own
  // call has ended.
  expect(answers()).toEqual([]);
  await seconds(1);
  expect(answers()).toEqual([['AA', undefined], [true], [false]]);
  // A result that is neither true nor false leads to no answer: the next check finds only the one
  // from the search.
  application.isSipCallIdValid.mockReturnValue({ result: 'maybe' });
  native.isSessionSipStillActive('live', keep);
  native.searchByUserid('bo', keep);
  await seconds(1);
  expect(answers()).toEqual([['success', { contacts: ['bo'] }]]);
  native.clearMemoryCaches();
  // The host's exception doesn't reach the caller. The log holds its text, followed by the name of
  // the service.
  expect(warnings().join()).toMatch(/busy.*clearMemoryCaches/s);
});

test('the mini user agent gets an address of its own, the call servers and the type of the main device', async () => {
  const startMiniUA = vi.fn();
  const { native, root } = await start({ startMiniUA });
  const { zukProtocol } = native.library;
  const mainDevice = vi.spyOn(root.participantManager.localParticipant, 'getDataOfThisDevice');
  // Without data of the main device, the type falls back to `QEX_A_IP`.
  mainDevice.mockReturnValue(undefined);
  vi.spyOn(zukProtocol, 'getPyxInfo').mockReturnValue({ main: 'm', standBy: 's', tftp: 't' });
  native.startMiniUA({ deviceId: '4123' }, 'r1');
  // A caller that names its own `tftp` keeps it, and gets neither `main` nor `standBy` added.
  native.startMiniUA({ deviceId: '12345678', tftp: 'own' });
  native.startMiniUA({ deviceId: '1234567890' });
  // The address is `AABB`, the device id filled up with zeros on the left to eight digits, then
  // `00`. So `4123` becomes `00004123` and gives `AABB0000412300`. An id of ten digits isn't cut,
  // which makes the address longer.
  expect(startMiniUA.mock.calls).toEqual([
    [
      { deviceId: '4123', main: 'm', standBy: 's', tftp: 't', macAddress: 'AABB0000412300', deviceType: 'QEX_A_IP' },
      'r1',
    ],
    [{ deviceId: '12345678', tftp: 'own', macAddress: 'AABB1234567800', deviceType: 'QEX_A_IP' }, undefined],
    [expect.objectContaining({ macAddress: 'AABB123456789000' }), undefined],
  ]);
  mainDevice.mockReturnValue({ subType: 'QEX_B' } as ReturnType<typeof mainDevice>);
  native.startMiniUA({ deviceId: '1' });
  expect(startMiniUA).toHaveBeenLastCalledWith(expect.objectContaining({ deviceType: 'QEX_B' }), undefined);
});

test('in the background the server sends less, and back again the connection is tried', async () => {
  const { native, company, root } = await start();
  const steps: string[] = [];
  const { zukProtocol, server } = native.library;
  vi.spyOn(zukProtocol, 'doKeepAliveZUK').mockImplementation(() => void steps.push('keep-alive'));
  // Bound before the spy takes its place, so that the real method still runs and its commands
  // reach the server for the check further down.
  const setBackgroundMode = server.setBackgroundMode.bind(server);
  vi.spyOn(server, 'setBackgroundMode').mockImplementation((val) => {
    steps.push(`background ${val}`);
    setBackgroundMode(val);
  });
  vi.spyOn(root.connectManager, 'checkNetworkConnection').mockImplementation(() => void steps.push('network'));
  native.setBackgroundMode(true);
  // Must add no step. Since `null !== false`, it would count as going to the background if it
  // weren't sorted out first.
  native.setBackgroundMode(null as never);
  native.setBackgroundMode(false);
  // Coming back takes three steps in this order: the session is kept alive, the server is told,
  // and then the network is checked.
  expect(steps.splice(0)).toEqual(['background true', 'keep-alive', 'background false', 'network']);
  await seconds(1);
  const wishes = company.session.commands.filter(({ action }) => action === 'set_optimization');
  expect(wishes.map(({ fields }) => fields['presence'])).toEqual(['none', 'full']);
  native.dispatch('onNativeInterface_networkChange');
  // The earlier steps were spliced out, so this one comes from the event alone.
  expect(steps).toEqual(['network']);
});

test('a host with a timer of its own runs the keep-alives', async () => {
  const host = new RecordingHost();
  const application = { doKeepAliveZUK: vi.fn(), startdoKeepAliveZUKTimer: vi.fn(), stopdoKeepAliveZUKTimer: vi.fn() };
  // The services have to be there before sign-in, because the constructor of the native interface
  // decides who does the keep-alive. That is why `start` isn't used here. All three names are
  // needed for the host to get the task.
  host.register('nativeApplication', application);
  const { root, company } = await startSignedIn({ host });
  expect(application.startdoKeepAliveZUKTimer).toHaveBeenLastCalledWith(120);
  company.requests.length = 0;
  // Ten minutes in which the page must send no keep-alive by itself.
  await seconds(600);
  const keepAlives = () => company.requests.filter(({ body }) => body.includes('restartSessionTimer')).length;
  expect(keepAlives()).toBe(0);
  // Stands for the host's timer running out. One request goes to the server, and the host's own
  // `doKeepAliveZUK` isn't called in turn.
  (root.nativeInterface as CNativeInterface).doKeepAliveZUK();
  await seconds(1);
  expect([keepAlives(), application.doKeepAliveZUK.mock.calls.length]).toEqual([1, 0]);
});

test("the tablet's host opens the event pipe, and hands on what comes", async () => {
  const frontEnd = { zukAccess: 'ui_ipad', managersToStart: ['nativeInterface'] };
  const { root, host } = await startMiddleware({ frontEnd });
  const pipe = { openEventPipe: vi.fn(), killEventPipe: vi.fn() };
  // Registering the pipe after the start is early enough, as the host's object is looked up only
  // when the pipe is opened.
  host.register('nativeApplication', pipe);
  const { server } = root.getProtectedObject('core') as CNativeInterface['library'];
  server.setNetworkDomain('https://uc.example.com');
  server.logIn('al', 'pw');
  await seconds(1);
  expect(pipe.openEventPipe).toHaveBeenCalledWith(
    expect.stringContaining('signin'),
    expect.stringContaining('open_server_interface'),
  );
  const times: unknown[] = [];
  server.subscribe(null, 'SetSystemTime', (time) => times.push(time));
  // One text from the pipe may hold several lines. It is split at the line breaks and handed on
  // line by line, and the empty line in the middle must do no harm.
  const lines = 'S.SetAllowedMessages("SetSystemTime");\nS.SetSystemTime(1,"UTC");\n\nS.SetSystemTime(2,"UTC");';
  root.nativeInterface.dispatch('onNativeInterface_QadEventPipeNewEvents', [lines]);
  expect(times).toEqual([1, 2]);
});

test('numbers are converted by the server, each once for each form', async () => {
  const { native, keep, answers, company } = await start();
  const asked = () => company.requests.splice(0).filter(({ path }) => path.includes('ZukNumbering')).length;
  // Throws away the requests made up to now, so that the count below starts at zero.
  asked();
  native.makeDialable('+495', keep);
  native.makeCanonical('495', true, keep);
  native.makeCanonical('495', false, keep);
  native.makeDialable('no number', keep);
  native.makeDialable('', keep);
  expect(answers()).toEqual([]);
  await seconds(1);
  expect(answers()).toEqual([
    ['success', '000495'],
    ['success', '+495'],
    ['success', '+495'],
    ['ERROR_INVALID_NUMBER', '', expect.objectContaining({ cause: '' })],
    ['error', ''],
  ]);
  // Five questions, but only four requests.
  expect(asked()).toBe(4);
  native.makeDialable('+495', keep);
  expect(answers()).toEqual([]);
  // A number converted before is answered without a request, though still not within the call
  // itself.
  await vi.advanceTimersByTimeAsync(10);
  expect([answers(), asked()]).toEqual([[['success', '000495']], 0]);

  // Nobody gets the numbers that were converted for the user before him.
  native.library.user.replace();
  native.makeDialable('+495', keep);
  // Even with the server out of reach, the caller gets one answer in the end.
  company.reachable = false;
  await seconds(200);
  expect(answers()).toHaveLength(1);
});

test("every question to the host's numbering gets one answer, whatever the host does", async () => {
  const late: ((...answer: [string, string]) => void)[] = [];
  // The number chooses how the host behaves: it throws, keeps the callback for later, calls it at
  // once or returns the result. Any other number gets no answer.
  const makeDialable = vi.fn((number: string, cb: (...answer: [string, string]) => void): unknown => {
    if (number === 'throws') throw new Error('busy');
    if (number === 'late') late.push(cb);
    if (number === 'at once') cb('success', '1');
    return number === 'returned' ? { result: 'success', number: '2' } : undefined;
  });
  const { native, keep, answers, host, warnings } = await start({ makeDialable });
  native.switchToNativeNumbering();
  for (const number of ['throws', 'late', 'at once', 'returned']) native.makeDialable(number, keep);
  // The host offers only `makeDialable`, so this question ends in an error.
  native.makeCanonical('no such service', true, keep);
  expect(answers()).toEqual([]);
  await seconds(1);
  // Four of the five questions are answered, in the order they were asked. The one for `late` is
  // still open.
  expect(answers().map(([result, number]) => [result, number])).toEqual([
    ['error', ''],
    ['success', '1'],
    ['success', '2'],
    ['error', ''],
  ]);
  expect(warnings()).toHaveLength(2);
  await seconds(10);
  // The host has been silent for too long, so the open question ends in an error.
  expect(answers()).toEqual([['error', '']]);
  // This comes too late for the first question, but the next one for the same number gets it.
  late[0]?.('success', '3');
  native.makeDialable('late', keep);
  await seconds(1);
  expect(answers()).toEqual([['success', '3']]);
  host.objects.delete('nativeApplication');
  native.makeDialable('nobody there', keep);
  await seconds(1);
  expect(answers()).toEqual([['error', '']]);
});
