/*
 * Plays meetings through with signed-in phones that share one Company. Each test calls the
 * managers as a phone's host would, lets simulated seconds pass and compares the names of the
 * events that were heard. Steps go through a local helper that waits before it reads, so that
 * commands and what the company tells in return have arrived. Company, conversation and laser keep
 * their state from step to step, so the order of the steps is part of what is tested.
 */
import { expect, test } from 'vitest';
import type { ManagerSlot } from '../web/src/services/managers';
import { Company } from './server/company';
import { MONDAY, type SignedIn, seconds, startSignedIn } from './testing/middleware';

const BO = 'bo@example.com';

/** The managers as the host finds them. */
function hostOf({ root }: SignedIn) {
  // The type parameter keeps the literal slot name, so that each entry below has the type of its
  // own manager.
  const manager = <S extends ManagerSlot>(slot: S) => {
    const found = root.startedManager(slot);
    // A slot without a started manager fails here by its name, rather than later as a call on
    // undefined.
    if (!found) throw new Error(`There is no ${slot}`);
    return found;
  };
  return {
    meetings: manager('meetingManager'),
    communications: manager('communicationManager'),
    presentations: manager('presentationManager'),
    sharing: manager('sharingManager'),
  };
}

test('colleagues meet, and show each other a document and a screen', async () => {
  const company = new Company();
  // The communication manager is used below but is not among these, so the expected lists hold
  // nothing of its own events.
  const followed = ['meetingManager', 'presentationManager', 'sharingManager'] as const;
  const phones = [
    await startSignedIn(...followed, { company }),
    await startSignedIn(...followed, { company, login: 'bo' }),
  ] as const;
  const [al, bo] = [hostOf(phones[0]), hostOf(phones[1])];
  /** Runs a step, and gives in short what each of the two hosts hears. */
  const hear = async (step?: () => unknown) => {
    // Without a step this only lets time pass and takes away what has been heard so far.
    step?.();
    await seconds(3);
    // Repeated names are merged and stand in the order of their first hearing, so
    // 'onMeetingMgr_meetingUpdated' heard twice gives one 'meetingUpdated'. A phone that hears
    // nothing gives an empty text, which keeps al at index 0 and bo at index 1.
    return phones.map(({ events }) => [...new Set(events().map(([name]) => name.replace(/^on\w+Mgr_/, '')))].join(' '));
  };
  // Takes away what signing in has raised, or the first expectation would hold it too.
  await hear();

  // The plan below carries no id: the steps rely on a new company calling its first conference
  // this.
  const callId = 'conf1';
  // Milliseconds become seconds here, plus 3600 for one hour after MONDAY. The end below lies 7 *
  // 86,400 = 604,800 seconds after the start.
  const start_utc = MONDAY.getTime() / 1000 + 3600;
  const timeInfo = { start_utc, end_utc: start_utc + 7 * 86_400, recurrence: { type: 'daily', duration: 3600 } };
  const plan = { subject: 'Plan', type: 'scheduled', timeInfo, listInvited: [{ userid: BO }] };
  const made = 'meetingUpdated meetingStatusChanged';
  expect(await hear(() => al.meetings.createMeeting(plan))).toEqual([`createMeetingDone ${made}`, made]);
  // Each join is awaited on its own, so bo enters a meeting in which al already is.
  for (const { meetings } of [al, bo]) await hear(() => meetings.joinMeeting({ callId }));

  const listFiles = [new File(['x'], 'Plan.ppt')];
  const added = await hear(() => al.communications.addDocument({ callId, listFiles }));
  expect(added).toEqual(['documentUpdated', 'documentUpdated']);
  const conversation = al.meetings.library.conversations.getConversation(callId);
  // The document gets its id while it is added, so it is read back from the conversation. The
  // default only keeps the type a string.
  const [documentId = ''] = Object.keys(conversation?.documents.docs ?? {});
  const page = { callId, documentId, page: 2 };
  const begun = await hear(() => al.presentations.startPresentation(page));
  expect(begun).toEqual(['presentationStarted', 'presentationStarted']);
  expect(await hear(() => al.presentations.gotoPage(page))).toEqual(['onPageChanged', 'onPageChanged']);

  // Whoever doesn't lead only looks on.
  const point = () => bo.presentations.takeLaser({ callId });
  // Only the other party hears of a laser: whoever takes or releases it gets no event himself.
  expect(await hear(() => al.presentations.takeLaser({ callId }))).toEqual(['', 'laserTake']);
  expect(await hear(point)).toEqual(['', 'ErrorOccurred']);
  // Leading doesn't take the laser out of al's hand: he releases it himself before bo repeats the
  // step that failed above.
  await hear(() => conversation?.setPrivs({ userid: BO }, 'leader'));
  expect(await hear(() => al.presentations.releaseLaser({ callId }))).toEqual(['', 'laserRelease']);
  expect(await hear(point)).toEqual(['laserTake', '']);
  // Unlike the laser, an annotation is also reported to the one who drew it.
  const draw = () => bo.presentations.annotatePage({ ...page, data: '22,{id:1,type:"circle"},\n' });
  expect(await hear(draw)).toEqual(['annotationAdded', 'annotationAdded']);

  const share = () => bo.sharing.openSession({ callId }, 's1');
  // Opening a sharing session ends the running presentation for both, but only bo, who opens it,
  // hears sessionOpened.
  expect(await hear(share)).toEqual(['presentationStopped', 'presentationStopped sessionOpened']);
  const offered = await hear(() => bo.sharing.publish({ callId, appName: 'DESKTOP' }));
  expect(offered).toEqual(['viewerSessionAvailable', '']);
  const view = () => al.sharing.startViewing({ callId, sessionId: 's1' });
  expect(await hear(view)).toEqual(['viewerLegOpened', '']);

  await hear(() => bo.communications.closeIMSession(callId));
  // Leaving the conversation has to stop the native sharing as well, and that must be the last
  // call bo's phone gets in this step.
  expect(phones[1].host.calls.at(-1)).toMatchObject({ action: 'stopSharing', args: [{ callId, sessionId: 's1' }] });
  const end = () =>
    company.conversations.change(() => {
      // Ends the sharing from the company's side. The legs are altered inside change, and both
      // phones are expected to learn of it.
      const legs = company.conversations.all.get(callId)?.legs ?? [];
      for (const leg of legs) if (leg.type.startsWith('appshare')) leg.state = 'GONE';
    });
  // Bo took the laser and never put it down, so al hears it released together with the end of the
  // session.
  expect(await hear(end)).toEqual(['sessionClosed laserRelease', 'sessionClosed']);
  await hear(() => al.communications.closeIMSession(callId));
  expect(al.meetings.library.conversations.getConversation(callId)).toBeUndefined();
  // The meeting outlives the conversation that al has just left. On deletion the general event
  // comes before the Done event, the reverse of creation.
  const gone = await hear(() => al.meetings.deleteMeeting({ callId }));
  expect(gone).toEqual(['meetingDeleted deleteMeetingDone', 'meetingDeleted']);
});

