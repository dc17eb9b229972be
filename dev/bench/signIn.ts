import { usePlatform } from '../../web/src/platform';
import { nodePlatform } from '../../web/src/platform/node';
import { start } from '../../web/src/ui_android/start';
import { signIn } from '../phone';
import { Company } from '../server/company';
import { RecordingHost } from '../testing/platform';

/** Prints how long a user with much of everything waits until all is there, at a company server that answers at once. */
const [CONTACTS, MEETINGS, CALLS] = [500, 50, 500];
/** Milliseconds that the history waits by itself once the meetings are there. */
const HISTORY_WAIT = 1500;

const company = new Company();
const contacts = Array.from({ length: CONTACTS }, (_, index) => `user${index}`);
for (const login of contacts) company.people.hire(login);
company.people.hire('al', { contacts });
for (let index = 0; index < MEETINGS; index++) {
  company.conferences.add({ owner: 'al@example.com', roster: 'bo@example.com:1;cy@example.com:1' });
}
for (let index = 0; index < CALLS; index++) {
  company.history.add('al', { others: [`user${index}@example.com`], answered: index % 2 === 0 });
}

console.log = () => {};
const host = new RecordingHost();
host.contacts = [];
usePlatform(
  nodePlatform({ http: company.client(), host, address: 'file:///index.html?consoleLogger=false&qor_user=al' }),
);
const { qor } = start();
await new Promise((resolve) => setTimeout(resolve));
const [begin, cpu] = [performance.now(), process.cpuUsage()];
await signIn(qor, 'al');
const waited = performance.now() - begin;
const { user, system } = process.cpuUsage(cpu);
process.stdout.write(
  `signed in with ${CONTACTS} contacts, ${MEETINGS} meetings and ${CALLS} calls: all is there ${(waited - HISTORY_WAIT).toFixed(0)} ms after the ${HISTORY_WAIT} ms that history waits by itself (${((user + system) / 1000).toFixed(0)} ms of work, the server's too)\n`,
);
process.exit();
