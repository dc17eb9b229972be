import { afterEach, expect, test, vi } from 'vitest';
import { line } from '../../../../dev/server/sessionServer';
import { startSession, wait } from '../../../../dev/testing/session';
import { type HiddenFrame, platform, usePlatform } from '../../platform';
import { CDebug } from '../debug';
import { CQORServer } from '../server';

afterEach(() => vi.useRealTimers());

test('a host that runs the pipe gets two addresses and hands over the lines', async () => {
  const { server, told, session } = await startSession();
  const pipe = { openEventPipe: vi.fn(), killEventPipe: vi.fn() };
  server.setExternalEventPipe(pipe);
  server.setKeepAlive(30);
  server.logIn();
  wait(1);
  const [signIn, address] = pipe.openEventPipe.mock.calls[0] as [string, string];
  expect(signIn).toMatch(/zuk\?_nocachex=\d+&action=signin&external_auth_cookie=KVUCSSO%3Dsid-4711$/);
  expect(address).toMatch(/api_scope=EventPipeNativeIpad&x=[\d.]+&push_params=[^&]+&mode=simple$/);
  server.nativeEventPipeIsOpening();
  server.HandleEventFromNativeEventPipe(line('LoginSucceeded'));
  expect(told).toEqual([]);
  for (const text of [...session.greeting]) server.HandleEventFromNativeEventPipe(text.trimEnd());
  expect(told).toEqual([['onLogin', false]]);
  server.nativeEventPipeIsBroken();
  wait(6);
  expect([session.count('signin'), pipe.killEventPipe.mock.calls.length]).toEqual([2, 2]);
  // The second pipe never opens.
  wait(306);
  expect(session.count('signin')).toBe(3);
});

test('a frame gets the message handlers, and its end is noticed', async () => {
  const { session } = await startSession();
  let hooks: Record<string, () => unknown> = {};
  let loaded = false;
  const frame = { load: vi.fn(), stop: vi.fn(), hasLoaded: () => loaded, length: () => 1000 } satisfies HiddenFrame;
  const { page } = platform();
  const hiddenFrame = (given: typeof hooks) => {
    hooks = given;
    return frame;
  };
  usePlatform({ ...platform(), page: { ...page, userAgent: 'MSIE 11', hiddenFrame } });
  const debug = new CDebug();
  const server = new CQORServer(debug);
  server.setNetworkDomain('https://uc.example.com');
  server.logIn();
  wait(1);
  expect(frame.load.mock.calls[0]?.[0]).toMatch(/&mode=javascript$/);
  const handlers = hooks['GetZUKServerInterface']?.() as Record<string, (...args: unknown[]) => void>;
  handlers['SetAllowedMessages']?.('UpdateCall', 'logIn');
  const heard = vi.fn();
  server.subscribe(undefined, 'UpdateCall', heard);
  handlers['UpdateCall']?.('c1', 'a=1');
  handlers['LoginSucceeded']?.();
  expect(heard.mock.calls).toEqual([['c1', 'a=1']]);
  expect(debug.toString()).toContain('"eventCount": 3');
  loaded = true;
  wait(8);
  expect(session.count('signin')).toBe(2);
});