// Each row is one way back into a meeting, and all three must end alike. The first entry completes
// the test's name.
test.each<[road: string, enter: (al: ReturnType<typeof hostOf>, callId: string) => void]>([
  ['joins it', ({ meetings }, callId) => meetings.joinMeeting({ callId })],
  ['joins it with audio', ({ communications }, callId) => communications.joinMeetingWithAudio(callId, 'r1')],
  ['opens its messages', ({ communications }, callId) => communications.openIMSessionMultipleUsers([], callId, 'r1')],
])('the owner of a meeting who has left it and %s sees what is shown, and can point', async (_road, enter) => {
  const company = new Company();
  const owner = await startSignedIn('presentationManager', { company });
  const { events } = owner;
  const [al, bo] = [hostOf(owner), hostOf(await startSignedIn({ company, login: 'bo' }))];
  /** Runs a step, and gives what the owner's host hears of presentations. */
  const hear = async (step: () => unknown) => {
    step();
    await seconds(3);
    // Names aren't merged here, so a presentation that is announced twice fails the test.
    return events().map(([name]) => name.replace('onPresentationMgr_', ''));
  };
  // The conference is put straight into the company, and both phones learn of it by the
  // announcement.
  const meeting = company.conferences.add({ owner: 'al@example.com', roster: BO });
  await hear(() => company.conferences.announce(meeting, [meeting.owner, BO]));
  const { id: callId } = meeting;
  await hear(() => al.meetings.joinMeeting({ callId }));
  await hear(() => bo.meetings.joinMeeting({ callId }));
  const conversation = al.meetings.library.conversations.getConversation(callId);
  // Bo has to lead before he can present and point below.
  await hear(() => conversation?.setPrivs({ userid: BO }, 'leader'));
  await hear(() => al.communications.addDocument({ callId, listFiles: [new File(['x'], 'Plan.ppt')] }));
  const [documentId = ''] = Object.keys(conversation?.documents.docs ?? {});
  const page = { callId, documentId, page: 2 };
  expect(await hear(() => bo.presentations.startPresentation(page))).toEqual(['presentationStarted']);
  expect(await hear(() => bo.presentations.takeLaser({ callId }))).toEqual(['laserTake']);
  await hear(() => al.communications.closeIMSession(callId));
  // Al is out of the meeting and hears nothing of the release, so his phone has to find out on its
  // return that the laser is free.
  expect(await hear(() => bo.presentations.releaseLaser({ callId }))).toEqual([]);

  // Emptied in place, so that the check of the commands below covers only the return.
  company.session.commands.length = 0;
  const shown = await hear(() => enter(al, callId));
  // Page changes are left out of the comparison, whereas presentationStarted must come exactly
  // once.
  expect(shown.filter((name) => name !== 'onPageChanged')).toEqual(['presentationStarted']);
  expect(company.session.commands.filter(({ fields }) => fields['display'] === 'im_win')).toEqual([]);
  // The taker hears nothing of his own laser and a refusal would raise an error event, so an empty
  // list means that he may point.
  expect(await hear(() => al.presentations.takeLaser({ callId }))).toEqual([]);
});
