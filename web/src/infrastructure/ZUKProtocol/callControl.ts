/*
 * Binds the facade's names for call operations to methods of the telephony clients, passing the
 * arguments on. Nearly all rows are `gated`: a lost session is replaced first, then the client is
 * called. No row has a `refused` option, so a refusal is logged and the caller's callback doesn't
 * run. `listenCalls_Updated` is the exception, since it needs a session at that moment and doesn't
 * wait for one.
 */
import type { ZUKTelephony } from '../ZUK/ZUKTelephony';
import { client, connected, gated, listenForGood, sinceApi8_1 } from './members';

const core = client((self) => self);
/**
 * Reading `telephony.makeCall` here only makes a function that remembers the name.
 * `getTelephony()` runs at each call, so the rows can be built before there is a core.
 */
const telephony = client((self) => self.getTelephony());
/**
 * Used just behind `sinceApi8_1`, so older servers aren't asked. There `sendDTMF` falls back to
 * `telephony`, while `requestCallbackForCall` does nothing.
 */
const restTelephony = client((self) => self.getRestTelephony());

/** Acting on the calls of the user's devices. */
export const callControl = {
  // Placing a call
  makeCall: gated(telephony.makeCall),
  createCall: gated(telephony.createCall),
  pickUpCall: gated(telephony.pickUpCall),

  // Taking a call, or not
  takeCall_rcc: gated(telephony.answerCall, { callee: 'answerCall' }),
  rejectCall: gated(telephony.rejectCall),
  redirect: gated(telephony.redirect),
  redirectToVoiceMail: gated(telephony.redirectToVoiceMail),
  overflowToVoiceMail: gated(telephony.overflowToVoiceMail),
  /** Asks the one who can't be reached to call back. */
  requestCallbackForCall: gated(sinceApi8_1(restTelephony.requestCallback)),

  // During a call
  holdCall: gated(telephony.hold),
  retrieveCall: gated(telephony.retrieve),
  alternateCall: gated(telephony.alternate),
  transferCall: gated(telephony.transfer),
  blindTransfer: gated(telephony.blindTransfer),
  mergeCall: gated(telephony.merge),
  switchDevice: gated(telephony.switchDevice),
  sendDTMF: gated(sinceApi8_1(restTelephony.sendDTMF, telephony.sendDTMF)),
  startRecord: gated(telephony.startRecord),
  stopRecord: gated(telephony.stopRecord),
  pauseRecord: gated(telephony.pauseRecord),
  resumeRecord: gated(telephony.resumeRecord),

  // The parties of a conference
  addParticipant: gated(telephony.addParticipant),
  holdParticipantCall: gated(telephony.holdParticipant),
  retrieveParticipantCall: gated(telephony.retrieveParticipant),
  dropParticipant: gated(telephony.dropParticipant),

  // Leaving a call
  dropMe: gated(telephony.dropMe),
  terminateCall: gated(telephony.terminate),

  // The calls that exist
  getTelephonicState: gated(telephony.getTelephonicState),
  updateCallsState: gated(telephony.updateState),
  listenCalls_Updated: connected(listenForGood('ZUKTelephony.calls_updated')),

  // The user's devices
  refreshDevicesState: gated(core.refreshDevicesState),
  putInService: gated(telephony.putInService),
  putOutOfService: gated(
    (self, ...[deviceId, callback]: [...Parameters<ZUKTelephony['putOutOfService']>, requestId?: string]) =>
      self.getTelephony().putOutOfService(deviceId, callback),
  ),
};
