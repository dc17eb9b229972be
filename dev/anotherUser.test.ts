/*
 * Checks what becomes of one user's data when another takes his place on the phone. The first
 * tests run logins, guest visits and starts on stored data one after the other, and watch a flag
 * that is set by the library's notice of a replaced user. The last one puts marks into the texts
 * of a user, signs in somebody else and searches the memory for marks that are left. Its table
 * ties each class that keeps such data to the step that fills it, so a class that begins to keep
 * some needs a row there.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { CCoreLibrary } from '../web/src/infrastructure/library';
import { CGroup } from '../web/src/infrastructure/model/contacts';
import { CIM } from '../web/src/infrastructure/model/im';
import type { ComLogRecord } from '../web/src/infrastructure/records/comLog';
import { Company } from './server/company';
import { GATE, PRIVATE, PUBLIC } from './server/webServices';
import { atCompany, markAnswers, marksInMemory, onPhone } from './testing/memory';
import { acceptServers, logIn, type Middleware, newFolder, seconds, startMiddleware } from './testing/middleware';

/**
 * Shared by the tests and the login steps, and made anew before each test.
 */
let company: Middleware['company'];
let connectManager: Middleware['root']['connectManager'];
let library: CCoreLibrary;
/** Whether the last step has replaced the user by another one. */
let isOther: boolean;

beforeEach(async () => {
  const { root, ...middleware } = await startMiddleware();
  ({ company } = middleware);
  ({ connectManager } = root);
  library = root.getProtectedObject('core') as CCoreLibrary;
  // The notice can only raise the flag, so whoever wants to read it has to lower it first.
  library.user.onReplaced({}, () => {
    isOther = true;
  });
  acceptServers(root);
});

/**
 * Returns the step instead of doing it, since the table below is built before the first middleware
 * exists. The gate is copied, so that each login has an object of its own and the shared GATE
 * stays as it is.
 */
const login =
  (user: string, server = PRIVATE, gate?: typeof GATE) =>
  () =>
    connectManager.login(user, 'pw', false, gate && { ...gate }, server);
/**
 * The name is what the phone is told, the user is the one whose session it gets. They may differ
 * in writing, as "AL@R" and "al" do, and the name may be empty.
 */
const signOn = (name: string, user: string) => () =>
  connectManager.loginWithSessionID(name, company.web.openSession(user), undefined, PRIVATE);
/**
 * A guest comes with the access code of a meeting instead of a login.
 */
const join = () => connectManager.joinConfUsingAccessCode('Al', { accessCode: company.accessCode });
const logout = () => connectManager.logout();
/**
 * Starts on what the phone has stored, without naming a user.
 */
const restoreOnly = () => connectManager.loginSipOnly();

// Each step stands with the notice expected of it. In the row "stored data" the guest replaces
// "al", but what is stored remains al's: restoring it replaces the guest, and the login as "al"
// after that replaces nobody, hence true, true, false at the end.
test.each<[name: string, ...steps: [step: () => void, isOther: boolean][]]>([
  [
    'the same user, however he is written',
    [login('al'), false],
    [login('AL'), false],
    [login('al', 'UC.example.com'), false],
  ],
  ['the same user from outside', [login('al', PRIVATE, GATE), false], [login('al', PUBLIC), false]],
  [
    'another user, and another server',
    [login('al'), false],
    [login('bo'), true],
    [login('bo', 'other.example.com'), true],
  ],
  ['a login that fails', [login('al'), false], [login('who'), true], [login('al'), true]],
  [
    'a single sign-on, whose login name is learnt',
    [signOn('AL@R', 'al'), false],
    [signOn('al@r', 'al'), false],
    [login('al'), false],
    [signOn('', 'al'), true],
  ],
  ['a guest, and who comes after him', [login('al'), false], [join, true], [join, true], [login('al'), true]],
  ['a guest who comes first', [join, false], [login('al'), true]],
  ['a start on stored data that comes first', [restoreOnly, false], [login('al'), true]],
  ['stored data', [login('al'), false], [restoreOnly, false], [join, true], [restoreOnly, true], [login('al'), false]],
  [
    'stored data of a single sign-on, with a login by password since',
    [signOn('AL@R', 'al'), false],
    [signOn('BO@R', 'bo'), true],
    [login('Al'), true],
    [join, true],
    [restoreOnly, true],
    [signOn('al@r', 'al'), false],
    [restoreOnly, false],
    [signOn('BO@R', 'bo'), true],
  ],
])('the notice that somebody else signs in: %s', async (_name, ...steps) => {
  const told: boolean[] = [];
  for (const [step] of steps) {
    isOther = false;
    step();
    // Read at once, without waiting: the notice has to come during the call itself, before
    // anything of the new user can arrive.
    told.push(isOther);
    await seconds(5);
    logout();
    await seconds(5);
    // Neither the rest of the sign-in nor the logout may have raised the flag belatedly.
    expect(isOther).toBe(told.at(-1));
  }
  // Compared as a whole, so that a failure shows which step of the row went astray.
  expect(told).toEqual(steps.map(([, expected]) => expected));
});

