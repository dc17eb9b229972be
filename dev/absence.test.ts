/*
 * Checks that a phone which was away while things changed catches up with one that was there all
 * along. A table holds the changes as functions of an office, each with the steps that must come
 * before it. The test runs those steps in rounds while both phones are on, takes one away, makes
 * the changes one after the other and brings it back. What a phone shows is flattened into a map
 * from names to texts, so that two states can be compared line by line. The rows share one company
 * within a case and some build on earlier ones, so their order matters.
 */
import { expect, test } from 'vitest';
import { serialize } from '../web/src/infrastructure/data';
import type { CCoreLibrary } from '../web/src/infrastructure/library';
import type { CCommunicationManager } from '../web/src/services/communicationManager';
import type { CHistoryManager } from '../web/src/services/historyManager';
import type { CMeetingManager } from '../web/src/services/meetingManager';
import type { CMessagingManager } from '../web/src/services/messagingManager';
import type { ParticipantJson } from '../web/src/services/participantManager';
import { FOLLOWED } from './days/colleague';
import { Screen } from './days/screen';
import type { Network, ServerRequest } from './server';
import { Company } from './server/company';
import { PRIVATE, Refusal } from './server/webServices';
import { MONDAY, newFolder, type SignedIn, seconds, startSignedIn } from './testing/middleware';
import { PhoneClock } from './testing/phoneClock';

/*
 * Two phones of "al" stand side by side. One of them is away while others change things, and he himself on his computer.
 * Once it is back both have to show the same: what their hosts have heard, and what they can read.
 */

interface Office {
  /**
   * The simulated server side that the steps act on; both phones, "bo" and "cy" are signed in to
   * this same object.
   */
  readonly company: Company;
  /** The middleware of "bo", which tells the others of the documents in his meetings. */
  readonly bo: SignedIn;
}
/**
 * Gets the office only when it runs, so the table of changes can be built once, before a case has
 * made its company. The test ignores what a step returns.
 */
type Step = (office: Office) => unknown;

/**
 * User ids, as they stand in recipients and rosters; a login such as "al" is the part before the @
 * sign.
 */
const [AL, BO, CY, DEE] = ['al@example.com', 'bo@example.com', 'cy@example.com', 'dee@example.com'] as const;
/**
 * In seconds, for the times of meetings as well as for the length of an absence.
 */
const HOUR = 3600;
/** Colleagues, whose numbers are "5003" and those that follow. */
const OTHERS = ['dee', 'eve', 'fay', 'gus', 'hal', 'ida', 'jo', 'kim', 'liz'];

// What people do

const command =
  (login: string, action: string, fields: Record<string, string>): Step =>
  ({ company }) =>
    company.session.act(login, action, fields);
/**
 * Several recipients are joined by semicolons. A second message with the same call id goes on in
 * the conversation that the first one has begun.
 */
const write = (login: string, callid: string, message: string, recips: string = AL) =>
  command(login, 'send_im', { callid, message, recips, content_type: 'text/plain' });
const enter = (login: string, callid: string) => command(login, 'open_conference_window', { callid });
/**
 * Wraps the state in the form that the command takes, so "busy" is sent as "_user:x:busy".
 */
const presence = (login: string, state: string) => command(login, 'set_presence', { presence: `_user:x:${state}` });

