/*
 * Runs the sharing managers of two signed-in users against one simulated company and compares what
 * their hosts hear, what the native part is ordered to do and which commands reach the server.
 * `startMeeting` sets up the conversation and the helpers that add and end legs. `told`, `ordered`
 * and `asked` hand out what has gathered since they were last called, so the order of the
 * expectations matters and a look also clears the record. Waiting a second lets the server's
 * updates arrive.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../dev/server/company';
import type { Leg } from '../../../../dev/server/conversations';
import { type SignedIn, type StartOptions, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CSharingManager } from '.';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'] as const;

/**
 * Wraps a signed-in user so that the tests read his events and native calls in a short form.
 * `ordered` keeps only the stopping of a sharing or a viewing and drops the other calls it
 * removes.
 */
function partner({ root, events, host }: SignedIn) {
  return {
    root,
    manager: root.sharingManager as CSharingManager,
    /** What the host has heard since the last look. */
    told: () => events().map(([name, info]) => [name.replace('onSharingMgr_', ''), info]),
    /** What the phone's native part has been asked since the last look. */
    ordered: () =>
      host.calls
        .splice(0)
        .filter(({ action }) => /^stop(?:Sharing|Viewing)$/.test(action))
        .map(({ action, args }) => [action, ...args]),
  };
}

/** "al" leads the conversation "c1" with "bo". */
async function startMeeting(options: StartOptions = {}) {
  // Both users sign in to the same company, so what one does reaches the other through its
  // conversations.
  const company = new Company();
  const al = partner(await startSignedIn('sharingManager', { company, ...options }));
  const bo = partner(await startSignedIn('sharingManager', { company, login: 'bo', ...options }));
  const { conversations, session } = company;
  const change = async (step: () => void) => {
    conversations.change(step);
    await seconds(1);
  };
  const add = async (userid: string, type: string, more: Partial<Leg> = {}, callId = 'c1') => {
    let leg: Leg | undefined;
    await change(() => {
      // `more` comes last and so can override the defaults, such as the state "ACTIVE".
      const details = { type, userid, creator: AL, state: 'ACTIVE', ...more } as const;
      leg = conversations.addLeg(conversations.begin(AL, callId), details);
    });
    // The leg is assigned inside the callback, which the type checker doesn't follow, hence the
    // cast.
    return leg as Leg;
  };
  const legs = { al: await add(AL, 'im', { isLeader: true }), bo: await add(BO, 'im') };
  const end = (type: string, userid: string, error?: string) =>
    change(() => {
      // Nothing changes when the user has no leg of that type.
      const leg = conversations.all.get('c1')?.legOf(userid, type);
      if (leg) Object.assign(leg, { state: 'GONE', error });
    });
  /** The commands that have reached the server since the last look. */
  const asked = () =>
    session.commands.splice(0).map(({ action, fields: { action: _, ...fields } }) => [action, fields]);
  // Throws away the commands sent during the set-up, so that a test sees only its own.
  asked();
  return { company, al, bo, change, add, end, legs, asked };
}

/**
 * The leg's id is given by the server, so by default any digits will do.
 */
const media = (sessionId: string, legId = '\\d+') =>
  expect.stringMatching(`^https://media.example.com/share/${sessionId}/${legId}$`);
const refusal = (labelKey: string, more = {}) => ['ErrorOccurred', expect.objectContaining({ labelKey, ...more })];

