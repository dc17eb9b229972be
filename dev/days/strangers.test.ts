/*
 * Plays the same seeded day twice against a new company, first on a phone that has looked
 * everybody up beforehand, then on one whose look-ups take a second. `followPeople` turns the
 * events of each phone into a text of people and rights per communication, and the day is good if
 * both texts are equal. This only works while both runs draw the same random numbers in the same
 * order, so nothing that depends on the phone's knowledge may draw from the dice of the deeds.
 */
import { vi } from 'vitest';
import { getNickname } from '../../web/src/services/identity';
import type { ParticipantJson } from '../../web/src/services/participantManager';
import { Company } from '../server/company';
import { type Calling, startCalling } from '../testing/calling';
import { seconds } from '../testing/middleware';
import { type Deed, diary, dice, testDays } from './weather';

/**
 * The same day on two phones: one knows everybody, and the other one looks up whomever it meets, which takes a second. In
 * the end both have to show the same people under the same names, and to let the user do the same.
 *
 *     CHAOS=1-400 npx vitest run dev/days/strangers.test.ts
 */
/** A stranger calls, and the user calls, is called and written to, and hands a call on, before anybody has been looked up. */
const KNOWN = [8, 19];

const COLLEAGUES = ['bo', 'cy', 'dee'];
const STRANGER = '0891234567';

/**
 * One shape for the data of different events, hence all optional: each event is read for whatever
 * it brings.
 */
interface Told {
  readonly callId?: string;
  readonly newParticipantInfo?: ParticipantJson;
  readonly removedParticipant?: ParticipantJson;
  readonly participant?: ParticipantJson;
  readonly capabilities?: Readonly<Record<string, boolean>>;
}

/** Gives what the host shows of each communication: who is in it, and what the user can do there. */
function followPeople({ onEvent }: Calling): () => string {
  // Kept by person and not by communication, so a name that arrives late also replaces the earlier
  // one wherever that person is shown.
  const names = new Map<string, string | undefined>();
  const members = new Map<string, Set<string>>();
  const rights = new Map<string, string[]>();
  // An empty `userid` falls back to the number too, which is how a stranger without an account
  // gets a key.
  const idOf = ({ userid, phoneNumber = '' }: ParticipantJson) => userid || phoneNumber;
  onEvent(({ name, data: [told] }) => {
    const {
      callId,
      newParticipantInfo: added,
      removedParticipant: removed,
      participant,
      capabilities = {},
    } = told as Told;
    // Comes before the check of `callId`, because names may also be told by events that belong to
    // no communication.
    for (const party of [added ?? [], participant ?? []].flat()) names.set(idOf(party), getNickname(party));
    if (!callId) return;
    if (name === 'onComMg_newCommunication') members.set(callId, new Set());
    if (added) members.get(callId)?.add(idOf(added));
    if (removed) members.get(callId)?.delete(idOf(removed));
    // The rights stay behind in their map, which does no harm to the result: only communications
    // in `members` are shown.
    if (name === 'onComMg_closeCommunication') members.delete(callId);
    if (name !== 'onComMg_localParticipantCapabilities') return;
    rights.set(
      callId,
      Object.keys(capabilities).filter((right) => capabilities[right]),
    );
  });
  return () => {
    const shown = Array.from(members, ([callId, ids]) => {
      const people = [...ids].map((id) => `${id} "${names.get(id)}"`);
      return `${people.sort().join()}: ${rights.get(callId)?.join()}`;
    });
    // People and communications are sorted and call ids left out, so the order in which things
    // became known makes no difference. Rights keep the order in which they were told.
    return shown.sort().join('\n');
  };
}

