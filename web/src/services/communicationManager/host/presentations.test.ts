import { expect, test, vi } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { CEventDispatcher, event } from '../../../infrastructure/events';
import type { CCommunicationManager } from '..';
import { Presentations } from './presentations';

const BO = 'bo@example.com';

/** "al" is in the conversation "c1" with these legs, and hears of meetings and presentations. */
async function startWith(...types: string[]) {
  const phone = await startSignedIn('communicationManager');
  const { company, root, events, host } = phone;
  const manager = root.communicationManager as CCommunicationManager;
  const { conversations } = company;
  conversations.change(() => {
    const conversation = conversations.begin(BO, 'c1');
    const add = (userid: string, type: string) =>
      conversations.addLeg(conversation, { type, userid, creator: BO, state: 'ACTIVE' });
    add(BO, 'audio');
    for (const type of types) add('al@example.com', type);
  });
  await seconds(1);
  const others = new CEventDispatcher({
    onMeetingMgr_meetingStatusChanged: event<[object]>(),
    onPresentationMgr_presentationStarted: event<[object]>(),
    onPresentationMgr_presentationStopped: event<[string]>(),
    onPresentationMgr_onPageChanged: event<[object]>(),
  });
  const started = vi.spyOn(root, 'startedManager').mockReturnValue(others as never);
  new Presentations(manager).start();
  started.mockRestore();
  const context = manager.getConversationContext('c1');
  if (!context) throw new Error('There is no conversation');
  events();
  company.session.commands.length = 0;
  const news = () => events().map(([name, info]) => [name.replace(/.*_/, ''), info]);
  const asked = () => company.session.commands.splice(0).map(({ fields }) => fields['request'] ?? fields['display']);
  return { context, others, news, asked, host };
}

test('whoever is shown something comes into the messages, and what it is stays known', async () => {
  const { context, others, news, asked, host } = await startWith('audio', 'hidden');
  const page = { callId: 'c1', docId: 'd1', currentPageUrl: '/1' };
  others.dispatch('onPresentationMgr_presentationStarted', [page]);
  expect(news()).toMatchObject([['updateMedia', { callId: 'c1', mediasStatus: { presentation: true, im: false } }]]);
  await seconds(0.7);
  expect([asked(), context.presentationInfo]).toEqual([['drop'], page]);
  await seconds(0.3);
  expect(asked()).toEqual(['im_win']);
  news();
  others.dispatch('onPresentationMgr_onPageChanged', [{ ...page, currentPageUrl: '/2' }]);
  expect([news(), context.presentationInfo]).toEqual([[], { ...page, currentPageUrl: '/2' }]);
  others.dispatch('onPresentationMgr_presentationStopped', ['c1']);
  expect(news()).toMatchObject([['updateMedia', { mediasStatus: { presentation: false } }]]);
  expect(context.presentationInfo).toBeUndefined();

  others.dispatch('onPresentationMgr_presentationStarted', [{ docId: 'd1' }]);
  others.dispatch('onPresentationMgr_presentationStopped', ['c9']);
  expect([news(), asked()]).toEqual([[], []]);
  expect(host.log.join()).toContain('MISSING_CALLID_PARAMETER');
});

test('nobody is called into a meeting that is over', async () => {
  const { context, others, news } = await startWith('im');
  context.localParticipantCapabilities.ableToMakeAudioEscalation = true;
  const { ableToMakeAudioEscalation: _, ...before } = context.localParticipantCapabilities.snapshot();
  others.dispatch('onMeetingMgr_meetingStatusChanged', [{ state: 'inactive', callId: 'c1' }]);
  others.dispatch('onMeetingMgr_meetingStatusChanged', [{ state: 'expired', callId: 'c1' }]);
  const capabilities = { ...before, ableToMakeAudioEscalation: false };
  expect(news()).toEqual([['localParticipantCapabilities', { callId: 'c1', capabilities }]]);
});
