/*
 * Drives the request queue against a simulated server and a simulated clock, and checks what
 * leaves when and how each request is settled. The server answers nothing by itself: it stores a
 * reply handle for each request, and a test answers by using the handle at the index of arrival.
 * Time moves only through `wait`, so the limits of 5 s for holding the queue and 120 s for running
 * on can be checked closely from both sides. Everything is built anew before each test, which lets
 * the indexes start at 0.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { CompanyServer, type Reply } from '../../../../dev/server';
import { startPlatform } from '../../../../dev/testing/platform';
import { platform } from '../../platform';
import { CAjaxQueue } from '.';

let queue: CAjaxQueue;
/**
 * In order of arrival, not of sending: a request that still waits in the queue has no entry yet.
 */
let replies: Reply[];
let company: CompanyServer;
/** The name of each request that was settled, and what its callback got. */
let answers: unknown[][];
let log: string[];

// The clock is replaced before the queue exists, so that its timers are simulated ones. Vitest
// runs the returned function after each test, which brings the real clock back.
beforeEach(() => {
  vi.useFakeTimers();
  company = new CompanyServer();
  replies = [];
  company.route('/', (_request, reply) => replies.push(reply));
  startPlatform({ http: company.client() });
  log = [];
  queue = new CAjaxQueue((line) => log.push(line));
  answers = [];
  return () => vi.useRealTimers();
});

const wait = (seconds: number) => vi.advanceTimersByTime(seconds * 1000);
const arrived = () => company.requests.map(({ path }) => path.slice(1));
/**
 * Puts the name before the callback's arguments, so that `answers` shows who was settled, in which
 * order and with what. Without a timeout the queue's own 120 s apply.
 */
function send(name: string, body = '', timeout?: number): void {
  queue.send((...answer) => answers.push([name, ...answer]), `https://uc.example.com/${name}`, body, 'text', timeout);
}

test('requests leave one after the other', () => {
  platform().page.cookie = 'sid=se(cret; lang=en';
  for (const name of ['a', 'b', 'c']) send(name, `action=signin&password=se(cret&x=${name}`);
  wait(1);
  expect(arrived()).toEqual(['a']);
  replies[0]?.send(200, 'yes');
  wait(1);
  replies[1]?.send(404, 'no');
  wait(1);
  expect(arrived()).toEqual(['a', 'b', 'c']);
  // "c" has left but has no answer, and after about a second it is neither set aside nor aborted,
  // so it isn't listed.
  expect(answers).toEqual([
    ['a', 'yes', true, 'onreadystatechange'],
    ['b', '', false, 'error'],
  ]);
  expect(company.requests[0]).toMatchObject({ method: 'POST', body: 'action=signin&password=se(cret&x=a' });
  expect(company.requests[0]?.query).toMatch(/^_nocachex=\d+$/);
  // The same secret stands in the password and in a cookie. The password is masked in the logged
  // body, and of the cookies only the names are logged, which happens because the body begins with
  // the sign-in action.
  expect(log.join()).toContain('password=XXXXXX&x=a');
  expect(log.join()).toContain('sid lang');
  expect(log.join()).not.toContain('cret');
});

// "slow" leaves at 0 s and is set aside at 5 s, when "next" leaves. The answer at 5.1 s must not
// free the queue, as "next" holds it by then: "last" leaves at 10 s, not before.
test('a slow request is set aside, and its late answer leaves the next one alone', () => {
  for (const name of ['slow', 'next', 'last']) send(name);
  wait(5.1);
  expect(arrived()).toEqual(['slow', 'next']);
  replies[0]?.send(500);
  wait(4.8);
  expect([answers.length, arrived()]).toEqual([1, ['slow', 'next']]);
  wait(0.2);
  expect(arrived()).toEqual(['slow', 'next', 'last']);
  // The failed request had an abort timer, and its callback is called once all the same.
  wait(130);
  expect(answers.map(([name, , , reason]) => [name, reason])).toEqual([
    ['slow', 'error'],
    ['next', 'abort'],
    ['last', 'abort'],
  ]);
});

