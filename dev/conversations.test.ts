/*
 * Plays whole conversations between signed-in clients of one company: text and documents, calls
 * between two, and calls in which outside numbers or parties without a client take part.
 * `startColleagues` wraps each client in small readers that turn its conversations into short
 * strings, so an expectation can compare what several people see at the same moment. Steps are
 * separated by `seconds`, because an action at one client shows at another only after its messages
 * have travelled. References and legs are read from the live state after such a wait, since they
 * change as calls are answered, transferred or dropped.
 */
import { expect, test } from 'vitest';
import type { CConversation } from '../web/src/infrastructure/model/conversation';
import { CIM } from '../web/src/infrastructure/model/im';
import { Company } from './server/company';
import { seconds, startSignedIn } from './testing/middleware';

const AL = 'al@example.com';
const BO = 'bo@example.com';
const CY = 'cy@example.com';

async function startColleagues(company: Company, ...logins: string[]) {
  const phones = [];
  // Signs in one after the other, so the clients start in the order of the logins.
  for (const login of logins) phones.push(await startSignedIn({ company, login }));
  const users = phones.map(({ root }) => {
    const { library } = root.participantManager;
    const { conversations, zukProtocol: zuk } = library;
    const told: string[] = [];
    conversations.subscribe(undefined, 'onNewConversation', (conversation) => {
      const { id, IMs } = conversation;
      // The conversation is forgotten at its end, as the communication manager does it.
      conversation.subscribe(undefined, 'onEndConversation', () => conversations.remove(id));
      IMs.subscribe(undefined, 'onIM', ({ from, message }) => told.push(`${from}: ${message}`));
      IMs.subscribe(undefined, 'onUserTyping', (from, typing) => told.push(`${from} types ${typing}`));
      return true;
    });
    return {
      library,
      zuk,
      // Empties the list as it reads, so each call returns only what was told since the one
      // before.
      told: () => told.splice(0),
      // The cast hides that there may be no conversation; the result is then undefined, which the
      // end of the first test relies on.
      only: () => Object.values(conversations.conversations)[0] as CConversation,
      /** The user's part in each call, and the parties in it. */
      calls() {
        return Object.values(conversations.conversations).map(({ call }) => {
          const parties = Object.values(call.legs).map(
            ({ userid, 'jeb.state': state }) => `${userid?.split('@')[0]} ${state}`,
          );
          // Gives the user's own state first and then each leg, as in `HELD: al HELD, bo HELD`.
          return `${call['jeb.callData.state']}: ${parties.join(', ')}`;
        });
      },
      /** The reference of the call in that state. */
      ref(state: string) {
        const legs = Object.values(conversations.conversations).map(({ call }) => call.getMyLeg('audio'));
        // Without a leg in that state this yields the text `undefined`, not an error, so wait
        // until the state is reached before asking.
        return String(legs.find((leg) => leg?.['jeb.state'] === state)?.['wuz_call_ref']);
      },
    };
  });
  // The tuple type spares the callers checks for undefined, but it holds for any number of logins:
  // take out no more users than were passed in.
  return users as [(typeof users)[0], (typeof users)[0], (typeof users)[0]];
}

