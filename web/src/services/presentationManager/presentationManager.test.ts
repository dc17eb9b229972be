/*
 * Lets one or two signed-in users work against a simulated company and compares what their hosts
 * hear with what the server is asked. `startMeeting` builds the common situation and drops the
 * events and commands that this caused. `told` and `asked` empty what they return, so each look
 * covers just the time since the previous one, and a bare call of either throws away what the next
 * check shouldn't see. Commands and events need simulated time to get through, hence `seconds`
 * between a step and its check; refusals are there at once.
 */
import { expect, test, vi } from 'vitest';
import { Company } from '../../../../dev/server/company';
import type { Leg } from '../../../../dev/server/conversations';
import { type SignedIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CCommunicationManager } from '../communicationManager';
import type { ManagerSlot } from '../managers';
import type { CPresentationManager } from '.';

const [AL, BO, CY] = ['al@example.com', 'bo@example.com', 'cy@example.com'] as const;

function partner({ root, events }: SignedIn) {
  const manager = root.presentationManager as CPresentationManager;
  // Looked up at each call, because the conversation doesn't exist yet when the partner is made.
  const documents = () => manager.library.conversations.getConversation('c1')?.documents;
  /** What the host has heard since the last look. */
  const told = () => events().map(([name, info]) => [name.replace('onPresentationMgr_', ''), info]);
  return { root, manager, documents, told };
}

/** "al" leads the conversation "c1" with "bo", and has put a document of three pages into it. */
async function startMeeting() {
  const company = new Company();
  const al = partner(await startSignedIn('presentationManager', { company }));
  const bo = partner(await startSignedIn('presentationManager', { company, login: 'bo' }));
  const { conversations, session } = company;
  const change = async (step: () => void) => {
    conversations.change(step);
    await seconds(1);
  };
  // `more` is spread last, so it can turn the usual leg for messages into one with audio, or its
  // owner into a leader. The leg is assigned inside the callback, which is why its type has to be
  // asserted at the end.
  const add = async (userid: string, more: Partial<Leg> = {}) => {
    let leg: Leg | undefined;
    await change(() => {
      const messages = { type: 'im', userid, creator: AL, state: 'ACTIVE', ...more } as const;
      leg = conversations.addLeg(conversations.begin(AL, 'c1'), messages);
    });
    return leg as Leg;
  };
  const legs = { al: await add(AL, { isLeader: true }), bo: await add(BO) };
  al.documents()?.upload(new File(['x'], 'Plan.ppt'), AL, () => {});
  await seconds(2);
  // The document gets its id during the upload, so it is read from al's own list afterwards.
  const page = { callId: 'c1', documentId: Object.keys(al.documents()?.docs ?? {})[0] ?? '', page: 1 };
  for (const { told } of [al, bo]) told();
  session.commands.length = 0;
  /** What the server has been asked since the last look. */
  const asked = () => session.commands.splice(0).map(({ fields }) => fields);
  return { company, al, bo, change, add, legs, page, asked };
}

/**
 * Compares the label and whatever `more` names; the other fields of the error are left open.
 */
const refusal = (labelKey: string, more = {}) => ['ErrorOccurred', expect.objectContaining({ labelKey, ...more })];

