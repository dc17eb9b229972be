import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { Writable } from 'node:stream';
import { parseArgs } from 'node:util';
import { usePlatform } from '../web/src/platform';
import { nodePlatform } from '../web/src/platform/node';
import type { CQOR } from '../web/src/services/qor';
import { CIDroidMain } from '../web/src/ui_android/start';
import { foundCompany, startDay } from './demonstration';
import { Phone, type PhoneEvent } from './phone';
import { PRIVATE, PUBLIC } from './server/webServices';

/**
 * Runs the middleware beside a small phone host and prints what the host hears, one event a line. Without arguments it
 * signs a demonstration user in to a company server on this machine, and shows the first minutes of his day.
 */

/** The managers whose events are printed. */
const FOLLOWED = [
  'connectManager',
  'systemManager',
  'participantManager',
  'meetingManager',
  'historyManager',
  'communicationManager',
] as const;
const LONGEST_SIGN_IN = 60_000;
const DAY_IS_OVER = 'The demonstration is over. The user stays signed in until you press Ctrl-C.\n';

const given = readOptions();
const { server = PRIVATE, login = 'al' } = given;
const company = given.server === undefined ? foundCompany() : undefined;
const origin = await company?.listen();
const password = company ? 'pw' : (process.env['UC_PASSWORD'] ?? (await askPassword()));

// Standard output is for the events alone; the host has a log of its own.
console.log = () => {};

let root: CQOR;
let isSignedIn = false;
let hasDayBegun = false;
let isStopping = false;
const phone = new Phone(onReady, onEvent);
usePlatform(
  nodePlatform({
    host: phone,
    folder: '.build/store',
    address: 'file:///index.html?consoleLogger=false&device_name=QOR_MOBILE_ANDROID',
    hosts: origin ? { [PRIVATE]: origin, [PUBLIC]: origin } : {},
  }),
);
root = new CIDroidMain(login).qor;
// SIGHUP comes from a closed terminal. A second signal changes nothing: a logout ends soon, whatever the server does.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, stop);
// Whoever read the events has gone.
process.stdout.on('error', stop);

function onReady(): void {
  const bridge = phone.lookup('QORGap') as { subscribe(path: string, event: string): boolean };
  for (const manager of FOLLOWED) {
    for (const event of root.startedManager(manager)?.eventNames() ?? []) bridge.subscribe(manager, event);
  }
  root.connectManager.login(login, password, false, undefined, server);
}

function onEvent({ name, data }: PhoneEvent): void {
  print(`${new Date().toISOString()} ${name} ${data.map((value) => JSON.stringify(value)).join(' ')}`);
  const [record = {}] = data as Record<string, string>[];
  if (name === 'onConnectionMgr_ServersInfosLoaded') setImmediate(() => root.connectManager.login_After_GetServers());
  if (name === 'onConnectionMgr_ConnectSuccess' && !isSignedIn) {
    isSignedIn = true;
    clearTimeout(tooLong);
  }
  // This key comes again after each break.
  if (company && !hasDayBegun && record['key'] === 'APPLICATION_READY') {
    hasDayBegun = true;
    startDay(company, root, () => process.stderr.write(DAY_IS_OVER));
  }
  if (name === 'onConnectionMgr_Disconnect' && record['cause'] === 'LOGOUT' && isStopping) {
    // The last requests of the logout leave first.
    setImmediate(() => process.exit());
  }
  if (name === 'onConnectionMgr_ConnectError' && !isSignedIn) {
    const reason = [record['comment'], record['code'] && `(${record['code']})`].filter(Boolean).join(' ');
    giveUp(`${login} can't sign in to ${server}: ${reason || 'no reason given'}`);
  }
}

/** A terminal gets as much of a line as it has room for, and a pipe or a file all of it. */
function print(line: string): void {
  const { isTTY, columns } = process.stdout;
  const isCut = isTTY && columns > 0 && line.length > columns;
  process.stdout.write(`${isCut ? `${line.slice(0, columns - 1)}…` : line}\n`);
}

const tooLong = setTimeout(
  () => giveUp(`${server} has not answered within ${LONGEST_SIGN_IN / 1000} s`),
  LONGEST_SIGN_IN,
);

function stop(): void {
  if (isStopping) return;
  isStopping = true;
  root.connectManager.logout();
}

function readOptions(): { server?: string; login?: string } {
  try {
    const { values } = parseArgs({ options: { server: { type: 'string' }, login: { type: 'string' } } });
    if (!values.server === !values.login) return values;
  } catch {
    // An option that there isn't, or one without its value.
  }
  return giveUp('Usage: npm start [-- --server HOST --login NAME]');
}

/** Reads a line without showing it. */
async function askPassword(): Promise<string> {
  const silent = new Writable({ write: (_piece, _encoding, done) => done() });
  // From here on the terminal shows nothing that is typed.
  const lines = createInterface({ input: process.stdin, output: silent, terminal: process.stdin.isTTY });
  process.stderr.write(`Password of ${login}: `);
  const [line] = (await Promise.race([once(lines, 'line'), once(lines, 'close')])) as string[];
  lines.close();
  process.stderr.write('\n');
  return line || giveUp('No password has been given');
}

function giveUp(reason: string): never {
  process.stderr.write(`${reason}\n`);
  process.exit(1);
}