test('colleagues write to each other, and show each other documents', async () => {
  const company = new Company();
  const [al, bo] = await startColleagues(company, 'al', 'bo');
  const chat = al.library.conversations.add();
  const write = (conversation: CConversation, message: string, to = '') =>
    conversation.IMs.send(Object.assign(new CIM(), { message, to }));
  // Naming BO brings him into the conversation; the later messages name nobody and reach those
  // already in it.
  write(chat, 'Hello', BO);
  await seconds(1);
  bo.only().IMs.join();
  bo.only().IMs.setIsTyping(true);
  write(bo.only(), 'Hi');
  await seconds(3);
  write(chat, 'Bye');
  await seconds(1);
  const texts = [`${AL}: Hello`, `${BO}: Hi`, `${AL}: Bye`];
  // Senders are told their own messages too, but of typing only the other side hears.
  expect(al.told()).toEqual([texts[0], 'bo types 1', ...texts.slice(1)]);
  expect(bo.told()).toEqual(texts);
  expect(bo.only()).toMatchObject({ id: chat.id, features: { im: 1 }, pendingIMMembers: {}, call: { owner: AL } });
  expect(Object.keys(chat.members.users).sort()).toEqual([AL, BO]);

  const uploads: unknown[] = [];
  chat.documents.upload(new File(['x'], 'Plan.ppt'), AL, (result) => uploads.push(result));
  await seconds(2);
  const [document] = Object.values(bo.only().documents.docs);
  expect([uploads, document]).toMatchObject([
    [{ type: 'document', name: 'Plan.ppt' }],
    { name: 'Plan.ppt', pages: 3, status: 'ready' },
  ]);
  const pages: unknown[] = [];
  // Changing the page reports 2, and stopping the presentation reports once more without a page,
  // hence `[2, undefined]`.
  bo.only().documents.subscribe(undefined, 'onPageChange', (shown) => pages.push(shown?.curPage));
  chat.documents.changePage(document?.id ?? '', 2);
  await seconds(1);
  chat.documents.stop();
  await seconds(1);
  expect([pages, document?.updatedBy]).toEqual([[2, undefined], AL]);

  // Whoever is away finds later what was to wait for him.
  const errors: unknown[] = [];
  chat.IMs.subscribe(undefined, 'onError', (id, { user }) => errors.push([id, user]));
  write(chat, 'Are you there?', CY);
  // Sent to the same absent user, but deferred: it raises no error and waits for him, while the
  // plain message before it fails with `participant_offline` and is not kept.
  chat.IMs.send(Object.assign(new CIM(), { message: 'Call me', to: CY, deferred: true }));
  await seconds(1);
  const [cy] = await startColleagues(company, 'cy');
  cy.library.messages.getMore(10);
  await seconds(2);
  expect([errors, cy.library.messages.messages]).toMatchObject([
    [['participant_offline', CY]],
    [{ from: AL, message: 'Call me' }],
  ]);

  // The server keeps the text for all who have taken part.
  const history: unknown[] = [];
  bo.library.conversations.loadHistory((entries) => history.push(entries));
  bo.library.conversations.getReplayId(chat.id, ({ replayId }) => history.push(replayId));
  await seconds(1);
  // `endUtc` is 0 while the conversation goes on, and CY, who was written to but never took part,
  // is not listed.
  expect(history).toMatchObject([[{ callid: chat.id, endUtc: 0, participants: `${AL};${BO}` }], chat.id]);
  bo.only().IMs.exit_im();
  await seconds(1);
  // Leaving ends the conversation for bo, whose handler then removes it, while al stays in his as
  // the only member.
  expect([Object.keys(chat.members.users), bo.only()]).toEqual([[AL], undefined]);
});

test('a call rings, is answered, held, taken back and transferred, and everybody sees his part of it', async () => {
  const company = new Company();
  const [al, bo, cy] = await startColleagues(company, 'al', 'bo', 'cy');
  const answers: unknown[] = [];
  al.zuk.createCall('desk1', '5001', (answer) => answers.push(answer));
  // Short enough to catch the call before the server has answered: al sees only his own leg, and
  // bo knows nothing yet.
  await seconds(0.01);
  expect([al.calls(), bo.calls()]).toEqual([['DIALING: al DIALING'], []]);
  await seconds(1);
  const ref = al.ref('RINGING_OUTGOING');
  expect(answers).toEqual([{ ZUKRequestId: al.only().call['jeb.requestId'], callRef: ref }]);
  const ringing = 'al RINGING_OUTGOING, bo RINGING_INCOMING';
  expect([al.calls(), bo.calls()]).toEqual([[`RINGING_OUTGOING: ${ringing}`], [`RINGING_INCOMING: ${ringing}`]]);
  expect(bo.only().call.getMyLeg('audio')?.operationAllowed('wuz_reject')).toBe(true);

  // Both parties know the call by the same reference, so the one read at al's side serves bo as
  // well.
  bo.zuk.takeCall_rcc(ref, 'desk2');
  await seconds(1);
  expect([al.calls(), bo.calls()]).toEqual(Array(2).fill(['ACTIVE: al ACTIVE, bo ACTIVE']));
  al.zuk.holdCall('desk1', ref);
  await seconds(1);
  expect(bo.calls()).toEqual(['HELD: al HELD, bo HELD']);
  const canRetrieve = [al, bo].map(({ only }) => only().call.getMyLeg('audio')?.operationAllowed('wuz_retrieve'));
  // Both legs are held, but only the one who put the call on hold may take it back.
  expect(canRetrieve).toEqual([true, false]);
  al.zuk.retrieveCall('desk1', ref);
  await seconds(1);

  // The second call puts the first on hold.
  al.zuk.createCall('desk1', '5002');
  await seconds(1);
  cy.zuk.takeCall_rcc(cy.ref('RINGING_INCOMING'), 'desk3');
  await seconds(1);
  expect(al.calls()).toEqual(['HELD: al HELD, bo HELD', 'ACTIVE: al ACTIVE, cy ACTIVE']);
  // The first call is held by now, so `ACTIVE` picks out the second one.
  const talk = al.ref('ACTIVE');
  al.zuk.transferCall(talk, ref);
  await seconds(1);
  const transferred = 'ACTIVE: cy ACTIVE, bo ACTIVE';
  expect([al.calls(), bo.calls(), cy.calls()]).toEqual([[], [transferred], [transferred]]);
  // The call with cy lives on and takes bo in, so his leg has a new reference and names the old
  // one as its predecessor.
  expect(bo.only().call.getMyLeg('audio')).toMatchObject({ wuz_prev_call_ref: ref, wuz_cause: ' TRANSFERRED ' });
  expect(bo.only().call).toMatchObject({ 'jeb.cause': 'TRANSFERRED', 'jeb.removedParticipantId': '5000' });

  // Those who were away hear again of what goes on.
  company.session.pipesOf('bo')[0]?.end();
  await seconds(60);
  // Exactly one entry: the call heard of again must not stand beside a leftover of itself.
  expect(bo.calls()).toEqual([transferred]);
  const states: unknown[] = [];
  bo.zuk.getTelephonicState((calls) => states.push(calls));
  await seconds(1);
  expect(states).toEqual([[{ callRef: talk, legs: [{ deviceId: 'desk2', media: 'AUDIO', state: 'ACTIVE' }] }]]);
  cy.zuk.dropMe(talk);
  await seconds(1);
  // With two parties, one leaving ends the call for both, and the server keeps nothing of it.
  expect([bo.calls(), cy.calls(), company.conversations.all.size]).toEqual([[], [], 0]);
});

