import type { HostPipe } from '../infrastructure/network';
import { platform } from '../platform';

/*
 * What the phone's native part, the host, does for the middleware. Any operation may be missing: whoever calls one tests
 * for it, or reports the failure. The host answers through the callback, or with a record that it returns, or with an
 * event of the native interface manager later, and never in two of these ways.
 */

/** Takes the host's answer: "success" and the result, or "error", an empty text and the host's reason. */
export type HostAnswer = (status: 'success' | 'error', result: unknown, failure?: unknown) => void;

/** Takes a converted number: "success" and the number, or another word, an empty text and the reason. */
export type NumberAnswer = (result: string, number: string, error?: unknown) => void;

/** Turns numbers into the form that is dialled, or into the canonical one, in which they are kept. */
export interface Numbering {
  makeDialable(number: string, cb: NumberAnswer): unknown;
  makeCanonical(number: string, prefix: boolean, cb: NumberAnswer): unknown;
}

/** The settings with which the host starts its mini user agent. */
export interface MiniUserAgent {
  deviceId: string;
  main?: string;
  standBy?: string;
  tftp?: string;
  macAddress?: string;
  deviceType?: string;
}

/** The commands that a softphone takes. It tells what comes of them by SIP events. */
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

/** The host's command object: it takes all commands for the phone. */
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
  /** Answers the cellular call that rings. */
  answerCallGSM(callId?: unknown): void;
}

/** The name under which the host's command object is found. */
export const NATIVE_APPLICATION = 'nativeApplication';

/** The host's command object, if there is one. It is looked up each time, since the host may bring it late, or replace it. */
export function nativeApplication(): Partial<NativeApplication> | undefined {
  return platform().host?.lookup(NATIVE_APPLICATION);
}

/** The host's command object; throws when there is none. */
export function neededNativeApplication(): NativeApplication {
  const application = nativeApplication();
  if (!application) throw new Error(`There is no ${NATIVE_APPLICATION}`);
  return application as NativeApplication;
}

/** The contacts of the desktop's mail client. Each operation gives a list of records; what is no list counts as none. */
export interface DesktopContacts {
  /** Finds contacts by their name. */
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