test('a document is shown to everybody, page by page', async () => {
  const { al, bo, page, asked } = await startMeeting();
  const { callId, documentId } = page;
  al.manager.startPresentation(page, 'r1');
  await seconds(1);
  const slides = `https://uc.example.com/slides/set-c1/${documentId}`;
  // `docId` names the set of documents here, and the document itself is in `meetingDoc`. Both
  // hosts must get the same, with al as the reader, since he has turned to the page.
  const shown = {
    callId,
    docId: 'set-c1',
    meetingDoc: expect.objectContaining({ id: documentId, name: 'Plan.ppt', pages: 3, curPage: 1, updatedBy: AL }),
    currentPageUrl: `${slides}/1.png`,
    pagesUrls: [1, 2, 3].map((number) => `${slides}/${number}.png`),
    activeReader: expect.objectContaining({ userid: AL, firstName: 'Al' }),
  };
  expect(al.told()).toEqual([['presentationStarted', shown]]);
  expect(bo.told()).toEqual([['presentationStarted', shown]]);

  al.manager.gotoPage({ ...page, page: 3 });
  await seconds(1);
  // This replaces the whole expectation for `meetingDoc`, so from here on nothing but `curPage` is
  // compared in it.
  const third = { ...shown, currentPageUrl: `${slides}/3.png`, meetingDoc: expect.objectContaining({ curPage: 3 }) };
  expect([al.told(), bo.told()]).toEqual(Array(2).fill([['onPageChanged', third]]));
  asked();
  // The document has three pages, so 4 is refused just as a missing number is: three refusals with
  // 'r2'. The unknown document brings the fourth. The unknown communication brings no event at
  // all, which is why 'r4' doesn't appear below.
  al.manager.gotoPage({ ...page, page: 4 }, 'r2');
  for (const none of [undefined, null]) al.manager.gotoPage({ callId, documentId, page: none as never }, 'r2');
  al.manager.gotoPage({ ...page, documentId: 'd9' }, 'r3');
  al.manager.gotoPage({ ...page, callId: 'c9' }, 'r4');
  expect(al.told()).toEqual([
    ...Array(3).fill(refusal('WRONG_PAGE_NUMBER', { requestId: 'r2' })),
    refusal('WRONG_DOCUMENT_ID', { requestId: 'r3' }),
  ]);

  al.documents()?.setPresenter(BO);
  await seconds(1);
  expect(bo.told()).toEqual([['presenterChanged', { callId, amIPresenter: true, presenter: BO }]]);
  // Al can still stop the presentation after naming bo as the presenter.
  al.manager.stopPresentation({ callId });
  await seconds(1);
  expect(bo.told()).toEqual([['presentationStopped', callId]]);
  asked();
  // Nothing is shown any more, so a second stop must not reach the server.
  al.manager.stopPresentation({ callId });
  await seconds(1);
  expect(asked()).toEqual([]);
});

test('only leaders show and draw, in communications that there are', async () => {
  const { al, bo, page, asked } = await startMeeting();
  const operations = {
    startPresentation: 'START_PRESENTATION_NOT_ALLOWED',
    stopPresentation: 'STOP_PRESENTATION_NOT_ALLOWED',
    annotatePage: 'ANNOTATE_PAGE_NOT_ALLOWED',
    clearAnnotations: 'CLEAR_ANNOTATION_NOT_ALLOWED',
    eraseAnnotation: 'ERASE_ANNOTATION_NOT_ALLOWED',
    takeLaser: 'ANNOTATE_PAGE_NOT_ALLOWED',
    showLaser: 'ANNOTATE_PAGE_NOT_ALLOWED',
  } as const;
  for (const [name, label] of Object.entries(operations)) {
    // The same arguments go to every operation: `data` is there for drawing and `objectId` for
    // erasing.
    const ask = (user: typeof al, callId: string) =>
      user.manager[name as keyof typeof operations]({ ...page, callId, data: '', objectId: 1 }, 'r1');
    // Three calls for each operation: bo is a member but no leader, 'c9' doesn't exist, and the
    // last call names no communication. The first two must get the same refusal.
    ask(bo, 'c1');
    ask(al, 'c9');
    ask(al, '');
    const refused = refusal(label, {
      requestId: 'r1',
      middleWareInfo: expect.objectContaining({ functionName: name }),
    });
    expect(bo.told()).toEqual([refused]);
    const [unknown, [, missing] = []] = al.told();
    expect(unknown).toEqual(refused);
    // For the start just the refusal for 'c9' is compared, not what an empty call id brings.
    if (name === 'startPresentation') continue;
    expect(missing).toMatchObject({ labelKey: 'MISSING_CALLID_PARAMETER' });
    expect(missing).not.toHaveProperty('requestId');
  }
  await seconds(1);
  // Seven operations with three calls each: none of the 21 may lead to a command.
  expect(asked()).toEqual([]);
});