test('breaks bring nobody else, and nobody is brought back without his password', async () => {
  login('al')();
  await seconds(5);
  // The test doesn't touch the flag again, so its last line also tells that no step since then has
  // brought a notice.
  isOther = false;
  // The event pipe and the web sessions are lost together, so the phone has to sign in anew and
  // cannot just connect again.
  company.session.pipe?.cut();
  company.web.loseSessions();
  await seconds(400);
  connectManager.getServers(PRIVATE, undefined, true);
  await seconds(60);
  connectManager.disableZukConnectionMode();
  connectManager.enableZukConnectionMode();
  await seconds(60);
  // Exactly one session means that signing in again has left no second one at the server.
  expect([isOther, connectManager.zukConnectionState, company.web.sessions.length]).toEqual([false, 'loggedin', 1]);
  // He logs out while the connection mode is off. Neither turning it on nor asking for the servers
  // may sign him in after that.
  connectManager.disableZukConnectionMode();
  logout();
  await seconds(5);
  connectManager.enableZukConnectionMode();
  connectManager.getServers(PRIVATE, undefined, true);
  await seconds(600);
  // Both sides are asked: the phone is logged out, and the server holds no session.
  expect([connectManager.zukConnectionState, company.web.sessions]).toEqual(['loggedout', []]);
  // "al" was the last one here, so his return replaces nobody.
  login('al')();
  await seconds(5);
  expect([isOther, connectManager.zukConnectionState]).toEqual([false, 'loggedin']);
});

test('whoever is being signed in stays, and sees no stored data of somebody else', async () => {
  login('al')();
  await seconds(5);
  logout();
  await seconds(5);
  // Not waited for, so that the restore falls into the middle of this sign-on.
  signOn('bo@r', 'bo')();
  // Lowered after the sign-on, which replaces "al" rightly; what counts is a notice that the
  // restore would cause.
  isOther = false;
  restoreOnly();
  await seconds(5);
  expect([isOther, library.server.settings.username]).toEqual([false, 'bo@example.com']);
});

test('whoever logs in while the phone still reads who was there last is the last one from then on', async () => {
  // Each start is a new middleware on the same company and folder, so it finds what the one before
  // has stored.
  const start = async () => {
    const { root } = await startMiddleware({ company, folder });
    acceptServers(root);
    return root;
  };
  const folder = newFolder();
  await logIn(await start());
  const root = await start();
  const { localStorage } = root.getProtectedObject('core') as CCoreLibrary;
  // Taken before the spy replaces it and bound to its storage, so that the delayed version can
  // still read the real row.
  const getItem = localStorage.getItem.bind(localStorage);
  // Holds back the first read by a second and leaves its row unchanged; later reads go straight to
  // the storage.
  vi.spyOn(localStorage, 'getItem').mockImplementationOnce((table, id, take, fail) => {
    getItem(table, id, (row) => setTimeout(() => take(row), 1000), fail);
  });
  // Begins the delayed read about the earlier user, and bo's login starts before its row arrives.
  root.connectManager.loginSipOnly();
  await logIn(root, 'bo');
  root.connectManager.logout();
  await seconds(5);
  // Restores once more from what is stored by now. "bo" has to come out of it, although the late
  // row named the earlier user.
  root.connectManager.loginSipOnly();
  await seconds(5);
  expect(root.connectManager.getStoredLogin()).toBe('bo');
});

/**
 * The user id that a step gets already has a mark in it. What a step returns is ignored.
 */
type Fill = (phone: { root: Middleware['root']; core: CCoreLibrary; userId: string }) => unknown;

/**
 * Each class that keeps something of a user has a row: a step that fills it, unless the sign-in does. A step makes a new
 * text with the mark for whatever it hands over, since equal texts may be one in memory.
 */
