/*
 * Sets up simulated phone users on the test company's server and lets random deeds drive their
 * phones and connections. For each user a phone and a Weather are built on the same network
 * object, which is how trouble reaches that phone, and the deeds are closures that choose their
 * targets when they run. Message checking is separate: it needs the colleagues to be started
 * first, then records what the server pushes and what the phones report, and compares the two when
 * the returned function is called. Screen sharing and message checking both work by replacing a
 * method on a live object and calling the original first.
 */
import type { CHistoryManager } from '../../web/src/services/historyManager';
import type { CHuntingGroupManager } from '../../web/src/services/huntingGroupManager';
import type { CMeetingManager } from '../../web/src/services/meetingManager';
import type { CMessagingManager } from '../../web/src/services/messagingManager';
import type { CPresentationManager } from '../../web/src/services/presentationManager';
import type { CRoutingManager } from '../../web/src/services/routingManager';
import type { CSharingManager } from '../../web/src/services/sharingManager';
import type { CSupervisionManager } from '../../web/src/services/supervisionManager';
import type { Company } from '../server/company';
import { PRIVATE } from '../server/webServices';
import { type Calling, startCalling } from '../testing/calling';
import { Subscriptions } from '../testing/memory';
import { CallingUser } from './callingUser';
import { Screen } from './screen';
import { type Deed, type Dice, dice, readAll, Weather } from './weather';

/**
 * The order counts, since the position goes into the seed of each one's weather. Somebody who
 * isn't listed can be started too: he gets all three as his others, but they don't get him.
 */
export const COLLEAGUES = ['al', 'bo', 'cy'];
/** The managers whose events the hosts hear, beside the communication manager. */
export const FOLLOWED = [
  'participantManager',
  'meetingManager',
  'historyManager',
  'messagingManager',
  'routingManager',
  'supervisionManager',
  'huntingGroupManager',
  'sharingManager',
  'presentationManager',
] as const;

const HOUR = 3600;
/**
 * Hiring and signing in again both derive the password here, so the two agree without storing it.
 */
export const passwordOf = (login: string) => `geheim-${login}`;

/** Somebody in the office, with his phone and all that it does and shows. */
export interface Colleague {
  readonly login: string;
  readonly phone: Calling;
  readonly calls: CallingUser;
  readonly screen: Screen;
  readonly weather: Weather;
  /**
   * His calls, the rest of what he does and what befalls his connection, in one list. A caller may
   * also ignore it and build deeds of its own from the phone and the weather.
   */
  readonly deeds: readonly Deed[];
  readonly subscriptions: Subscriptions;
}

/** Brings somebody to the office: his phone is signed in, and has a network of its own. */
export async function startColleague(office: {
  readonly company: Company;
  readonly login: string;
  readonly seed: number;
  /**
   * May be shared by several colleagues. Draws are then taken in the order in which deeds happen,
   * so one more draw anywhere shifts all later ones of the same seed.
   */
  readonly decide: Dice;
  readonly note: (text: string) => void;
  /**
   * The caller's own array, which is added to while the day goes on, so its length can be checked
   * between rounds.
   */
  readonly problems: string[];
}): Promise<Colleague> {
  const { company, login, seed, decide, problems } = office;
  const note = (text: string) => office.note(`${login}: ${text}`);
  company.people.hire(login, { password: passwordOf(login) });
  // The phone and the weather must get this same object, or breaking the weather wouldn't touch
  // the phone.
  const network = company.network();
  const phone = await startCalling({ company, login, network }, ...FOLLOWED);
  // Starting bo hires al once more, so hire has to bear being called again for a name it has.
  const others = COLLEAGUES.filter((name) => name !== login).map((name) => company.people.hire(name).officePhone);
  const calls = new CallingUser({ login, phone, numbers: [...others, '+49301234567'] }, decide, note);
  // The weather has dice of its own, so its draws don't shift those of the deeds. Seed 4 gives al
  // -12, bo -13 and cy -14, and seed 5 goes on with -15 for al. A login outside COLLEAGUES has
  // index -1, here -11, so two such logins would share their dice.
  const weather = new Weather(network, dice(-seed * 3 - COLLEAGUES.indexOf(login)), note);
  readAll(phone.host, (problem) => problems.push(`${login}: ${problem}`));
  shareScreens(phone);
  const deeds = [...calls.deeds, ...deedsOf(login, phone, decide), ...moodsOf(login, phone, weather, decide)];
  const subscriptions = new Subscriptions(phone.modules);
  return { login, phone, calls, weather, deeds, subscriptions, screen: new Screen(phone) };
}

