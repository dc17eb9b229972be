import { mock } from 'node:test';
import { freshModules } from '../fresh';
import buildMiddleware from '../fresh/build';
import { signIn } from '../phone';
import { Company } from '../server/company';
import { GATE } from '../server/webServices';
import { RecordingHost } from '../testing/platform';

/**
 * Prints how long the users of a company wait once its server is there again after a breakdown, and busy with all their
 * phones at once; and how much the phones ask while only the session server is there. Each phone here stands for twenty, and
 * the server takes a twentieth of the requests. After a restart at 50 requests a second the time varies by 150 s with
 * whatever shifts a single request.
 */
const [PHONES, SHARE] = [50, 20];
/** Seconds after which they won't come back any more. */
const LONGEST = 3600;

const seconds = (count: number) => new Promise((resolve) => setTimeout(resolve, count * 1000));

async function restart(company: Company) {
  company.reachable = false;
  company.web.loseSessions();
  await seconds(60);
  company.reachable = true;
}

const breakdowns: Readonly<Record<string, (company: Company) => Promise<void>>> = {
  'a restart': restart,
  'a standstill of three minutes': async (company) => {
    company.limit(0);
    await seconds(180);
  },
};

async function startPhone(company: Company, login: string) {
  company.people.hire(login);
  const { usePlatform, nodePlatform, start } = freshModules();
  const host = new RecordingHost();
  host.contacts = [];
  host.notify = () => {};
  const address = `file:///index.html?consoleLogger=false&qor_user=${login}`;
  usePlatform(nodePlatform({ http: company.client(), host, address }));
  const { qor } = start();
  await seconds(0);
  await signIn(qor, login, GATE);
  return qor.connectManager;
}

function startPhones(company: Company) {
  return Promise.all(Array.from({ length: PHONES }, (_, index) => startPhone(company, `user${index}`)));
}

/** Counts what the phones ask after a restart from which the web services come back ten minutes later than the session server. */
async function countWithoutWebServices(): Promise<number> {
  const company = new Company();
  await startPhones(company);
  for (const path of ['/api/services', '/api/rest']) company.route(path, (_request, reply) => reply.cut());
  company.requests.length = 0;
  await restart(company);
  await seconds(600);
  return company.requests.length;
}

/** Gives the seconds until all are signed in again, and the server has answered all that they have asked. */
async function recover(breakDown: (company: Company) => Promise<void>, requestsPerSecond: number): Promise<number> {
  const company = new Company();
  const phones = await startPhones(company);
  await breakDown(company);
  company.limit(requestsPerSecond / SHARE);
  for (let passed = 1; passed <= LONGEST; passed++) {
    await seconds(1);
    const areBack = phones.every((phone) => phone.zukConnectionState === 'loggedin' && phone.isQadConnected());
    if (areBack && !company.isBusy) return passed;
  }
  return Number.POSITIVE_INFINITY;
}

/** Does the work under a fake clock of its own, which stands still while anything else is to be done. */
async function underFakeClock<T>(work: () => Promise<T>): Promise<T> {
  mock.timers.enable({ apis: ['setTimeout', 'setInterval', 'Date'], now: new Date(2026, 2, 2, 9) });
  let isDone = false;
  const result = work().finally(() => {
    isDone = true;
  });
  while (!isDone) {
    mock.timers.tick(10);
    await new Promise(setImmediate);
  }
  mock.timers.reset();
  return result;
}

console.log = () => {};
await buildMiddleware();
for (const [name, breakDown] of Object.entries(breakdowns)) {
  for (const rate of [50, 100]) {
    const time = await underFakeClock(() => recover(breakDown, rate));
    const outcome = time <= LONGEST ? `all are back after ${time} s` : "some don't come back";
    process.stdout.write(`${name}, ${PHONES * SHARE} phones, ${rate} requests a second: ${outcome}\n`);
  }
}
const count = await underFakeClock(countWithoutWebServices);
process.stdout.write(`ten minutes without web services, ${PHONES * SHARE} phones: ${count * SHARE} requests\n`);
process.exit();