const FILL: Readonly<Record<string, Fill>> = {
  // Hands over no mark itself: like other rows that merely ask the server, it relies on the marks
  // in the answers.
  CHistoryManager: ({ core: { zukProtocol } }) => zukProtocol.loadCommunicationsLog(20),
  HistoryItems: ({ root, core: { communicationsLog } }) => {
    communicationsLog.reloadCommunicationsLog(20, 0);
    const remoteParties = [{ phoneNumber: '0', login: onPhone(), userType: 'USER' }];
    // If the manager isn't started this does nothing, and the check before the change of user then
    // names the class that lacks a mark.
    root.startedManager('historyManager')?.learnHolders([{ remoteParties } as ComLogRecord]);
  },
  ZUKMessaging: ({ core: { zukProtocol } }) => zukProtocol.loadMessages(20),
  ZUKFep: ({ core: { zukProtocol } }) => zukProtocol.startServerSearchByName('Al', true),
  ZUKNumbering: ({ core: { zukProtocol } }) => zukProtocol.makeCanonical(onPhone(), true, () => {}),
  CUserList: ({ core: { buddies } }) => {
    buddies.addGroups([new CGroup(onPhone())]);
    buddies.addUsers([{ userid: 'bo@example.com', alias: onPhone(), type: 'user' }]);
  },
  CConferenceList: ({ core: { conferences, server } }) => {
    conferences.get(() => {});
    server.injectEventPipeEvent('DeleteConference', [onPhone()]);
  },
  CIMSession: ({ core: { conversations } }) =>
    conversations.add().IMs.send(Object.assign(new CIM(), { message: onPhone(), to: 'cy@example.com' })),
  CMessageList: ({ core: { messages }, userId }) => {
    messages.send(onPhone(), userId);
    messages.getMore();
  },
  CCommunicationManager: ({ root }) =>
    root.startedManager('communicationManager')?.openIMSessionMultipleUsers([`${onPhone()}@example.com`]),
  // Asks for the window of a meeting that the server never opens.
  Closing: ({ core: { server } }) =>
    server.dispatch('onSend', ['event', 'open_conference_window', { callid: `conf${onPhone()}` }]),
  CMessagingManager: ({ root }) => root.startedManager('messagingManager')?.refreshVoiceMessages(onPhone()),
  CParticipantManager: ({ root: { participantManager }, userId }) =>
    participantManager.getParticipant({ userid: userId, phoneNumber: onPhone() }, 'r1', () => {}),
  OwnPresence: ({ root: { participantManager } }) => participantManager.setUserNote(onPhone()),
  OwnProfile: ({ root: { participantManager } }) =>
    participantManager.updateProfileForLocalParticipant({ nickname: onPhone() }),
  CNativeUser: ({ root: { participantManager } }) => participantManager.party(`000${onPhone()}`),
  CSupervisionManager: ({ root }) => root.startedManager('supervisionManager')?.getMyGroups(),
  CHuntingGroupManager: ({ root }) => root.startedManager('huntingGroupManager')?.getHuntingGroups(),
  CManagerAssistantManager: ({ root }) =>
    root.startedManager('managerAssistantManager')?.handleManagerData([`bo${onPhone()}`]),
  FilteringChanges: ({ root: { participantManager }, core: { jebEvents } }) => {
    // Taken from the phone, so that the event concerns whoever is signed in, whatever mark his
    // login has.
    const managerLogin = participantManager.localParticipant.participant?.login ?? '';
    const change = { managerLogin, assistantLogin: `cy${onPhone()}`, filteringLevel: 'ALL' };
    jebEvents.dispatch('onMAFilteringLevelChanged', [change]);
  },
  // The conversation is made first, under a marked id, since the presentation and the shared
  // session both refer to it.
  CSharingManager: ({ root, core: { conversations } }) => {
    const { id: callId } = conversations.add(onPhone());
    // The presentation manager has no row: it keeps the call id only, which is found in the conversation first.
    root.startedManager('presentationManager')?.startPresentation({ callId, documentId: '' });
    root.startedManager('sharingManager')?.openSession({ callId }, onPhone());
  },
  CConversationContext: ({ root }) =>
    root.startedManager('communicationManager')?.createAudioCall({ numberToCall: `000${onPhone()}` }),
  KnownRouting: ({ root }) => root.startedManager('routingManager')?.getRoutingState(),
  SettingRoutes: ({ root }) =>
    root.startedManager('routingManager')?.setRoutes({
      destination: [{ type: 'HOME', number: onPhone(), selected: true }],
    }),
  SoapTransport: ({ core: { zukProtocol } }) => zukProtocol.setFilteringLevel(onPhone(), 'bo', 'ALL'),
};

