import { vi } from 'vitest';
import { CLoginManager, CQORServer, type LoginEvents } from '../../web/src/infrastructure/server';
import { CompanyServer } from '../server';
import { SessionServer } from '../server/sessionServer';
import { startLog } from './platform';

export const ADDRESS = 'https://uc.example.com';

/** Starts a session server, and a client for it: under a fake clock, unless another way to reach it is given. */
export async function startSession(open?: (company: CompanyServer) => Promise<Parameters<typeof startLog>[0]>) {
  const company = new CompanyServer();
  const session = new SessionServer(company);
  if (!open) vi.useFakeTimers();
  const { host } = await startLog(open ? await open(company) : { http: company.client() });
  const server = new CQORServer();
  const login = new CLoginManager(server);
  /** What the login manager told. */
  const told: unknown[][] = [];
  for (const event of ['onLogin', 'onLoginError', 'onLogout'] as const satisfies (keyof LoginEvents)[]) {
    login.subscribe(undefined, event, (...args) => told.push([event, ...args]));
  }
  server.setNetworkDomain(ADDRESS);
  server.setAuthToken('KVUCSSO=sid-4711');
  return { company, session, server, login, told, host };
}

export type Session = Awaited<ReturnType<typeof startSession>>;

/** Lets the fake clock run for so many seconds. Nothing that the session does waits for a promise. */
export const wait = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);