/** Does something at somebody's desk phone: with his call in which `other` is, if that is given. */
const phone =
  (login: string, action: string, args: Record<string, string> = {}, other?: string): Step =>
  ({ company: { calls, conversations, people } }) => {
    // Without `other` nobody is meant, so no call is found and the action goes out without a
    // callRef, as for makeCall.
    const isMeant = (userid: string) => !!other && userid === people.userIdOf(other);
    // Takes the first conversation with a leg of that person. This is unambiguous because "eve",
    // "gus", "hal" and "ida", by whom calls are looked up, make one call each in the table.
    const call = [...conversations.all.values()].find(({ legs }) => legs.some(({ userid }) => isMeant(userid)));
    const deviceId = people.hire(login).devices[0]?.id;
    // Whatever is in `args` is spread last and would win over the device and the call found here.
    const answer = calls.act(login, action, { deviceId, ...(call && { callRef: call.callRef }), ...args });
    // A refusal comes back as a value. Thrown as an error it stops the test at the step that went
    // wrong, instead of surfacing much later as a change that nobody sees.
    if (answer instanceof Refusal) throw new Error(`${login} ${action}: ${answer.comment}`);
  };
/**
 * The default number rings at al's desk. As "dee" has 5003, "eve" has 5004 and "liz", the ninth,
 * 5011, whom he brings into a call below; 5002 is cy's, who answers the call handed on to it.
 */
const call = (login: string, callee = '5000') => phone(login, 'makeCall', { callee });
/**
 * He picks the call by who is in it, since several ring at his desk at the same time.
 */
const answer = (caller: string) => phone('al', 'answer', {}, caller);

/** The documents of a meeting or of a conversation. In this test a meeting's call id is its access code, too. */
const documentsOf = ({ bo }: Office, callId: string) => {
  // Read from bo's own library, so a document can be put only into a meeting or conversation that
  // has already reached him.
  const { conferences, conversations } = bo.root.getProtectedObject('core') as CCoreLibrary;
  // Meetings are looked up first, then conversations, so one helper serves "910" as well as "d1".
  // An unknown id gives undefined, and an upload then does nothing.
  return (conferences.conferenceById[callId] ?? conversations.getConversation(callId))?.documents;
};
const upload =
  (callId: string): Step =>
  (office) =>
    documentsOf(office, callId)?.upload([new File(['x'], 'Plan.ppt')], BO, () => {});
const onDocument =
  (callid: string, action: string, fields: Record<string, string> = {}): Step =>
  (office) => {
    // Looked up when the step runs, as the id exists only after the upload. The first document is
    // enough because no call id in the table gets two; with none the id is empty.
    const [id = ''] = Object.keys(documentsOf(office, callid)?.docs ?? {});
    // The id goes out under two names, so that the same fields serve deleting as well as
    // presenting.
    return command('bo', action, { callid, id, document: id, documents_id: `set-${callid}`, ...fields })(office);
  };
/**
 * Turning a page is another start with a new page: for "d4" the step before starts page 1 and the
 * change starts page 2.
 */
const present = (callid: string, page: string) => onDocument(callid, 'control_presentation', { mode: 'start', page });

/**
 * Without a roster the other one of the two is invited: "bo" to al's meetings, "al" to those of
 * anybody else. The id serves as vanity and subject as well, which is why a later change or
 * cancellation can name the meeting by it.
 */
const plan =
  (id: string, owner: string = BO, roster: string = owner === AL ? BO : AL): Step =>
  ({ company: { conferences } }) => {
    const meeting = conferences.add({ id, vanity: id, subject: id, owner, roster });
    // The owner is told as well as everybody on the roster: for "908" these are "bo", "al" and
    // "cy".
    conferences.announce(meeting, [owner, ...roster.split(';')]);
  };
const change = (login: string, mod_vanity: string, fields: Record<string, string>) =>
  command(login, 'bix_conf_schedule', { mod_vanity, ...fields });
/** So many hours after the test begins. */
const at = (hour: number) => {
  // MONDAY gives milliseconds, while the fields take seconds as text. So at(5) starts 5 * 3600 =
  // 18000 seconds after it and ends at 21600.
  const start = MONDAY.getTime() / 1000 + hour * HOUR;
  return { start_utc: String(start), end_utc: String(start + HOUR) };
};
const cancel = (login: string, delete_vanity: string) => command(login, 'bix_conf_delete', { delete_vanity });

