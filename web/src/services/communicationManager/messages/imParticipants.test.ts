/*
 * Checks what the servers are asked when people are brought into messages, taken out or made
 * leaders. `start` begins "c1" with a chosen owner and gives "al" a leg in it; `add` puts further
 * legs in, and `asked` runs a step and returns what came of it in short form. That result has the
 * labels of refusals first and the session server's commands after them, whatever their order in
 * time. How long a step lasts matters, as some of the requests go out only after a delay. The test
 * at the computer uses `told` of its own setup instead.
 */
import { expect, test } from 'vitest';
import type { Leg } from '../../../../../dev/server/conversations';
import { Refusal } from '../../../../../dev/server/webServices';
import { startAtComputer } from '../../../../../dev/testing/calling';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCommunicationManager } from '..';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'];

/** A conversation "c1" of the company, in which "al" writes. */
async function start(owner = AL) {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events } = phone;
  const { conversations, session } = company;
  const manager = root.communicationManager as CCommunicationManager;
  const conversation = conversations.begin(owner, 'c1');
  // A leg leads only if it is al's, unless `more` says otherwise. The second that passes lets the
  // client hear of the leg before the test goes on, and the id returned is the one that a "drop"
  // names.
  const add = async (userid: string, type = 'im', more: Partial<Leg> = {}) => {
    const leg = { type, userid, creator: userid, state: 'ACTIVE', isLeader: userid === AL, ...more } as const;
    const added = conversations.change(() => conversations.addLeg(conversation, leg));
    await seconds(1);
    return added.id;
  };
  // This leg makes al a leader even where somebody else owns the conversation, so
  // `removeParticipant` isn't refused to him.
  await add(AL);
  /** What the servers are asked in a step, and what is refused. */
  const asked = async (step: () => void, duration = 1) => {
    events();
    // The array is emptied in place, because the simulated server goes on writing to the same one.
    session.commands.length = 0;
    step();
    await seconds(duration);
    const errors = events().flatMap(([name, error]) =>
      name === 'onComMg_ErrorOccurred' ? (error as { labelKey: string }).labelKey : [],
    );
    const commands = session.commands.flatMap(({ action, fields }) => {
      if (action === 'control_call') return `${fields['request']} ${fields['leglist']}`;
      if (action === 'send_im') return `write to ${fields['recips']}`;
      if (action === 'conversation_set_privs') return `${fields['privs']} ${fields['buddyid']}`;
      // Four kinds of command are compared. Whatever else the client sends is left out, so that it
      // can't upset the expected lists.
      if (action !== 'send_client_message') return [];
      return `order ${fields['recips']} ${JSON.parse(fields['message'] ?? '').action}`;
    });
    return [...errors, ...commands];
  };
  return { ...phone, manager, conversation, add, asked };
}

test('somebody is brought into the messages', async () => {
  const { manager, add, asked, company } = await start(CY);
  await add(BO);
  // 0.4 seconds is less than the 500 ms for which the service waits after calling an owner back.
  // So the order to him is seen alone, and what follows it falls into the next step.
  const bringIn = (userid: string, callId = 'c1') => asked(() => manager.addIMParticipant(callId, userid, 'r'), 0.4);
  company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  expect(await bringIn(CY, 'c7')).toEqual(['ASSOCIATED_CONVERSATION_NOT_FOUND']);
  expect(await bringIn('fred@x.org')).toEqual(['ACTION_FORBIDDEN_WITH_FEDERATED_USER']);
  // Neither a meeting's address nor a bare number passes the check in `#add`, though both get past
  // the checks on the conversation and the domain.
  for (const userid of ['g1@meet.temp', '0301234567']) {
    expect(await bringIn(userid), userid).toEqual(['PARTICIPANT_NO_IM_CAPABILITIES']);
  }
  company.people.hire('di');
  expect(await bringIn('di@example.com')).toEqual([`write to ${BO}`, `write to di@example.com;${BO}`]);
  // The owner has left, and his client lets nothing in any more.
  expect(await bringIn(CY)).toEqual([`order ${CY} ownerIsRequestedToBeBack`]);
  // The empty step just lets another second pass, in which the wait for the owner ends and the
  // messages go out to him.
  expect((await asked(() => {})).at(-1)).toBe(`write to ${CY};${BO}`);
});

test('nobody joins those who write to another company', async () => {
  const { manager, add, asked, company, root } = await start();
  company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  root.participantManager.createFavourite({ userid: 'fred@x.org', type: 'FEDERATED_USER' }, 'r1');
  await seconds(3);
  await add('fred@x.org');
  const bringIn = () => asked(() => manager.addIMParticipant('c1', BO, 'r'));
  // al and fred are the two members, and fred is with the other company, so even a colleague is
  // refused.
  expect(await bringIn()).toEqual(['ACTION_FORBIDDEN_WITH_FEDERATED_USER']);
  await add(CY);
  // With cy there are three members. The rule holds for exactly two, so bo now comes in.
  expect(await bringIn()).toContain(`write to ${BO};fred@x.org`);
});

