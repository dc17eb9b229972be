import type { CQOR } from '../web/src/services/qor';
import { freshModules } from './fresh';
import buildModules from './fresh/build';
import { Phone, signIn } from './phone';
import { Company } from './server/company';

/** Milliseconds that people take before they do something. */
const PACE = 1000;
const AGENDA = 'Here is the agenda';

/** A small company, in which the user has contacts, a meeting and calls from earlier days. */
export function foundCompany(): Company {
  const company = new Company();
  company.people.hire('al', { contacts: ['bo', 'cy'] });
  company.conferences.add({ owner: 'cy@example.com', roster: 'al@example.com:1', subject: 'Weekly round' });
  company.history.add('al', { others: ['cy'], answered: true });
  return company;
}

/**
 * The first minutes of the user's day: a colleague calls him, he picks up his desk phone, they write to each other, and he hangs
 * up. The colleague has a middleware of his own.
 */
export async function startDay(company: Company, root: CQOR, isOver: () => void): Promise<void> {
  const own = callsOf(root);
  const colleagues = callsOf(await startColleague(company, 'bo'));
  const later = (step: () => void) => void setTimeout(step, PACE);

  own.subscribe(null, 'onComMg_newCommunication', () => later(() => company.calls.act('al', 'answer')));
  own.subscribe(null, 'onComMg_callMediaOpened', ({ callId = '' }) =>
    later(() => own.sendIM({ sessionId: callId, message: AGENDA }, 'write')),
  );
  colleagues.subscribe(null, 'onComMg_IM', ({ callId, imDatas }) => {
    if (imDatas.message === AGENDA) later(() => colleagues.sendIM({ sessionId: callId, message: 'Thank you!' }));
  });
  own.subscribe(null, 'onComMg_IM', ({ callId, imDatas }) => {
    if (imDatas.message === AGENDA) return;
    later(() => own.releaseCall(callId));
    later(() => own.closeIMSession(callId));
    setTimeout(isOver, 2 * PACE);
  });
  later(() => {
    colleagues.setDialFromMode(true);
    colleagues.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '5000' }, 'call');
  });
}

function callsOf(root: CQOR) {
  const manager = root.startedManager('communicationManager');
  if (!manager) throw new Error('There is no communication manager');
  return manager;
}

/** Signs somebody in on a phone of his own. */
async function startColleague(company: Company, login: string): Promise<CQOR> {
  await buildModules();
  const { usePlatform, nodePlatform, start } = freshModules();
  const address = `file:///index.html?consoleLogger=false&qor_user=${login}`;
  return new Promise((resolve) => {
    const onReady = () => signIn(qor, login).then(() => resolve(qor));
    const host = new Phone(onReady, () => {});
    usePlatform(nodePlatform({ host, address, http: company.client() }));
    const { qor } = start();
  });
}