test('somebody shares an application, and the others view it', async () => {
  const { al, bo, end, asked } = await startMeeting();
  const session = { callId: 'c1', sessionId: 's1' };
  // The request id "s1" becomes the id of the session.
  al.manager.openSession({ callId: 'c1' }, 's1');
  await seconds(1);
  // Only the publisher hears of the session so far. The others are told when his leg is connected.
  expect([al.told(), bo.told()]).toEqual([[['sessionOpened', { ...session, mediaUrl: media('s1') }]], []]);
  al.manager.publish({ callId: 'c1', appName: `Bo's "<Plan>"` }, 'r2');
  await seconds(1);
  const message = `<appHost>media.example.com</appHost>
<appOwnerUsername>al@example.com</appOwnerUsername>
<appOwnerAlias>Al Bundy</appOwnerAlias>
<sessionID>s1</sessionID>
<appName>Bo's "&lt;Plan&gt;"</appName>`;
  const requestLegID = expect.stringMatching(/^\d+$/);
  // `display: 'none'` is not among the fields that these requests pass. The request to view sets
  // "minimal" itself.
  expect(asked()).toEqual([
    ['start_app_sharing_session', { callID: 'c1', appSessionID: 's1', requestLegID, display: 'none' }],
    ['send_app_sharing_info', { callID: 'c1', message, alias: 'Al Bundy', display: 'none' }],
  ]);
  const offer = { ...session, owner: expect.objectContaining({ userid: AL, firstName: 'Al' }) };
  const named = ['viewerSessionAvailable', { ...offer, applicationName: `Bo's "<Plan>"` }];
  // Bo hears two offers: one when the leg connects, still without a name, and one when the name
  // arrives. Al gets none for his own sharing.
  expect([al.told(), bo.told()]).toEqual([[], [['viewerSessionAvailable', offer], named]]);
  // Asked again, Bo gets a single offer, this time with the name that his session has kept.
  bo.manager.isThereAPublishingIntoThisCommunication('c1');
  al.manager.isThereAPublishingIntoThisCommunication('c1');
  expect([al.told(), bo.told()]).toEqual([[], [named]]);

  bo.manager.startViewing(session);
  await seconds(1);
  const view = {
    callID: 'c1',
    requestLegID,
    appSessionID: 's1',
    appHostID: 'media.example.com',
    appSessionOwnerID: AL,
  };
  expect(asked()).toEqual([['join_app_sharing_session', { display: 'minimal', x: '0', ...view }]]);
  expect([al.told(), bo.told()]).toEqual([[], [['viewerLegOpened', { ...session, mediaUrl: media('s1') }]]]);
  const call = bo.manager.library.conversations.getCall('c1');
  const viewer = call?.getMyLeg('appshare_viewer');
  const legId = viewer?.id ?? '';
  // Puts the same three questions to either user. The last one also orders the viewing to stop if
  // there is one.
  const isViewing = (user: typeof al) => [
    viewer && user.manager.checkIfViewerLegActiveOnLocalDevice(viewer),
    user.manager.isLocalDeviceOwnerOfThisViewerLeg({ sharingSessionId: 's1', legId }),
    user.manager.stopViewingIfIAmIAViewerInThisCommunication({ callId: 'c1' }),
  ];
  // For Al the session is his own, so he counts as no viewer of it, although he is in the same
  // call.
  expect([isViewing(al), isViewing(bo)]).toEqual([
    [false, false, -1],
    [true, true, legId],
  ]);
  expect(bo.ordered()).toEqual([['stopViewing', session]]);
  // The order to the native part is only recorded and ends no leg, so the test ends it by hand.
  await end('appshare_viewer', BO);
  expect([al.told(), bo.told(), isViewing(bo)]).toEqual([[], [['viewerLegClosed', session]], [false, false, -1]]);

  al.manager.stopSharingIfIAmIAPublisherInThisCommunication({ callId: 'c1' });
  al.manager.stopSharingIfIAmIAPublisherInThisCommunication({ callId: '' });
  // Bo has no sharing of his own in the call, so this orders nothing.
  bo.manager.stopSharingIfIAmIAPublisherInThisCommunication({ callId: 'c1' });
  expect([al.ordered(), bo.ordered()]).toEqual([[['stopSharing', session]], []]);
  await end('appshare', AL);
  // The end of the publisher's leg closes the session for both, each hearing of it once.
  expect([al.told(), bo.told()]).toEqual(Array(2).fill([['sessionClosed', session]]));
  expect([al.manager.sessionsMap.size, al.manager.currentPublishingSessionId]).toEqual([0, undefined]);
});

