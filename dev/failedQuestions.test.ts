/*
 * Fails the questions that a phone asks during a sign-in or a reconnection, one question and one
 * kind of failure at a time, and checks what the host hears. A model phone first runs undisturbed
 * to show which questions there are. Then one phone for each question meets the failure for 300
 * seconds and normal answers for 300 more. It passes if no event was heard twice and it is either
 * connected or has told a `ConnectError`, but not both.
 */
import { expect, test } from 'vitest';
import { CONNECTION_EVENTS } from './phone';
import type { Reply, ServerRequest } from './server';
import { Company } from './server/company';
import { SOFTPHONE } from './server/services/deviceManagement';
import { acceptServers, logIn, seconds, startMiddleware } from './testing/middleware';

/** A user of a PYX with a softphone: his phone asks the most. */
const USER = {
  userType: 'PYX',
  officePhone: '6000',
  devices: [{ ...SOFTPHONE, subType: 'SIP_Extension', id: '6000' }],
};

async function startPhone() {
  const company = new Company();
  company.people.hire('al', USER);
  const phone = await startMiddleware({ company, address: '&device_name=QOR_MOBILE_ANDROID' });
  const heard: string[] = [];
  phone.follow('connectManager', ...CONNECTION_EVENTS.filter((event) => !event.includes('ServersInfosLoaded')));
  phone.onEvent(({ name, data }) => {
    const { cause = '', source = '', code = '' } = (data[0] ?? {}) as Record<string, string>;
    heard.push(`${name.replace('onConnectionMgr_', '')} ${cause}${source} ${code}`);
  });
  acceptServers(phone.root);
  return { ...phone, company, heard };
}
type Phone = Awaited<ReturnType<typeof startPhone>>;

/** The question without what differs when it is asked again. */
const questionOf = ({ path, query, body }: ServerRequest) => `${path} ${query} ${body}`.replace(/_retry=1|\d+/g, '');

const signIn = ({ root }: Phone) => logIn(root);
const nothing = () => {};
function breakOff({ company }: Phone) {
  company.web.loseSessions();
  company.session.pipe?.cut();
}

const WAYS: [how: string, fail: (reply: Reply) => void][] = [
  ['is refused', (reply) => reply.send(200, '<a><resultCode>ERROR_SERVICE</resultCode></a>')],
  ['gets an error', (reply) => reply.send(500)],
  ['is cut off', (reply) => reply.cut()],
  ['gets no answer', nothing],
];

test.each(
  WAYS.flatMap(([how, fail]) => [
    ['a sign-in', how, fail, nothing, signIn] as const,
    ['a reconnection', how, fail, signIn, breakOff] as const,
  ]),
)('whichever question of %s %s, he is in, or hears once why not', async (_what, _how, fail, prepare, begin) => {
  const model = await startPhone();
  await prepare(model);
  // Drops what the start and the preparation asked, so that the questions collected below belong
  // to the sign-in or reconnection alone.
  model.company.requests.length = 0;
  await begin(model);
  await seconds(300);
  // Repetitions fall together here: the path `/x/12` with the query `n=3&_retry=1` becomes `/x/
  // n=&`, and so does `/x/13` with `n=4`.
  const questions = new Set(model.company.requests.map(questionOf));
  const phones: { question: string; phone: Phone; answerAgain: () => void }[] = [];
  for (const question of questions) {
    const phone = await startPhone();
    const { company, heard } = phone;
    await prepare(phone);
    heard.length = 0;
    const handle = company.handle.bind(company);
    // The handler is replaced after the preparation, which must succeed, and before the tested
    // step begins. It fails each repetition of the question too, until `answerAgain` puts the
    // bound original back.
    company.handle = (request, reply) => (questionOf(request) === question ? fail(reply) : handle(request, reply));
    phones.push({ question, phone, answerAgain: () => Object.assign(company, { handle }) });
    await begin(phone);
  }
  // One clock drives all phones: they live through these minutes together.
  await seconds(300);
  for (const { answerAgain } of phones) answerAgain();
  await seconds(300);
  const troubles = phones.flatMap(({ question, phone: { root, heard } }) => {
    const isRefused = heard.some((event) => event.startsWith('ConnectError'));
    const isOnce = new Set(heard).size === heard.length;
    // A phone that is silent and not connected is a trouble as well, since both sides of the
    // comparison are then false.
    return isOnce && isRefused !== root.connectManager.isQadConnected() ? [] : [[question, ...heard]];
  });
  expect(phones.length).toBeGreaterThan(20);
  expect(troubles).toEqual([]);
});
