/*
 * Exercises leaving and reopening the messages of a communication, with one signed-in user and a
 * test company that acts as the server. A test has `begin` create the conversation there, lets
 * time pass until the middleware has heard of it, and then calls the manager. Results are read on
 * two sides: `asked` gives the commands that reached the server, `events` what the host was told.
 * Reading empties both, so a bare call before the step under test discards what the set-up caused.
 * `provide` replaces the sharing or presentation manager where its answers decide how the closing
 * goes.
 */
import { expect, test, vi } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { ManagerSlot } from '../../managers';
import type { CCommunicationManager } from '..';

const [AL, BO] = ['al@example.com', 'bo@example.com'];

/** "al" writes with "bo" in "c1", and has legs of other types there too. */
async function startWriting(...types: string[]) {
  const phone = await startSignedIn('communicationManager');
  const { company, root } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  // Bo's leg is added first, so the ids come back as his and then al's in the order of `types`.
  // After `startWriting('im', 'hidden')` they are Bo's, im, hidden, and the tests skip the first.
  // Only al's legs are leaders, which makes him the last leader when a presentation is on.
  const begin = () => {
    const { conversations } = company;
    const messages = conversations.begin(AL, 'c1');
    const add = (userid: string, type: string, pairs = {}) =>
      conversations.addLeg(messages, { type, userid, creator: AL, state: 'ACTIVE', isLeader: userid === AL, pairs }).id;
    return conversations.change(() => [add(BO, 'im'), ...types.map((type) => add(AL, type, { fmtp: `of ${type}` }))]);
  };
  /** What the managers have been asked that `provide` stands in for. */
  const orders: unknown[][] = [];
  // The replaced manager has just the operations that are keys of `answers`. One without a result
  // must still be listed with `undefined`, or calling it would throw.
  const provide = (manager: string, answers: Record<string, unknown>) => {
    // Only the first argument is recorded, so the generated request id that `stopPresentation`
    // gets as its second doesn't show up in `orders`.
    const order = (name: string) => (args: object) => {
      orders.push([name, args]);
      return answers[name];
    };
    const operations = Object.fromEntries(Object.keys(answers).map((name) => [name, order(name)]));
    const { startedManager } = root;
    const find = (slot: ManagerSlot) => (slot === manager ? operations : startedManager.call(root, slot));
    vi.spyOn(root, 'startedManager').mockImplementation(find as typeof startedManager);
  };
  /** What the server has been asked since the last look. */
  const asked = () =>
    company.session.commands
      .splice(0)
      .flatMap(({ action, fields }) =>
        action === 'control_call' ? `${fields['request']} ${fields['leglist']}` : (fields['message'] ?? []),
      );
  // `context` looks the context up at each call, because closing can remove it.
  return { ...phone, manager, begin, provide, orders, asked, context: () => manager.getConversationContext('c1') };
}

test('whoever closes the messages leaves them, with what is hidden there', async () => {
  const { manager, begin, asked, context } = await startWriting('im', 'hidden');
  const [, im, hidden] = begin();
  await seconds(1);
  asked();
  manager.closeIMSession('c1');
  await seconds(1);
  expect(asked()).toEqual([`drop ${im}`, `drop ${hidden}`]);
  expect(context()?.IMSessionCreatedEventToBeSent).toBeUndefined();
});

test('whoever closes the messages as the network goes hears that he is still in them', async () => {
  const { manager, begin, events, company, root, context } = await startWriting('im');
  begin();
  await seconds(1);
  company.reachable = false;
  const errors = () =>
    events().flatMap(([name, info]) => (name === 'onComMg_ErrorOccurred' ? [Object(info).requestId, info] : []));
  // The middleware doesn't know yet that the network has gone.
  for (const requestId of ['r1', 'r2']) {
    errors();
    manager.closeIMSession('c1', requestId);
    // The error comes from the callback that goes with the drop command, once that counts as lost,
    // so time has to pass before it can be seen.
    await seconds(10);
    const error = { labelKey: 'GLOBAL_QAD_DISCONNECT_ERROR', callId: 'c1' };
    // `errors` flattens each error into two entries. A list of exactly two thus proves a single
    // error, under the id of this request.
    expect(errors()).toEqual([requestId, expect.objectContaining(error)]);
  }
  company.reachable = true;
  root.connectManager.checkNetworkConnection();
  await seconds(30);
  expect([context()?.mediasStatus.im, errors()]).toEqual([true, []]);
  expect(company.conversations.all.get('c1')?.legOf(AL, 'im')).toBeDefined();
});