test('no session id leads elsewhere than to its pictures', async () => {
  const { al } = await startMeeting();
  // Holds each kind of character that would break out of the path, and an escape that is there
  // already.
  al.manager.openSession({ callId: 'c1' }, '/a\\b?c#d%2F e@f:1');
  await seconds(1);
  // The slash becomes "%2F", the backslash "%5C", "?" "%3F", "#" "%23" and the space "%20". The
  // "%2F" in the id turns into "%252F", so decoding gives back the id itself. "@" and ":" stay as
  // they are.
  const mediaUrl = media('%2Fa%5Cb%3Fc%23d%252F%20e@f:1');
  expect(al.told()).toEqual([['sessionOpened', expect.objectContaining({ mediaUrl })]]);
});

test('what can neither be shared nor viewed', async () => {
  const { al, bo, asked } = await startMeeting();
  // The methods are called without the manager in front, so they must not depend on the caller's
  // `this`.
  const { openSession, publish, startViewing } = al.manager;
  const inCall = { callId: 'c1' };
  const inNone = { callId: 'c9' };
  const view = { sessionId: 's1' };
  const called = (calledApi: string, more = {}) => ({ calledApi, requestId: 'r1', ...more });
  const offline = { resultCode: -1, comment: 'QAD_DISCONNECTED' };
  // The steps run in this order on the same manager. `openSession` in the unknown "c9" is refused
  // for want of a leader, because that check comes before the look-up of the conversation, while
  // the other two report the bad call id.
  const tries: [step: () => void, label: string, more: object][] = [
    [() => openSession(inNone, 'r1'), 'OPEN_SHARING_SESSION_NOT_ALLOWED', called('openSession')],
    [() => publish({ ...inNone, appName: '' }, 'r1'), 'WRONG_CALLID_PARAMETER', called('publish', inNone)],
    [() => publish({ ...inCall, appName: '' }, 'r1'), 'NO_SHARING_SESSION_INITIATED', called('publish', inCall)],
    [() => startViewing({ ...inNone, ...view }, 'r1'), 'WRONG_CALLID_PARAMETER', called('startViewing', inNone)],
    [
      () => startViewing({ ...inCall, ...view }, 'r1'),
      'BAD_SESSION_SHARING_IDENTIFIER',
      called('startViewing', inCall),
    ],
    // The request's id becomes the session's.
    [() => openSession(inCall), 'GLOBAL_CATCH_ERROR', { calledApi: 'openSession', ...inCall }],
  ];
  // A look after each step proves that a failed call gives exactly one error and no other event.
  for (const [step, label, more] of tries) {
    step();
    expect(al.told()).toEqual([refusal(label, more)]);
  }
  // Bo is a member but leads nothing, so he may not begin a sharing.
  bo.manager.openSession(inCall, 'r1');
  expect(bo.told()).toEqual([refusal('OPEN_SHARING_SESSION_NOT_ALLOWED')]);

  const { connectManager } = al.root;
  // From here on the session server counts as disconnected.
  vi.spyOn(connectManager, 'isQadConnected').mockReturnValue(false);
  for (const step of [() => openSession(inCall, 'r1'), () => publish({ ...inCall, appName: '' }, 'r1')]) {
    step();
    expect(al.told()).toEqual([refusal('GLOBAL_QAD_DISCONNECT_ERROR', { ...inCall, ...offline })]);
  }
  // Whoever has just heard of a sharing knows that the session server is there, whatever the connection's state says.
  al.manager.appshareEventJustReceive = true;
  // Gets past the connection check and fails at the next one, as no session "s1" is known.
  startViewing({ ...inCall, ...view });
  expect(al.told()).toEqual([refusal('BAD_SESSION_SHARING_IDENTIFIER')]);
  // A breakdown ends the exception: the same call now fails at the connection.
  connectManager.dispatch('onConnectionMgr_Disconnect', [{ cause: 'QAD_BREAKDOWN' }]);
  startViewing({ ...inCall, ...view });
  expect(al.told()).toEqual([refusal('GLOBAL_QAD_DISCONNECT_ERROR')]);
  await seconds(1);
  // None of the refused calls has sent a command.
  expect(asked()).toEqual([]);
});

