import { makeAsPossibleDisplayName, makeDisplayName } from '../displayName';
import { flag, list, outline, record, text, type XmlReader, type XmlScope } from '../formats/xmlReader';
import { given, type XmlContent } from '../formats/xmlWriter';
import { operation } from '../operation';
import { type Answered, errorFirst, type Finished, resultFirst, type ServiceError } from '../outcome';
import { readTelephonicState, type TelephonicCall } from '../records/telephonicState';
import type { Hub } from './hub';
import type { SoapCallback, SoapDocument } from './SOAPProxy';
import { type ActionOptions, SoapClient, unlessOvertaken } from './soapClient';
import { XAB } from './XAB';

declare module './hub' {
  interface Topics {
    'ZUKTelephony.calls_updated': CallsState;
  }
}

type Created = (result: { ZUKRequestId: string; callRef: string } | { error: ServiceError }) => void;

/** The user's calls as a list of them shows them. */
export interface CallsState {
  calls: { callRef: string; displayName: string; caps: { terminate: boolean }; device: string }[];
}

/** Milliseconds that the server gets to follow a change before the calls are asked for again. */
const REFRESH_DELAY = 1000;

/** The actions whose requests name the user too. */
const OF_USER = new Set([
  'getTelephonicState',
  'getDevicesState',
  'terminate',
  'reject',
  'holdParticipant',
  'transfer',
  'blindTransfer',
  'merge',
  'retrieveParticipant',
  'dropMe',
  'dropParticipant',
  'redirectToVoiceMail',
  'redirect',
]);

const readCallsState = list(
  'call',
  record<CallsState['calls'][number]>({
    callRef: text('callRef'),
    displayName: joined('participant', displayNameOf),
    caps: record({ terminate: flag('terminate') }),
    device: joined('leg', text('deviceId')),
  }),
);

/** Acts on the calls of the user's devices. */
export class ZUKTelephony extends SoapClient {
  /** Whether the calls' state is polled once a call has been placed or ended. */
  static USE_TELEPHONY_STATE = false;

  readonly E_UPDATED = 'ZUKTelephony.calls_updated';
  /** Milliseconds after which known calls count as changed, and are asked for again. */
  readonly REFRESH_TIME = 20_000;

  readonly #callsState: CallsState = { calls: [] };
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super({
      name: 'ZukTelephony',
      namespace: (version) => `/ruv/ns/${version === '7.1' ? '2011/12/01' : '2009/10/01'}/zuk/telephonyServiceSchema`,
      // Sent twice, these would call somebody again, undo themselves, or do the same to what has come since.
      once: ['makeCall', 'addParticipant', 'pickup', 'alternate', 'sendDtmf', 'putOutOfService'],
      changes: {
        hold: 'held calls',
        retrieve: 'held calls',
        alternate: 'held calls',
        switchDevice: 'device in use',
        startRecord: 'recording',
        stopRecord: 'recording',
        pauseRecord: 'recording',
        resumeRecord: 'recording',
      },
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_UPDATED);
  }

