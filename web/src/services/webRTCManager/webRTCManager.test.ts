/*
 * Signs in two users of one company, lets one send WebRTC data and checks what reaches the other,
 * before and after a first conversation. Each reading of `bo.events()` is expected to hold only
 * what came since the last.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CWebRTCManager } from '.';

test('front ends send each other data, which come through from the first conversation on', async () => {
  const frontEnd = () => ({ zukAccess: 'ui_desktop', managersToStart: ['webRTCManager'] });
  const al = await startSignedIn('webRTCManager', { frontEnd: frontEnd() });
  const bo = await startSignedIn('webRTCManager', { frontEnd: frontEnd(), company: al.company, login: 'bo' });
  const manager = al.root.webRTCManager as CWebRTCManager;
  const send = async (sdp: string) => {
    // The sender's own header is replaced by the manager's, as the message expected below shows.
    manager.sendWebRtcData({ data: { header: 'mine', sdp }, recips: ['bo@example.com'] });
    await seconds(1);
    return bo.events();
  };
  expect(await send('early')).toEqual([]);
  // The first call starts the listening. The second proves that it starts only once, or the offer
  // would arrive twice.
  for (const callid of ['c1', 'c2']) al.company.session.pushTo('bo', 'UpdateCall', callid, '');
  const sender = expect.objectContaining({ id: 'al@example.com', userid: 'al@example.com' });
  const message = { header: 'webRTCManager', sdp: 'offer' };
  expect(await send('offer')).toEqual([['onWebRTCMgr_newClientMessage', { sender, message }]]);
  // A message for another component isn't told.
  const text = JSON.stringify({ header: 'newsReaderMgr' });
  al.company.session.pushTo('bo', 'ClientMessage', 'al@example.com', 'Al', 1, text);
  // Without data the call mustn't throw here, and nothing may reach the other user.
  manager.sendWebRtcData({ recips: ['bo@example.com'] } as never);
  await seconds(1);
  expect(bo.events()).toEqual([]);
});