test('a device shares one thing at a time, and nothing is presented beside it', async () => {
  const { company, al, bo, end, legs, change } = await startMeeting();
  const context = al.root.startedManager('communicationManager')?.getConversationContext('c1');
  const stop = (sessionId: string) => ['stopSharing', { callId: 'c1', sessionId }];
  // Makes Bo a leader too, since he is to share as well.
  await change(() => {
    legs.bo.isLeader = true;
  });
  // Both users must be pushed to, as each login has its own connection to the simulated server.
  const show = async (...shown: [document: string, page: string, pageName: string]) => {
    for (const login of ['al', 'bo'])
      company.session.pushTo(login, 'UpdatePresentation', 'c1', 'set-c1', 'docs', ...shown);
    await seconds(1);
  };
  const share = async (user: typeof al, id: string) => {
    user.manager.openSession({ callId: 'c1' }, id);
    await seconds(1);
    user.manager.publish({ callId: 'c1', appName: 'DESKTOP' });
    await seconds(1);
  };
  await show('d1', '1', '1.png');
  expect(context?.mediasStatus.presentation).toBe(true);
  // Sharing ends the presentation that is on, and there is no earlier sharing to stop.
  await share(al, 's1');
  expect([context?.mediasStatus.presentation, al.ordered()]).toEqual([false, []]);
  expect(company.session.commands.at(-1)?.fields['message']).toMatch(/\n<appIsDesktop>true<\/appIsDesktop>$/);
  // The other way round: a presentation that starts stops Al's sharing and leaves Bo, who shares
  // nothing, alone.
  await show('d1', '2', '2.png');
  expect([al.ordered(), bo.ordered()]).toEqual([[stop('s1')], []]);
  await show('', '', '');

  // Another one's application takes the place of the user's.
  await share(bo, 's2');
  // The stop is ordered for "s1" again because the orders so far were only recorded. Its leg still
  // stands, and so Al still counts as its publisher.
  expect([al.ordered(), bo.ordered()]).toEqual([[stop('s1')], []]);
  al.manager.startViewing({ callId: 'c1', sessionId: 's2' });
  await seconds(1);
  // Viewing somebody else's sharing stops his own.
  expect(al.ordered()).toEqual([stop('s1')]);
  al.manager.openSession({ callId: 'c1' }, 's3');
  // Opening another session orders the stop at once, before the server has answered.
  expect(al.ordered()).toEqual([stop('s1')]);
  await seconds(1);
  // "appshare" stands here twice because Al has two such legs by now, for "s1" and "s3".
  for (const type of ['appshare', 'appshare', 'appshare_viewer']) await end(type, AL);

  // An application that he views takes the place of a presentation, where he can end that.
  await show('d1', '1', '1.png');
  // These two looks only clear the records before the last step.
  bo.ordered();
  al.told();
  al.manager.startViewing({ callId: 'c1', sessionId: 's2' });
  await seconds(1);
  // With no sharing of his own left to stop, viewing "s2" ends the presentation, which Al may do
  // as a leader.
  expect([context?.mediasStatus.presentation, al.ordered()]).toEqual([false, []]);
  expect(al.told()).toMatchObject([['viewerLegOpened', { sessionId: 's2' }]]);
});

