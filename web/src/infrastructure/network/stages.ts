/** Where the session with the session server stands. */
export type Stage =
  'signedOut' | 'stopped' | 'signingIn' | 'failed' | 'refused' | 'pipeOpen' | 'signedIn' | 'repairing';

interface Rules {
  /** Whether a pipe that breaks is repaired. `late`: only one that has been silent for too long. */
  readonly repairs: 'always' | 'late' | 'never';
  /** Where the session may go by itself. A sign-in, a repair, a break on purpose and a sign-out begin anew from anywhere. */
  readonly next: readonly Stage[];
}

export const STAGES: Readonly<Record<Stage, Rules>> = {
  /** The server may still have to hear of the sign-out. */
  signedOut: { repairs: 'never', next: [] },
  /** The pipe is broken, and stays so until somebody restores it. */
  stopped: { repairs: 'never', next: [] },
  /** Up to the pipe's first data. */
  signingIn: { repairs: 'late', next: ['pipeOpen', 'signedIn', 'failed', 'refused'] },
  /** The sign-in has been reported as failed. A late answer still lets the user in. */
  failed: { repairs: 'late', next: ['pipeOpen', 'signedIn', 'refused'] },
  /** The server has refused the user. Whoever asked for the sign-in decides what follows: the layer doesn't try again. */
  refused: { repairs: 'never', next: ['signedIn'] },
  /** The server speaks, but hasn't let the user in yet. */
  pipeOpen: { repairs: 'always', next: ['signedIn', 'failed', 'refused'] },
  signedIn: { repairs: 'always', next: ['stopped', 'refused'] },
  /** Waits, asks whether the server answers at all, and signs in again, unless the old pipe comes back. */
  repairing: { repairs: 'always', next: ['signedIn', 'refused'] },
};