/**
 * A record begins as acknowledged unless its first medium is AUDIO. So "72" is a call that nobody
 * has looked at yet, and looking at it is a change, whereas "73" with IM begins as seen.
 */
const missed =
  (id: string, medias = ['AUDIO']): Step =>
  ({ company }) =>
    company.history.add('al', { id, medias, acknowledged: medias[0] !== 'AUDIO' });
const route =
  (action: string, asked: object = {}): Step =>
  ({ company }) =>
    company.routing.act('al', action, asked);
/**
 * A route with a single destination, which is selected; it serves as forward route and as
 * presentation route.
 */
const to = (type: string) => [{ destination: [{ type, selected: true }] }];

/**
 * An empty right takes the person out of the group. A right without roles leaves him a member who
 * is logged out: "liz" goes from SUPERVISED with that role to SUPERVISED with none.
 */
const member =
  (groupId: string, login: string, right: string, ...roles: string[]): Step =>
  ({ company }) =>
    company.groups.set(groupId, login, right ? { rights: [right], roles } : undefined);
/**
 * "al" is the sole member, and the right doubles as his role, so he is logged in from the start.
 * Founding "g3" is itself a change, while "g4" is founded in a round before so that its end can be
 * one.
 */
const found =
  (identifier: string, type: 'SUPERVISION' | 'HUNTING_GROUP', right: string): Step =>
  ({ company }) =>
    company.groups.add({
      identifier,
      name: 'New',
      type,
      members: new Map([['al', { rights: [right], roles: [right] }]]),
    });
const dissolve =
  (identifier: string): Step =>
  ({ company }) =>
    company.groups.remove(identifier);

