/*
 * Checks what the host hears when people come into a communication, leave it or write messages.
 * The tests put legs into a simulated company's conversation and then compare the events that come
 * out of the communication manager. Each look at the events empties them, so a look whose result
 * isn't used is there to drop what came before. Their order matters in most checks, because the
 * host has to know a communication before it hears who is in it.
 */
import { expect, test } from 'vitest';
import { type StartOptions, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CUser } from '../../../infrastructure/model/contacts';
import type { CCommunicationManager } from '..';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'];

/** What the host hears of who is in a communication, and of messages. */
const HEARD = ['newCommunication', 'addParticipant', 'removeParticipant', 'IMSessionCreated', 'IM'];

/** "al" in the conversation "c1" of the company, into which legs come. */
async function start(options: StartOptions = {}) {
  const phone = await startSignedIn('communicationManager', options);
  const { company, root, events } = phone;
  const { conversations } = company;
  const manager = root.communicationManager as CCommunicationManager;
  const conversation = conversations.begin(AL, 'c1');
  // Adds a leg and gives back a function that ends this same leg, so that a test can let one
  // medium of a person go and keep another.
  const add = async (userid: string, type = 'audio', pairs: Record<string, string> = {}) => {
    const leg = { type, userid, creator: AL, state: 'ACTIVE', pairs } as const;
    const added = conversations.change(() => conversations.addLeg(conversation, leg));
    // The events come a little after the change of the leg, so the time has to move on before a
    // test looks.
    await seconds(1);
    return async () => {
      conversations.change(() => {
        added.state = 'GONE';
      });
      await seconds(1);
    };
  };
  /** What the host has heard since the last look: the events' names and what they bring. */
  const heard = () =>
    events().flatMap(([name, info]) => {
      const short = name.replace('onComMg_', '');
      // Other events, such as those about media and capabilities, are dropped here, so tests that
      // need them read the events directly.
      return HEARD.includes(short) ? [[short, info as Record<string, Record<string, unknown>>] as const] : [];
    });
  /** What the host has heard since the last look, with only the user ids of the people. */
  const people = () =>
    heard().map(([name, { newParticipantInfo, removedParticipant }]) =>
      [name, (newParticipantInfo ?? removedParticipant)?.['userid']].join(' ').trim(),
    );
  // What signing in and beginning the conversation have brought is of no interest to the tests.
  heard();
  return { ...phone, manager, conversation, add, heard, people, context: () => manager.getConversationContext('c1') };
}

// A person counts by membership and not by leg: bo's second leg brings no second event, and the
// end of his first one no removal, as he still has the messages. Only cy, whose single leg ends,
// is removed and then announced again.
test('the first who comes brings the communication, and whoever leaves can come again', async () => {
  const { add, people, context } = await start();
  await add(AL);
  const leave = await add(BO);
  await add(BO, 'im');
  await leave();
  expect(people()).toEqual(['newCommunication', `addParticipant ${AL}`, `addParticipant ${BO}`]);
  const goAway = await add(CY);
  await goAway();
  await add(CY);
  expect(people()).toEqual([`addParticipant ${CY}`, `removeParticipant ${CY}`, `addParticipant ${CY}`]);
  // The note of who has been announced holds cy once more, since his removal took him out and his
  // return put him back.
  expect(Object.keys(context()?.eventParticipantAddedAlreadySent ?? {})).toEqual([AL, BO, CY]);
});

// Each row has the user id, what the leg says of him, what the host must be shown and, where it
// matters, the nickname he had before the call. A name that only says the call was forwarded never
// reaches the host: "FWD from 5002" leaves the known "Bo" in place, and where an older call had
// already stored it as the nickname, an empty one is shown.
test.each([
  ['somebody new', BO, {}, { nickname: 'Bo Ek', type: 'PENDING' }],
  ['somebody known', BO, { displayname: 'Boss' }, { nickname: 'Boss', type: 'USER' }, 'Bo'],
  ['whose call was sent on', BO, { displayname: 'FWD from 5002' }, { nickname: 'Bo', type: 'USER' }, 'Bo'],
  ['whom an older call has named so', BO, { displayname: 'FWD from 5002' }, { nickname: '' }, 'FWD from 5002'],
  ['a voice mail', '5999123', { wuz_type: ' SERVICE' }, { type: 'SERVICE', nickname: '' }],
  ['a conference', '59', { wuz_type: ' SERVICE', displayname: 'conferencing' }, { nickname: 'conferencing' }],
  ['who calls himself "true"', '0301234567', { displayname: 'true' }, { nickname: 'true' }],
  ['who hides his name', BO, { private: 'true' }, { userid: BO }],
  ['who hides his number', '0301234567', { 'jeb.anonymous': 'true' }, { phoneNumber: '0301234567' }],
])('the host hears whom it is shown in a call: %s', async (_name, userid, pairs, shown, nickname?: string) => {
  const { add, heard, root } = await start();
  await add(AL);
  // Asking for him and waiting makes him known before the call, which is why these rows expect the
  // type USER where the first one expects PENDING.
  if (nickname) {
    root.participantManager.getParticipant({ userid });
    await seconds(1);
    root.participantManager.updateParticipant({ userid, nickname }, 'userid');
  }
  heard();
  await add(userid, 'audio', pairs);
  // Hiding doesn't take the user id or number out of what the host gets. It is told by this flag
  // alone, and the host has to heed it.
  const isAnonymous = 'private' in pairs || 'jeb.anonymous' in pairs;
  expect(heard()).toMatchObject([['addParticipant', { callId: 'c1', isAnonymous, newParticipantInfo: shown }]]);
});

