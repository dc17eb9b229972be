import { isRecord } from '../data';
import { each } from '../formats/jsonReader';
import { nothing } from '../formats/reader';
import { operations } from '../operation';
import { errorFirst, type Failed, type Finished, failureOnly, type ServiceError } from '../outcome';
import { address, RestClient } from './restClient';

/** A call as the server describes it. */
type RestCall = Readonly<Record<string, unknown>> & { readonly callRef: string };

const readCalls = each('calls', (call) => (isRecord(call) && call['callRef'] ? (call as RestCall) : undefined));

/**
 * The REST service for the calls of the user's devices. The middleware only sends digits with it, and asks to be called back;
 * all else goes over `ZUKTelephony.ts`.
 */
@operations
export class ZUKRestTelephony extends RestClient {
  #stateUrl = '';
  #devicesUrl = '';

  /** Takes the address below which the calls are found. */
  setUpTelephony(url: string): void {
    this.setUp(url);
  }

  setUpTelephonyState(url: string): void {
    this.#stateUrl = url;
  }

  setUpTelephonyDevices(url: string): void {
    this.#devicesUrl = url;
  }

  // Placing a call

  createCall(deviceId: string, callee: string, callback?: (result: { callRef?: string } | ServiceError) => void): void {
    this.call(
      'POST',
      '',
      (_data, answer) => ({ callRef: callRefOf(answer?.header('Location')) }),
      (outcome) => callback?.(outcome.ok ? outcome.value : outcome.error),
      { body: { deviceId, callee } },
    );
  }

  pickUpCall(
    otherCallRef: string,
    deviceId: string,
    otherPhoneNumber: string,
    autoAnswer?: boolean,
    callback?: Failed,
  ): void {
    const body = { otherCallRef, otherPhoneNumber, autoAnswer };
    this.#post(address`/${deviceId}/pickup`, body, callback, this.#devicesUrl);
  }

  // Taking a call, or not

  answerCall(callRef: string, deviceId: string, callback?: Failed): void {
    this.#post(address`/${callRef}/answer`, { deviceId }, callback);
  }

  redirect(callRef: string, redirectTo: string): void {
    this.#post(address`/${callRef}/redirect`, { redirectTo });
  }

  redirectToVoiceMail(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/redirect`, { redirectTo: 'VOICEMAIL' }, callback);
  }

  overflowToVoiceMail(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/overflowToVoiceMail`, undefined, callback);
  }

  // During a call

  hold(deviceId: string, callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/hold`, { deviceId }, callback);
  }

  retrieve(deviceId: string, callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/retrieve`, { deviceId }, callback);
  }

  alternate(deviceId: string, callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/alternate`, { deviceId }, callback);
  }

  transfer(activeCallRef: string, heldCallRef: string, callback?: Failed): void {
    this.#post(address`/${activeCallRef}/transfer`, { heldCallRef }, callback);
  }

  blindTransfer(callRef: string, transferTo: string, anonymous?: boolean, bypass?: boolean, callback?: Failed): void {
    this.#post(address`/${callRef}/blindtransfer`, { transferTo, anonymous, bypass }, callback);
  }

  merge(activeCallRef: string, heldCallRef: string, callback?: Failed): void {
    this.#post(address`/${activeCallRef}/merge`, { heldCallRef }, callback);
  }

  addParticipant(callRef: string, callee: string, callback?: Failed): void {
    this.#post(address`/${callRef}/participants`, { callee }, callback);
  }

  /** Moves the call to another of the user's devices. */
  switchDevice(callRef: string, deviceId: string, otherDeviceId: string): void {
    this.#post(address`/${callRef}/deviceLegs/${deviceId}`, { otherDeviceId });
  }

  /** Calls back after a success as after a failure: the next digits wait for that, since they mustn't overtake these. */
  sendDTMF(callRef: string, deviceId: string, digits: string, callback?: Finished): void {
    const body = { deviceId, number: digits };
    this.call('POST', address`/${callRef}/sendDtmf`, nothing, errorFirst(callback), { body });
  }

  startRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=start`, undefined, callback);
  }

  stopRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=stop`, undefined, callback);
  }

  pauseRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=pause`, undefined, callback);
  }

  resumeRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=resume`, undefined, callback);
  }

  // Leaving a call

  dropMe(callRef: string): void {
    this.#post(address`/${callRef}/dropme`);
  }

  terminateCall(callRef: string): void {
    this.call('DELETE', address`/${callRef}`, nothing);
  }

  // Asking to be called back

  requestCallback(callRef: string, callback?: (result: { error?: ServiceError }) => void): void {
    this.call('POST', address`/${callRef}/callback`, nothing, (outcome) =>
      callback?.(outcome.ok ? {} : { error: outcome.error }),
    );
  }

  /** The callback gets the answer as it comes, and nothing after a failure. */
  getCallbackRequests(callback?: (requests: unknown) => void): void {
    this.call(
      'GET',
      '/incomingCallbacks',
      (data) => data,
      (outcome) => outcome.ok && callback?.(outcome.value),
    );
  }

  getTelephonicState(callback: (calls: RestCall[] | ServiceError) => void): void {
    const base = this.#stateUrl;
    this.call('GET', '', readCalls, (outcome) => callback(outcome.ok ? outcome.value : outcome.error), { base });
  }

  /** A success is told by silence. */
  #post(path: string, body?: object, callback?: Failed, base?: string): void {
    this.call('POST', path, nothing, failureOnly(callback), { body, base });
  }
}

/** The call that the address of a new call names. One that isn't encoded counts as it stands. */
function callRefOf(location = ''): string | undefined {
  const callRef = /\/calls\/(.*)/.exec(location)?.[1];
  try {
    return callRef && decodeURIComponent(callRef);
  } catch {
    return callRef;
  }
}
