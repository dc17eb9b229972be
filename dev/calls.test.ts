/*
 * Turns the events that a phone's host gets into short text lines and compares whole lists of them
 * with written-out ones. `heard` empties the event list of each given phone, runs one step, waits
 * a second and returns one list per phone, in the order of its arguments, with `inShort` making
 * the lines. A step acts either through a phone's own manager or from another side through
 * `company.calls.act` or the cellular line. The steps of a test build on each other: ids such as
 * conv-1 and sip1, and the state of the call, carry over, so moving or dropping a step changes
 * what later ones hear.
 */
import { expect, test } from 'vitest';
import type { CCommunicationManager } from '../web/src/services/communicationManager';
import { Company } from './server/company';
import { startCalling } from './testing/calling';
import { type SignedIn, seconds, startSignedIn } from './testing/middleware';

/*
 * What hosts hear of calls, in the exact order: they build their screens on that order. Each event is a line here, with its
 * communication, whom it is about, and how things stand then.
 */

interface Party {
  /**
   * A line names a party by its userid; the phone number counts only if the userid is missing or
   * empty.
   */
  readonly userid?: string;
  readonly phoneNumber?: string;
}

/**
 * The order is a ranking: the first of these members that an event carries gives the party in its
 * line, and the others are ignored.
 */
const PARTIES = ['newParticipantInfo', 'removedParticipant', 'participant', 'remotePartyInfo', 'callerInfo'];
/**
 * Flags that are true but not listed here come out as undefined and are dropped from the line. The
 * words follow the order of the keys in the event, not the order here, which is why a line can
 * read "held audio answered".
 */
const STATUS = { imLeg: 'im', audioLeg: 'audio', isAudioAnswered: 'answered', onHold: 'held' };

/**
 * Looks only at the first argument of an event, which must not be null or undefined, as its
 * members are read without a check. Members that are missing or falsy leave no gap in the line.
 */
function inShort([name, data]: [name: string, ...data: unknown[]]): string {
  const info = data as Readonly<Record<string, unknown>>;
  const { userid, phoneNumber }: Party = PARTIES.map((member) => info[member]).find(Boolean) ?? {};
  // Gives the keys whose value is strictly `true`: `{ audio: true, im: false }` becomes
  // `['audio']`. `Object(record)` makes an empty object of a missing record, so that an event
  // without one adds nothing.
  const trueOnes = (record: unknown) => Object.entries(Object(record)).flatMap(([key, is]) => (is === true ? key : []));
  const status = trueOnes(info['statusInformation']).map((key) => STATUS[key as keyof typeof STATUS]);
  const { callId, sipSessionId, gsmId, callState, deviceUsed, mediasStatus, nbParticipantsLess } = info;
  const who = (userid || phoneNumber)?.replace('@example.com', '');
  // Stays falsy without a device, so that the filter below removes it and no "on undefined" gets
  // into the line.
  const where = deviceUsed && `on ${deviceUsed}`;
  // The slice cuts the eight characters of the prefix `onComMg_`. The order of the parts is fixed,
  // so an event with a session, a party and a state reads "callMediaOpened conv-1 sip1 bo
  // Conversation on 65000". A session of -1 is truthy and stays visible, while a
  // `nbParticipantsLess` of 0 vanishes like a missing one. Of `gsmId` a line shows only that there
  // is one.
  return [name.slice(8), callId, sipSessionId, gsmId && 'cellular', who, callState, where, nbParticipantsLess]
    .concat(trueOnes(mediasStatus), status, Object(info['imDatas']).message)
    .filter(Boolean)
    .join(' ');
}

/** Runs a step, and gives what each host hears of it. */
async function heard(step: () => unknown, ...phones: SignedIn[]): Promise<string[][]> {
  // Reading the events also removes them, so whatever came before the step can't slip into its
  // result.
  for (const phone of phones) phone.events();
  // A promise that the step returns isn't awaited. All that the step is to show must arrive within
  // the second that follows.
  step();
  await seconds(1);
  return phones.map((phone) => phone.events().map(inShort));
}

