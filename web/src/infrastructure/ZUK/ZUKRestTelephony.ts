import { isRecord } from '../data';
import { each } from '../jsonReader';
import { logger } from '../logging';
import { operation } from '../operation';
import { errorFirst, type Failed, type Finished, failureOnly, type ServiceError } from '../outcome';
import { nothing } from '../reader';
import { address, RestClient } from './restClient';

/** A call as the server describes it. */
type RestCall = Readonly<Record<string, unknown>> & { readonly callRef: string };

const readCalls = each('calls', (call) => (isRecord(call) && call['callRef'] ? (call as RestCall) : undefined));

/** Acts on the calls of the user's devices, as far as the REST services go. */
export class ZUKRestTelephony extends RestClient {
  readonly logCategory = logger.Category.zukProtocol;
  #stateUrl = '';
  #devicesUrl = '';

  /** The calls' address. */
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

  @operation()
  createCall(deviceId: string, callee: string, callback?: (result: { callRef?: string } | ServiceError) => void): void {
    this.call(
      'POST',
      '',
      (_data, answer) => ({ callRef: callRefOf(answer?.header('Location')) }),
      (outcome) => callback?.(outcome.ok ? outcome.value : outcome.error),
      { body: { deviceId, callee } },
    );
  }

  @operation()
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

  @operation()
  answerCall(callRef: string, deviceId: string, callback?: Failed): void {
    this.#post(address`/${callRef}/answer`, { deviceId }, callback);
  }

  @operation()
  redirect(callRef: string, redirectTo: string): void {
    this.#post(address`/${callRef}/redirect`, { redirectTo });
  }

  @operation()
  redirectToVoiceMail(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/redirect`, { redirectTo: 'VOICEMAIL' }, callback);
  }

  @operation()
  overflowToVoiceMail(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/overflowToVoiceMail`, undefined, callback);
  }

  // During a call

  @operation()
  hold(deviceId: string, callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/hold`, { deviceId }, callback);
  }

  @operation()
  retrieve(deviceId: string, callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/retrieve`, { deviceId }, callback);
  }

  @operation()
  alternate(deviceId: string, callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/alternate`, { deviceId }, callback);
  }

  @operation()
  transfer(activeCallRef: string, heldCallRef: string, callback?: Failed): void {
    this.#post(address`/${activeCallRef}/transfer`, { heldCallRef }, callback);
  }

  @operation()
  blindTransfer(callRef: string, transferTo: string, anonymous?: boolean, bypass?: boolean, callback?: Failed): void {
    this.#post(address`/${callRef}/blindtransfer`, { transferTo, anonymous, bypass }, callback);
  }

  @operation()
  merge(activeCallRef: string, heldCallRef: string, callback?: Failed): void {
    this.#post(address`/${activeCallRef}/merge`, { heldCallRef }, callback);
  }

  @operation()
  addParticipant(callRef: string, callee: string, callback?: Failed): void {
    this.#post(address`/${callRef}/participants`, { callee }, callback);
  }

  /** Moves the call to another of the user's devices. */
  @operation()
  switchDevice(callRef: string, deviceId: string, otherDeviceId: string): void {
    this.#post(address`/${callRef}/deviceLegs/${deviceId}`, { otherDeviceId });
  }

  /** Tells its success too: the next digits mustn't overtake these. */
  @operation()
  sendDTMF(callRef: string, deviceId: string, digits: string, callback?: Finished): void {
    const body = { deviceId, number: digits };
    this.call('POST', address`/${callRef}/sendDtmf`, nothing, errorFirst(callback), { body });
  }

  @operation()
  startRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=start`, undefined, callback);
  }

  @operation()
  stopRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=stop`, undefined, callback);
  }

  @operation()
  pauseRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=pause`, undefined, callback);
  }

  @operation()
  resumeRecord(callRef: string, callback?: Failed): void {
    this.#post(address`/${callRef}/recording?action=resume`, undefined, callback);
  }

  // Leaving a call

  @operation()
  dropMe(callRef: string): void {
    this.#post(address`/${callRef}/dropme`);
  }

  @operation()
  terminateCall(callRef: string): void {
    this.call('DELETE', address`/${callRef}`, nothing);
  }

  // Asking to be called back

  @operation()
  requestCallback(callRef: string, callback?: (result: { error?: ServiceError }) => void): void {
    this.call('POST', address`/${callRef}/callback`, nothing, (outcome) =>
      callback?.(outcome.ok ? {} : { error: outcome.error }),
    );
  }

  /** The answer is passed on as it comes. */
  @operation()
  getCallbackRequests(callback?: (requests: unknown) => void): void {
    this.call(
      'GET',
      '/incomingCallbacks',
      (data) => data,
      (outcome) => outcome.ok && callback?.(outcome.value),
    );
  }

  @operation()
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
