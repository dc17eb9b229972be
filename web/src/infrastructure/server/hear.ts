import { guard } from '../operation';
import type { PipeMessages } from './messages';
import type { CQORServer, ServerEvents } from './server';

/** The server writes many arguments either as a text or as a number. Steps that hear a message always get texts. */
type Texts<A extends unknown[]> = { [I in keyof A]: Exclude<A[I], number> };

/** A table of steps, by the name of the pipe message that each one hears. */
type Hearing = { readonly [K in keyof PipeMessages]?: (...args: Texts<PipeMessages[K]>) => void };

interface HearingOptions {
  /** Hears only the messages whose first argument is this text, such as the id of the owner's call. */
  readonly about?: string;
  /** Subscribers with priority 1 hear a message first, those with 9 last. */
  readonly priority?: number;
}

/**
 * Lets an object hear pipe messages, by a table from message to step. They end with the owner's `unsubscribeAll`, or with
 * the step that is returned. What fails in a step is logged, and the others still hear the message.
 */
export function hear(
  owner: object,
  server: CQORServer | undefined,
  table: Hearing,
  { about, priority }: HearingOptions = {},
): () => void {
  const filter = about === undefined ? undefined : { 0: about };
  const made = Object.entries(table).map(([message, step]) => {
    const name = message as keyof ServerEvents;
    const take = guard(owner, message, step as (...args: unknown[]) => void);
    const onMessage = (...args: unknown[]) => {
      take(...args.map(asText));
      return true;
    };
    return [name, server?.subscribe(owner, name, onMessage, filter, priority)] as const;
  });
  return () => {
    for (const [name, id] of made) server?.unsubscribe(name, id);
  };
}

function asText(argument: unknown): unknown {
  return typeof argument === 'number' ? String(argument) : (argument ?? undefined);
}