test('where a question gets no answer, others of its kind let the commands past', () => {
  // Takes the requests out of the server's list, so each call shows only what has arrived since
  // the one before. The indexes of `replies` still count from the start of the test.
  const actions = () => company.requests.splice(0).map(({ body }) => body.replace(/^action=|buddyid=/g, ''));
  const ask = (...bodies: string[]) => bodies.forEach((body) => void send('zuk', `action=${body}`));
  // The first question leaves at once because the queue is empty. When it is set aside at 5 s, "b"
  // is a repeated question of rank 2, so the command of rank 0 goes first.
  ask('get_buddy_presence&buddyid=a', 'get_buddy_presence&buddyid=b', 'control_call&request=add');
  ask('get_buddy_presence&buddyid=c', 'control_call&request=drop', 'get_document_list');
  wait(5.1);
  expect(actions()).toEqual(['get_buddy_presence&a', 'control_call&request=add']);
  // A command that changes something is slow, too: what comes after it stays after it.
  wait(5);
  expect(actions()).toEqual(['control_call&request=drop']);
  replies[2]?.send(200);
  wait(0.1);
  expect(actions()).toEqual(['get_document_list']);
  replies[3]?.send(200);
  wait(0.1);
  expect(actions()).toEqual(['get_buddy_presence&b']);
  // It has to wait although it is a command, because the question for "b" holds the queue for its
  // own 5 s. Rank decides only who leaves next.
  ask('set_presence');
  wait(5);
  expect(actions()).toEqual(['set_presence']);
  // Presences are answered again: their questions wait for their turn only.
  for (const reply of replies) reply.send(200);
  ask('get_buddy_presence&buddyid=d', 'send_im');
  wait(0.1);
  for (const reply of replies.slice(5)) reply.send(200);
  wait(0.1);
  // With no presence unanswered, "c" and "d" have rank 0 again and leave in the order they were
  // sent. "send_im" is still behind "d", which has no answer.
  expect(actions()).toEqual(['get_buddy_presence&c', 'get_buddy_presence&d']);
});

const IDS = ['a', 'b', 'c', 'd', 'e'];
const KINDS = ['get_buddy_presence', 'get_roster_invites', 'get_deferred_events', 'get_document_list', 'search_users'];

// Questions of one kind stop at three unanswered, which leaves the fourth place to another kind.
// Five different kinds fill all four places, and the fifth waits.
test.each([
  ['presences', 3, IDS.map((id) => `get_buddy_presence&buddyid=${id}`)],
  ['texts', 3, IDS.map((id) => `display&display=history&output=text&callid=${id}`)],
  ['many things', 4, KINDS],
])('questions for %s that get no answer take %i of the connections that a browser opens', (_what, most, questions) => {
  const bodies = () => company.requests.splice(0).map(({ body }) => body);
  for (const question of questions) send('zuk', `action=${question}`);
  // Long enough for every question that may leave, at one per 5 s, and too short for the first
  // abort at 125 s, which would free a place.
  wait(60);
  expect(bodies()).toHaveLength(most);
  send('zuk', 'action=control_call');
  wait(0.1);
  expect(bodies()).toEqual(['action=control_call']);
  // Answers the last question that left and the command. That frees exactly one place, so just one
  // more question follows.
  for (const reply of replies.slice(most - 1)) reply.send(200);
  wait(0.1);
  expect(bodies()).toEqual([`action=${questions[most]}`]);
});

// The time runs from being set aside, not from leaving. "short" leaves at 5 s, is set aside at 10
// s and is aborted at 20 s; "usual" is set aside at 5 s and aborted at 125 s.
test('a request without an answer is aborted when its own time is up', () => {
  send('usual');
  send('short', '', 10);
  wait(19.9);
  expect(answers).toEqual([]);
  wait(0.2);
  expect(answers).toEqual([['short', '', false, 'abort']]);
  wait(105);
  expect(answers[1]).toEqual(['usual', '', false, 'abort']);
});

// At 6 s there is one request in each state. They end in the order running, waiting, set aside,
// and each callback's new request is refused on the spot, before the next one ends.
test('clearing ends everything, and refuses what is sent meanwhile', () => {
  for (const name of ['aside', 'running', 'waiting']) {
    const again = () => queue.send((...answer) => answers.push(['again', ...answer]), 'https://uc.example.com/again');
    queue.send((_text, _success, reason) => {
      answers.push([name, reason]);
      again();
    }, `https://uc.example.com/${name}`);
  }
  wait(6);
  queue.clearAll();
  const refused = ['again', '', false, 'clearAllInProgress'];
  expect(answers).toEqual([
    ['running', 'abort'],
    refused,
    ['waiting', 'clearAllInProgress'],
    refused,
    ['aside', 'abort'],
    refused,
  ]);
  // Outlasts every timer: one left over would settle a request twice or send another.
  wait(300);
  expect([answers.length, arrived()]).toEqual([6, ['aside', 'running']]);
});

test('a callback that fails holds nothing up, and XML comes as a document', () => {
  queue.send(() => {
    throw new Error('oops');
  }, 'https://uc.example.com/a');
  queue.send(
    (answer) => answers.push([typeof answer === 'object' && answer.documentElement.tagName]),
    'https://uc.example.com/b',
    '',
    'xml',
  );
  wait(1);
  replies[0]?.send(200);
  wait(1);
  replies[1]?.send(200, '<x/>');
  wait(1);
  expect(answers).toEqual([['x']]);
});