test('the user is called on his phone, and answers there', async () => {
  const phone = await startCalling();
  const { company, manager } = phone;
  const call = () => company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  // While it rings, both parties have "audio" but not yet "answered". The conversation is
  // announced first, then sip1 is linked to it, and only after that does the invitation come, with
  // both ids.
  expect(await heard(call, phone)).toEqual([
    [
      'newCommunication conv-1',
      'addParticipant conv-1 bo',
      'addParticipant conv-1 al',
      'communicationInformations conv-1',
      'participantStatus conv-1 bo audio',
      'participantStatus conv-1 al audio',
      'localParticipantCapabilities conv-1',
      // The capabilities come again once it is known who calls.
      'localParticipantCapabilities conv-1',
      'sipCallIdLinkage conv-1 sip1',
      'audioMediaInvitation conv-1 sip1 bo',
      'updateMedia conv-1 audio',
    ],
  ]);
  // The two ids are those of the invitation above. The invitation is closed twice, once under
  // conv-1 and once under sip1.
  expect(await heard(() => manager.takeCall({ callId: 'conv-1', sipSessionId: 'sip1' }), phone)).toEqual([
    [
      'closeInvitation conv-1',
      'participantStatus conv-1 bo audio answered',
      'participantStatus conv-1 al audio answered',
      'callMediaOpened conv-1 sip1 bo Conversation on 65000',
      'updateMedia conv-1 audio',
      'localParticipantCapabilities conv-1',
      'closeInvitation sip1',
      'updateMedia conv-1 audio',
      'sipSessionConnected conv-1 sip1 audio',
      'localParticipantCapabilities conv-1',
    ],
  ]);
  // "held" marks the one who put the call on hold, here al; bo gets no new status. The media state
  // is told twice, before and after the status.
  expect(await heard(() => manager.holdCall({ callId: 'conv-1' }), phone)).toEqual([
    [
      'updateCallMediaState conv-1 Hold on 65000',
      'participantStatus conv-1 al held audio answered',
      'localParticipantCapabilities conv-1',
      'updateCallMediaState conv-1 Hold on 65000',
    ],
  ]);
  // Taking the call back repeats the three lines that also end the answering, from "updateMedia"
  // to the capabilities, with the new media state told at the start and again at the end.
  expect(await heard(() => manager.retrieveCall({ callId: 'conv-1' }), phone)).toEqual([
    [
      'updateCallMediaState conv-1 Conversation on 65000',
      'participantStatus conv-1 al audio answered',
      'localParticipantCapabilities conv-1',
      'updateMedia conv-1 audio',
      'sipSessionConnected conv-1 sip1 audio',
      'localParticipantCapabilities conv-1',
      'updateCallMediaState conv-1 Conversation on 65000',
    ],
  ]);
  // The conversation id is enough to release the call. The session is unlinked first, seen as -1,
  // so the conversation and sip1 are then closed separately, each under its own id.
  expect(await heard(() => manager.releaseCall('conv-1'), phone)).toEqual([
    [
      'updateMedia conv-1',
      'sipCallIdLinkage conv-1 -1',
      'updateCallMediaState conv-1 Idle',
      'participantStatus conv-1 bo',
      'participantStatus conv-1 al',
      'localParticipantCapabilities conv-1',
      'removeParticipant conv-1 bo',
      'closeCommunication conv-1',
      'closeInvitation conv-1',
      'closeCommunication conv-1',
      'closeInvitation sip1',
      'closeSipSession sip1',
      'closeCommunication sip1',
    ],
  ]);
});

test('he answers on his desk phone', async () => {
  const phone = await startCalling();
  const { company } = phone;
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  // Lets the ringing pass before the next step, as `heard` throws away what has come until then.
  // Without the wait, the lines of the incoming call would mix with those of the answer.
  await seconds(1);
  // The answer comes from desk1 and not from the manager. The opened call therefore carries no
  // session, and names desk1 where the test above has 65000.
  expect(await heard(() => company.calls.act('al', 'answer', { deviceId: 'desk1' }), phone)).toEqual([
    [
      'closeInvitation conv-1',
      'participantStatus conv-1 bo audio answered',
      'participantStatus conv-1 al audio answered',
      'callMediaOpened conv-1 bo Conversation on desk1',
      'updateMedia conv-1 audio',
      'localParticipantCapabilities conv-1',
      'updateCallMediaState conv-1 Conversation on desk1',
    ],
  ]);
  // With no session in the call, there is neither a "sipCallIdLinkage" line nor anything to close
  // under sip1, unlike in the release above.
  expect(await heard(() => company.calls.act('bo', 'dropMe'), phone)).toEqual([
    [
      'updateMedia conv-1',
      'updateCallMediaState conv-1 Idle',
      'participantStatus conv-1 bo',
      'participantStatus conv-1 al',
      'localParticipantCapabilities conv-1',
      'removeParticipant conv-1 bo',
      'closeCommunication conv-1',
      'closeInvitation conv-1',
      'closeCommunication conv-1',
    ],
  ]);
});