test('whoever views something during a break hears that he stays in the messages, and does so when that has ended', async () => {
  const { manager, begin, events, company, context, provide } = await startWriting('im', 'appshare_viewer');
  const [, , viewer] = begin();
  await seconds(1);
  provide('sharingManager', {
    stopSharingIfIAmIAPublisherInThisCommunication: undefined,
    stopViewingIfIAmIAViewerInThisCommunication: viewer,
  });
  company.reachable = false;
  // After a minute the break is known. `closeIMSession` then reports the loss before it returns,
  // which is why the events are read below without waiting.
  await seconds(60);
  events();
  manager.closeIMSession('c1', 'r1');
  const error = { labelKey: 'GLOBAL_QAD_DISCONNECT_ERROR', requestId: 'r1' };
  expect(events()).toEqual([['onComMg_ErrorOccurred', expect.objectContaining(error)]]);
  // With -1 no leg is remembered, so the end of the viewing won't take the user out of the
  // messages later.
  expect(context()?.IMLegToReleaseWhenThisViewerLegIsReleased).toBe(-1);
});

test('messages that the server has yet to open are closed again when it does', async () => {
  const { manager, begin, asked, context } = await startWriting('im');
  manager.library.conversations.add('c1');
  // Closing compares this field with `undefined` only: any other value means that an opening is
  // still under way. Without it the conversation wouldn't be marked as closing.
  Object.assign(context() ?? {}, { IMSessionCreatedEventToBeSent: '' });
  manager.closeIMSession('c1', 'r1');
  // The conversation has no legs yet, so there is nothing to drop. The mark is what remains, and
  // it makes the middleware drop the leg once the server begins the conversation.
  expect([context(), manager.isClosing('c1')]).toEqual([undefined, true]);
  const [, im] = begin();
  await seconds(1);
  expect(asked()).toContain(`drop ${im}`);
});

test('the last leader of a presentation ends it before he goes', async () => {
  const { manager, begin, asked, context, provide, orders } = await startWriting('im');
  provide('presentationManager', { stopPresentation: undefined });
  const [, im] = begin();
  await seconds(1);
  Object.assign(context()?.mediasStatus ?? {}, { presentation: true });
  asked();
  manager.closeIMSession('c1');
  // The drop is held back for 400 ms after the presentation is told to stop. At 300 ms it must not
  // have gone out, at 500 ms it must have.
  await seconds(0.3);
  expect([orders, asked()]).toEqual([[['stopPresentation', { callId: 'c1' }]], []]);
  await seconds(0.2);
  expect(asked()).toEqual([`drop ${im}`]);
});

test('the messages wait for the end of what the user views in them, here or on another device', async () => {
  const { manager, begin, asked, context, provide } = await startWriting('im', 'appshare_viewer');
  const [, , viewer] = begin();
  await seconds(1);
  asked();
  const nothing = { stopSharingIfIAmIAPublisherInThisCommunication: undefined };
  provide('sharingManager', { ...nothing, stopViewingIfIAmIAViewerInThisCommunication: viewer });
  manager.closeIMSession('c1');
  await seconds(1);
  // No command goes out yet. The leg id kept in the context ties leaving the messages to the end
  // of the viewing.
  expect([asked(), context()?.IMLegToReleaseWhenThisViewerLegIsReleased]).toEqual([[], viewer]);

  // With -1 this device views nothing, so al's viewer leg counts as that of another device. That
  // device is sent a message, and the im leg is still not dropped here.
  provide('sharingManager', { ...nothing, stopViewingIfIAmIAViewerInThisCommunication: -1 });
  manager.closeIMSession('c1');
  await seconds(1);
  const order = { header: 'INTERNAL_MDW', action: 'closeIMSession', callId: 'c1' };
  // The message is compared as text, so the order of its keys matters too. `sharingSessionId` is
  // the `fmtp` that `startWriting` gave the leg.
  expect(asked()).toEqual([JSON.stringify({ ...order, legId: viewer, sharingSessionId: 'of appshare_viewer' })]);
});

