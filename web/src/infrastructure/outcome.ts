/** What a web-service operation hands to its caller when it fails. */
export interface ServiceError {
  resultCode: string;
  comment: string;
  cause?: string;
  destinationType?: string;
}

export type Outcome<T> = { ok: true; value: T } | { ok: false; error: ServiceError };
export type Done<T> = (outcome: Outcome<T>) => void;
