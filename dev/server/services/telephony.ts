import { text } from '../../../web/src/infrastructure/xmlReader';
import { el } from '../../../web/src/infrastructure/xmlWriter';
import { Refusal, type WebServices } from '../webServices';

const CALL = 'call:1';
const LEG = { deviceId: 'desk1', media: 'AUDIO', state: 'ACTIVE' };

/** How an action names the call that it is for, by the action. */
const ACTIONS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(
    [
      'terminate',
      'reject',
      'hold',
      'holdParticipant',
      'retrieve',
      'alternate',
      'blindTransfer',
      'retrieveParticipant',
      'dropMe',
      'dropParticipant',
      'redirectToVoiceMail',
      'redirect',
      'switchDevice',
      'addParticipant',
      'answer',
      'startRecord',
      'stopRecord',
      'pauseRecord',
      'resumeRecord',
      'sendDtmf',
      'overflowToVoiceMail',
    ].map((action) => [action, 'callRef']),
  ),
  transfer: 'activeCallRef',
  merge: 'activeCallRef',
  pickup: 'otherCallRef',
};

const REST_ACTIONS = [
  'hold',
  'alternate',
  'transfer',
  'blindtransfer',
  'merge',
  'retrieve',
  'recording',
  'overflowToVoiceMail',
  'answer',
  'dropme',
  'redirect',
  'deviceLegs/desk1',
  'participants',
  'callback',
  'sendDtmf',
];

/** Call control. The user has one call, "call:1", with "bo" on the device "desk1". */
export function serveTelephony(services: WebServices): void {
  for (const [action, name] of Object.entries(ACTIONS)) {
    services.soap('ZukTelephony', action, ({ body }) => {
      const callRef = text(name)(body);
      return callRef === CALL ? {} : new Refusal('ERROR_CALL_NOT_FOUND', `There is no call ${callRef}`);
    });
  }
  services.soap('ZukTelephony', 'makeCall', { requestId: 'r1', callRef: CALL });
  services.soap('ZukTelephony', 'putInService');
  services.soap('ZukTelephony', 'putOutOfService');
  services.soap('ZukTelephony', 'getDevicesState', ({ body }) =>
    services.people
      .get(text('loginName')(body))
      ?.devices.map(({ id }) => el('deviceState', { deviceId: id, state: 'IN_SERVICE' })),
  );
  services.soap('ZukTelephony', 'getTelephonicState', [
    el('call', [
      el('callRef', CALL),
      el('participant', { firstName: 'Bo', name: 'Ek', phoneNumber: '5001' }),
      el('leg', LEG),
      el('capabilities', { terminate: 'true' }),
    ]),
  ]);

  for (const action of REST_ACTIONS) services.rest('POST', `/1.0/telephony/${CALL}/${action}`);
  services.rest('DELETE', `/1.0/telephony/${CALL}`);
  services.rest('POST', '/1.0/telephony');
  services.rest('GET', '/1.0/telephony/incomingCallbacks', { callbacks: [{ callbackId: 'cb1' }] });
  services.rest('GET', '/1.0/state', { calls: [{ callRef: CALL, legs: [LEG] }, { callRef: '' }] });
  services.rest('POST', '/1.0/devices/desk1/pickup');
}