// The leg calls him "Boss", which would replace the nickname of somebody who is merely known. For
// a favourite the name from the contacts stays.
test('a favourite keeps his name', async () => {
  const { add, heard, root } = await start();
  root.participantManager.createFavourite({ userid: BO, type: 'USER' }, 'r1');
  await seconds(3);
  await add(AL);
  heard();
  await add(BO, 'audio', { displayname: 'Boss' });
  const newParticipantInfo = expect.objectContaining({ isFavourite: true, nickname: 'Bo Ek' });
  expect(heard()).toMatchObject([['addParticipant', { newParticipantInfo }]]);
});

test('a new picture of somebody is shown in the call', async () => {
  const { add, events, manager } = await start();
  await add(AL);
  // He hides his name, so the later update must carry the flag too, or the host would begin to
  // show him when his picture changes.
  await add(BO, 'audio', { private: 'true' });
  events();
  manager.updateAvatar({ userid: BO, avatar: '/photos/new' } as CUser, 'c1');
  const participantInfo = expect.objectContaining({ userid: BO, imgSrc: expect.stringContaining('/photos/new') });
  const info = { callId: 'c1', participantInfo, isAnonymous: true };
  expect(events()).toContainEqual(['onComMg_updateParticipantInfo', info]);
});

test('the owner of a conference who comes back finds everybody there', async () => {
  const { add, people, context, company } = await start();
  const leave = await add(AL, 'im');
  await add(BO, 'im');
  Object.assign(context()?.communicationInformations ?? {}, { owner: AL });
  // The next look covers his leaving as well as his return, so the list below also proves that no
  // removal is told when the owner goes.
  people();
  await leave();
  // Only the requests that his return causes are to be counted.
  company.session.commands.length = 0;
  await add(AL, 'im');
  // The communication begins anew for the host. The others come before the owner, as they are
  // shown while his own arrival is still being handled.
  expect(people()).toEqual(['newCommunication', `addParticipant ${BO}`, `addParticipant ${AL}`]);
  expect(company.session.count('get_document_list')).toBe(1);
});

test.each([
  ['who is new there', undefined, 'newCommunication updateMedia localParticipantCapabilities add IMSessionCreated'],
  ['who talks already', 'audio', 'add IMSessionCreated updateMedia localParticipantCapabilities'],
])('the phone hears that messages are open when the user is in them: %s', async (_name, type, expected) => {
  const { add, manager, events, context } = await start();
  if (type) await add(AL, type);
  else manager.library.conversations.add('c1');
  // On a phone this event has to wait: the user has no leg for messages yet, and the request id is
  // kept until he gets one.
  manager.send_onComMg_IMSessionCreated('c1', 'r1');
  await add(AL, 'im');
  const told = events() as [string, Record<string, object>][];
  // Somebody's arrival counts whatever its request id, but other events count only if they carry
  // "r1", the id of the request to open the messages.
  const names = told.flatMap(([name, { requestId }]) => {
    if (name === 'onComMg_addParticipant') return 'add';
    return String(requestId) === 'r1' ? name.replace('onComMg_', '') : [];
  });
  expect(names.join(' ')).toBe(expected);
  const capabilities = told.find(([, info]) => info['requestId'] && info['capabilities'])?.[1]['capabilities'];
  // Holding needs audio, so it is possible only in the row where the user talks already.
  expect(capabilities).toMatchObject({ ableToDrop: true, ableToHold: !!type, ableToManageMeetingRecording: false });
  expect(Object.keys(capabilities ?? {})).toHaveLength(22);
  // Nothing may be left waiting, or the next arrival of the user would tell of the messages a
  // second time.
  expect(context()?.IMSessionCreatedEventToBeSent).toBeUndefined();
});

// Nobody has a leg here. Unlike the phone, the web page doesn't wait for the user to join, but it
// too hears of the communication first.
test('a web page hears at once that messages are open', async () => {
  const { manager, heard } = await start({ frontEnd: { zukAccess: 'ui_web_mw', managersToStart: [] } });
  manager.library.conversations.add('c1');
  manager.send_onComMg_IMSessionCreated('c1', 'r1');
  expect(heard()).toEqual([
    ['newCommunication', { callId: 'c1' }],
    ['IMSessionCreated', { callId: 'c1', requestId: 'r1' }],
  ]);
});

test('a message opens the messages, and the log has but its beginning', async () => {
  const { add, manager, events, company, host } = await start();
  await add(AL);
  events();
  for (const text of ['Good morning', 'Hello?']) {
    // The user has only an audio leg, so it is this message from the server that opens the
    // messages.
    company.session.pushTo('al', 'AddIM', 'c1', '', BO, 'Bo Ek', AL, text, false, 1, 'text/plain');
    await seconds(1);
  }
  const im = { callId: 'c1', imDatas: { senderParticipant: { userid: BO }, displayName: 'Bo Ek' } };
  const message = (text: string) => ['onComMg_IM', { ...im, imDatas: { ...im.imDatas, message: text } }];
  const media = ['onComMg_updateMedia', { mediasStatus: { im: true } }];
  const told = events().filter(([name]) => name === 'onComMg_IM' || name === 'onComMg_updateMedia');
  // The medium has to be open before the first message arrives. What comes between the first two
  // events and the last one isn't checked.
  expect([...told.slice(0, 2), told.at(-1)]).toMatchObject([media, message('Good morning'), message('Hello?')]);
  manager.getAllIMs('c1');
  expect(host.log.filter((line) => line.includes('Good '))).not.toEqual([]);
  // Of "Good morning" the log may hold "Good " but not the rest. The messages are fetched again
  // above so that this way of sending them is covered too.
  expect(host.log.filter((line) => line.includes('morning'))).toEqual([]);
});
