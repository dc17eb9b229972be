import { vi } from 'vitest';
import { getNickname } from '../../web/src/services/identity';
import type { ParticipantJson } from '../../web/src/services/participantManager';
import { Company } from '../server/company';
import { type Calling, startCalling } from '../testing/calling';
import { newFolder, seconds } from '../testing/middleware';
import { PhoneClock } from '../testing/phoneClock';
import { RecordingHost } from '../testing/platform';
import { Acquaintances, dialled, type Somebody } from './acquaintances';
import { type Day, type Deed, diary, dice, testDays } from './weather';

/**
 * Days on which people call from any of their phones, move to other desks and pass their numbers on, while the user chooses
 * his favourites and keeps his address book. Nobody may be shown under another's name, and whoever is called back from the
 * history has to be the one who has called.
 *
 *     CHAOS=1-400 npx vitest run dev/days/callers.test.ts
 */
/**
 * Days on which a colleague was once called back on his mobile though he had called from his desk, and on which others rang under
 * the name of whoever had their number before.
 */
const KNOWN = [9, 20, 25];

/** A call in the history: with whom, and outside the company at which number. */
interface Had {
  readonly who: Somebody;
  readonly number: string | undefined;
}

/** What events tell, as far as it counts here. */
interface Told {
  readonly id?: string;
  readonly callId?: string;
  readonly sipSessionId?: string;
  readonly callerInfo?: ParticipantJson;
  readonly newParticipantInfo?: ParticipantJson;
  readonly removedParticipant?: ParticipantJson;
  readonly participant?: ParticipantJson;
  readonly participants?: readonly ParticipantJson[];
}

const AL = 'al@example.com';
/** Seconds after which the address book is asked again for somebody. */
const LIFETIME = 600;

const keyOf = ({ userid, phoneNumber = '' }: ParticipantJson) => userid || phoneNumber;

/** What the host shows of people. */
class Screen {
  /** Those in the present call, beside the user. */
  readonly present = new Map<string, ParticipantJson>();
  /** The parties of each call in the history, by its id. */
  readonly history = new Map<string, readonly ParticipantJson[]>();
  /** The latest notice of a call. */
  notice: Told = {};
  readonly #latest = new Map<string, ParticipantJson>();

  hear(event: string, told: Told): void {
    const { id = '', callerInfo, newParticipantInfo: added, removedParticipant: removed } = told;
    const participant = /_participant(Add|Update)$/.test(event) ? told.participant : undefined;
    if (event === 'onHistoryMgr_deleteItem') this.history.delete(id);
    else if (event.startsWith('onHistoryMgr_') && told.participants) this.history.set(id, told.participants);
    if (event === 'onComMg_audioMediaInvitation') this.notice = told;
    if (removed) this.present.delete(keyOf(removed));
    for (const party of [callerInfo, added, participant, ...(told.participants ?? [])]) {
      if (party) this.#latest.set(keyOf(party), party);
    }
    // Whoever was still looked for is known now.
    const isMeant = ({ type, phoneNumber }: ParticipantJson) =>
      type === 'PENDING' && phoneNumber === participant?.phoneNumber;
    for (const [item, parties] of participant?.phoneNumber ? this.history : []) {
      this.history.set(
        item,
        parties.map((party) => (isMeant(party) && participant) || party),
      );
    }
    for (const party of [callerInfo, added]) {
      if (party && keyOf(party) !== AL) this.present.set(keyOf(party), party);
    }
  }

  /** Somebody with what the host has heard of him since he was first shown. */
  current(party: ParticipantJson): ParticipantJson {
    return this.#latest.get(keyOf(party)) ?? party;
  }
}

