/*
 * Signs several phones in at one Company and checks what is kept apart and what is shared between
 * them. The first test looks at accounts and pipes, the second at leadership in a conference.
 * Simulated time has to pass after each step before its effect can be read on another phone.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../testing/middleware';
import { Company } from './company';

test('several users are signed in at once, each with an account and a pipe of his own', async () => {
  const al = await startSignedIn('systemManager');
  const { company } = al;
  const { session, people } = company;
  // Dee must be known to the company before the two phones below sign in with that login.
  people.hire('dee', { name: 'Day' });
  const dee = await startSignedIn('systemManager', { company, login: 'dee' });
  const phone = await startSignedIn('systemManager', { company, login: 'dee' });
  expect([al, dee].map(({ root }) => root.participantManager.localParticipant)).toMatchObject([
    { participant: { userid: 'al@example.com' }, mainDevice: 'desk1' },
    { participant: { userid: 'dee@example.com' }, mainDevice: 'desk4' },
  ]);

  // A service of the company takes a command of one user and tells another.
  session.answer('set_presence', ({ login, fields }, reply) => {
    reply.send(200);
    // The push is addressed to a user and not to one pipe, so both of dee's phones hear it and al
    // doesn't.
    session.pushTo('dee', 'SetFederatedServer', `server_name=${login}`, `domain_name=${fields['domain']}`);
  });
  // Takes away the events of signing in, so that only the push is compared.
  for (const { events } of [al, dee, phone]) events();
  al.root.server?.send(undefined, undefined, 'set_presence', { domain: 'x.org' });
  await seconds(1);
  const federatedDomains = [{ server_name: 'al', domain_name: 'x.org' }];
  const heard = [['onSystemMgr_systemParametersChange', { parameters: { federatedDomains } }]];
  expect([al.events(), dee.events(), phone.events()]).toMatchObject([[], heard, heard]);

  dee.root.connectManager.logout();
  await seconds(600);
  // Dee had two pipes, and logging out ends only that phone's own. Those left have outlived 600
  // seconds, five times the company's KEEP_ALIVE of 120.
  expect([session.pipesOf('al').length, session.pipesOf('dee').length]).toEqual([1, 1]);
  expect([al, dee, phone].map(({ root }) => root.connectManager.isQadConnected())).toEqual([true, false, true]);
});

test('whoever leads a conference does so with all his media, and everybody hears whether it is a lecture', async () => {
  const company = new Company();
  // Conversations are found by the id, whereas the list of conferences goes by the vanity.
  const { id: callid, vanity } = company.conferences.add({ owner: 'al@example.com', roster: 'bo@example.com' });
  const phones = [await startSignedIn({ company }), await startSignedIn({ company, login: 'bo' })];
  const [als, bos] = phones.map(({ root }) => root.participantManager.library);
  for (const library of [als, bos]) library?.conferences.conference[vanity]?.join();
  await seconds(1);
  als?.conversations.getConversation(callid)?.setPrivs({ userid: 'bo@example.com' }, 'leader');
  await seconds(1);
  // This leg begins after bo was made leader, so it has to take the leadership over from his
  // standing in the conference.
  bos?.conferences.conference[vanity]?.join('audio');
  await seconds(1);
  const call = bos?.conversations.getCall(callid);
  const legs = Object.values(call?.legs ?? {}).map(({ userid, type, isleader }) => `${userid} ${type} ${isleader}`);
  // Al still leads beside bo. The legs are read on bo's phone, which must know of al's too.
  expect([call?.lecture_mode, legs]).toEqual([
    false,
    ['al@example.com im true', 'bo@example.com im true', 'bo@example.com audio true'],
  ]);
});