test('a leader takes people out of a communication', async () => {
  const { manager, add, asked } = await start(CY);
  const takeOut = (userid: string, callId = 'c1') => asked(() => manager.removeParticipant(callId, userid, 'r'));
  // An unknown communication is refused with the same label as a user who doesn't lead.
  expect(await takeOut(BO, 'c7')).toEqual(['REMOVE_PARTICIPANT_NOT_ALLOWED']);
  expect(await takeOut(BO)).toEqual([]);
  await add(CY);
  const audio = await add(CY, 'audio');
  // cy owns the conversation, so just his audio leg is dropped. His leg for messages stays.
  expect(await takeOut(CY)).toEqual([`drop ${audio}`]);
  await add(BO, 'appshare_viewer');
  // For a viewer nothing is dropped from here: his own client gets the order.
  expect(await takeOut(BO)).toEqual([`order ${BO} dropParticipant`]);
});

test('the exchange drops whoever a leader takes out of a call', async () => {
  const { manager, asked, company, add, conversation } = await start();
  const takeOut = (userid: string) => asked(() => manager.removeParticipant('c1', userid, 'r'));
  company.conversations.change(() => company.calls.open(conversation));
  for (const userid of [AL, BO, CY, '0301234567']) await add(userid, 'audio');
  const messages = await add(BO);
  const talking = () => conversation.of('audio').map(({ userid }) => userid);
  // bo has two legs. The session server is asked to drop the one for messages, while the exchange
  // ends the audio, as the next check shows.
  expect(await takeOut(BO)).toEqual([`drop ${messages}`]);
  expect(talking()).toEqual([AL, CY, '0301234567']);
  // Its answer gets lost. The exchange is asked again, and refuses what it has done.
  const loseNoMore = company.loseAnswers(({ body }) => body.includes('dropParticipantRequest'));
  expect(await asked(() => manager.removeParticipant('c1', '0301234567', 'r'), 4)).toEqual([]);
  loseNoMore();
  // Answers arrive again, but the number has no audio leg any more, so the late refusal isn't told
  // to the host.
  expect(await asked(() => {}, 2)).toEqual([]);
  expect(talking()).toEqual([AL, CY]);

  company.web.soap('ZukTelephony', 'dropParticipant', () => new Refusal('ERROR_SERVICE', 'Busy'));
  // cy is still talking when the exchange refuses, so this time the host hears of it.
  expect(await takeOut(CY)).toEqual(['GLOBAL_ZUK_ERROR']);
});

test('where the computer holds a conference together the exchange complains without need', async () => {
  const { manager, company, told } = await startAtComputer();
  company.calls.act('al', 'makeCall', { deviceId: '5000', callee: '5001' });
  await seconds(1);
  company.calls.act('bo', 'answer');
  await seconds(1);
  const [callId = ''] = Object.keys(manager.conversationContexts);
  const refuse = (comment: string) =>
    company.web.soap('ZukTelephony', 'dropParticipant', () => new Refusal('ERROR_SERVICE', comment));
  const takeOut = () => told(() => manager.removeParticipant(callId, BO, 'r'));
  refuse('Busy');
  // bo is still in the call after this refusal, so in the next attempt the text alone makes the
  // difference.
  expect((await takeOut()).at(-1)).toBe('ErrorOccurred r GLOBAL_ZUK_ERROR');
  refuse('Invalid status from KVS : 22/ERROR - IncorrectParameter');
  // The request to the exchange is the last entry: no error follows it.
  expect((await takeOut()).at(-1)).toContain('exchange dropParticipant');
});

test('in a conference on the bridge all that somebody has there goes at once', async () => {
  const { manager, asked, company, add, conversation } = await start();
  company.conversations.change(() => Object.assign(conversation.pairs, { bix_conference: 'true' }));
  const legs = [await add(BO, 'audio'), await add(BO)];
  // Both legs go in one command, joined by a semicolon, in the order in which they were added.
  expect(await asked(() => manager.removeParticipant('c1', BO))).toEqual([`drop ${legs.join(';')}`]);
});

test('somebody becomes a leader once he is in the messages', async () => {
  const { manager, asked, add } = await start();
  const promote = (userIdToPromote: string, sessionId = 'c1') =>
    asked(() => manager.promoteToLeader({ sessionId, userIdToPromote }, 'r'));
  // An empty user id counts as a missing parameter, although the session id is given.
  expect(await promote('')).toEqual(['MISSING_SESSIONID_PARAMETER']);
  expect(await promote(BO, 'c7')).toEqual(['WRONG_CALLID_PARAMETER']);
  expect(await promote(BO)).toEqual(['PROMOTE_TO_LEADER_FORBIDDEN']);
  await add(BO, 'audio');
  await add('0301234567', 'audio');
  // The step lasts a second and the promotion waits 900 ms, so both commands fall into it.
  expect(await promote(BO)).toEqual([`write to ${BO}`, `leader ${BO}`]);
  // The number is brought in first and refused 900 ms later. The label stands in front because
  // `asked` lists refusals before commands.
  expect(await promote('0301234567')).toEqual(['PROMOTE_TO_LEADER_FORBIDDEN', `write to ${BO}`]);
});