  /** Ends the polling. */
  stop(): void {
    clearTimeout(this.#timer);
  }

  forgetUser(): void {
    this.stop();
    this.#callsState.calls = [];
  }

  // Placing a call

  makeCall(callee: string): void {
    this.#sendOnly('makeCall', { deviceId: this.core?.getDevice(), callee });
  }

  createCall(deviceId: string, callee: string, callback?: Created, autoAnswer?: boolean): void {
    const read = record({ ZUKRequestId: text('requestId'), callRef: text('callRef') });
    this.call('makeCall', { deviceId, callee, autoAnswer }, read, (outcome) => {
      callback?.(outcome.ok ? outcome.value : { error: outcome.error });
    });
  }

  pickUpCall(
    otherCallRef: string,
    deviceId: string,
    otherPhoneNumber: string,
    autoAnswer?: boolean,
    callback?: Finished,
  ): void {
    this.#act('pickup', { otherCallRef, deviceId, otherPhoneNumber, autoAnswer }, callback);
  }

  // Taking a call, or not

  answerCall(callRef: string, deviceId: string, callback?: Finished): void {
    this.#act('answer', { callRef, deviceId }, callback);
  }

  rejectCall(callRef: string, callback?: Finished): void {
    this.#act('reject', { callRef }, callback);
  }

  redirect(callRef: string, redirectTo: string, callback?: Finished): void {
    this.#act('redirect', { callRef, redirectTo }, callback);
  }

  redirectToVoiceMail(callRef: string, callback?: Finished): void {
    this.#act('redirectToVoiceMail', { callRef }, callback);
  }

  overflowToVoiceMail(callRef: string, callback?: Finished): void {
    this.#act('overflowToVoiceMail', { callRef }, callback);
  }

  // During a call

  hold(deviceId: string, callRef: string, callback?: Finished): void {
    this.#act('hold', { deviceId, callRef }, callback);
  }

  retrieve(deviceId: string, callRef: string, callback?: Finished): void {
    this.#act('retrieve', { deviceId, callRef }, callback);
  }

  alternate(deviceId: string, callRef: string, callback?: Finished): void {
    this.#act('alternate', { deviceId, callRef }, callback);
  }

  transfer(activeCallRef: string, heldCallRef: string, callback?: Finished): void {
    this.#act('transfer', { activeCallRef, heldCallRef }, callback);
  }

  blindTransfer(callRef: string, transferTo: string, anonymous?: boolean, bypass?: boolean, callback?: Finished): void {
    this.#act('blindTransfer', { callRef, transferTo, anonymous, bypass }, callback);
  }

  merge(activeCallRef: string, heldCallRef: string, callback?: Finished): void {
    this.#act('merge', { activeCallRef, heldCallRef }, callback);
  }

  /** Moves the call to another of the user's devices. */
  switchDevice(callRef: string, deviceId: string, otherDeviceId: string, callback?: Finished): void {
    this.#act('switchDevice', { callRef, deviceId, otherDeviceId }, callback);
  }

  sendDTMF(callRef: string, deviceId: string, digits: string, callback?: Finished): void {
    this.#act('sendDtmf', { callRef, deviceId, number: digits }, callback);
  }

  startRecord(callRef: string, callback?: Finished): void {
    this.#act('startRecord', { callRef }, callback);
  }

  stopRecord(callRef: string, callback?: Finished): void {
    this.#act('stopRecord', { callRef }, callback);
  }

  pauseRecord(callRef: string, callback?: Finished): void {
    this.#act('pauseRecord', { callRef }, callback);
  }

  resumeRecord(callRef: string, callback?: Finished): void {
    this.#act('resumeRecord', { callRef }, callback);
  }

  // The parties of a conference

  addParticipant(callRef: string, callee: string, callback?: Finished): void {
    this.#act('addParticipant', { callRef, callee }, callback, partyOf(callRef, callee));
  }

  holdParticipant(callRef: string, participantId: string, callback?: Finished): void {
    this.#act('holdParticipant', { callRef, participantId }, callback);
  }

  retrieveParticipant(callRef: string, participantId: string, callback?: Finished): void {
    this.#act('retrieveParticipant', { callRef, participantId }, callback);
  }

  dropParticipant(callRef: string, participantId: string, callback?: Finished): void {
    this.#act('dropParticipant', { callRef, participantId }, callback, partyOf(callRef, participantId));
  }

  // Leaving a call

  dropMe(callRef: string, callback?: Finished): void {
    this.#act('dropMe', { callRef }, callback);
  }

  terminate(callRef: string): void {
    this.#sendOnly('terminate', { callRef });
  }

  // The user's devices

  putInService(deviceId?: string, macAddress?: string, callback?: Finished): void {
    this.#act('putInService', [given('deviceId', deviceId), given('macAddress', macAddress)], callback);
  }

  putOutOfService(deviceId?: string, callback?: Finished): void {
    this.#act('putOutOfService', [given('deviceId', deviceId)], callback);
  }

  /** The session core reads the answer. */
  getDevicesState(fwSessionId: string, loginName: string, handler: SoapCallback): void {
    this.send('getDevicesState', { fwSessionId, loginName }, handler);
  }

  // The calls there are

  getTelephonicState(callback: Answered<TelephonicCall[]>): void {
    this.call('getTelephonicState', undefined, readTelephonicState, resultFirst(callback));
  }

  /** Asks for the calls, and again as long as there are any. */
  @operation()
  updateState(): void {
    this.stop();
    const read = (document: XmlScope) => {
      XAB.log(() => `ZUKTelephony::updateState : ${JSON.stringify(readTelephonicState(document))}`);
      return readCallsState(document);
    };
    this.call('getTelephonicState', undefined, read, (outcome) => {
      if (!outcome.ok) return;
      this.#callsState.calls = outcome.value;
      this.core?.getHub().send(this.E_UPDATED, this.#callsState);
      if (outcome.value.length) this.#updateLater(this.REFRESH_TIME);
    });
  }

  getCallsState(): CallsState {
    return this.#callsState;
  }

  #updateLater(delay = 0): void {
    this.stop();
    this.#timer = setTimeout(() => this.updateState(), delay + REFRESH_DELAY);
  }

  /** Nobody waits for the answer. */
  #sendOnly(action: string, content: XmlContent): void {
    this.send(action, content, ZUKTelephony.USE_TELEPHONY_STATE ? () => this.#updateLater() : undefined);
  }

  /** The callback gets the failure, and nothing after a success. */
  #act(action: string, content: XmlContent, callback?: Finished, options?: ActionOptions): void {
    const read = (answer?: SoapDocument) => {
      XAB.log(() => `ZUKTelephony::${action} succeeded : ${answer && outline(answer)}`);
    };
    this.call(action, content, read, unlessOvertaken(errorFirst(callback)), options);
  }

  protected override send(action: string, content: XmlContent, callback?: SoapCallback, options?: ActionOptions): void {
    super.send(action, content, callback, { loginName: OF_USER.has(action), ...options });
  }
}

/**
 * Adding and dropping somebody change the same thing: whoever is called in again mustn't be dropped by an earlier request. The
 * two may name him by different forms of his number, which have the same end.
 */
function partyOf(callRef: string, number: string): ActionOptions {
  const end = /\d{4}$/.exec(number.replaceAll(' ', ''))?.[0] ?? number;
  return { changes: `${end} in ${callRef}` };
}

function joined(name: string, read: XmlReader<string>): XmlReader<string> {
  return (scope) => list(name, read)(scope).join(', ');
}

function displayNameOf(participant: XmlScope): string {
  const name = makeDisplayName(text('firstName')(participant), text('name')(participant));
  return makeAsPossibleDisplayName(name || text('displayName')(participant), text('phoneNumber')(participant));
}