// The first way logs out before "bo" comes. The second goes straight to bo's session without a
// logout, so the change of user alone has to clear what is left.
test.each<[name: string, signIn: (phone: Middleware) => unknown]>([
  [
    'logs in after him',
    ({ root }) => {
      root.connectManager.logout();
      root.connectManager.login('bo', 'pw', false, undefined, PRIVATE);
    },
  ],
  [
    'signs on where his web services still answer',
    ({ root, company }) => {
      const id = company.web.openSession('bo');
      root.connectManager.loginWithSessionID('bo@R', id, undefined, PRIVATE);
    },
  ],
])('nothing of a user is left once somebody else %s', { timeout: 600_000 }, async (_name, signIn) => {
  // Texts that the company holds get their marks from atCompany(), those that the test hands to
  // the phone get theirs from onPhone().
  const marked = new Company();
  const { email, loginName } = marked.people.hire(`al${atCompany()}`, { officePhone: atCompany(), userType: 'PYX' });
  marked.routing.of(loginName).currentDeviceId = `desk${atCompany()}`;
  marked.conferences.add({ owner: email, subject: atCompany() });
  marked.voicemail.leave(`al${atCompany()}`, { from: atCompany() });
  const { loginName: colleague } = marked.people.hire(`dee${atCompany()}`);
  marked.history.add(`al${atCompany()}`, { id: atCompany(), others: [atCompany(), colleague] });
  const members = new Map([[loginName, { rights: ['SUPERVISOR'], roles: ['SUPERVISOR'] }]]);
  // One membership serves both kinds of group, so that supervision and hunting groups each have
  // something to load.
  for (const type of ['SUPERVISION', 'HUNTING_GROUP'] as const) {
    marked.groups.add({ identifier: type, type, name: type + atCompany(), members });
  }
  const stopMarking = markAnswers(marked);
  const phone = await startMiddleware({ company: marked });
  const { root, host } = phone;
  const core = root.getProtectedObject('core') as CCoreLibrary;
  const marks = () => {
    // What the test itself remembers doesn't count.
    vi.clearAllMocks();
    host.contacts = [];
    // Emptied in place, since the owners of these lists go on using the same arrays.
    for (const list of [host.notices, host.calls, marked.requests, marked.session.commands]) list.length = 0;
    return marksInMemory();
  };
  // The contacts come first, so that the steps can already find them. It runs twice: once to see
  // that marks are kept at all, and once to have requests under way when the user changes.
  const fill = () => {
    const phoneNumbers = ['0', '1'].map((end) => ({ type: 'work', value: `000${onPhone()}${end}` }));
    host.contacts = [{ rawId: `contact ${onPhone()}`, phoneNumbers }];
    // The user id is his address with the company's mark replaced by a fresh one of the phone's.
    for (const step of Object.values(FILL)) step({ root, core, userId: email.replace(atCompany(), onPhone()) });
  };
  acceptServers(root);
  await logIn(root, `al${onPhone()}`);
  fill();
  await seconds(60);
  const before = await marks();
  // Each class in the table must hold a mark by now; otherwise an empty result at the end would
  // say nothing about it.
  expect(Object.keys(FILL).filter((keeper) => !before.some((mark) => mark.includes(keeper)))).toEqual([]);

  // The server ends the session first, so the second filling begins when the user has already been
  // put out.
  marked.session.push('EndSession', 'kicked');
  await seconds(1);
  // The answers come while somebody else signs in.
  const delayNoMore = marked.delayRequests(1);
  fill();
  signIn(phone);
  await seconds(0.5);
  delayNoMore();
  await seconds(1);
  // Stops only now, because the delayed answers have to carry marks too if they are to be found.
  stopMarking();
  // Ten minutes, for whatever is let go by a timer only.
  await seconds(600);
  // Without this check and the next, an empty memory could also mean that nobody has signed in.
  expect(root.connectManager.isQadConnected()).toBe(true);
  expect(core.server.settings.username).toBe('bo@example.com');
  // These may stay: the latest session ids, which the log masks, the log's label, and the names of the stored tables.
  const isKnown = /fws-\d+-|Object\.plain|CQORLogger\.#sessionId|^QOR_\w+Table_/;
  // The marks themselves are compared, not their number, so a failure names the places that still
  // hold one.
  expect((await marks()).filter((mark) => !isKnown.test(mark))).toEqual([]);
});
