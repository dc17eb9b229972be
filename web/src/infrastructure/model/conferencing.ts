import type { XmlDocument } from '../../platform';
import { find, textOf } from '../formats/xmlReader';
import { guard } from '../operation';
import type { CommandArguments, CQORServer } from '../server';

/** A failure that the conferencing interface reports. If it concerns several conferences, there is an error for each. */
export interface ConferencingError {
  readonly code?: number;
  readonly text?: string;
  readonly data?: string;
  /** The access code of the conference that the failure is about. */
  readonly vanity?: string;
}

/** What became of a conferencing request. Errors may come beside data. */
export type ConferencingAnswer<T> =
  /** Nothing has come, or a web page or half an answer in place of the answer. */
  | { readonly outcome: 'unanswered' }
  | { readonly outcome: 'failed'; readonly errors: readonly ConferencingError[]; readonly data: T | undefined }
  | { readonly outcome: 'empty' }
  | { readonly outcome: 'data'; readonly data: T };

/**
 * Sends a request to the conferencing interface. `read` finds the data in the answer's document: there are none when it
 * returns undefined or an empty list, or throws. `take` also runs when the request has failed; the caller wraps it in
 * `continued`, like the step of any answer.
 */
export function askConferencing<T>(
  server: CQORServer,
  action: string,
  parameters: CommandArguments,
  read: (document: XmlDocument) => T | undefined,
  take: (answer: ConferencingAnswer<T>) => void,
): void {
  const readData = guard(server, action, read);
  const onAnswer = (document: XmlDocument | undefined) => {
    if (!document) {
      take({ outcome: 'unanswered' });
      return;
    }
    const found = readData(document);
    const data = Array.isArray(found) && !found.length ? undefined : found;
    const errors = errorMessages(document).flatMap(({ vanities, ...error }) =>
      vanities.length ? vanities.map((vanity) => ({ ...error, vanity })) : [error],
    );
    if (errors.length) take({ outcome: 'failed', errors, data });
    else if (data !== undefined) take({ outcome: 'data', data });
    else take({ outcome: document.documentElement.localName === 'ulvar_bix' ? 'empty' : 'unanswered' });
  };
  server.sendBIX(undefined, onAnswer, action, parameters);
}

/** The messages of an answer that report a failure, each with all the conferences that it is about. */
export function errorMessages(document: XmlDocument | undefined) {
  return find('message', document)
    .filter((message) => message.getAttribute('type') === 'error')
    .map((message) => {
      const text = textOf(find('text', message)[0]);
      const data = textOf(find('data', message)[0]);
      return {
        code: Number.parseInt(message.getAttribute('code') ?? '', 10),
        ...(text && { text }),
        ...(data && { data }),
        vanities: find('vanity', message).map(textOf),
      };
    });
}
