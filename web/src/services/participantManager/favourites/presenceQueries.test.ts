/*
 * Checks the answers about somebody's presence through the events that reach the host. Before each
 * test a user signs in to a simulated company, the events of signing in are thrown away, and the
 * web service is given an answer that knows the company's staff only. `heard` runs a step, lets
 * simulated seconds pass and returns the events since the last look, so a test compares whole
 * lists including their order. Tests that need a refusal or a silent server replace the answer
 * themselves.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Refusal } from '../../../../../dev/server/webServices';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { list, text } from '../../../infrastructure/formats/xmlReader';
import { el } from '../../../infrastructure/formats/xmlWriter';

const BO = 'bo@example.com';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

beforeEach(async () => {
  al = await startSignedIn('participantManager');
  people = al.root.participantManager;
  await seconds(1);
  al.events();
  const { web, people: staff } = al.company;
  // An id that the staff list doesn't know gets no element at all instead of an error, so the code
  // under test has to notice by itself that somebody is missing from the answer.
  web.soap('ZukPresence', 'getTelephonicAvailability', ({ body }) =>
    list(
      'contact',
      text('value'),
    )(body)
      .filter((id) => staff.find(id))
      .flatMap((contactId) => [
        el('telephonicAvailability', { contactId, telephonicAvailability: 'FREE' }),
        el('presence', { contactId, imPresence: 'ONLINE' }),
      ]),
  );
});

async function heard(step: () => void, wait = 1): Promise<unknown[]> {
  step();
  await seconds(wait);
  return al.events().map(([name, data]) => [name.replace('onParticipantMgr_', ''), data]);
}

const presencesInfo = { presence: { telephony: 'FREE', im: 'ONLINE' } };
const none = { error: { resultCode: 'NO_PRESENCE_FOUND' } };

test('the web services tell who can be called', async () => {
  const bo = { userid: BO };
  expect(await heard(() => people.getParticipantPresence(bo, 'r'))).toEqual([
    ['participantPresence', { participantRequested: bo, presencesInfo, requestId: 'r' }],
  ]);
  // The unknown number is asked for at the service and isn't in its answer, while the empty object
  // is answered without a question. Both must end alike: one event for the host and one reported
  // error.
  for (const stranger of [{ phoneNumber: '4711' }, {}]) {
    const comment = expect.stringContaining(JSON.stringify(stranger));
    const [event, error] = (await heard(() => people.getParticipantPresence(stranger, 'r'))) as object[];
    expect(event).toEqual(['participantPresence', { error: { ...none.error, comment } }]);
    const calledApiParameters = { participantInfos: stranger, requestId: 'r' };
    expect(error).toMatchObject(['ErrorOccurred', { ...none.error, comment, calledApiParameters, requestId: 'r' }]);
  }
});

test('several people are asked for at once, and answered in the order in which they were named', async () => {
  // The null can't be asked for, yet it keeps its place in the answer: reading its fields throws,
  // and that failure becomes the fourth entry without spoiling the other three.
  const infos = [{ phoneNumber: '5002' }, { userid: 'who@x' }, { userid: BO, phoneNumber: '5002' }, null as never];
  const participantsInfo = [
    { participantRequested: infos[0], presencesInfo },
    { participantRequested: infos[1], ...none },
    { participantRequested: infos[2], presencesInfo },
    { participantsRequested: infos, error: { resultCode: 'INTERNAL_MIDDLEWARE_ERROR' }, requestId: 'r' },
  ];
  expect(await heard(() => people.getParticipantsPresence(infos, 'r'))).toMatchObject([
    ['participantsPresence', { participantsInfo, requestId: 'r' }],
  ]);
  // The first call fails on its parameter before anything is sent. The second reaches the service,
  // whose own code comes through.
  al.company.web.soap('ZukPresence', 'getTelephonicAvailability', new Refusal('ERROR_X', 'why'));
  const refused = () => {
    people.getParticipantsPresence(undefined);
    people.getParticipantsPresence([{ userid: BO }], 'r');
  };
  expect(await heard(refused)).toMatchObject([
    ['ErrorOccurred', { labelKey: 'GLOBAL_PARAMETER_ERROR' }],
    ['ErrorOccurred', { resultCode: 'ERROR_X', calledApi: 'getParticipantsPresence', requestId: 'r' }],
  ]);
});

test("a favourite's presence is at hand, and a colleague's is asked for once", async () => {
  people.library.buddies.addUsers([{ userid: BO, type: 'user' }]);
  people.party('cy');
  await seconds(1);
  al.events();
  const told = vi.fn();
  people.getCollaborationPresence({ phoneNumber: '5001', emailList: null as never }, 'r', told);
  expect(told.mock.calls).toMatchObject([[{ requestId: 'r', presence: 'online', participant: { userid: BO } }]]);

  // The server accepts the question but never tells a presence, so r1 stays open. The presence in
  // r2 is dropped before comparing, which makes r2 equal to r1. In r3 the userid is dropped, and
  // nothing is left to search by. Both are refused at once, so the timeout of r1 comes last.
  al.company.session.answer('get_buddy_presence', (_command, reply) => reply.send(200));
  const ask = () => {
    people.getCollaborationPresence({ login: 'cy' }, 'r1');
    people.getCollaborationPresence({ login: 'cy', presence: 'busy' }, 'r2');
    people.getCollaborationPresence({ type: 'NOT_PARTICIPANT', userid: 'cy@example.com' }, 'r3');
  };
  expect(await heard(ask, 10)).toMatchObject([
    ['ErrorOccurred', { labelKey: 'COLLABORATION_PRESENCE_IN_PROGRESS', requestId: 'r2' }],
    ['ErrorOccurred', { labelKey: 'MISSING_IDENTIFIER_PARAMETER', requestId: 'r3' }],
    ['ErrorOccurred', { labelKey: 'GLOBAL_TIMEOUT_ERROR', requestId: 'r1', calledApi: 'getCollaborationPresence' }],
  ]);
});