/** What somebody does beside calling. */
function deedsOf(login: string, { root, company, manager }: Calling, { pick, chance }: Dice): Deed[] {
  const others = COLLEAGUES.filter((name) => name !== login).map((name) => company.people.userIdOf(name));
  const meetings = root.meetingManager as CMeetingManager;
  const routing = root.routingManager as CRoutingManager;
  const history = root.historyManager as CHistoryManager;
  const messaging = root.messagingManager as CMessagingManager;
  const people = root.participantManager;
  const supervision = root.supervisionManager as CSupervisionManager;
  const agents = root.huntingGroupManager as CHuntingGroupManager;
  const presentations = root.presentationManager as CPresentationManager;
  const sharing = root.sharingManager as CSharingManager;
  const documentsOf = (callId: string) => people.library.conversations.getConversation(callId)?.documents.docs ?? {};
  const turn = (page: number) => {
    // `conversation` is declared further down, which works because this body runs only when a deed
    // is done.
    const callId = conversation();
    const documentId = pick(...Object.keys(documentsOf(callId))) ?? '';
    presentations.gotoPage({ callId, documentId, page }, requestId());
  };
  // Counts request ids, message texts and meeting subjects alike. The first thing written is "al
  // 1" and its request is "al2", as the message is evaluated first. No text comes twice, and
  // followMessages relies on that, because it tells messages apart by their text alone.
  let last = 0;
  const requestId = () => `${login}${++last}`;
  const conversation = () => pick(...Object.keys(manager.conversationContexts)) ?? '';
  const meeting = () => pick(...Object.keys(meetings.library.conferences.conferenceById)) ?? '';
  // Undefined while the history is empty, so the callers put in an id of their own.
  const item = () => pick(...Object.keys(history.historyLog));
  const invited = () => others.slice(0, pick(1, 2)).map((userid) => ({ userid }));
  const planned = () => {
    // In seconds, not milliseconds. The start is one hour, one day or two weeks ahead: the last is
    // 336 * 3600 = 1209600 seconds. The end is an hour later.
    const start_utc = Math.floor(Date.now() / 1000) + pick(1, 24, 24 * 14) * HOUR;
    return { type: 'scheduled', timeInfo: { start_utc, end_utc: start_utc + HOUR }, listInvited: invited() };
  };
  // Whatever is picked must be picked inside the closure: outside, it would be chosen once, before
  // there are any conversations or meetings to choose from.
  const deeds: Deed[] = [
    [3, 'on his desk phone', () => company.calls.act(login, pick('answer', 'dropMe', 'hold', 'retrieve'))],
    [4, 'opens messages', () => manager.openIMSession(pick(...others), undefined, requestId())],
    [1, 'opens messages for all', () => manager.openIMSessionMultipleUsers(others, undefined, requestId())],
    [10, 'writes', () => manager.sendIM({ sessionId: conversation(), message: `${login} ${++last}` }, requestId())],
    [3, 'leaves messages', () => manager.closeIMSession(conversation(), requestId())],
    [2, 'plans a meeting', () => meetings.createMeeting({ subject: `Plan ${++last}`, ...planned() }, requestId())],
    [
      1,
      'changes a meeting',
      () => meetings.modifyMeeting({ callId: meeting(), subject: `Plan ${++last}` }, requestId()),
    ],
    [1, 'joins a meeting', () => meetings.joinMeeting({ callId: meeting() }, requestId())],
    [1, 'deletes a meeting', () => meetings.deleteMeeting({ callId: meeting() }, requestId())],
    [
      2,
      'forwards his phone',
      () => {
        // The destination is sent selected or not, so this one deed both sets the forwarding and
        // takes it back.
        const destination = [{ type: 'VOICEMAIL', selected: chance(0.5) }];
        routing.setRoutes(undefined, { forwardType: 'IMMEDIATE', destination }, undefined, requestId());
      },
    ],
    [1, 'looks at a call', () => history.acknowledgeHistoryItems([item() ?? 'none'], requestId())],
    [1, 'deletes a call', () => history.deleteElementsInHistory({ recordIdArray: [item() ?? 'none'] }, requestId())],
    [8, 'sends a caller to his voicemail', () => manager.redirectToVoiceMail(conversation(), requestId())],
    [1, 'hears his voicemail', () => messaging.acknowledgeAllMessages(requestId())],
    [1, 'likes somebody', () => people.createFavourite({ userid: pick(...others), type: 'USER' }, requestId())],
    [1, 'likes somebody no more', () => people.deleteFavourite({ userid: pick(...others) }, requestId())],
    [2, 'says how he is', () => people.setPresence(pick('online', 'busy', 'berightback'), requestId())],
    [1, 'supervises', () => supervision.loginGroup({ groupId: 'g1', role: 'SUPERVISOR' }, requestId())],
    [1, 'supervises no more', () => supervision.logoutGroup({ groupId: 'g1' }, requestId())],
    [1, 'takes calls of the hotline', () => agents.loginGroup({ groupId: 'g2' }, requestId())],
    [1, 'takes none', () => agents.logoutGroup({ groupId: 'g2' }, requestId())],
    [
      2,
      'adds a document',
      () => manager.addDocument({ callId: conversation(), listFiles: [new File(['x'], 'Plan.ppt')] }),
    ],
    [
      2,
      'presents',
      () => {
        // Drawn once and kept, since a second draw could give another conversation, to which the
        // document doesn't belong.
        const callId = conversation();
        const documentId = pick(...Object.keys(documentsOf(callId))) ?? '';
        presentations.startPresentation({ callId, documentId }, requestId());
      },
    ],
    [1, 'turns the page', () => turn(pick(1, 2, 3))],
    [1, 'ends the presentation', () => presentations.stopPresentation({ callId: conversation() }, requestId())],
    [1, 'shares', () => sharing.openSession({ callId: conversation() }, requestId())],
    [1, 'says what he shares', () => sharing.publish({ callId: conversation(), appName: 'DESKTOP' }, requestId())],
    [1, 'comes into a conference', () => manager.joinMeetingWithAudio(meeting(), requestId())],
  ];
  // The names get the login in front, so that deeds of several people can be told apart in one
  // story.
  return deeds.map(([weight, name, act]) => [weight, `${login} ${name}`, act]);
}

