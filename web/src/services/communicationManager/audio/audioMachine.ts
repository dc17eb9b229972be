import type { CCall, Recipient } from '../../../infrastructure/model/conversation';
import type { ParticipantInfo } from '../../participantManager';

/**
 * Each event with the state in which it counts, and the state to which it leads. In any other state the event changes nothing,
 * which happens in normal use. Nothing fires `ev_makeHold`.
 */
const TRANSITIONS = [
  ['ev_makeCall', 'Idle', 'WaitMakeCallRinging'],
  ['ev_makeCallRinging', 'WaitMakeCallRinging', 'WaitOutgoingRing'],
  ['ev_incomingRing', 'Idle', 'IncomingRingInProgress'],
  ['ev_offHook', 'IncomingRingInProgress', 'Conversation'],
  ['ev_sip_ringing', 'IncomingRingInProgress', 'IncomingRing'],
  ['ev_sip_ringing', 'Idle', 'SipRinging'],
  ['ev_incomingRing', 'SipRinging', 'IncomingRing'],
  ['ev_offHook', 'IncomingRing', 'Conversation'],
  ['ev_outgoingRing', 'WaitOutgoingRing', 'OutGoingRinging'],
  ['ev_established', 'WaitOutgoingRing', 'Conversation'],
  ['ev_established', 'OutGoingRinging', 'Conversation'],
  ['ev_established', 'Idle', 'Conversation'],
  ['ev_timeout', 'WaitMakeCallRinging', 'Idle'],
  ['ev_callInitiated', 'Idle', 'ServiceInitiated'],
  ['ev_originated', 'ServiceInitiated', 'WaitOutgoingRing'],
  ['ev_established', 'ServiceInitiated', 'Conversation'],
  ['ev_putOnHold', 'Conversation', 'OnHold'],
  ['ev_retrieve', 'OnHold', 'Conversation'],
  ['ev_makeHold', 'Conversation', 'ActiveHold'],
  ['ev_makeRetrieve', 'ActiveHold', 'Conversation'],
  ['ev_dropped', 'WaitMakeCallRinging', 'Idle'],
  ['ev_dropped', 'WaitOutgoingRing', 'Idle'],
  ['ev_dropped', 'OutGoingRinging', 'Idle'],
  ['ev_dropped', 'Conversation', 'Idle'],
  ['ev_dropped', 'ServiceInitiated', 'Idle'],
  ['ev_dropped', 'SipRinging', 'Idle'],
  ['ev_dropped', 'IncomingRingInProgress', 'Idle'],
  ['ev_dropped', 'IncomingRing', 'Idle'],
  ['ev_dropped', 'ActiveHold', 'Idle'],
  ['ev_dropped', 'OnHold', 'Idle'],
  ['ev_outgoingRing', 'OnHold', 'OutGoingRinging'],
  ['ev_outgoingRing', 'IncomingRingInProgress', 'OutGoingRinging'],
] as const;

type Transition = (typeof TRANSITIONS)[number];
export type AudioEvent = Transition[0];
export type AudioState = Transition[1 | 2];

/** Somebody who is to be in a call: a participant, or what is known of him. */
export interface CalledParty extends Omit<Recipient, 'user'> {
  readonly user: ParticipantInfo;
}

/** What the events bring to the entry action of the new state. Those that aren't here bring nothing. */
interface Brought {
  /** The user himself is the first recipient where his phone places the call. Or another device of his places it. */
  ev_makeCall: [recipients: readonly CalledParty[], isPlacedElsewhere?: boolean];
  /** From "Idle" also whether the phone has a SIP stack. */
  ev_incomingRing: [callerId: string | undefined, hasSipStack?: boolean];
  ev_sip_ringing: [callerId: string | undefined, sipSessionId?: string];
  ev_offHook: [call: CCall];
  ev_originated: [calledId: string | undefined];
  /** Nobody has been called: the messages stay open though nobody has written any. */
  ev_dropped: [keepsMessages?: boolean];
}

type AudioEventArguments<E extends AudioEvent> = E extends keyof Brought ? Brought[E] : [];

/** Runs once the machine is in the new state. Events that it fires are done when it returns. */
export type EntryAction = (event: AudioEvent, from: AudioState, to: AudioState, ...brought: unknown[]) => void;

/** Follows the user's audio in one call. */
export type AudioMachine = {
  /** Whoever writes the state directly runs no entry action. */
  current: AudioState;
} & { [E in AudioEvent]: (...brought: AudioEventArguments<E>) => void } & {
  [S in AudioState as `on${S}`]?: EntryAction;
};

export function audioMachine(): AudioMachine {
  const machine = { current: 'Idle' } as AudioMachine;
  const fire = (event: AudioEvent, brought: unknown[]) => {
    const from = machine.current;
    const [, , to] = TRANSITIONS.find((row) => row[0] === event && row[1] === from) ?? [];
    if (!to) return;
    machine.current = to;
    machine[`on${to}`]?.(event, from, to, ...brought);
  };
  const events = new Set(TRANSITIONS.map(([event]) => event));
  const members = [...events].map((event) => [event, (...brought: unknown[]) => fire(event, brought)]);
  return Object.assign(machine, Object.fromEntries(members));
}