test('he calls somebody outside', async () => {
  const phone = await startCalling();
  const { company, manager } = phone;
  const place = () => manager.createAudioCall({ target: 'NUMBER_TO_CALL', numberToCall: '0301234567' }, 'r1');
  // Here the session comes first: dialing is told under sip1 alone, before there is a conversation
  // to link it to. The number called joins as a second participant only after the capabilities of
  // al alone were told.
  expect(await heard(place, phone)).toEqual([
    [
      'sipDialingInProgress sip1',
      'newCommunication conv-1',
      'sipCallIdLinkage conv-1 sip1',
      'addParticipant conv-1 sip1 al',
      'communicationInformations conv-1',
      'participantStatus conv-1 al audio',
      'localParticipantCapabilities conv-1',
      'addParticipant conv-1 sip1 0301234567',
      'callMediaOpened conv-1 sip1 0301234567 Calling on 65000',
      'updateMedia conv-1 audio',
      'participantStatus conv-1 0301234567 audio',
      'localParticipantCapabilities conv-1',
      'updateCallMediaState conv-1 Calling on 65000',
    ],
  ]);
  // Somebody outside has no login, so the number itself says who acts.
  expect(await heard(() => company.calls.act('0301234567', 'answer'), phone)).toEqual([
    [
      'participantStatus conv-1 al audio answered',
      'participantStatus conv-1 0301234567 audio answered',
      'updateCallMediaState conv-1 Conversation on 65000',
      'localParticipantCapabilities conv-1',
      'updateMedia conv-1 audio',
      'sipSessionConnected conv-1 sip1 audio',
      'localParticipantCapabilities conv-1',
    ],
  ]);
});

test('he connects two others with each other', async () => {
  const al = await startCalling();
  const { company, manager, talkTo } = al;
  const bo = await startSignedIn('communicationManager', { company, login: 'bo' });
  // The members are evaluated in order, so the call to cy starts only once the one to bo stands.
  // That makes conv-1 the held call and conv-6 the active one in the lists below.
  const pair = { heldCallId: await talkTo('bo'), activeCallId: await talkTo('cy') };
  // The first list is al's, the second bo's. Al loses both conversations and both sessions, while
  // bo leaves conv-1 and turns up in conv-6, where he talks with cy. Bo is added to conv-6 before
  // al's part in it ends.
  expect(await heard(() => manager.transferCall(pair), al, bo)).toEqual([
    [
      'updateMedia conv-1',
      'sipCallIdLinkage conv-1 -1',
      'updateCallMediaState conv-1 Idle',
      'participantStatus conv-1 bo',
      'participantStatus conv-1 al held',
      'localParticipantCapabilities conv-1',
      'removeParticipant conv-1 bo',
      'closeCommunication conv-1',
      'closeInvitation conv-1',
      'closeCommunication conv-1',
      'addParticipant conv-6 sip2 bo',
      'updateMedia conv-6',
      'sipCallIdLinkage conv-6 -1',
      'updateCallMediaState conv-6 Idle',
      'participantStatus conv-6 al',
      'participantStatus conv-6 bo audio answered',
      'localParticipantCapabilities conv-6',
      'closeCommunication conv-6 2',
      'closeInvitation conv-6',
      'closeCommunication conv-6',
      'closeInvitation sip1',
      'closeSipSession sip1',
      'closeCommunication sip1',
      'closeInvitation sip2',
      'closeSipSession sip2',
      'closeCommunication sip2',
    ],
    [
      'updateMedia conv-1',
      'updateCallMediaState conv-1 Idle',
      'participantStatus conv-1 bo',
      'participantStatus conv-1 al held',
      'localParticipantCapabilities conv-1',
      'closeCommunication conv-1 1',
      'removeParticipant conv-1 al',
      'closeInvitation conv-1',
      'closeCommunication conv-1',
      'newCommunication conv-6',
      'addParticipant conv-6 cy',
      'addParticipant conv-6 bo',
      'communicationInformations conv-6',
      'callMediaOpened conv-6 cy Conversation on desk2',
      'updateMedia conv-6 audio',
      'participantStatus conv-6 cy audio answered',
      'participantStatus conv-6 bo audio answered',
      'localParticipantCapabilities conv-6',
      'localParticipantCapabilities conv-6',
    ],
  ]);
});