/** Stands in for the phone's native part, which sends the pictures of a shared screen: the leg ends when it is told to stop. */
function shareScreens({ host, company }: Calling): void {
  // Taken before the method is replaced, or the replacement would call itself without end. The
  // binding keeps `this`.
  const call = host.call.bind(host);
  host.call = (...given) => {
    call(...given);
    // This is unpacked for each call, not just for "stopSharing", so the fifth argument must
    // always be an array. An empty one is fine: the defaults step in.
    const [{ callId = '', sessionId = '' } = {}] = given[4] as { callId?: string; sessionId?: string }[];
    const legs = company.conversations.all.get(callId)?.of('appshare') ?? [];
    // A conversation can have several shared screens, and the session id in `fmtp` tells which one
    // is meant.
    const leg = legs.find(({ pairs }) => pairs?.['fmtp'] === sessionId);
    if (given[3] !== 'stopSharing' || !leg) return;
    company.conversations.change(() => {
      leg.state = 'GONE';
    });
  };
}

/** What can happen to somebody's connection. */
function moodsOf(login: string, { root, company }: Calling, weather: Weather, { pick }: Dice): Deed[] {
  const { connectManager } = root;
  const signIn = () => connectManager.login(login, passwordOf(login), false, undefined, PRIVATE);
  return [
    [2, `${login}'s pipe breaks`, () => weather.breakPipes()],
    [
      1,
      `the server sends ${login} away`,
      () => {
        // The notice is pushed before the pipes are ended, while there is still something open to
        // carry it.
        company.session.pushTo(login, 'EndSession', 'server_restart');
        for (const pipe of company.session.pipesOf(login)) pipe.end();
      },
    ],
    [
      1,
      `${login} signs out and in`,
      () => {
        connectManager.logout();
        // Even with 0 he signs in only after the current step has finished. With 5000 other deeds
        // can come in between, while he is signed out.
        setTimeout(signIn, pick(0, 10, 5000));
      },
    ],
    [1, 'the web services forget their sessions', () => company.web.loseSessions()],
    [2, `${login} is away`, () => weather.breakOff()],
    [1, `${login} hears nothing`, () => weather.swallow()],
    [1, `${login} has a bad line`, () => Object.assign(weather, { faults: pick(0, 0.05, 0.2, 0.6) })],
    [1, `${login} is on a train`, () => Object.assign(weather, { slowness: pick(0, 0.5, 2) })],
  ];
}

