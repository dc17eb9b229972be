import type { CCall, CCallLeg } from '../../infrastructure/conversation';
import type { AudioState } from './audioMachine';
import type { CConversationContext } from './context';

type Update = (context: CConversationContext, call: CCall, legs: readonly CCallLeg[]) => void;

/** What an update of the call means for the user's audio, by its state. "SipRinging" is left before one comes. */
export const AUDIO_UPDATES: { readonly [S in AudioState]?: Update } = {};