test('his cellular line brings a call of the company, and then one of his own', async () => {
  const company = new Company();
  // The mobile must be among al's devices before he signs in here; its id is the one with which he
  // answers further down.
  company.people.hire('al').devices.push({ type: 'MOBILE', id: 'mobile1', label: '', subType: '' });
  const phone = await startSignedIn('communicationManager', { company });
  // Plays the phone's own cellular line, which reports through the native interface and not
  // through the company.
  const cellular = (state: 'incoming' | 'connected' | 'disconnected') =>
    phone.root.nativeInterface.dispatch('onNativeInterface_GSMEvent', [{ state, number: '5001' }]);
  company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  // As conv-1 is ringing already, the cellular call is taken for that one: the invitation has the
  // conversation id and names bo, not the number.
  expect(await heard(() => cellular('incoming'), phone)).toEqual([
    ['audioMediaInvitation conv-1 cellular bo', 'updateMedia conv-1 audio'],
  ]);
  // Two sides report the same answer, the cellular line and then the company with the device
  // mobile1. Both belong to one step, so their lines make up one list.
  const answer = () => {
    cellular('connected');
    company.calls.act('al', 'answer', { deviceId: 'mobile1' });
  };
  expect(await heard(answer, phone)).toEqual([
    [
      'closeInvitation conv-1 cellular',
      'participantStatus conv-1 bo audio answered',
      'participantStatus conv-1 al audio answered',
      'callMediaOpened conv-1 cellular bo Conversation on mobile1',
      'updateMedia conv-1 audio',
      'localParticipantCapabilities conv-1',
    ],
  ]);
  // Both sides have to end before the second cellular call, or it would meet conv-1 again. The
  // lines of this ending are thrown away by the next `heard`.
  company.calls.act('bo', 'dropMe');
  cellular('disconnected');
  await seconds(1);
  // Without a call of the company there is no conversation id, and the caller is still the bare
  // number. Once connected, the same call names bo.
  expect(await heard(() => cellular('incoming'), phone)).toEqual([['audioMediaInvitation cellular 5001']]);
  expect(await heard(() => cellular('connected'), phone)).toEqual([
    [
      'addParticipant cellular bo',
      'addParticipant cellular al',
      'closeInvitation cellular',
      'callMediaOpened cellular bo Conversation',
    ],
  ]);
  expect(await heard(() => cellular('disconnected'), phone)).toEqual([
    ['closeInvitation cellular', 'closeCommunication cellular'],
  ]);
});

test('the connection breaks during a call, and comes back', async () => {
  const phone = await startCalling();
  const { company, talkTo } = phone;
  await talkTo('bo');
  // The company becomes unreachable before the pipe is cut, so that the phone finds no server when
  // it tries to connect again.
  const breakOff = () => {
    company.reachable = false;
    company.session.pipe?.cut();
  };
  // The break itself is no event for the communication manager's host: one empty list for one
  // phone.
  expect(await heard(breakOff, phone)).toEqual([[]]);
  // The hold gets through during the break, but only as a media state. Who holds is told only when
  // the connection is back.
  expect(await heard(() => company.calls.act('bo', 'hold'), phone)).toEqual([
    ['updateCallMediaState conv-1 Hold on 65000'],
  ]);
  company.reachable = true;
  // Gives the phone time to connect again. No `heard` is needed around it, since the last one has
  // emptied the list.
  await seconds(60);
  expect(phone.events().map(inShort)).toEqual([
    'updateCallMediaState conv-1 Hold on 65000',
    'participantStatus conv-1 bo held audio answered',
    'localParticipantCapabilities conv-1',
    'offlineImCount',
  ]);
});