/**
 * Events of all kinds are read through this shape, so each field may be absent.
 */
interface Told {
  readonly callId?: string;
  readonly imDatas?: { readonly message: string };
  readonly mediasStatus?: { readonly im: boolean };
}

/** The messages of an open communication, in order: what the server has sent of others', and what the host has heard. */
interface Written {
  /**
   * Shrinks when he leaves the messages: of a, b and c sent, with a and c heard, only a and c
   * stay, and b is no longer expected.
   */
  readonly sent: string[];
  /**
   * May hold texts that `sent` lacks. The final check leaves them out.
   */
  readonly heard: string[];
}

/** Gives what somebody's phone doesn't show of what others write to him, shows twice, or in another order. */
export function followMessages({ session, people }: Company, colleagues: readonly Colleague[]): () => string[] {
  const written = new Map<Colleague, Map<string, Written>>();
  for (const colleague of colleagues) {
    const open = new Map<string, Written>();
    written.set(colleague, open);
    colleague.phone.onEvent(({ name, data: [told] }) => {
      const { callId = '', imDatas, mediasStatus } = (told ?? {}) as Told;
      // For a communication that isn't open these are fresh arrays that nobody keeps, so a message
      // heard there is not counted.
      const { sent = [], heard = [] } = open.get(callId) ?? {};
      if (name === 'onComMg_newCommunication') open.set(callId, { sent: [], heard: [] });
      else if (name === 'onComMg_closeCommunication') open.delete(callId);
      else if (name === 'onComMg_IM' && imDatas) heard.push(imDatas.message);
      // Whoever leaves the messages during a break doesn't ask for what he has missed.
      else if (mediasStatus?.im === false)
        open.set(callId, { sent: sent.filter((text) => heard.includes(text)), heard });
    });
  }
  const pushTo = session.pushTo.bind(session);
  session.pushTo = (login, name, ...args) => {
    pushTo(login, name, ...args);
    const [callId, , from, , , text] = args;
    const colleague = colleagues.find((one) => one.login === login);
    // What he wrote himself is skipped, as are logins that aren't among the colleagues.
    if (name !== 'AddIM' || !text || !colleague || from === people.userIdOf(login)) return;
    // If his phone hasn't opened the communication, there is no entry, and the text isn't expected
    // of it.
    written.get(colleague)?.get(String(callId))?.sent.push(String(text));
  };
  // Judges the state at the time of the call, and just the communications still open then, since
  // closing one deletes its record.
  return () =>
    [...written].flatMap(([{ login, phone }, open]) =>
      [...open].flatMap(([callId, { sent, heard }]) => {
        // A conversation the library doesn't know counts as keeping nothing, which is a problem as
        // soon as something was sent.
        const kept = phone.manager.library.conversations.getConversation(callId)?.IMs.IMs ?? [];
        const shown = kept.flatMap(({ message }) => (sent.includes(message) ? message : []));
        const told = heard.filter((text) => sent.includes(text));
        // Hearing may be in any order, but keeping may not. With a, b sent, hearing b, a is right,
        // hearing a, a, b is wrong, and keeping b, a is wrong. The copies matter because sort
        // works in place and would reorder the record itself.
        const isRight = [...told].sort().join() === [...sent].sort().join() && shown.join() === sent.join();
        return isRight ? [] : `${login} is sent ${sent} in ${callId}, hears ${told}, and keeps ${shown}`;
      }),
    );
}