/** What changes, how, and what has been before, one thing after the other. */
const CHANGES: readonly [name: string, change: Step, ...before: Step[]][] = [
  // Messages
  ['a colleague writes', write('bo', 'm1', 'At one'), write('bo', 'm1', 'Lunch?')],
  ['he writes several lines', write('bo', 'm2', 'One\nTwo\n\nThree'), write('bo', 'm2', 'A list')],
  ['he writes for the first time', write('bo', 'm3', 'Hello')],
  ['the user answers on his computer', write('al', 'm4', 'Yes', BO), write('bo', 'm4', 'Now?')],
  ['he begins to write there', write('al', 'm5', 'Hello', BO)],
  ['he leaves there', command('al', 'exit_im', { callid: 'm6' }), write('bo', 'm6', 'Bye')],
  ['another one is asked in', write('bo', 'm7', 'Cy?', `${AL};${CY}`), write('bo', 'm7', 'Who knows?')],
  ['one of them leaves', command('cy', 'exit_im', { callid: 'm8' }), write('bo', 'm8', 'All?', `${AL};${CY}`)],
  [
    'a colleague types no more',
    command('bo', 'is_typing', { callid: 'm9', typing: '0' }),
    write('bo', 'm9', 'Well'),
    command('bo', 'is_typing', { callid: 'm9', typing: '1' }),
  ],
  ['a message that has waited is read', command('al', 'modify_deferred_event', { read: 'm1' })],
  ['one that has waited is deleted', command('al', 'modify_deferred_event', { delete: 'm2' })],
  // Documents, presentations and screens
  ['a document comes', upload('d1'), write('bo', 'd1', 'Look')],
  ['a document is deleted', onDocument('d2', 'delete_document'), write('bo', 'd2', 'Look'), upload('d2')],
  ['a presentation begins', present('d3', '1'), write('bo', 'd3', 'Look'), upload('d3')],
  ['its page is turned', present('d4', '2'), write('bo', 'd4', 'Look'), upload('d4'), present('d4', '1')],
  [
    'a presentation ends',
    onDocument('d5', 'control_presentation', { mode: 'stop' }),
    write('bo', 'd5', 'Look'),
    upload('d5'),
    present('d5', '1'),
  ],
  [
    'a screen is shown',
    command('bo', 'send_app_sharing_info', { callID: 'd6', message: '<sessionID>s1</sessionID><appName>x</appName>' }),
    write('bo', 'd6', 'Look'),
    command('bo', 'start_app_sharing_session', { callID: 'd6', appSessionID: 's1' }),
  ],
  // Calls
  ['a call ends', phone('eve', 'dropMe'), call('eve'), answer('eve')],
  ['a call is missed', phone('fay', 'dropMe'), call('fay')],
  ['he is called', call('bo')],
  ['he calls', call('al', '5003')],
  ['he answers at his desk', answer('gus'), call('gus')],
  ['he goes on with a held call', phone('al', 'retrieve', {}, 'ida'), call('ida'), answer('ida')],
  ['he brings somebody into it', phone('al', 'addParticipant', { callee: '5011' }, 'ida')],
  ['he records it', phone('al', 'startRecord', {}, 'ida')],
  [
    'whoever he is handed on to answers',
    phone('cy', 'answer'),
    call('hal'),
    answer('hal'),
    phone('hal', 'blindTransfer', { transferTo: '5002' }),
  ],
  // What is kept for him
  ['a missed call is deleted', ({ company }) => company.history.delete('al', ['71']), missed('71')],
  ['a missed call is looked at', ({ company }) => company.history.acknowledge('al', ['72']), missed('72')],
  ['a record of messages is deleted', ({ company }) => company.history.delete('al', ['73']), missed('73', ['IM'])],
  ['a voice message comes', ({ company }) => company.voicemail.leave('al')],
  ['it is heard', ({ company }) => company.voicemail.markAllAsRead('al')],
  [
    'an older one is deleted',
    ({ company }) => company.voicemail.delete('al', ['m0']),
    ({ company }) => company.voicemail.leave('al'),
  ],
  // Meetings
  ['a meeting is planned', plan('901')],
  ['he plans one', plan('902', AL)],
  ['a meeting is about something else', change('bo', '903', { subject: 'Else' }), plan('903')],
  ['his own is', change('al', '904', { subject: 'Else' }), plan('904', AL)],
  ['a meeting is put off', change('bo', '905', at(5)), plan('905')],
  ['a meeting is cancelled', cancel('bo', '906'), plan('906')],
  ['his own is cancelled', cancel('al', '907'), plan('907', AL)],
  ['he is no longer invited', change('bo', '908', { roster: CY }), plan('908', BO, `${AL};${CY}`)],
  ['another one is invited', change('bo', '909', { roster: `${AL};${CY}` }), plan('909')],
  ['a document comes to a meeting', upload('910'), plan('910')],
  ['one is deleted there', onDocument('911', 'delete_document'), plan('911'), upload('911')],
  ['somebody comes into one that goes on', enter('cy', '912'), plan('912'), enter('bo', '912'), enter('al', '912')],
  ['he leads it', command('bo', 'conversation_set_privs', { callid: '912', buddyid: CY, privs: 'leader' })],
  ['it becomes a lecture', command('bo', 'control_call', { callid: '912', request: 'lecture_mode_on' })],
  ['it is recorded', command('bo', 'control_call', { callid: '912', request: 'record_start' })],
  // People
  ['a favourite is busy', presence('bo', 'busy')],
  ['a supervised colleague is busy', presence('dee', 'busy'), member('g1', 'dee', 'SUPERVISED', 'SUPERVISED')],
  ['he is busy himself', presence('al', 'busy')],
  ['somebody becomes a favourite', command('al', 'add_buddy', { buddyid: DEE, alias: '', group: '~', type: 'user' })],
  ['a favourite is none any more', command('al', 'delete_buddy', { buddyid: CY, group: '~' })],
  // Where his calls go
  ['he forwards his calls', route('setRoutes', { forwardRoute: to('VOICEMAIL') })],
  ['he has them ring at home', route('setRoutes', { presentationRoute: to('HOME') })],
  ['they overflow no more', route('cancelOverflowRoutes')],
  ['he keeps a profile', route('createProfile', { profileName: 'Mine' })],
  ['his desk phone is out of service', ({ company }) => company.deviceStates.set('al', 'desk1', 'OUT_OF_SERVICE')],
  ['his assistant filters his calls', ({ company }) => company.assistants.set('al', 'bo', 'ALL')],
  // Groups
  ['a supervised colleague calls', call('dee', '5002')],
  ['somebody comes into a group', member('g1', 'jo', 'SUPERVISED', 'SUPERVISED')],
  ['somebody leaves it', member('g1', 'kim', ''), member('g1', 'kim', 'SUPERVISED', 'SUPERVISED')],
  ['somebody logs out there', member('g1', 'liz', 'SUPERVISED'), member('g1', 'liz', 'SUPERVISED', 'SUPERVISED')],
  ['there is a new group', found('g3', 'SUPERVISION', 'SUPERVISOR')],
  ['a group ends', dissolve('g4'), found('g4', 'SUPERVISION', 'SUPERVISOR')],
  ['somebody takes calls of a hotline', member('g2', 'cy', 'AGENT', 'AGENT')],
  ['there is a new hotline', found('g5', 'HUNTING_GROUP', 'AGENT')],
  ['a hotline ends', dissolve('g6'), found('g6', 'HUNTING_GROUP', 'AGENT')],
];

