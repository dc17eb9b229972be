/*
 * Merges two calls against a simulated exchange, first from a desk phone, then at the user's
 * computer. There the steps run against the clock, because the sessions are linked anew in several
 * looks after the exchange has answered.
 */
import { expect, test } from 'vitest';
import { startAtComputer, startCalling } from '../../../../../dev/testing/calling';

test('the exchange makes one call of two', async () => {
  const { manager, talkTo, told, company } = await startCalling();
  const pair = { heldCallId: await talkTo('bo'), activeCallId: await talkTo('cy', 'desk1') };
  const [held, active] = [pair.heldCallId, pair.activeCallId].map((id) => manager.getMyWuzAudioCallRef(id));
  const merge = (...given: Parameters<typeof manager.mergeCall>) => told(() => manager.mergeCall(...given));
  expect(await merge({ heldCallId: pair.heldCallId }, 'r')).toEqual(['ErrorOccurred r MISSING_CALLID_PARAMETER']);
  const call = manager.library.conversations.getCall(pair.heldCallId);
  // The flag is set on the model's own call object, so it must be taken back before the merge that
  // is to succeed.
  Object.assign(call ?? {}, { bix_conference: true });
  expect(await merge(pair, 'r')).toEqual(['dialingFailure r MERGE_CALL_WITH_CONFERENCE_FORBIDDEN']);
  Object.assign(call ?? {}, { bix_conference: false });

  expect(await merge(pair, 'r')).toEqual([`exchange merge ${active} ${held}`]);
  const together = [{ firstName: 'Cy' }, { firstName: 'Bo' }];
  expect(company.calls.callsOf('al')).toMatchObject([{ participants: together }]);
  // The two calls are one already. The request still goes out as the first entry, and its failure
  // follows as the second.
  expect((await merge(pair, 'r'))[1]).toBe('ErrorOccurred r MERGE_ACTION_FAILED');
});

test("on the user's computer the softphone's sessions are linked anew", async () => {
  const { manager, company, talkTo, told, onEvent } = await startAtComputer();
  const pair = { heldCallId: await talkTo('bo'), activeCallId: await talkTo('cy') };
  const links: unknown[] = [];
  onEvent(({ name, data: [info] }) => {
    const { callId, sipSessionId } = info as Record<string, unknown>;
    if (name === 'onComMg_sipCallIdLinkage') links.push([callId, sipSessionId]);
  });
  // The softphone goes on with both sessions.
  company.web.soap('ZukTelephony', 'merge', {});
  // Stops at 0.9 seconds, before the first look at 1000 milliseconds, so that only the two
  // placeholder links have been announced.
  await told(() => manager.mergeCall(pair), 0.9);
  expect(links.splice(0)).toEqual([
    [pair.heldCallId, 'noValue_1'],
    [pair.activeCallId, 'noValue_2'],
  ]);
  const { sipSessionInHold_CaseOfPyxConfWithQUIBEL: held } = manager.needConversationContext(pair.activeCallId);
  expect(held).toBe('sip1');
  // Now 1.1 seconds have passed and the first look is over. The list was emptied above, so it
  // holds just the new link.
  await told(() => {}, 0.2);
  expect(links).toEqual([[pair.activeCallId, 'sip2']]);
});

test('the call that the exchange goes on with gets the session, also where it was the one on hold', async () => {
  const { manager, company, talkTo, told, softphone } = await startAtComputer();
  const pair = { heldCallId: await talkTo('bo'), activeCallId: await talkTo('cy') };
  company.web.soap('ZukTelephony', 'merge', {});
  softphone.play = () => {};
  await told(() => manager.mergeCall(pair));
  const { conversations } = company;
  // The merge was answered without touching the calls, so their outcome is set by hand: the held
  // call goes on, the other is gone.
  conversations.change(() => {
    for (const { id, legs } of conversations.all.values()) {
      for (const leg of legs) leg.state = id === pair.heldCallId ? 'ACTIVE' : 'GONE';
    }
  });
  // Five seconds outlast the last look, at 4000 milliseconds.
  await told(() => {}, 5);
  expect(Object.values(manager.conversationContexts)).toMatchObject([{ id: pair.heldCallId, SIPSessionId: 'sip2' }]);
});
