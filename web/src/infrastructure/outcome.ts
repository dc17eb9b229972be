import { messageOf } from './operation';

/** What a web-service operation hands to its caller when it fails. */
export interface ServiceError {
  resultCode: string;
  comment: string;
  cause?: string;
  destinationType?: string;
}

/** The connection has broken, or somebody has cancelled what was asked. */
export function isCutShort({ resultCode = '' }: Partial<ServiceError>): boolean {
  return ['CANCELED', 'UNSENT', 'error'].includes(resultCode);
}

/** The code by which it is told that the server doesn't know a session. */
export const BAD_SESSION = 'ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER';

/** Whether the server doesn't know the session. It has two ways to say so. */
export function isSessionUnknown({ resultCode, comment }: ServiceError): boolean {
  if (resultCode === BAD_SESSION) return true;
  return resultCode === 'ERROR_UNEXPECTED' && /^No framework session in API with this ID/.test(comment);
}

const NO_SERVICE = ['ERROR_SERVICE_UNAVAILABLE', 'ZukMdwError'];

/** The service has said nothing to the question: it was out of reach, or had no session. An HTTP status is a number. */
export function isUnanswered(error: ServiceError): boolean {
  const { resultCode } = error;
  return isCutShort(error) || isSessionUnknown(error) || NO_SERVICE.includes(resultCode) || /^\d+$/.test(resultCode);
}

export type Outcome<T> = { ok: true; value: T } | { ok: false; error: ServiceError };
export type Done<T> = (outcome: Outcome<T>) => void;

/** The callbacks that most callers give: for an answer, for a change, and for one whose success is told by silence. */
export type Answered<T> = (value?: T, error?: ServiceError) => void;
export type AnsweredErrorFirst<T> = (error?: ServiceError, value?: T) => void;
export type Finished = (error?: ServiceError) => void;
export type Failed = (error: ServiceError) => void;

/** What reading an answer gives. One that can't be read is a failure of ours. */
export function outcomeOf<T>(place: string, read: () => T): Outcome<T> {
  try {
    return { ok: true, value: read() };
  } catch (error) {
    const comment = `${place} : ${messageOf(error)}`;
    return { ok: false, error: { resultCode: 'INTERNAL_MIDDLEWARE_ERROR', comment } };
  }
}

/** For callers that get the error in first place, and nothing there when all went well. */
export function errorFirst<T>(callback?: AnsweredErrorFirst<T>): Done<T> {
  return (outcome) => (outcome.ok ? callback?.(undefined, outcome.value) : callback?.(outcome.error));
}

/** For callers that get the error behind the result. */
export function resultFirst<T>(callback?: Answered<T>): Done<T | undefined> {
  return (outcome) => (outcome.ok ? callback?.(outcome.value) : callback?.(undefined, outcome.error));
}

export function failureOnly(callback?: Failed): Done<unknown> {
  return (outcome) => {
    if (!outcome.ok) callback?.(outcome.error);
  };
}

/** For callers that tell a failure by what they get. */
export function valueOrError<T>(outcome: Outcome<T>): T | ServiceError {
  if (outcome.ok) return outcome.value;
  const { resultCode, comment } = outcome.error;
  return { resultCode, comment };
}