async function live(seed: number): Promise<Day> {
  const decide = dice(seed);
  const { random, chance, pick, upTo, happen } = decide;
  const company = new Company();
  const { calls, conversations, history } = company;
  const truth = new Acquaintances(company.people, decide);
  const { everybody, colleagues } = truth;
  const { note, story } = diary();
  const problems: string[] = [];
  const fail = (problem: string) => {
    problems.push(problem);
    note(`!!! ${problem}`);
  };

  // The phone

  const folder = newFolder();
  const start = async () => {
    const own = { network: company.network(), clock: new PhoneClock(), host: new RecordingHost() };
    own.host.contacts = truth.contacts;
    const phone: Calling = await startCalling({ company, folder, ...own }, 'participantManager', 'historyManager');
    const screen = new Screen();
    const hear = (name: string, told: unknown) => screen.hear(name, (told ?? {}) as Told);
    for (const [name, told] of phone.events()) hear(name, told);
    phone.onEvent(({ name, data: [told] }) => hear(name, told));
    vi.spyOn(Math, 'random').mockImplementation(random);
    await seconds(10);
    return { ...own, phone, screen };
  };
  let current = await start();
  const people = () => current.phone.root.participantManager;
  /** The host tells that contacts have changed. */
  const tellOfContacts = (...changed: readonly Somebody[]) => {
    for (const who of changed) {
      const contact = { contactId: truth.contactIdOf(who) };
      current.phone.root.nativeInterface.dispatch('onNativeInterface_nativeContactChange', [contact]);
    }
  };

  /** Whoever is shown has to be one of those who are meant: by name, or by his bare number. */
  const compare = (where: string, parties: Iterable<ParticipantJson>, ...meant: (Somebody | undefined)[]) => {
    for (const party of parties) {
      const known = current.screen.current(party);
      const { nickname, firstName, lastName, phoneNumber, userid } = known;
      const shown = [nickname, firstName, lastName].join(' ');
      const named = everybody.filter(({ name }) => shown.includes(name));
      const found = named.length ? named : [truth.ownerOf(phoneNumber || userid)];
      if (found.every((who) => meant.includes(who))) continue;
      fail(`${where} ${meant[0]?.name} is "${getNickname(known)}" ${phoneNumber} ${userid}`);
    }
  };

  // Calls

  const had = new Map<string, Had>();
  const remember = (call: Had) => {
    const [latest] = history.of('al');
    if (latest && !had.has(latest.id)) had.set(latest.id, call);
  };
  const compareHistory = () => {
    for (const [id, parties] of current.screen.history) {
      const { who, number } = had.get(id) ?? {};
      if (!who) continue;
      // Of a call from outside the server only names the number, and the phone one of the caller's: both may have passed on.
      const numbers = number ? [number, ...parties.map((party) => party.type !== 'USER' && party.phoneNumber)] : [];
      compare(`in the history's ${id}`, parties, who, ...numbers.map((one) => truth.ownerOf(one || '')));
    }
  };

  /** Somebody calls from his desk, or from outside. */
  const call = async (isConnected = true) => {
    const who = pick(...everybody);
    const number = pick(...truth.numbersOf(who), ...(who.login ? [undefined, undefined] : []));
    const { login = '', officePhone = '', devices = [] } = { ...who, ...truth.personOf(who) };
    if (!number && !login) return;
    note(`  ${who.name} from ${number ?? officePhone}`);
    const { phone, screen } = current;
    const caller = number ? dialled(number) : login;
    screen.present.clear();
    calls.act(caller, 'makeCall', { deviceId: devices[0]?.id, callee: '5000' });
    await seconds(3);
    if (isConnected) {
      if (!screen.present.size) fail(`nobody is shown when ${who.name} calls`);
      compare('at the ring', screen.present.values(), who);
    }
    if (isConnected && chance(0.4)) {
      note('  al answers');
      phone.manager.answerCall(screen.notice.callId, screen.notice.sipSessionId, 'r');
      await seconds(2);
      compare('in the call', screen.present.values(), who);
    }
    calls.act(caller, 'dropMe');
    await seconds(3);
    remember({ who, number });
  };

  const callBack = async () => {
    const { phone, screen } = current;
    const items = [...screen.history].filter(([id]) => had.has(id));
    const [id = '', [party] = []] = pick(...(chance(0.7) ? items.slice(-4) : items)) ?? [];
    const { who, number } = had.get(id) ?? {};
    const isHis = (one?: string) => !one || truth.ownerOf(one) === who;
    if (!who || !party || !isHis(number) || (number && !isHis(party.phoneNumber))) return;
    note(`  ${who.name}, who has called from ${number ?? 'his desk'}: ${JSON.stringify(party)}`);
    screen.present.clear();
    phone.manager.createAudioCall({ target: 'PART_MAIN_PHONE', participant: party }, 'r');
    await seconds(5);
    const legs = [...conversations.all.values()].flatMap((conversation) => conversation.of('audio'));
    const rung = legs.find(({ userid }) => userid !== AL)?.userid;
    // Whoever is known as a colleague is called at his desk, wherever he has called from.
    const isAtDesk = !!who.login && (!number || party.type === 'USER');
    const reached = truth.ownerOf(rung);
    if (reached === who && (!isAtDesk || rung?.includes('@'))) compare('when called', screen.present.values(), who);
    else fail(`${who.name} has called from ${number ?? 'his desk'}, and ${rung} is called back`);
    calls.act('al', 'dropMe');
    await seconds(3);
    if (reached) remember({ who: reached, number: truth.numbersOf(reached).find((one) => dialled(one) === rung) });
  };

  // Changes

  /** The session server tells of a favourite. Of others the directory tells, once it is asked. */
  const tellOf = (who: Somebody) => {
    const { email = '', officePhone, companyMobile } = truth.personOf(who);
    const data = [`officePhone=${officePhone}`, `companyMobile=${companyMobile}`];
    if (people().library.buddies.getUser(email)) company.session.pushTo('al', 'UpdateBuddyData', email, 'wuz', ...data);
    else people().getZUKParticipant(email, 'userid');
  };
  const move = () => {
    const moved = truth.move();
    note(`  ${moved.map((who) => `${who.name} to ${truth.personOf(who).officePhone}`).join()}`);
    tellOfContacts(...moved);
    for (const who of moved) tellOf(who);
  };
  /** Whom the address book didn't know, it is asked for again later. */
  const pass = async (number: string) => {
    note(`  ${number} is ${truth.pass(number)}'s`);
    tellOfContacts(...everybody);
    await seconds(LIFETIME);
  };
  const changeMobile = async () => {
    const who = pick(...colleagues);
    if (!truth.hasRoom()) return;
    const former = truth.changeMobile(who);
    note(`  ${who.name} from ${former} to ${truth.personOf(who).companyMobile}`);
    tellOf(who);
    if (former) await pass(former);
  };
  const passOn = async () => {
    const who = pick(...everybody.filter(({ numbers }) => numbers.length));
    const [number = ''] = who.numbers;
    // The user has named his speed dials himself.
    const favourite = people().getFavourite(number);
    if (favourite) people().deleteFavourite(favourite);
    await seconds(5);
    who.numbers.shift();
    note(`  ${who.name} gives up ${number}`);
    await pass(number);
  };
  const like = () => {
    const who = pick(...everybody);
    const names = { firstName: who.name, lastName: `${who.name}sen` };
    const { email: userid, officePhone } = truth.personOf(who);
    const phoneNumber = officePhone ?? pick(...who.numbers);
    note(`  ${who.name}`);
    if (phoneNumber) people().createFavourite({ ...names, phoneNumber, ...(userid && { type: 'USER', userid }) });
  };
  const dislike = () => {
    const userid = pick(...Object.keys(people().library.buddies.users));
    note(`  ${userid}`);
    if (userid) people().deleteFavourite({ userid });
  };
  const changeContact = () => {
    const who = pick(...everybody);
    note(`  ${who.name}`);
    truth.changeContact(who);
    tellOfContacts(who);
  };
  const meet = () => void people().party(truth.personOf(pick(...colleagues)).email);

  /** The phone is away for a while, and may miss a call. */
  const beAway = async () => {
    current.network.reachable = false;
    await seconds(upTo(1, 30, 300));
    if (chance(0.5)) await call(false);
  };
  const breakOff = async () => {
    await beAway();
    current.network.reachable = true;
    current.phone.root.connectManager.checkNetworkConnection();
    await seconds(120);
  };
  const restart = async () => {
    current.clock.sleep();
    await beAway();
    current = await start();
  };

  let deed: Promise<void> | undefined;
  const slowly = (act: () => Promise<void>) => () => {
    deed = act();
  };
  const deeds: Deed[] = [
    [10, 'somebody calls', slowly(call)],
    [8, 'al calls back', slowly(callBack)],
    [3, 'a colleague moves', move],
    [2, 'a colleague has another mobile', slowly(changeMobile)],
    [2, 'a number passes on', slowly(passOn)],
    [3, 'a new favourite', like],
    [2, 'a favourite goes', dislike],
    [3, 'a contact changes', changeContact],
    [2, 'a colleague is met', meet],
    [1, 'the app starts again', slowly(restart)],
    [1, 'the network is away', slowly(breakOff)],
  ];
  for (let count = 10 + upTo(40); count > 0; count--) {
    happen(deeds, note);
    await deed;
    await seconds(5 + upTo(1, 10, 2 * LIFETIME));
    compareHistory();
  }
  return { problems, story: story() };
}

testDays('day %i with callers ends well', KNOWN, live);
