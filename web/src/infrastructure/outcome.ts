import { messageOf } from './operation';

/** What a web-service operation hands to its caller when it fails. */
export interface ServiceError {
  resultCode: string;
  comment: string;
  cause?: string;
  destinationType?: string;
}

export type Outcome<T> = { ok: true; value: T } | { ok: false; error: ServiceError };
export type Done<T> = (outcome: Outcome<T>) => void;

/** What reading an answer gives. One that can't be read is a failure of ours. */
export function outcomeOf<T>(place: string, read: () => T): Outcome<T> {
  try {
    return { ok: true, value: read() };
  } catch (error) {
    const comment = `${place} : ${messageOf(error)}`;
    return { ok: false, error: { resultCode: 'INTERNAL_MIDDLEWARE_ERROR', comment } };
  }
}
