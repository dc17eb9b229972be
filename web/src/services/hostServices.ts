import type { HostPipe } from '../infrastructure/network';
import { platform } from '../platform';

/*
 * What the phone's native part, the host, does for the middleware. Any operation may be missing: whoever calls one tests
 * for it, or reports the failure. The host answers through the callback, or with a record that it returns, or with an
 * event of the native interface manager later, and never in two of these ways.
 */

/** Gets "success" and the host's result, or "error", an empty text and the host's failure. */
export type HostAnswer = (status: 'success' | 'error', result: unknown, failure?: unknown) => void;

/** Gets "success" and the number, or another word, an empty text and what went wrong. */
export type NumberAnswer = (result: string, number: string, error?: unknown) => void;

/** Turns numbers into the form that is dialled, and into the one that is kept. */
export interface Numbering {
  makeDialable(number: string, cb: NumberAnswer): unknown;
  makeCanonical(number: string, prefix: boolean, cb: NumberAnswer): unknown;
}

/** What makes the phone a desk set of the user's for a while. */
export interface MiniUserAgent {
  deviceId: string;
  main?: string;
  standBy?: string;
  tftp?: string;
  macAddress?: string;
  deviceType?: string;
}

/** The softphone. What becomes of a command it tells with SIP events. */
export interface Softphone {
  MakeAudioCall(remoteParty: string, requestId?: string): unknown;
  /** On the desktop the two windows for the video come before the request id. */
  MakeVideoCall(remoteParty: string, ...rest: unknown[]): unknown;
  AddVideoCall(sessionId: string, localVideoHandle?: unknown, RemoteVideoHandle?: unknown): unknown;
  AlternateCall(sessionId: string): unknown;
  SendVideoCallHandles(sessionId: string): unknown;
  AcceptCall(sessionId: string): unknown;
  AcceptVideoCall(sessionId: string): unknown;
  AcceptCallAudioOnly(sessionId: string): unknown;
  RejectCall(sessionId: string): unknown;
  ReferToAudio(sessionId: string, referToParty: string): unknown;
  ReferToVideo(sessionId: string, referToParty: string): unknown;
  HangupCall(sessionId: string): unknown;
  HoldCall(sessionId: string): unknown;
  ResumeCall(sessionId: string): unknown;
  TransferCall(sessionId_active: string, sessionId_held: string): unknown;
  ResumeVideoCall(sessionId: string): unknown;
  SendDTMF(sessionId: string, digit: string): unknown;
  setAutoTakeCall(isActivated: boolean): unknown;
  transferConferenceCall(activeCallId: string, onHoldCallId: string): unknown;
  Mute(sessionId: string, video: boolean, mute: boolean): unknown;
  UnMuteVideoCall(sessionId: string): unknown;
}

/** The object that takes commands for the phone. */
export interface NativeApplication extends Softphone, Numbering, HostPipe {
  clearMemoryCaches(): void;
  doKeepAliveZUK(): void;
  startdoKeepAliveZUKTimer(seconds: number): void;
  stopdoKeepAliveZUKTimer(): void;
  stopSharing(callId: string, sessionId: string): void;
  stopViewing(callId: string, sessionId: string): void;
  /** The results of the three searches hold the address book's records in `contacts`. */
  searchByNumber(number: string, cb?: HostAnswer): void;
  searchReducedContactByPhoneNumber(number: string, cb?: HostAnswer): void;
  searchByUserid(userid: string, cb?: HostAnswer): void;
  stopLocalStackSip(): void;
  getMacAddress(cb: (macAddress: string, error?: unknown) => void): unknown;
  startMiniUA(info: MiniUserAgent, requestId?: string): void;
  stopMiniUA(requestId?: string): void;
  isSipCallIdValid(sipSessionId: string, cb: (isValid: boolean) => void): unknown;
  /** Takes the cellular call that rings. */
  answerCallGSM(callId?: unknown): void;
}

/** The name under which host and middleware find that object. */
export const NATIVE_APPLICATION = 'nativeApplication';

/** Looked up at every call: the host may bring it late, or another one. */
export function nativeApplication(): Partial<NativeApplication> | undefined {
  return platform().host?.lookup(NATIVE_APPLICATION);
}

/** For who can't do without. An operation that it lacks fails as it is called. */
export function neededNativeApplication(): NativeApplication {
  const application = nativeApplication();
  if (!application) throw new Error(`There is no ${NATIVE_APPLICATION}`);
  return application as NativeApplication;
}

/** The contacts of the desktop's mail client. Each operation gives a list of records; what is no list counts as none. */
export interface DesktopContacts {
  /** By name. */
  get(name: string): unknown;
  getByContactId(contactId: string): unknown;
  getByPhoneNumber(number: string): unknown;
  getByEmail(address: string): unknown;
  getByImAddressOrEmail?(address: string): unknown;
}

export function desktopContacts(): DesktopContacts | undefined {
  return platform().host?.lookup('g_outlookContacts') as DesktopContacts | undefined;
}

/** The phone's own search of its address book. One of the two steps gets the records, or what went wrong. */
interface PhoneContacts {
  find(
    fields: readonly string[],
    onSuccess: (contacts: unknown) => void,
    onFailure: (error: unknown) => void,
    options: { filter: string; multiple: boolean },
  ): void;
}

export function phoneContacts(): PhoneContacts | undefined {
  return platform().host?.lookup('phoneContacts') as PhoneContacts | undefined;
}