test('whoever opens the messages again stays in them when what he viewed has ended', async () => {
  const { manager, begin, asked, provide, company } = await startWriting('im', 'appshare_viewer');
  const [, im, viewer] = begin();
  await seconds(1);
  provide('sharingManager', {
    stopSharingIfIAmIAPublisherInThisCommunication: undefined,
    stopViewingIfIAmIAViewerInThisCommunication: viewer,
    isThereAPublishingIntoThisCommunication: undefined,
    checkIfViewerLegActiveOnLocalDevice: true,
  });
  manager.closeIMSession('c1');
  // Closing has noted the viewer leg as the one whose end takes the user out. Opening has to
  // cancel that, or the dropped leg pushed below would lead to a drop of the im leg.
  manager.openIMSessionMultipleUsers([], 'c1', 'r1');
  asked();
  company.session.pushTo('al', 'UpdateCall', 'c1');
  company.session.pushTo('al', 'UpdateCallLeg', 'c1', 'p', `${viewer}`, 'appshare_viewer', 'statustype=dropped');
  company.session.pushTo('al', 'UpdateCallEnd', 'c1');
  await seconds(1);
  expect(asked()).not.toContain(`drop ${im}`);
});

test('a communication that the user has no part in closes at the host', async () => {
  const { manager, begin, events, context } = await startWriting('hidden');
  begin();
  await seconds(1);
  events();
  const { mediasStatus } = context() ?? {};
  // Al has no im leg here, so closing only clears the `im` flag and tells the host. While audio is
  // on, the communication stays open. The second call finds no medium left and closes it, with Bo
  // as the one participant less.
  Object.assign(mediasStatus ?? {}, { im: true, audio: true });
  manager.closeIMSession('c1');
  Object.assign(mediasStatus ?? {}, { im: true, audio: false });
  manager.closeIMSession('c1');
  const media = (audio: boolean) => ['onComMg_updateMedia', { callId: 'c1', mediasStatus: { im: false, audio } }];
  expect(events()).toMatchObject([
    media(true),
    media(false),
    ['onComMg_closeCommunication', { callId: 'c1', nbParticipantsLess: 1 }],
  ]);
});

test('the owner of messages is shown again what is in them when he opens them', async () => {
  const { manager, begin, context, company, events, provide, orders } = await startWriting('im');
  provide('presentationManager', { sendEventPresentation: undefined });
  begin();
  const page = ['srv', 'd1', 'Plan.ppt', 3, 'ready', '0', 'o.ppt'] as const;
  company.session.pushTo('al', 'AddDocument', 'c1', 'document', 's1', ...page);
  await seconds(1);
  const presentationInfo = { callId: 'c1' };
  Object.assign(context() ?? {}, { presentationInfo });
  // A participant already told of isn't announced again, so the record of Bo is removed to see him
  // announced on opening.
  delete context()?.eventParticipantAddedAlreadySent[BO];
  events();
  manager.openIMSessionMultipleUsers([], 'c1', 'r1');
  expect(events()).toMatchObject([
    ['onComMg_IMSessionCreated', { callId: 'c1', requestId: 'r1' }],
    ['onComMg_addParticipant', { newParticipantInfo: { userid: BO } }],
    ['onComMg_documentUpdated', { callId: 'c1', document: { name: 'Plan.ppt' } }],
  ]);
  expect(orders).toEqual([['sendEventPresentation', presentationInfo]]);
});
