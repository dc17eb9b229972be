/*
 * Checks what the host is told when a server call and a softphone session at the computer turn out
 * to be one call. `start` prepares the call "c1" and the connected session "s1" without linking
 * them; each test then links them in its own way. `link` announces the linkage and returns just
 * the events this caused, so calling it twice shows what is told only once. The record and the
 * context keep their changes between these calls, so the order of steps matters.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { place, pyxCompany } from '../../../../../dev/testing/routing';
import type { CCommunicationManager } from '..';
import { CLocalSIPConversationContext } from '../records';

const AL = 'al@example.com';

/** The call "c1", in which the main device is active, at the computer to which a PYX user has moved his calls. */
async function start(mainDevice: 'DESKPHONE' | 'SOFTPHONE') {
  const company = pyxCompany();
  const { devices } = company.people.hire('al');
  // The kind of main device has to be set before signing in. Together with the computer's mode it
  // decides which of the two ways of linking applies: DESKPHONE gives the nomadic mode, SOFTPHONE
  // the QUIBEL one.
  Object.assign(devices[0] ?? {}, { type: mainDevice });
  const routing = company.routing.of('al');
  if (mainDevice === 'SOFTPHONE') company.routing.computer.mode = 'SIP';
  routing.presentation = { destination: [place('PC', '5099', true)] };
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
  const { root, events } = await startSignedIn('communicationManager', { company, frontEnd });
  const manager = root.communicationManager as CCommunicationManager;
  manager.library.conversations.add('c1');
  const context = manager.needConversationContext('c1');
  context.mapOfDevicesStates['5000'] = 'ACTIVE';
  const record = new CLocalSIPConversationContext('s1', 'u1', 'SIP_Connected');
  manager.sipContextsStorage['s1'] = record;
  /** What the host hears of a new link. */
  const link = () => {
    // Reset so that the linkage is announced on each call of `link`; the bare `events()` then
    // throws away what was heard before.
    context.sipCallIdLinkageAlreadySent = false;
    events();
    manager.send_onComMg_sipCallIdLinkage('c1');
    return events().map(([name, info]) => [name.replace('onComMg_', ''), info]);
  };
  return { company, manager, context, record, link, events };
}

test('the session behind a call on the desk phone is no communication of its own', async () => {
  const { manager, context, record, link, events, company } = await start('DESKPHONE');
  expect(manager.isNomadic_sipModeCurrentlyUsed('c1')).toBe(true);
  context.SIPSessionId = 'SIP_MdwSession_7';
  context.pyxCorrelation.realSIPSessionId = 's1';
  const linked = ['sipCallIdLinkage', { callId: 'c1', sipSessionId: 'SIP_MdwSession_7' }];
  // The first link closes s1 as a communication and marks its record as hidden. The second finds
  // the mark and sends the linkage alone.
  expect([link(), link()]).toEqual([
    [['closeCommunication', { nbParticipantsLess: 0, sipSessionId: 's1' }], linked],
    [linked],
  ]);
  // The session now rings, is visible again, and the host shows a notice that can be answered.
  // Both notices are closed, then the call is linked to s1 for a moment before the made-up session
  // takes over, which keeps the notice from blinking.
  Object.assign(record, { state: 'SIP_incoming', physicalSessionHiddenToUI: false });
  context.previousCapabilitiesIntoMediaInvitation.ableToAnswer = true;
  const told = link();
  expect(told.slice(-2)).toEqual([['sipCallIdLinkage', { callId: 'c1', sipSessionId: 's1' }], linked]);
  expect(context.previousCapabilitiesIntoMediaInvitation.ableToAnswer).toBeUndefined();

  // He goes on talking on his mobile.
  company.session.pushTo('al', 'UpdateCall', 'c1');
  // Device 7000 isn't his main device, so the computer leaves the call: both the made-up session
  // and the real one behind it are forgotten, and the host gets -1 as the session.
  const leg = [`userid=${AL}`, 'statustype=answered', 'statuscode=203', 'device_id=7000'];
  company.session.pushTo('al', 'UpdateCallLeg', 'c1', 'p1', 'l1', 'audio', ...leg);
  await seconds(1);
  events();
  manager.send_onComMg_callMediaOpened(undefined, 'c1', 'Conversation');
  const opened = events().find(([name]) => name === 'onComMg_callMediaOpened');
  expect(opened?.[1]).toMatchObject({ deviceUsed: '7000', sipSessionId: '-1', localSipUsed: false });
  expect(context).toMatchObject({ SIPSessionId: undefined, pyxCorrelation: { realSIPSessionId: undefined } });
});

test('a session of the computer becomes the one of its server call', async () => {
  const { manager, context, record, link } = await start('SOFTPHONE');
  expect(manager.isQUIBEL_ModeCurrentlyUsed('c1')).toBe(true);
  context.SIPSessionId = 's1';
  // Marks the session as shown on its own. The first link closes it and clears the mark, so the
  // second has nothing left to close.
  record.SipOnlyMode = true;
  const linked = ['sipCallIdLinkage', { callId: 'c1', sipSessionId: 's1' }];
  const closed = ['closeCommunication', { nbParticipantsLess: 0, sipSessionId: 's1' }];
  expect([link(), link()]).toEqual([[closed, linked], [linked]]);
  // While the session rings, only its notice makes way.
  Object.assign(record, { state: 'SIP_incoming', SipOnlyMode: true });
  context.previousCapabilitiesIntoMediaInvitation.ableToAnswer = true;
  expect(link()).not.toContainEqual(closed);
  // `toEqual` ignores properties that are undefined, so the cleared `ableToAnswer` matches an
  // empty object.
  expect([context.previousCapabilitiesIntoMediaInvitation, record.SipOnlyMode]).toEqual([{}, false]);
});