// What a phone shows

interface Phone {
  readonly middleware: SignedIn;
  readonly screen: Screen;
  /**
   * Its own, so that one phone can be cut off while the other stays connected.
   */
  readonly network: Network;
  /**
   * Its own as well, so that the timers of one phone can stand still while those of the other go
   * on.
   */
  readonly clock: PhoneClock;
  /**
   * Where the phone stores its data; one that is switched on with the folder of an earlier one
   * starts on what that one has left.
   */
  readonly folder: string;
}

async function switchOn(company: Company, folder = newFolder()): Promise<Phone> {
  // Network and clock are new even when the folder is not, so a phone switched on again is free of
  // the sleeping clock and the dead network of its former self.
  const own = { network: company.network(), clock: new PhoneClock(), folder };
  const managers = [...FOLLOWED, 'communicationManager', 'managerAssistantManager'] as const;
  const middleware = await startSignedIn(...managers, { company, ...own });
  // He answers from here what rings on his desk.
  (middleware.root.communicationManager as CCommunicationManager).setRemoteCallControlMode(true);
  return { middleware, screen: new Screen(middleware), ...own };
}

/** What the host can read at any time: the members of each entry, by name. */
function keptOn({ root }: SignedIn): Record<string, object> {
  const { participantManager: people } = root;
  const communications = root.communicationManager as CCommunicationManager;
  const history = root.historyManager as CHistoryManager;
  const messaging = root.messagingManager as CMessagingManager;
  const meetings = root.meetingManager as CMeetingManager;
  const kept: Record<string, object> = { himself: people.localParticipant };
  for (const [id, context] of Object.entries(communications.conversationContexts)) {
    // The host gets the messages by an event.
    communications.getAllIMs(id);
    // Only these members of a context are compared; one that should count too has to be added here
    // and in the next line.
    const { mediasStatus, MDWCallState, localParticipantCapabilities } = context;
    kept[`communication ${id}`] = { mediasStatus, MDWCallState, localParticipantCapabilities };
  }
  // A record that gives no JSON becomes an empty entry and adds no line to the comparison.
  for (const [id, item] of Object.entries(history.historyLog)) kept[`record ${id}`] = history.jsonSerialize(item) ?? {};
  for (const [id, message] of messaging.voiceMessages) kept[`voice message ${id}`] = message;
  for (const [id, conference] of Object.entries(meetings.library.conferences.conferenceById)) {
    kept[`conference ${id}`] = meetings.meetingOf(conference);
  }
  // For somebody whom a phone doesn't know both members are undefined, which is no error here.
  for (const userid of [AL, BO, CY, DEE]) {
    const { presence, isFavourite } = people.getInfoParticipant(userid) ?? {};
    kept[userid] = { presence, isFavourite };
  }
  return kept;
}