test("the user's other devices, full sessions, and calls that he has left", async () => {
  const { al, add, end, change, legs } = await startMeeting();
  // `fmtp` names the session. The request ids "7" and "8" come from no request made in this test,
  // so the legs count as another device's.
  const leg = (fmtp: string, more = {}) => ({ pairs: { fmtp, requestid: '7', server: 'media.example.com', ...more } });
  const session = (sessionId: string) => ({ callId: 'c1', sessionId });
  // He shares and views something on another of his devices.
  await add(AL, 'appshare', { ...leg('s1'), state: 'DIALING' });
  // The session is stored, but the host hears nothing, as no request of this device is pending.
  expect([al.told(), al.manager.sessionsMap.has('s1')]).toEqual([[], true]);
  await add(BO, 'appshare', leg('s2', { collab_ip_address: '10.0.0.1' }));
  // The session "s2" has the request id "7" from its publisher's leg, so a viewer's leg with "8"
  // is passed over.
  await add(AL, 'appshare_viewer', { ...leg('s2', { requestid: '8' }), state: 'DIALING' });
  expect(al.told()).toMatchObject([['viewerSessionAvailable', session('s2')]]);
  // The leg that ends was not followed here, so its end isn't announced either.
  await end('appshare_viewer', AL);
  expect(al.told()).toEqual([]);
  // A leg that arrives already gone, with the text for a full session, is reported with its cause.
  await add(AL, 'appshare_viewer', { ...leg('s2', { statustext: 'call_max' }), state: 'GONE' });
  expect(al.told()).toEqual([['sessionClosed', { ...session('s2'), cause: 'MAX_VIEWER_REACHED' }]]);
  // The session outlives the refusal, and the address from the publisher's leg closes its media
  // URL.
  expect(al.manager.sessionsMap.get('s2')?.getMediaUrl()).toMatch(/\/10\.0\.0\.1$/);

  // Al leaves the messages, his only way into the call. "s3" is then stored without being offered
  // to him.
  await change(() => {
    legs.al.state = 'GONE';
  });
  await add(BO, 'appshare', leg('s3'));
  // A leg that names no session.
  await add(BO, 'appshare');
  expect([al.told(), al.manager.sessionsMap.has('s3')]).toEqual([[], true]);
});

test('whoever logs out is no longer seen from this phone, and what his other devices share goes on', async () => {
  const { al, add } = await startMeeting();
  al.manager.openSession({ callId: 'c1' }, 's1');
  await seconds(1);
  // The second session is the same user's, but its request id isn't this phone's.
  await add(AL, 'appshare', { pairs: { fmtp: 's2', requestid: '7', server: 'media.example.com' }, state: 'DIALING' });
  al.root.connectManager.logout();
  // Logging out stops "s1" alone; "s2" belongs to the other device.
  expect(al.ordered()).toEqual([['stopSharing', { callId: 'c1', sessionId: 's1' }]]);
});

test('whoever comes back is offered what is shared now, and nothing that has ended without him', async () => {
  const { bo, add, end } = await startMeeting();
  const share = (fmtp: string) => add(AL, 'appshare', { pairs: { fmtp, requestid: '7', server: 'media.example.com' } });
  await share('s1');
  // While Bo is away "s1" ends and "s2" begins, so a session remembered from before must not be
  // offered to him on his return.
  await end('im', BO);
  await end('appshare', AL);
  await share('s2');
  bo.told();
  await add(BO, 'im');
  const offers = bo.told().map(([name, info]) => [name, Object(info).sessionId]);
  // Compared as sets, so it doesn't matter how often "s2" is offered, only that "s1" isn't.
  expect(new Set(offers.map(String))).toEqual(new Set(['viewerSessionAvailable,s2']));
});

test('on the desktop whoever shares something brings everybody into the messages', async () => {
  const managersToStart = ['nativeInterface', 'localSipManager', 'presentationManager', 'sharingManager'];
  const { company, al, add, end, asked } = await startMeeting({ frontEnd: { zukAccess: 'ui_qt', managersToStart } });
  // Al is out of the messages and the third member has only audio, so both have to be brought in.
  await end('im', AL);
  await add(CY, 'audio');
  al.manager.openSession({ callId: 'c1' }, 's1');
  // Waits longer than the other tests, as the messages are opened besides the sharing.
  await seconds(3);
  expect(company.conversations.all.get('c1')?.legOf(AL, 'im')).toBeDefined();
  // The invitation goes to the two other members and not to Al himself.
  const invitation = expect.objectContaining({ message: '', recips: `${CY};${BO}` });
  expect(asked()).toContainEqual(['send_im', invitation]);
  expect(al.told()).toMatchObject([['sessionOpened', { sessionId: 's1' }]]);
});