test('two write to each other', async () => {
  const al = await startSignedIn('communicationManager');
  const bo = await startSignedIn('communicationManager', { company: al.company, login: 'bo' });
  // Destructuring an array may yield undefined for the type checker, hence the `?.` below. A
  // missing manager would make a step do nothing and its expectation fail.
  const [mine, his] = [al, bo].map(({ root }) => root.communicationManager as CCommunicationManager);
  // The caller picks the id c1. Bo hears nothing yet: the conversation reaches him with the first
  // message.
  expect(await heard(() => mine?.openIMSession('bo@example.com', 'c1', 'r1'), al, bo)).toEqual([
    [
      'newCommunication c1',
      'updateMedia c1 im',
      'localParticipantCapabilities c1',
      'addParticipant c1 bo',
      'addParticipant c1 al',
      'IMSessionCreated c1',
      'communicationInformations c1',
      'participantStatus c1 al im',
      'localParticipantCapabilities c1',
    ],
    [],
  ]);
  // Bo gets the whole conversation, its participants and media before the message itself. Al hears
  // his own message too, followed by its sending status.
  expect(await heard(() => mine?.sendIM({ sessionId: 'c1', message: 'Hello' }), al, bo)).toEqual([
    ['IM c1 Hello', 'IMSendingStatusOfListParticipants c1', 'participantStatus c1 bo im'],
    [
      'newCommunication c1',
      'addParticipant c1 al',
      'addParticipant c1 bo',
      'communicationInformations c1',
      'updateMedia c1 im',
      'participantStatus c1 al im',
      'participantStatus c1 bo im',
      'localParticipantCapabilities c1',
      'IM c1 Hello',
      'localParticipantCapabilities c1',
    ],
  ]);
  expect(await heard(() => his?.sendIM({ sessionId: 'c1', message: 'Hi' }), al, bo)).toEqual([
    ['IM c1 Hi'],
    ['IM c1 Hi', 'IMSendingStatusOfListParticipants c1'],
  ]);
  // Leaving closes the conversation for al alone. Bo only sees him go and hears no
  // "closeCommunication", so c1 lives on with him.
  expect(await heard(() => mine?.closeIMSession('c1'), al, bo)).toEqual([
    ['updateMedia c1', 'participantStatus c1 al', 'localParticipantCapabilities c1', 'closeCommunication c1 1'],
    ['participantStatus c1 al', 'removeParticipant c1 al'],
  ]);
});

// Each row holds the method that ends the conversation, then the lines expected from it, which the
// test collects in `told`.
test.each<['closeIMSession' | 'releaseCall', ...string[]]>([
  ['closeIMSession', 'updateMedia c1', 'closeCommunication c1 1'],
  ['releaseCall', 'updateCallMediaState c1 Idle', 'closeCommunication c1'],
])('%s: he ends messages that he had left before his phone started, and comes back', async (end, ...told) => {
  const al = await startSignedIn('communicationManager');
  const { company } = al;
  await startSignedIn({ company, login: 'bo' });
  const mine = al.root.communicationManager as CCommunicationManager;
  // Here `heard` serves only to run a step and wait a second; its result isn't used.
  await heard(() => mine.openIMSession('bo@example.com', 'c1', 'r1'));
  await heard(() => mine.sendIM({ sessionId: 'c1', message: 'Hello' }));
  await heard(() => mine.closeIMSession('c1'));
  al.root.connectManager.logout();
  await seconds(1);
  // A fresh start for the same user at the same company: this phone has not opened c1 itself,
  // while bo is still in it.
  const started = await startSignedIn('communicationManager', { company });
  const manager = started.root.communicationManager as CCommunicationManager;
  expect(await heard(() => manager[end]('c1'), started)).toEqual([told]);
  // Compared with a first opening, there is one line more, "participantStatus c1 bo im", because
  // bo never left the conversation.
  expect(await heard(() => manager.openIMSession('bo@example.com', 'c1', 'r2'), started)).toEqual([
    [
      'newCommunication c1',
      'updateMedia c1 im',
      'localParticipantCapabilities c1',
      'addParticipant c1 bo',
      'participantStatus c1 bo im',
      'addParticipant c1 al',
      'IMSessionCreated c1',
      'communicationInformations c1',
      'participantStatus c1 al im',
      'localParticipantCapabilities c1',
    ],
  ]);
});

test.each(['8.1', '7.3'])('a call ends in which they go on writing, at a server of the API %s', async (api) => {
  const phone = await startCalling({ company: new Company({ api }) });
  const callId = await phone.talkTo('bo');
  await heard(() => phone.manager.sendIM({ sessionId: callId, message: 'Lunch?' }));
  // The messages keep the conversation alive: the media shrink to "im" and bo is removed, but no
  // "closeCommunication" follows. Both API versions must give the same list.
  expect(await heard(() => phone.company.calls.act('bo', 'dropMe'), phone)).toEqual([
    [
      'updateMedia conv-1 im',
      'sipCallIdLinkage conv-1 -1',
      'updateCallMediaState conv-1 Idle',
      'participantStatus conv-1 bo',
      'participantStatus conv-1 al im',
      'localParticipantCapabilities conv-1',
      'removeParticipant conv-1 bo',
    ],
  ]);
});