test('whoever presents brings everybody into the messages', async () => {
  const { company, al, change, add, legs, page, asked } = await startMeeting();
  const { root, manager } = al;
  // Al is out of the messages now, and cy will join with audio alone. Starting therefore has to
  // put al back into the messages and reach both others with an empty one.
  await change(() => {
    legs.al.state = 'GONE';
  });
  await add(CY, { type: 'audio' });
  manager.startPresentation(page, 'r1');
  await seconds(3);
  expect(company.conversations.all.get('c1')?.legOf(AL, 'im')).toBeDefined();
  expect(asked()).toContainEqual(expect.objectContaining({ message: '', recips: `${CY};${BO}` }));
  expect(al.told()).toMatchObject([['presentationStarted', {}]]);

  // Takes the place of the communications manager for whoever asks `startedManager`. Other slots
  // go to the real method, which is called on `root` because it was taken off its object.
  // `communications` is read at each call, so assigning it later has an effect at once.
  const requests = { amIaLeader: () => true, openIMSessionMultipleUsers: vi.fn(), sendIM: vi.fn() };
  const { startedManager } = root;
  let communications: object | undefined = requests;
  const find = (slot: ManagerSlot) =>
    slot === 'communicationManager' ? communications : startedManager.call(root, slot);
  vi.spyOn(root, 'startedManager').mockImplementation(find as typeof startedManager);
  // He is in the messages by now: they aren't opened again, and whoever is missing there is brought in.
  manager.startPresentation(page, 'r2');
  // These events come from the real manager, which `root.communicationManager` still gives. Two
  // sessions are announced, yet `sendIM` may have run just once in all.
  for (const requestId of ['r3', 'r4']) {
    root.communicationManager.dispatch('onComMg_IMSessionCreated', [{ callId: 'c1', requestId }]);
  }
  expect(requests.openIMSessionMultipleUsers).not.toHaveBeenCalled();
  expect(requests.sendIM.mock.calls).toEqual([[{ sessionId: 'c1', message: '', onlyOnline: true }]]);

  // Some front ends have no communications.
  communications = undefined;
  await seconds(1);
  asked();
  manager.stopPresentation(page);
  manager.startPresentation(page);
  await seconds(1);
  // One command is expected for the stop and the start together: the change to page 1. No empty
  // message goes before it, as there is no manager to send one.
  expect(asked()).toMatchObject([{ mode: 'change', page: '1' }]);
});

test('the owner of a conference who has left it is shown what goes on when he comes back', async () => {
  const { company, al, change, legs, page } = await startMeeting();
  // Pushes the server's event directly to al. Three empty texts mean that nothing is shown.
  const update = async (...shown: [document: string, page: string, pageName: string]) => {
    company.session.pushTo('al', 'UpdatePresentation', 'c1', 'set-c1', 'docs', ...shown);
    await seconds(1);
  };
  await change(() => {
    legs.al.state = 'GONE';
  });
  // While he is away he isn't told of page 1, but he is told that the presentation has ended.
  await update(page.documentId, '1', '1.png');
  await update('', '', '');
  const conversation = company.conversations.begin(AL, 'c1');
  await change(() => {
    conversation.pairs['bix_conference'] = 'true';
  });
  expect(al.told()).toEqual([['presentationStopped', 'c1']]);
  await update(page.documentId, '2', '2.png');
  expect(al.told()).toEqual([]);
  // The second page brought no event, but it is kept in the conversation's context, from which it
  // can be told later as a start.
  const context = (al.root.communicationManager as CCommunicationManager).getConversationContext('c1');
  const info = context?.presentationInfo;
  expect(info).toMatchObject({ callId: 'c1', currentPageUrl: expect.stringMatching(/2\.png$/) });
  if (info) al.manager.sendEventPresentation(info);
  // Going through JSON leaves out fields that are undefined.
  expect(al.told()).toEqual([['presentationStarted', JSON.parse(JSON.stringify(info))]]);
  // A page that the server hasn't named yet.
  await change(() => {
    company.conversations.addLeg(conversation, { type: 'audio', userid: AL, creator: AL, state: 'ACTIVE' });
  });
  await update(page.documentId, '2', '');
  // The defaults let a missing event fail in the comparison instead of in the destructuring.
  const [[name, changed] = []] = al.told();
  expect([name, changed]).toMatchObject(['onPageChanged', { pagesUrls: [] }]);
  expect(changed).not.toHaveProperty('currentPageUrl');
});

test('the owner of a meeting who joins it with audio, closes its messages and opens them again sees what is shown', async () => {
  const { al, change, legs, page } = await startMeeting();
  const communications = al.root.communicationManager as CCommunicationManager;
  // Somebody else goes on leading: the presentation stays.
  await change(() => {
    legs.bo.isLeader = true;
  });
  al.manager.startPresentation(page);
  for (const step of ['joinMeetingWithAudio', 'closeIMSession'] as const) {
    communications[step]('c1', 'r1');
    await seconds(1);
  }
  // Joining with audio and closing the messages add no event: there is one start, no stop and no
  // second start. Opening the messages again then tells him the start once more.
  expect(al.told()).toMatchObject([['presentationStarted', {}]]);
  communications.openIMSessionMultipleUsers([], 'c1', 'r2');
  await seconds(1);
  expect(al.told()).toMatchObject([['presentationStarted', {}]]);
});

