import { messageOf } from './operation';

/** What a web-service operation hands to its caller when it fails. */
export interface ServiceError {
  resultCode: string;
  comment: string;
  cause?: string;
  destinationType?: string;
}

/** Whether a request has failed because the connection broke, or because it was cancelled. */
export function isCutShort({ resultCode = '' }: Partial<ServiceError>): boolean {
  return ['CANCELED', 'UNSENT', 'error'].includes(resultCode);
}

/** The result code for a session that the server doesn't know. */
export const BAD_SESSION = 'ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER';

/** Whether a failure means that the server doesn't know the session, which it can say in two ways. */
export function isSessionUnknown({ resultCode, comment }: ServiceError): boolean {
  if (resultCode === BAD_SESSION) return true;
  return resultCode === 'ERROR_UNEXPECTED' && /^No framework session in API with this ID/.test(comment);
}

const NO_SERVICE = ['ERROR_SERVICE_UNAVAILABLE', 'ZukMdwError'];

/** Whether the service hasn't dealt with a request: it was out of reach, or had no session. A numeric code is an HTTP status. */
export function isUnanswered(error: ServiceError): boolean {
  const { resultCode } = error;
  return isCutShort(error) || isSessionUnknown(error) || NO_SERVICE.includes(resultCode) || /^\d+$/.test(resultCode);
}

export type Outcome<T> = { ok: true; value: T } | { ok: false; error: ServiceError };
export type Done<T> = (outcome: Outcome<T>) => void;

/** The usual callbacks: for an answer, for a change, and for a change whose success isn't told. */
export type Answered<T> = (value?: T, error?: ServiceError) => void;
export type AnsweredErrorFirst<T> = (error?: ServiceError, value?: T) => void;
export type Finished = (error?: ServiceError) => void;
export type Failed = (error: ServiceError) => void;

/** Reads an answer. If that throws, the outcome is a failure of the middleware's own. */
export function outcomeOf<T>(place: string, read: () => T): Outcome<T> {
  try {
    return { ok: true, value: read() };
  } catch (error) {
    const comment = `${place} : ${messageOf(error)}`;
    return { ok: false, error: { resultCode: 'INTERNAL_MIDDLEWARE_ERROR', comment } };
  }
}

/** For callbacks that take (error, value): the error is undefined after a success. */
export function errorFirst<T>(callback?: AnsweredErrorFirst<T>): Done<T> {
  return (outcome) => (outcome.ok ? callback?.(undefined, outcome.value) : callback?.(outcome.error));
}

/** For callbacks that take (value, error). */
export function resultFirst<T>(callback?: Answered<T>): Done<T | undefined> {
  return (outcome) => (outcome.ok ? callback?.(outcome.value) : callback?.(undefined, outcome.error));
}

export function failureOnly(callback?: Failed): Done<unknown> {
  return (outcome) => {
    if (!outcome.ok) callback?.(outcome.error);
  };
}

/** For callbacks with one parameter, which is the value or the error. */
export function valueOrError<T>(outcome: Outcome<T>): T | ServiceError {
  if (outcome.ok) return outcome.value;
  const { resultCode, comment } = outcome.error;
  return { resultCode, comment };
}
