import { expect, test } from 'vitest';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { plugIn, startWithSoftphone } from '../../../../../dev/testing/softphone';

/** What the host has heard since the last look, by the events' short names. */
function listen({ events, root }: SignedIn) {
  return (state: 'incoming' | 'connected' | 'disconnected', number = '') => {
    root.nativeInterface.dispatch('onNativeInterface_GSMEvent', [{ state, number }]);
    return events().map(([name, info]) => [name.replace('onComMg_', ''), info]);
  };
}

test('a private call rings, is spoken in and ends, and the server has no part in it', async () => {
  const phone = await startSignedIn('communicationManager');
  phone.events();
  const tell = listen(phone);
  const [[name, invitation]] = tell('incoming', '0701') as [[string, { gsmId: number }]];
  const { gsmId } = invitation;
  expect([name, invitation]).toEqual([
    'audioMediaInvitation',
    {
      callerInfo: expect.objectContaining({
        phoneNumber: '0701',
        nickname: '0701',
        type: 'UNKNOWN',
        isAnonymous: false,
      }),
      capabilities: expect.objectContaining({ ableToAnswer: true, ableToReject: true, devicesInService: [] }),
      participants: [],
      gsmId,
    },
  ]);
  const remotePartyInfo = expect.objectContaining({ phoneNumber: '0701' });
  const connected = [
    ['addParticipant', { gsmId, newParticipantInfo: remotePartyInfo }],
    ['addParticipant', { gsmId, newParticipantInfo: expect.objectContaining({ userid: 'al@example.com' }) }],
    ['closeInvitation', { callId: '', sipSessionId: '', gsmId }],
    ['callMediaOpened', { callState: 'Conversation', remotePartyInfo, localSipUsed: false, localGSMUsed: true, gsmId }],
  ];
  expect(tell('connected')).toEqual(connected);
  expect(tell('disconnected')).toEqual([
    ['closeInvitation', { callId: '', sipSessionId: '', gsmId }],
    ['closeCommunication', { callId: '', nbParticipantsLess: 0, gsmId }],
  ]);
  expect(tell('disconnected')).toEqual([]);
});

test('a call that rings on the cellular line too goes on ringing on the softphone', async () => {
  const phone = await startWithSoftphone('communicationManager');
  plugIn(phone.softphone, phone.company, 'al');
  const tell = listen(phone);
  tell('incoming', '5001');
  phone.company.calls.act('bo', 'makeCall', { deviceId: 'desk2', callee: '5000' });
  await seconds(1);
  const invitation = { callId: 'conv-1', sipSessionId: 'sip1', gsmId: expect.any(Number) };
  expect(phone.events()).toContainEqual(['onComMg_audioMediaInvitation', expect.objectContaining(invitation)]);
  expect(tell('disconnected')).toEqual([]);
});

test('another call takes the place of one whose end the phone has not told', async () => {
  const phone = await startSignedIn('communicationManager');
  phone.events();
  const tell = listen(phone);
  const names = (told: unknown[][]) => told.map(([name]) => name);
  expect(names(tell('incoming', '0701'))).toEqual(['audioMediaInvitation']);
  expect(names(tell('incoming', '0702'))).toEqual(['audioMediaInvitation']);
  tell('connected');
  expect(names(tell('incoming'))).toEqual(['closeCommunication', 'audioMediaInvitation']);
  tell('disconnected');
  // Nobody has seen it ring.
  expect(tell('connected')[0]).toMatchObject(['addParticipant', { newParticipantInfo: { type: 'ANONYMOUS' } }]);
});