test('everybody sees what is drawn, whatever else somebody sends', async () => {
  const { company, al, bo, page, asked } = await startMeeting();
  al.manager.startPresentation(page);
  await seconds(1);
  bo.told();
  // The number in front counts the drawing and the comma behind it: `{id:7,type:"erase"}` has 19
  // characters, so its record begins with 20.
  const record = (drawing: string) => `${drawing.length + 1},${drawing},\n`;
  const draw = async (...drawings: string[]) => {
    al.manager.annotatePage({ ...page, data: drawings.map(record).join('') });
    await seconds(1);
    return bo.told();
  };
  // With drawings `docId` is the document's own id, unlike in the events of the presentation,
  // where it is the set's.
  const drawn = (kind: string, drawing: object) => [
    `annotation${kind}`,
    { callId: 'c1', docId: page.documentId, pageNumber: 1, draw: expect.objectContaining(drawing) },
  ];
  // Ten records give six events. Four are passed over: the bare 7 is no record, shape 2 has a
  // single point, the `def` of pen 4 is a text and not a list, and the type of 6 is unknown. None
  // of them keeps the later ones from being told.
  const found = await draw(
    '{id:1,type:"shape",def:[[1,2],[3,4]],color:"#ff000080",width:3}',
    '7',
    '{id:2,type:"shape",def:[[1,2]]}',
    '{id:3,type:"pen",def:[[1,2],[3,4]],color:"00ff00"}',
    '{id:4,type:"pen",def:"ab"}',
    '{id:5,type:"circle"}',
    '{id:6,type:"unknown"}',
    '{id:1,op:"modify",type:"shape",transform:[5,[1,2],[3,4]]}',
    '{id:1,op:"modify",transform:[[1,2],[],null]}',
    '{type:"init",size:9}',
  );
  // Shapes have their points turned, [1,2] to [2,1], while pens keep theirs. '#ff000080' is parted
  // into '#FF0000' and 80 percent, so 0.8. Without a colour '#' and 1 remain, and without a width
  // 1. A change is recognised by `op` before its type counts, and just the second and third
  // entries of `transform` are turned: 5 stays, as does [1,2] in first place, and an empty list or
  // null passes unchanged.
  expect(found).toEqual([
    drawn('Added', {
      id: 1,
      def: [
        [2, 1],
        [4, 3],
      ],
      color: '#FF0000',
      opacity: 0.8,
      width: 3,
    }),
    drawn('Added', {
      id: 3,
      def: [
        [1, 2],
        [3, 4],
      ],
      color: '#00FF00',
      opacity: 1,
      width: 1,
    }),
    drawn('Added', { id: 5, color: '#', opacity: 1 }),
    drawn('Updated', { transform: [5, [2, 1], [4, 3]] }),
    drawn('Updated', { transform: [[1, 2], [], null] }),
    ['annotationInit', { type: 'init', size: 9, color: '#', opacity: 1, width: 1 }],
  ]);

  asked();
  // Ids come from whoever has drawn something.
  for (const objectId of [7, '7', '1,type:"pen"', '"']) al.manager.eraseAnnotation({ ...page, objectId });
  await seconds(1);
  expect(asked()[0]).toMatchObject({ mode: 'annotate', annotate_data: '20,{id:7,type:"erase"},\n' });
  // The text '7' arrives as the number 7. The other ids must stay one text, quotes included, so
  // that '1,type:"pen"' can't add a field or change the type.
  const erased = [7, 7, '1,type:"pen"', '"'].map((id) => drawn('Removed', { id, type: 'erase' }));
  expect(bo.told()).toEqual(erased);
  al.manager.getAnnotationsForPage(page);
  al.manager.clearAnnotations(page);
  await seconds(1);
  expect(asked().map(({ annotate_mode }) => annotate_mode)).toEqual(['get', 'clear']);
  expect(bo.told()).toEqual([['annotationsCleared', { callId: 'c1', docId: page.documentId, page: 1 }]]);
  // The record breaks off after its opening brace, so it can't be read and nothing is told.
  company.session.pushTo('bo', 'UpdateAnnotation', 'c1', 'add', page.documentId, '1', '7,{');
  await seconds(1);
  expect(bo.told()).toEqual([]);
});