async function live(seed: number, knowsEverybody: boolean, note: (text: string) => void): Promise<string> {
  const { chance, pick, upTo, happen } = dice(seed);
  const company = new Company();
  const { calls, conversations, people } = company;
  people.hire('dee');
  const network = company.network();
  const { handle } = network;
  // Pieces written to an open reply come 50 ms late in both runs. Look-ups reach the server after
  // 1000 ms on the phone that knows nobody, and without added delay on the other.
  network.handle = (request, reply) => {
    const isLookUp = /getContactProfile|PhoneNumberRequest/.test(request.body);
    // The softphone rings before the server tells who calls.
    const write = (piece: string | Uint8Array) => void setTimeout(() => reply.write(piece), 50);
    setTimeout(() => handle.call(network, request, { ...reply, write }), isLookUp && !knowsEverybody ? 1000 : 0);
  };
  const phone = await startCalling({ company, network }, 'participantManager');
  const { manager, root, softphone } = phone;
  // The phone may draw more or fewer numbers depending on what it has to look up. With a sequence
  // of its own that can't shift the deeds, which have to be the same in both runs.
  vi.spyOn(Math, 'random').mockImplementation(dice(-seed).random);
  const begin = softphone.begin.bind(softphone);
  // Only the stranger's calls carry a display name. A colleague's call comes without one, so his
  // name has to be found by other means.
  softphone.begin = (session) =>
    begin({ ...session, participant: session.party === STRANGER ? { displayName: 'Zoe' } : {} });
  const shown = followPeople(phone);
  const userIds = COLLEAGUES.map((login) => people.userIdOf(login));
  if (knowsEverybody) for (const id of [...userIds, STRANGER]) root.participantManager.party(id);
  // Passes on both phones, so that the deeds begin equally late in each run.
  await seconds(5);
  note(`on a phone that knows ${knowsEverybody ? 'everybody' : 'nobody'}`);

  const act = (login: string, action: string, args = {}) => {
    note(`  ${[login, action, ...Object.values(args)].join(' ')}`);
    calls.act(login, action, args);
  };
  const colleague = () => people.hire(pick(...COLLEAGUES));
  const callUser = () => {
    const { loginName, devices } = colleague();
    act(loginName, 'makeCall', { deviceId: devices[0]?.id, callee: '5000' });
  };
  const handOn = () => act(colleague().loginName, 'blindTransfer', { transferTo: colleague().officePhone });
  const write = () =>
    conversations.change(() => {
      const creator = pick(...userIds);
      const messages = conversations.begin(creator);
      for (const userid of [creator, people.userIdOf('al')]) {
        conversations.addLeg(messages, { type: 'im', userid, creator, state: 'ACTIVE', isLeader: true });
      }
    });
  const others: Deed[] = [
    [3, 'a colleague calls', callUser],
    [2, 'a stranger calls', () => act(STRANGER, 'makeCall', { callee: '5000' })],
    [4, 'a colleague', () => act(colleague().loginName, pick('answer', 'answer', 'dropMe'))],
    [2, 'a colleague hands on', handOn],
    [2, 'a colleague writes', write],
  ];
  const phoneOf = (participant: ParticipantJson) => ({ target: 'PART_MAIN_PHONE', participant });
  const callFound = () => manager.createAudioCall(phoneOf({ type: 'NOT_PARTICIPANT', login: colleague().loginName }));
  const handOnCall = () => {
    const isTalking = (id: string) =>
      conversations.all.get(id)?.legOf(people.userIdOf('al'), 'audio')?.state === 'ACTIVE';
    const callId = [...conversations.all.keys()].find(isTalking);
    // The colleague is drawn only when a call is found. If al were talking on just one of the two
    // phones, the dice would part here and the rest of the days would differ, which is one reason
    // for the longer wait after his own deeds.
    if (callId) manager.blindTransfer({ callId, transferTo: phoneOf({ userid: pick(...userIds) }) });
  };
  const own: Deed[] = [
    [2, 'al calls somebody from the search', callFound],
    [2, 'al hands on', handOnCall],
    [4, 'al', () => act('al', pick('answer', 'answer', 'answer', 'dropMe'))],
  ];
  // Starts between 3 and 15 and counts down by one: 3 + 4.2 gives eight deeds, the last at 0.2.
  for (let count = 3 + upTo(12); count > 0; count--) {
    const isOwn = chance(0.5);
    happen(isOwn ? own : others, note);
    // What the user asks for may have to wait until somebody has been looked up.
    await seconds(upTo(0.1, 1, 5) + (isOwn ? 4 : 0));
  }
  // Leaves look-ups still under way time to finish, since only the final state is compared.
  await seconds(60);
  return shown();
}

// The phone that knows everybody sets the expectation. Both runs write to one diary, so a failure
// shows the two stories one after the other.
testDays('day %i ends as if everybody had been known', KNOWN, async (seed) => {
  const { note, story } = diary();
  const expected = await live(seed, true, note);
  const shown = await live(seed, false, note);
  return { problems: shown === expected ? [] : [`${shown}\n\nand not\n\n${expected}`], story: story() };
});
