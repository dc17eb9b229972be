/*
 * Checks the order and the arguments with which the audio machine calls its entry functions,
 * starting from a state that is set directly.
 */
import { expect, test } from 'vitest';
import { type AudioMachine, type AudioState, audioMachine } from './audioMachine';

function started(current: AudioState): { machine: AudioMachine; entered: unknown[][] } {
  const machine = audioMachine();
  const entered: unknown[][] = [];
  machine.current = current;
  machine.onConversation = (...args) => entered.push(args);
  machine.onIdle = (...args) => entered.push(args);
  return { machine, entered };
}

test('an event leads on with what it brings, and changes nothing where it has no place', () => {
  const { machine, entered } = started('OnHold');
  machine.ev_retrieve();
  // Conversation has no place for this event, so neither the state nor the list changes.
  machine.ev_retrieve();
  machine.ev_makeCall([]);
  expect([machine.current, entered]).toEqual(['Conversation', [['ev_retrieve', 'OnHold', 'Conversation']]]);
  machine.ev_dropped();
  machine.ev_dropped();
  expect([machine.current, entered.length]).toEqual(['Idle', 2]);
});

test('an event that is fired on the way into a state is done before the first one is', () => {
  const { machine } = started('Idle');
  const seen: string[] = [];
  machine.onIncomingRingInProgress = (_event, _from, _to, callerId) => {
    // The inner event runs to its end here, so the next line already reads IncomingRing.
    machine.ev_sip_ringing(callerId as string);
    seen.push(machine.current);
  };
  // The state left is IncomingRingInProgress, although its own entry function hasn't returned yet.
  machine.onIncomingRing = (_event, from, _to, callerId) => seen.push(`${from} ${callerId}`);
  machine.ev_incomingRing('bo', true);
  expect(seen).toEqual(['IncomingRingInProgress bo', 'IncomingRing']);
});
