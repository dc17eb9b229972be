import { platform } from '../../platform';
import { guard } from '../operation';
import type { Answer, Commands } from './commands';
import { leadingNumber, nextWish, retryDelay, watchdogDelay } from './delays';
import type { EventPipe } from './eventPipe';
import type { RepairReason, Session } from './session';

/** Seconds. */
const USUAL_INTERVAL = 120;
const PROBE_TIMEOUT = 15;
const BIX_KEEP_ALIVE = 3600;

/** Notices when the event pipe falls silent, and lets the conferencing interface hear of the user now and then. */
export class KeepAlive {
  /** The interval between the pipe's keep-alive messages, as the front end wishes it. */
  wish: number | undefined;
  readonly #session: Session;
  readonly #commands: Commands;
  readonly #pipe: EventPipe;
  readonly #repair: (reason: RepairReason) => void;

  constructor(session: Session, commands: Commands, pipe: EventPipe, repair: (reason: RepairReason) => void) {
    this.#session = session;
    this.#commands = commands;
    this.#pipe = pipe;
    this.#repair = repair;
  }

  setWish(seconds: unknown): void {
    this.wish = nextWish(seconds);
    this.#session.log(`CNetwork::setKeepAlive() ${seconds} gives ${this.wish ?? "the server's interval"}`);
  }

  /** The server has shown that the pipe lives, and told when it will do so again. */
  heard(timeout: string | number = USUAL_INTERVAL): void {
    const session = this.#session;
    const { keepalive } = session.timers;
    const interval = leadingNumber(timeout);
    session.log(`CNetwork::KeepAlive() ${interval}`);
    this.cancelPing();
    const onSilence = session.later('KeepAlive_retry', () => {
      session.log('CNetwork::KeepAlive() the event pipe is silent, repair it');
      session.allowLateRepair();
      this.#repair('timeout');
    });
    const onDelay = session.later('KeepAlive_timeout', () => {
      session.log('CNetwork::KeepAlive() the keep-alive message is overdue');
      keepalive._setTimeout(onSilence, retryDelay(this.wish));
    });
    keepalive._setTimeout(onDelay, watchdogDelay(interval, this.wish, session.guest !== undefined));
  }

  restart(interval?: number): void {
    this.#session.log('CNetwork::forceRestartKeepAlive()');
    this.heard(interval || undefined);
  }

  /** Asks the server to prove that the pipe lives: its answer comes on the pipe, not to the request. */
  ping(cb?: () => void): void {
    const session = this.#session;
    if (!session.repairAllowed) {
      session.log('CNetwork::pingQadConnection() skipped, repair is not allowed');
      return;
    }
    session.log('CNetwork::pingQadConnection()');
    const onTimeout = session.later('pingQadConnection_timeout', () => {
      this.restart(90);
      session.log('CNetwork::pingQadConnection() no relogin_ready received');
      this.#pipe.kill('no relogin_ready received');
      cb?.();
    });
    session.timers.pingQad._setTimeout(onTimeout, PROBE_TIMEOUT);
    platform().http.send(
      {
        method: 'GET',
        url: `${this.#commands.domain}/zuk?action=prepare_for_relogin`,
        headers: this.#commands.queue.sessionHeaders(),
        cookies: true,
        timeout: PROBE_TIMEOUT * 1000,
      },
      ({ status, statusText }) => session.log(`CNetwork::pingQadConnection() answer : ${status} ${statusText}`),
    );
  }

  cancelPing(): void {
    this.#session.timers.pingQad._clearTimeout('cancelPingQadTimer');
  }

  /** The conferencing interface has heard of the user, and hears of him again after a while. */
  keepConferencing(): void {
    const session = this.#session;
    if (session.stage !== 'signedIn') return;
    const onAnswer: Answer = (text, success) => {
      session.log(`CNetwork::handle_doBixKeepAlive() success=${success}, ${text.length} characters`);
    };
    const step = guard(session, 'doBixKeepAlive', () => {
      session.log('CNetwork::doBixKeepAlive()');
      this.#commands.send(onAnswer, 'bix', 'bix_user_settings', 'settings=none');
    });
    session.timers.bixKeepAlive._setInterval(step, BIX_KEEP_ALIVE);
  }
}