test('one member at a time holds the pointer', async () => {
  const { company, al, bo, change, add, legs, asked } = await startMeeting();
  // The commands for the pointer are for leaders, and bo is to use them too.
  await change(() => {
    legs.bo.isLeader = true;
  });
  bo.told();
  const at = { callId: 'c1', docId: 'd1' };
  const by = (userid: string, more = {}) => ({ ...at, owner: expect.objectContaining({ userid }), ...more });
  const say = async (step: () => void) => {
    step();
    await seconds(1);
    return [al.told(), bo.told()];
  };
  asked();
  // Frozen, so a command that wrote into the host's object would throw.
  const positions = Object.freeze({ ...at, data: [[1, 2]] });
  // Whoever doesn't hold the pointer shows nothing: no command is sent, and no refusal comes
  // either.
  expect(await say(() => al.manager.showLaser(positions))).toEqual([[], []]);
  expect(await say(() => al.manager.takeLaser(at, 'r1'))).toEqual([[], [['laserTake', by(AL)]]]);
  expect(await say(() => al.manager.showLaser(positions))).toEqual([[], [['laserShow', by(AL, { data: [[1, 2]] })]]]);
  expect(await say(() => al.manager.hideLaser(at))).toEqual([[], [['laserHide', by(AL)]]]);
  // The message is compared as text, so the order of the fields counts: first what the host gave,
  // then `type` and `header`. The second command, `showLaser`, was called without a request id and
  // carries an empty one.
  const take = { id: 'r1', recips: BO, message: JSON.stringify({ ...at, type: 'TAKE', header: 'LaserPoints' }) };
  expect(asked().slice(0, 2)).toMatchObject([take, { id: '' }]);

  const comment = 'takeLaser() : Laser already taken !';
  const taken = refusal('GLOBAL_PARAMETER_ERROR', { middleWareInfo: expect.objectContaining({ comment }) });
  // Bo's client has remembered al as the holder from his message, so it refuses without asking
  // anybody. Giving back what he doesn't hold is passed over silently.
  expect(await say(() => bo.manager.takeLaser(at))).toEqual([[], [taken]]);
  expect(await say(() => bo.manager.releaseLaser(at))).toEqual([[], []]);
  expect(await say(() => al.manager.releaseLaser(at))).toEqual([[], [['laserRelease', by(AL)]]]);

  // Both take the pointer at once: then neither has it.
  const both = await say(() => {
    al.manager.takeLaser(at);
    bo.manager.takeLaser(at);
  });
  // Each client has already noted its own user when the other's message comes, so it announces the
  // loss and gives the pointer back. When the other's release arrives the holder is already
  // forgotten, and no `laserRelease` follows.
  expect(both).toEqual([[['laserCancel', by(BO)]], [['laserCancel', by(AL)]]]);
  expect([al.documents()?.laserOwner, bo.documents()?.laserOwner]).toEqual([undefined, undefined]);

  // Somebody outside the communication can't point, nor keep the others from pointing.
  const outsider = (message: object) => {
    // `message` comes last, so it can replace the call id.
    const text = JSON.stringify({ header: 'LaserPoints', callId: 'c1', ...message });
    company.session.pushTo('al', 'ClientMessage', CY, 'Cy', 'r1', text);
  };
  for (const type of ['TAKE', 'SHOW', 'HIDE']) expect(await say(() => outsider({ type }))).toEqual([[], []]);
  // A call id that isn't a text finds no conversation.
  expect(await say(() => outsider({ type: 'TAKE', callId: { toString: 1 } }))).toEqual([[], []]);

  // Whoever comes later learns who has the pointer, and whoever leaves gives it back.
  await say(() => bo.manager.takeLaser(at));
  asked();
  await add(CY);
  // Bo's client repeats its command when cy joins, for everybody but bo. Al knows the holder
  // already, so the repetition changes nothing for him.
  expect(asked()).toMatchObject([{ recips: `${AL};${CY}`, message: expect.stringContaining('"TAKE"') }]);
  al.told();
  await change(() => {
    legs.bo.state = 'GONE';
  });
  // Bo sends no release here: al's client frees the pointer when it hears that the holder has
  // gone. `docId` is then the conversation's current document instead of 'd1'. Nothing has been
  // presented, so it is undefined, which `toEqual` treats as absent.
  expect(al.told()).toEqual([['laserRelease', { callId: 'c1', owner: by(BO).owner }]]);
});
