/*
 * Reads and changes where a user's calls are routed, and tells listeners on the hub about each
 * result. A reading replaces the stored state, announces it and sets the timer for the next
 * reading, which forms a chain that a failure ends. A change goes to the server first; once
 * accepted, it may be announced as a guess, and a later reading brings the server's own view. The
 * core must be set before readings or timers can work, and it also supplies the number
 * conversions.
 */
import { nothing } from '../formats/reader';
import type { XmlScope } from '../formats/xmlReader';
import { el, type SOAPObject, type XmlContent } from '../formats/xmlWriter';
import { guard } from '../operation';
import { type BasicRoutingState, readBasicRouting } from '../records/basicRouting';
import type { Hub } from './hub';
import { SOAPProxy } from './SOAPProxy';
import { SoapClient, type SoapDone } from './soapClient';
import { XAB } from './XAB';
import type { ZUKCore } from './ZUKCore';

declare module './hub' {
  interface Topics {
    'ZUKBasicRouting.state_updated': BasicRoutingState;
  }
}

/** What a core that loads this client offers it. */
interface BasicRoutingCore extends ZUKCore {
  getBasicRouting(): ZUKBasicRouting;
  getPIMNomadic(): { canNomadic(): boolean; nomadLogout(): void };
}

/** Milliseconds between two readings, and from a change to the reading that confirms it. */
const INVALIDATE_TIME = 60_000;
const CONFIRM_DELAY = 1500;

/**
 * The elements sent with a change are named with these prefixes, so the names here must match
 * those in the setters and in #set.
 */
const PREFIXES = {
  brState: '/ruv/ns/2010/01/06/zuk/basicRoutingState',
  fwState: '/ruv/ns/2009/10/01/zuk/forwardState',
};

/** Where the user's calls go: read again every minute from the first reading that succeeds to the first that fails. */
export class ZUKBasicRouting extends SoapClient {
  readonly E_UPDATED = 'ZUKBasicRouting.state_updated';
  declare protected core: BasicRoutingCore | undefined;
  /**
   * Replaced as a whole and never altered in place: updateState compares object identity to see
   * whether a newer state has arrived.
   */
  #state: BasicRoutingState = { type: 'NO_FORWARD', toNbr: null };
  /**
   * Holds just the timer of the regular reading. The timers that confirm a change are not kept
   * here, so clearing this one leaves them running.
   */
  #refresh: ReturnType<typeof setTimeout> | undefined;

  constructor() {
    super({
      name: 'ZukBasicRouting',
      namespace: '/ruv/ns/2009/10/01/zuk/basicRoutingServiceSchema',
      loginName: true,
      changes: { setBasicRoutingState: 'forwardRoute' },
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_UPDATED);
  }

  /**
   * Stops the regular readings and returns to the initial state without announcing it.
   */
  forgetUser(): void {
    clearTimeout(this.#refresh);
    this.#state = { type: 'NO_FORWARD', toNbr: null };
  }

  getState(): BasicRoutingState {
    return this.#state;
  }

  updateState(): void {
    if (!this.core) return;
    // A reading asked for by hand takes the place of the planned one, so two chains do not run
    // side by side.
    clearTimeout(this.#refresh);
    const read = (answer: XmlScope) => readBasicRouting(answer, (target) => target === 'NUMBER');
    this.call('getBasicRoutingState', undefined, read, (outcome) => {
      // A failed reading leaves the stored state as it was and plans no further reading; a later
      // call of updateState starts the chain again.
      if (!outcome.ok) return;
      const { type, toNbr } = outcome.value;
      const state: BasicRoutingState = { type, toNbr: null };
      // Stored without its number until the canonical form is known. For a forward to 5001,
      // getState() gives FORWARD_TO with null at first, and the number follows with the
      // announcement.
      this.#state = state;
      if (toNbr) {
        this.core?.getNumbering().makeCanonical(toNbr, true, (status, number) => {
          // Another state may have come meanwhile.
          if (status === SOAPProxy.OK && state === this.#state) this.#announce({ type, toNbr: number });
        });
      } else this.#announce(state);
      // Two readings may be under way together, for instance a regular and a confirming one. The
      // later answer must drop the timer set by the earlier, or both would go on repeating.
      clearTimeout(this.#refresh);
      this.#refresh = this.#updateIn(INVALIDATE_TIME);
    });
  }

  /** Unless told to wait for the server's own state, each change is announced as soon as the server accepts it. */
  setNoForward(avoidGuess = false): void {
    this.#forward({ 'fwState:type': 'NO_FORWARD' }, avoidGuess ? undefined : { type: 'NO_FORWARD', toNbr: null });
  }

  setToVoiceMail(): void {
    const target = { 'fwState:type': 'IMMEDIATE_FORWARD', 'fwState:targetType': 'VOICE_MAIL' };
    this.#forward(target, { type: 'VOICE_MAIL', toNbr: null });
  }

  /** The number goes to the server as it is given. */
  setToNumber(number: string): void {
    this.#forward(
      { 'fwState:type': 'IMMEDIATE_FORWARD', 'fwState:targetType': 'NUMBER', 'fwState:targetNumber': number },
      { type: 'FORWARD_TO', toNbr: number },
    );
  }

  setDND(): void {
    this.#set(el('brState:dnd', 'true'), { type: 'DND', toNbr: null });
  }

  /** Forwards to the dialable form of a number, and hands over its canonical form. */
  setToNumberFull(value: string, callback?: (canonical: string) => void): void {
    const nomadic = this.core?.getPIMNomadic();
    // The nomadic login is ended before the new forward is requested.
    if (nomadic?.canNomadic()) nomadic.nomadLogout();
    this.core?.getNumbering().makeDialable(value, (status, dialable) => {
      XAB.log(`has set ${status} ${dialable}`);
      if (status !== SOAPProxy.OK || !dialable) return;
      this.setToNumber(dialable);
      // Starts without waiting for the server to accept the forward, so the callback says that the
      // number could be converted, not that the forward is in place.
      this.core?.getNumbering().makeCanonical(dialable, true, (result, canonical) => {
        if (result !== SOAPProxy.OK) return;
        XAB.log(`Canonical forward is ${canonical}`);
        callback?.(canonical);
      });
    });
  }

  #forward(target: XmlContent, guess?: BasicRoutingState): void {
    this.#set(el('brState:forwardState', target), guess);
  }

  /**
   * Nothing is stored or announced before the server accepts; a refused change leaves the state
   * alone. Without a guess, listeners hear of the change from the confirming reading.
   */
  #set(state: SOAPObject, guess?: BasicRoutingState): void {
    const done: SoapDone<undefined> = (outcome) => {
      if (!outcome.ok) return;
      this.#updateIn(CONFIRM_DELAY);
      if (guess) this.#announce(guess);
    };
    this.call('setBasicRoutingState', [el('state', [state])], nothing, done, { prefixes: PREFIXES });
  }

  #announce(state: BasicRoutingState): void {
    this.#state = state;
    this.core?.getHub().send(this.E_UPDATED, state);
  }

  /**
   * Gives undefined when there is no core, and then no timer is set. The client is looked up
   * through the core when the timer fires, not when it is set.
   */
  #updateIn(delay: number): ReturnType<typeof setTimeout> | undefined {
    const update = guard(this, 'updateState', () => this.core?.getBasicRouting().updateState());
    return this.core && setTimeout(this.core.user.whileCurrent(update), delay);
  }
}