test('a phone outside, a softphone and the session server have a part in calls too', async () => {
  const company = new Company();
  const [al] = await startColleagues(company, 'al');
  const { calls } = company;
  const rung: string[] = [];
  company.conversations.onDevice('desk1', ({ state }, { callUUID }) => rung.push(`${state} ${callUUID}`));
  // Only al has a client here; the others act directly on the company's calls through `act`.
  calls.act('+4930123456', 'makeCall', { callee: '5000', callUUID: 'U1' });
  await seconds(1);
  calls.act('al', 'redirect', { redirectTo: '5001' });
  calls.act('bo', 'redirectToVoiceMail');
  await seconds(1);
  // The device hears `GONE` under the same `U1` it rang with, although the call itself goes on
  // elsewhere.
  expect([rung, al.calls()]).toEqual([['RINGING_INCOMING U1', 'GONE U1'], []]);
  expect(calls.callsOf('+4930123456')).toMatchObject([
    { participants: [{ phoneNumber: '5999' }], leg: { state: 'ACTIVE' } },
  ]);

  // A conference of three, of whom one is muted and dropped.
  const talk = al.library.conversations.add();
  const party = (userid: string, phone?: string) => ({
    user: { userid },
    type: ['audio'],
    leader: userid === AL,
    phone,
  });
  talk.call.makeCall([party(AL, 'desk1'), party(BO), party(CY)]);
  await seconds(1);
  for (const login of ['al', 'bo', 'cy']) calls.act(login, 'answer');
  await seconds(1);
  // Looks the leg up afresh each time, so a dropped party gives undefined instead of an old leg.
  const legOf = (login: string) => Object.values(talk.call.legs).find(({ userid }) => userid?.startsWith(login));
  talk.call.modifyLeg('mute', [legOf('bo')?.id ?? '']);
  talk.call.modifyLeg('drop', [legOf('cy')?.id ?? '']);
  // No legs are named, as recording concerns the whole call.
  talk.call.modifyLeg('record_start');
  await seconds(1);
  expect([legOf('bo')?.isMuted(), legOf('cy'), talk.call.confRecordingOnGoing]).toEqual([true, undefined, true]);
  expect([talk.amILeader(), talk.getNumberOfMembers()]).toEqual([true, 2]);
  const errors: unknown[] = [];
  talk.call.subscribe(undefined, 'onError', (id, { leglist }) => errors.push([id, leglist]));
  // No leg has this id, so the request comes back as an error that carries the list it was given.
  talk.call.modifyLeg('drop', ['999']);
  await seconds(1);
  calls.act('bo', 'dropMe');
  await seconds(1);
  expect([errors, al.calls()]).toEqual([[[481, '999']], []]);
});
