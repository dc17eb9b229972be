/*
 * Turns method calls into actions of the host bridge. Softphone commands and the answer to a
 * cellular call go out as notices, which bring nothing back; the stop commands and the queries use
 * the bridge's `call`, and the queries pass its outcome to the caller's callback. The constructor
 * registers the object under a fixed name as soon as the host is ready. The bridge is looked up
 * anew for each command, which throws if there is none.
 */
import { logger } from '../infrastructure/logging';
import { maskData } from '../infrastructure/secrets';
import { type HostBridge, platform } from '../platform';
import {
  type HostAnswer,
  NATIVE_APPLICATION,
  type NativeApplication,
  type NumberAnswer,
} from '../services/hostServices';

/**
 * The host command object for a host that brings none of its own: it turns commands into bridge actions. It offers only
 * what is here; callers test for the rest. A failing bridge is the caller's to report.
 */
export class CNativeApplication implements Partial<NativeApplication> {
  /**
   * The prefix of the notices' action names, as in "QORGap.SendDTMF", and the target of the stop
   * commands.
   */
  readonly #component: string;

  constructor(component: string, _start?: object) {
    this.#component = component;
    const { init } = logger.Category;
    logger.info(init, `CNativeApplication creation is running .....${component}`);
    const { host } = platform();
    // Construction succeeds without a host, but the object isn't registered and each command then
    // throws in `bridge`.
    if (!host) {
      logger.warn(init, `CNativeApplication: the host bridge is not available for ${component}`);
      return;
    }
    // Registration waits for the host; until then the host can't find the object by its name.
    host.whenReady(() => {
      host.register(NATIVE_APPLICATION, this);
      logger.info(init, `${NATIVE_APPLICATION} is now declared`);
    });
  }

  MakeAudioCall(remoteParty: string, requestId?: string): void {
    this.#commandSoftphone('MakeAudioCall', { remoteParty, requestId });
  }

  MakeVideoCall(remoteParty: string, requestId?: string): void {
    this.#commandSoftphone('MakeVideoCall', { remoteParty, requestId });
  }

  AcceptCall(sessionId: string): void {
    this.#commandSoftphone('AcceptCall', { sessionId });
  }

  AcceptCallAudioOnly(sessionId: string): void {
    this.#commandSoftphone('AcceptCallAudioOnly', { sessionId });
  }

  RejectCall(sessionId: string): void {
    this.#commandSoftphone('RejectCall', { sessionId });
  }

  HangupCall(sessionId: string): void {
    this.#commandSoftphone('HangupCall', { sessionId });
  }

  HoldCall(sessionId: string): void {
    this.#commandSoftphone('HoldCall', { sessionId });
  }

  ResumeCall(sessionId: string): void {
    this.#commandSoftphone('ResumeCall', { sessionId });
  }

  SendDTMF(sessionId: string, digit: string): void {
    this.#commandSoftphone('SendDTMF', { sessionId, digit });
  }

  Mute(sessionId: string, video: boolean, mute: boolean): void {
    this.#commandSoftphone('Mute', { sessionId, video, mute });
  }

  /**
   * Goes straight to `#notify`, so unlike the other softphone commands it logs no warning.
   */
  UnMuteVideoCall(sessionId: string): void {
    this.#notify('UnMuteVideoCall', { sessionId });
  }

  stopSharing(callId: string, sessionId: string): void {
    this.#order('stopSharing', { callId, sessionId });
  }

  stopViewing(callId: string, sessionId: string): void {
    this.#order('stopViewing', { callId, sessionId });
  }

  /** The host answers the one cellular call that rings. */
  answerCallGSM(_callId?: unknown): void {
    // The given id isn't passed on: the payload is empty, and the action belongs to the plugin for
    // cellular calls, not to the component.
    log('answerCallGSM', {});
    bridge().notify('GSMPlugin.answerCallGSM', {});
  }

  /**
   * The callback gets "success" and the number, or "error", an empty number and the failure.
   */
  makeDialable(number: string, cb: NumberAnswer): void {
    this.#ask('makeDialable', { number }, cb as HostAnswer);
  }

  makeCanonical(number: string, prefix: boolean, cb: NumberAnswer): void {
    this.#ask('makeCanonical', { number, prefix }, cb as HostAnswer);
  }

  /**
   * The callback may be left out in the searches; the outcome is then only logged.
   */
  searchByNumber(number: string, cb?: HostAnswer): void {
    this.#search('searchByNumber', { number }, cb);
  }

  searchReducedContactByPhoneNumber(number: string, cb?: HostAnswer): void {
    this.#search('searchReducedContactByPhoneNumber', { number }, cb);
  }

  searchByUserid(userid: string, cb?: HostAnswer): void {
    this.#search('searchByUserid', { userid }, cb);
  }

  /** The host's own softphone interface should have taken these. */
  #commandSoftphone(command: string, payload: object): void {
    // The command is still sent after the warning, so a call can go on when the host lacks its own
    // interface.
    const problem = '!!! Problem during initialisation of SoftPhone Interface !!!';
    logger.warn(logger.Category.communicationManager, `${problem} => It's not normal that we go here !`);
    this.#notify(command, payload);
  }

  /**
   * A notice has no callbacks: whether the host carried it out isn't known here.
   */
  #notify(action: string, payload: object): void {
    log(action, payload);
    bridge().notify(`${this.#component}.${action}`, payload);
  }

  /**
   * Unlike a notice this is a bridge call, but with both callbacks undefined, so neither a result
   * nor a failure comes back.
   */
  #order(action: string, payload: object): void {
    log(action, payload);
    bridge().call(undefined, undefined, this.#component, action, [payload]);
  }

  /**
   * Logs the masked request first; `#ask` by itself logs only the outcome, as it does for the two
   * number conversions.
   */
  #search(action: string, payload: object, cb?: HostAnswer): void {
    log(action, payload);
    this.#ask(action, payload, cb);
  }

  /**
   * Makes the call with one callback for each outcome. It returns at once, and the answer comes
   * through `cb`.
   */
  #ask(action: string, payload: object, cb?: HostAnswer): void {
    const { nativeApp } = logger.Category;
    bridge().call(
      (result) => {
        logger.info(nativeApp, `${action} succeeded : ${JSON.stringify(result)}`);
        cb?.('success', result);
      },
      (failure) => {
        logger.warn(nativeApp, `${action} failed : ${JSON.stringify(failure)}`);
        // The failure is the third argument, so that the second is the result in both outcomes.
        cb?.('error', '', failure);
      },
      'QORGap',
      action,
      [payload],
    );
  }
}

/**
 * Throws instead of returning undefined, so that a command without a host fails visibly at the
 * caller.
 */
function bridge(): HostBridge {
  const { host } = platform();
  if (!host) throw new Error('The host bridge is missing');
  return host;
}

/**
 * The payload is masked before it is written, since it can hold dialled digits and numbers.
 */
function log(action: string, payload: object): void {
  logger.info(logger.Category.nativeApp, `${action} : ${JSON.stringify(maskData(payload, true))}`);
}