function shownOn({ middleware, screen }: Phone): Map<string, string> {
  /** Names people by their number or user id alone, since one phone may know more of somebody than the other. */
  const named = (_key: string, value: unknown) => {
    // Whatever has imCapabilities is taken for a person. Its number, or else its user id, replaces
    // the whole object, so JSON.stringify goes no deeper into it; null and plain values pass
    // unchanged.
    const { imCapabilities, phoneNumber, userid } = (value ?? {}) as ParticipantJson;
    return imCapabilities ? phoneNumber || userid : value;
  };
  // Entries are split into members before the texts are made, so "himself" is compared member by
  // member and not shortened to his number.
  const kept = Object.entries(keptOn(middleware)).flatMap(([name, entry]) =>
    Object.entries(serialize(entry) as object).map(
      ([member, value]) => [`${name}: ${member}`, JSON.stringify(value, named)] as const,
    ),
  );
  return new Map([...screen.lines, ...kept]);
}

/**
 * Looks both ways: with a=1, b=2 on one side and a=1, c=3 on the other it gives b and c. A name
 * that one side lacks reads as undefined there.
 */
const differences = (one: Map<string, string>, other: Map<string, string>) =>
  [...new Set([...one.keys(), ...other.keys()])].filter((name) => one.get(name) !== other.get(name));

// How a phone can be away

/** Gives the way back, which gives the phone as it is then. */
type Absence = (phone: Phone, company: Company) => () => Phone | Promise<Phone>;

/**
 * Splits the traffic in two, so that the case without web services and the one without event pipe
 * cut off opposite halves.
 */
const isWebService = ({ path }: ServerRequest) => path.startsWith('/api/');

/**
 * Leaves the clock running, so the phone can notice the loss and go on trying in the meantime.
 */
const breakOff: Absence = (phone) => {
  phone.network.reachable = false;
  return () => {
    phone.network.reachable = true;
    return phone;
  };
};
/** Only the requests that are meant get nowhere. */
const refuse =
  (isMeant: (request: ServerRequest) => boolean): Absence =>
  (phone) => {
    const { network } = phone;
    // Kept so that the way back can restore it. It is called with the network as its `this`, which
    // a bare call would lose.
    const { handle } = network;
    network.handle = (request, reply) => {
      if (isMeant(request)) reply.cut();
      else handle.call(network, request, reply);
    };
    return () => {
      network.handle = handle;
      return phone;
    };
  };
/**
 * Needs both parts: the replaced handler concerns new requests only, so connections that are
 * already open have to be broken first. Going away and back happens without a pause in which the
 * phone could connect again. `phone` holds both arguments here, the phone and the company.
 */
const breakPipe: Absence = (...phone) => {
  // Whatever is open breaks.
  breakOff(...phone)();
  return refuse((request) => !isWebService(request))(...phone);
};
/** Nobody tells it that its connections are dead. */
const sleep: Absence = (phone) => {
  const { network, clock, middleware } = phone;
  clock.sleep();
  network.swallowing.add(PRIVATE);
  return () => {
    // The network answers again before the clock goes on, so that whatever the timers send on
    // waking gets through. The check comes last, when both work.
    network.swallowing.clear();
    clock.wake();
    middleware.root.connectManager.checkNetworkConnection();
    return phone;
  };
};
/**
 * The old middleware is left with a sleeping clock and no network, and a new phone starts from its
 * folder. This is the case for which the way back has to return a phone.
 */
const switchOff: Absence = ({ network, clock, folder }, company) => {
  clock.sleep();
  network.reachable = false;
  return () => switchOn(company, folder);
};

