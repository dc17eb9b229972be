import { logger } from '../logging';
import { guard } from '../operation';
import type { PipeMessages } from '../server/messages';
import { timerObj } from '../timers';
import { Undertaking } from '../undertaking';
import type { GuestParameters } from './guest';
import type { Messages } from './messages';
import { STAGES, type Stage } from './stages';

export type SignInArguments = [
  username?: string | null,
  password?: string | null,
  pushParams?: string | null,
  confParams?: GuestParameters | null,
  otherParams?: unknown,
  callerInformations?: { calledFrom: string },
];

export type RepairReason =
  'timeout' | 'socket_broken' | 'siAjax::onerror' | 'end_session' | 'externalEventPipe_broken_during_openSI';

/** Milliseconds. */
const FAILURE_DELAY = 2000;

/**
 * Where the session with the session server stands, and what is planned for it: what the units of the network layer
 * share. What fails in their steps is logged as the layer's own failure.
 */
export class Session extends Undertaking {
  readonly logCategory = logger.Category.serverInterface;
  readonly logName = 'CNetwork';
  readonly timers;
  readonly messages: Messages;
  /** The arguments of the last sign-in, when it was a guest's. */
  guest: SignInArguments | undefined;
  #stage: Stage = 'signedOut';
  #repairAllowed = true;
  /** The sign-in is about to be reported as failed. */
  #failure: ReturnType<typeof setTimeout> | undefined;

  constructor(messages: Messages) {
    super();
    this.messages = messages;
    const timer = (name: string) => new timerObj(name, 'CNetwork', (line) => this.log(line));
    this.timers = {
      keepalive: timer('keepaliveTimeoutId'),
      login: timer('loginTimeoutId'),
      pendingRepair: timer('pendingRepairTimeoutId'),
      pingQad: timer('pingQadTimeoutId'),
      siAjax: timer('siAjaxTimeoutId'),
      bixKeepAlive: timer('bixKeepAliveIntervalId'),
    };
  }

  log(text: string): void {
    this.messages.log(text);
  }

  get stage(): Stage {
    return this.#stage;
  }

  /** Begins something else: what was planned or asked for before no longer goes on. */
  beginAt(stage: Stage): void {
    this.begin();
    this.cancelFailure();
    this.#take(stage);
  }

  /** Goes on to the next stage, where the present one leads there. */
  enter(stage: Stage): boolean {
    if (!this.#mayEnter(stage)) return false;
    this.#take(stage);
    return true;
  }

  #mayEnter(stage: Stage): boolean {
    return STAGES[this.#stage].next.includes(stage);
  }

  #take(stage: Stage): void {
    this.#stage = stage;
    this.log(`CNetwork::onStage() ${stage}`);
    this.#repairAllowed = STAGES[stage].repairs === 'always';
  }

  /** Whether a pipe that breaks is repaired now. */
  get repairAllowed(): boolean {
    return this.#repairAllowed;
  }

  allowRepair(flag: boolean): void {
    this.log(`CNetwork::setRepairAllowed() ${flag}`);
    this.#repairAllowed = flag;
  }

  /** Allows to repair a pipe that has been silent for too long, unless the stage forbids even that. */
  allowLateRepair(): void {
    if (STAGES[this.#stage].repairs !== 'never') this.allowRepair(true);
  }

  /** A step for later. It does nothing once another session has begun, nor for a user who has signed out. */
  override whileCurrent<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    return super.whileCurrent((...args) => {
      if (this.#stage !== 'signedOut') step(...args);
    });
  }

  later<A extends unknown[]>(name: string, step: (...args: A) => void): (...args: A) => void {
    return guard(this, name, this.whileCurrent(step));
  }

  clearAllTimeouts(): void {
    this.log('CNetwork::clearAllTimeouts()');
    const { pingQad, login, keepalive, pendingRepair, siAjax, bixKeepAlive } = this.timers;
    for (const timer of [pingQad, login, keepalive, pendingRepair, siAjax]) timer._clearTimeout('clearAllTimeouts');
    bixKeepAlive._clearInterval('clearAllTimeouts');
  }

  /** Reports the sign-in as failed a little later, unless it succeeds meanwhile. */
  planFailure(): void {
    if (!this.#mayEnter('failed')) return;
    const report = this.later('earlyFailedLogin', () => this.failSignIn('timeout'));
    this.#failure ??= setTimeout(report, FAILURE_DELAY);
  }

  cancelFailure(): void {
    clearTimeout(this.#failure);
    this.#failure = undefined;
  }

  failSignIn(...outcome: PipeMessages['LoginFailed']): void {
    if (!this.enter('failed')) return;
    this.clearAllTimeouts();
    this.messages.simulate('LoginFailed', ...outcome);
  }
}
