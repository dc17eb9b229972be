import type { CCall } from '../../infrastructure/conversation';
import type { AudioEvent, AudioState, CalledParty } from './audioMachine';
import type { CConversationContext } from './context';

/** How the machine came into its state. */
export interface Entered {
  readonly event: AudioEvent;
  readonly from: AudioState;
  /** The state before that one. */
  readonly before: AudioState | undefined;
}

type Enter<A extends unknown[] = []> = (context: CConversationContext, entered: Entered, ...brought: A) => void;

/**
 * What happens as the user's audio comes into a state. The context has noted the state that was left. Each action runs in
 * a frame of its own.
 */
interface AudioStates {
  onWaitMakeCallRinging: Enter<[recipients: readonly CalledParty[], isPlacedElsewhere?: boolean]>;
  /** The called party comes from "ServiceInitiated" only. */
  onWaitOutgoingRing: Enter<[calledId?: string]>;
  onOutGoingRinging: Enter;
  onIncomingRingInProgress: Enter<[callerId: string | undefined, hasSipStack: boolean]>;
  onSipRinging: Enter<[callerId: string | undefined, sipSessionId?: string]>;
  onIncomingRing: Enter<[callerId: string | undefined]>;
  onIdle: Enter;
  /** The call comes with an answered one only. */
  onConversation: Enter<[call?: CCall]>;
  onServiceInitiated: Enter;
  onOnHold: Enter;
  onActiveHold: Enter;
}

export const AUDIO_STATES: Partial<AudioStates> = {};