test.each<[name: string, leave: Absence, time?: number]>([
  ['its network was away for a moment', breakOff],
  ['its network was away for an hour', breakOff, HOUR],
  ['it had no event pipe', breakPipe],
  ['it had no web services', refuse(isWebService)],
  ['it slept', sleep, HOUR],
  ['it was switched off', switchOff],
])('a phone shows what has changed while %s', async (_name, leave, time = 0) => {
  // Each case has a company of its own, as the changes use up what the steps before them have set
  // up.
  const company = new Company();
  for (const login of OTHERS) company.people.hire(login);
  company.people.hire('al', { contacts: ['bo', 'cy'] });
  company.assistants.set('al', 'bo');
  // Both are left for him before he signs in, so that later one can be read and the other deleted.
  for (const message of ['One', 'Two']) {
    company.session.act('bo', 'send_im', { message, recips: AL, deferred: '1', callid: 'w1' });
  }
  const present = await switchOn(company);
  const away = await switchOn(company);
  // "bo" and "cy" sign in too, but only bo's middleware is kept, because the uploads go through
  // it.
  const office = { company, bo: await startSignedIn({ company, login: 'bo' }) };
  await startSignedIn({ company, login: 'cy' });
  // Round 0 runs the first step of every row, round 1 the second, and so on: for "d5" bo writes,
  // then uploads, then presents. The longest rows have three steps; a fourth would not run without
  // another round.
  for (const round of [0, 1, 2]) {
    for (const [, , ...before] of CHANGES) {
      before[round]?.(office);
      if (before[round]) await seconds(0.15);
    }
    // Gives the results time to reach bo's middleware, where the next round looks for its meetings
    // and conversations.
    await seconds(2);
  }
  let shown = shownOn(present);
  // The phones have to agree before one leaves; otherwise a difference from the start would be
  // blamed on the absence.
  const problems = differences(shown, shownOn(away)).map((name) => `${name} is different before`);

  // The phone is away from here on, until the function kept here is called.
  const comeBack = leave(away, company);
  // Maps each line to the change that altered it last, which a failure then names.
  const causes = new Map<string, string>();
  for (const [cause, change] of CHANGES) {
    const before = shown;
    change(office);
    // Some changes show on the phone only after a while.
    for (let tries = 0; tries < 15 && !differences(before, shown).length; tries++) {
      // Both maps are the same object at first, so this waits at least once, and at most 15 * 0.2
      // = 3 seconds. The loop ends at the first difference; lines that follow later are put down
      // to the next change.
      await seconds(0.2);
      shown = shownOn(present);
    }
    const changed = differences(before, shown);
    // A change without effect on the present phone would prove nothing about the absent one, so it
    // counts as a problem too.
    if (!changed.length) problems.push(`${cause}, and nobody sees it`);
    for (const name of changed) causes.set(name, cause);
  }
  await seconds(time);
  // May be another object than `away`, so only this one is read from here on.
  const back = await comeBack();
  // Time for the phone to connect and catch up by itself.
  await seconds(60);
  // Hosts ask by themselves what the others do at the phone.
  for (const { middleware } of [present, back]) {
    // Asked on both phones, so that the request itself makes no difference between them.
    middleware.root.startedManager('supervisionManager')?.refreshSupervised({ groupId: 'g1' });
  }
  await seconds(1);
  // The present phone is read again, since time has passed for it as well.
  const [expected, found] = [shownOn(present), shownOn(back)];
  for (const name of differences(expected, found)) {
    // The cause is undefined for a line that none of the changes has altered.
    problems.push(`${causes.get(name)}: ${name} is ${expected.get(name)}, and there ${found.get(name)}`);
  }
  // Problems are gathered up to here, so one failing run lists all lines that differ and not just
  // the first.
  expect(problems).toEqual([]);
});
