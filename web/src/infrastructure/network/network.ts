import { type HttpCall, platform } from '../../platform';
import { digits, MONTHS } from '../dates';
import type { CDebug } from '../debug';
import { logger } from '../logging';
import { guard } from '../operation';
import { keepPassword, keepSecret } from '../secrets';
import type { PipeMessages } from '../server/messages';
import { type Answer, type Channel, Commands } from './commands';
import { repairDelay } from './delays';
import { EventPipe, type HostPipe } from './eventPipe';
import { encodeForm, type PublicInfo } from './forms';
import { FramePipe } from './frame';
import { GuestSignIn } from './guest';
import { KeepAlive } from './keepAlive';
import { type Dispatcher, Messages } from './messages';
import type { Reason } from './queue';
import { type RepairReason, Session, type SignInArguments } from './session';
import { CNetDebug } from './statistics';

type Step = (...args: unknown[]) => void;
/** What the layer does itself before anybody else hears of a message. */
type OwnWork = { [K in keyof PipeMessages]?: (...args: PipeMessages[K]) => void };

const PUSH_PARAMS = 'client_type=QOR;jeb_events=all';
/** The reasons of which the server object hears that the session broke. A session's end comes with the server's own message. */
const ANNOUNCED: readonly RepairReason[] = ['timeout', 'socket_broken', 'siAjax::onerror'];

/** Seconds. */
const SIGN_IN_TIMEOUT = 40;
const REPAIR_PROBE_TIMEOUT = 10;
const PATIENT_PROBE_TIMEOUT = 170;

/**
 * The session with the session server: signs in and out, and repairs a broken pipe. The other ideas have units of their
 * own: `session.ts` (where it stands), `eventPipe.ts`, `messages.ts`, `keepAlive.ts` and `commands.ts`.
 */
export class CNetwork {
  pushParams: string | undefined;
  readonly #messages: Messages;
  readonly #session: Session;
  readonly #commands: Commands;
  readonly #pipe: EventPipe;
  readonly #keepAlive: KeepAlive;
  readonly #guest: GuestSignIn;
  readonly #statistics: CNetDebug | undefined;
  readonly #frame: FramePipe | undefined;
  #backgroundMode = false;
  #repairIndex = 0;
  /** Asks whether a busy server is there, for longer than an attempt of a repair lasts. */
  #patientProbe: HttpCall | undefined;

  constructor(dispatcher: Dispatcher, debug?: CDebug) {
    const repair = (reason: RepairReason) => this.#repair(reason);
    if (debug) this.#statistics = new CNetDebug(debug);
    if (platform().page.userAgent.includes('MSIE')) {
      this.#frame = new FramePipe(guard(this, 'onFrameEnded', () => repair('socket_broken')));
      this.#statistics?.setFrame(this.#frame);
    }
    this.#messages = new Messages(dispatcher, this.#frame, this.#statistics);
    this.#session = new Session(this.#messages);
    const onFailure = () => {
      if (this.#pipe.isOwn) this.#keepAlive.ping();
    };
    this.#commands = new Commands(this.#session, onFailure, this.#statistics);
    this.#pipe = new EventPipe(this.#session, this.#commands, this.#frame, repair);
    this.#keepAlive = new KeepAlive(this.#session, this.#commands, this.#pipe, repair);
    this.#guest = new GuestSignIn({
      ask: (channel, action, fields, done) =>
        this.send(this.#session.later('guest_callback', done), channel, action, fields),
      signIn: (fields, onFailure) => this.#sendSignIn(fields, onFailure),
      fail: (code) => {
        this.#statistics?.updateSignout('anon_signin_failed');
        this.#session.failSignIn('anon_login_failed', code);
      },
    });
    for (const [name, work] of Object.entries(this.#ownWork())) {
      this.#messages.allow(name, guard(this.#session, name, work as Step));
    }
  }

  get logCategory(): string {
    return logger.Category.serverInterface;
  }

  setDispatcher(dispatcher: Dispatcher): void {
    this.#messages.dispatcher = dispatcher;
  }

  /** Ends what is under way. Whoever has signed out stays so. False when whoever heard of the end has begun something new. */
  #stop(): boolean {
    this.#session.beginAt(this.#session.stage === 'signedOut' ? 'signedOut' : 'stopped');
    this.#session.clearAllTimeouts();
    return this.#session.runUndisturbed(() => this.#commands.queue.clearAll());
  }

  /** A step for later. It does nothing once another session has begun, nor for a user who has signed out. */
  whileCurrent<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    return this.#session.whileCurrent(step);
  }

  // Commands

  send(callback: Answer | undefined, api: Channel, action: string, params?: string | FormData, timeout?: number): void {
    const onAnswer: Answer = (text, success) => {
      if (api === 'bix') this.#keepAlive.keepConferencing();
      callback?.(text, success);
    };
    this.#commands.send(callback && onAnswer, api, action, params, timeout);
  }

  formAddress(action: string): string {
    return this.#commands.formAddress(action);
  }
  sendForm(callback: Answer, action: string, form: FormData): void {
    this.#commands.sendForm(callback, action, form);
  }

  // Sign-in and sign-out

  logIn(...args: SignInArguments): void {
    const [username, password, , confParams, , callerInformations] = args;
    keepPassword(password);
    this.#log(`CNetwork::logIn() called from ${callerInformations?.calledFrom}`);
    this.#endPatientProbe();
    this.#stop();
    // What an older session still had to say would be taken for the new one's.
    this.#pipe.kill("Close the previous connection if it's still open.");
    this.#session.beginAt('signingIn');
    this.#repairIndex = 0;
    this.pushParams = PUSH_PARAMS;
    this.#statistics?.init();
    if (confParams) {
      this.#session.guest = args;
      this.#guest.start(username ?? '', password ?? '', confParams);
      return;
    }
    this.#session.guest = undefined;
    const fields: [string, string][] = [];
    if (username) fields.push(['userid', username]);
    if (password) fields.push(['password', password]);
    else if (this.#commands.authToken) fields.push(['external_auth_cookie', this.#commands.authToken]);
    const onFailure = (what: string) => {
      this.#log(`CNetwork::logIn() ${what}`);
      this.#statistics?.updateSignout('signin_no_response');
      this.#session.planFailure();
    };
    const onTimeout = this.#session.later('logIn_timeout', () => onFailure(`no answer after ${SIGN_IN_TIMEOUT}s`));
    this.#session.timers.login._setTimeout(onTimeout, SIGN_IN_TIMEOUT);
    this.#sendSignIn(encodeForm(fields), () => onFailure('the sign-in failed'));
  }

  logOut(): void {
    this.#log('CNetwork::logOut()');
    this.#session.beginAt('signedOut');
    this.#frame?.watch(false);
    this.send(() => this.breakAndDoNotRepairEventPipe('logout'), 'zuk', 'signout');
  }

  forceReconnect(): void {
    this.#log('CNetwork::forceReconnect()');
    this.logIn(undefined, undefined, undefined, undefined, undefined, { calledFrom: 'forceReconnect' });
  }

  setAuthToken(token: string): void {
    keepSecret(token.slice(token.indexOf('=') + 1));
    this.#commands.authToken = token;
  }

  setDomain(qadUrl: string, publicInfo?: PublicInfo | null): void {
    this.#commands.domain = qadUrl;
    if (publicInfo) this.#commands.queue.setpublicInfo(publicInfo);
  }
  getDomain(): string {
    return this.#commands.domain;
  }
  getpublicInfo(): PublicInfo | undefined {
    return this.#commands.queue.getpublicInfo();
  }
  setRemoteWorker(flag: boolean): void {
    this.#commands.queue.setRemoteWorker(flag);
  }
  getRemoteWorker(): boolean {
    return this.#commands.queue.getRemoteWorker();
  }

  /** Nothing of the former user opens a pipe or the gate any more. */
  forgetUser(): void {
    this.#commands.authToken = undefined;
    this.#commands.dropWaitingForms();
    this.#session.guest = undefined;
    this.#commands.queue.setpublicInfo(undefined);
    this.#commands.queue.setRemoteWorker(false);
    this.#guest.forgetUser();
    this.#statistics?.forgetUser();
  }

  #sendSignIn(fields: string, onFailure: () => void): void {
    const onAnswer = this.#session.later('signin_callback', (_text: string, success: boolean) => {
      if (!success) {
        onFailure();
        return;
      }
      this.#statistics?.updateSignin();
      this.#session.timers.login._clearTimeout('signed in');
      this.#log('CNetwork::logIn() signed in, open the event pipe');
      this.#session.cancelFailure();
      this.#pipe.open(this.pushParams, this.#keepAlive.wish);
    });
    this.send(onAnswer, 'zuk', 'signin', fields);
  }

  // Messages

  #ownWork(): OwnWork {
    return {
      Initialize: () => this.#session.timers.pendingRepair._clearTimeout('Initialize'),
      SetAllowedMessages: (...names) => {
        this.#frame?.watch(true);
        for (const name of names) this.#messages.allow(name);
      },
      LoginFailed: (product, reason) => {
        this.#session.enter('refused');
        this.#frame?.watch(false);
        this.#log(`CNetwork::LoginFailed() product=${product}, reason=${reason}`);
        this.#session.timers.bixKeepAlive._clearInterval('LoginFailed');
      },
      LoginSucceeded: () => {
        this.#session.timers.siAjax._clearTimeout('LoginSucceeded');
        this.#frame?.watch(true);
        this.#session.enter('signedIn');
        this.#keepAlive.keepConferencing();
        this.#keepAlive.heard();
      },
      EndSession: (reason, _seq, errno) => {
        this.#log(`CNetwork::EndSession() reason=${reason}, errno=${errno}`);
        this.#session.timers.bixKeepAlive._clearInterval('EndSession');
        this.#session.timers.pendingRepair._clearTimeout('EndSession');
        const isUndisturbed = this.#session.runUndisturbed(() => this.#pipe.kill('EndSession received.'));
        // Whoever heard that the pipe has broken may have signed in at once.
        if (isUndisturbed || this.#session.stage !== 'signingIn') this.#repair('end_session');
      },
      SetSystemTime: (time, timezone) => {
        this.#log(`CNetwork::SetSystemTime() ${readableTime(new Date(Number(time) * 1000))} ${timezone}`);
      },
      KeepAlive: (timeout) => this.#keepAlive.heard(timeout),
    };
  }

  takeMessage(name: string, args: unknown[]): void {
    this.#messages.take(name, args);
  }

  // The event pipe

  /** Each filter is added to the address of the next pipe. */
  setCallDataFilters(filters: Readonly<Record<string, string>>): void {
    this.#pipe.callDataFilters = filters;
  }

  setExternalEventPipe(pipe: HostPipe): void {
    this.#log('CNetwork::setExternalEventPipe() the host runs the event pipe');
    this.#pipe.hostPipe = pipe;
  }

  nativeEventPipeIsOpening(): void {
    this.#pipe.onFirstData();
  }

  nativeEventPipeIsBroken(): void {
    this.#repair('socket_broken');
  }

  /** Takes one line of the host's pipe, without its line end. */
  HandleEventFromNativeEventPipe(text: string): void {
    this.#messages.takeLine(text);
  }

  killEventPipe(label: string): void {
    this.#pipe.kill(label);
  }

  // Keep-alive

  setKeepAlive(keepAliveQad?: number | string | null): void {
    this.#keepAlive.setWish(keepAliveQad);
  }
  getkeepAliveQadFromUi(): number | undefined {
    return this.#keepAlive.wish;
  }
  forceStopKeepAlive(): void {
    this.#session.timers.keepalive._clearTimeout('forceStopKeepAlive');
  }
  forceRestartKeepAlive(keepAliveTime?: number): void {
    this.#keepAlive.restart(keepAliveTime);
  }
  pingQadConnection(cb?: () => void): void {
    // The phone's network may have changed: what was sent over the former one gets no answer.
    this.#endPatientProbe();
    this.#keepAlive.ping(cb);
  }
  cancelPingQadTimer(): void {
    this.#keepAlive.cancelPing();
  }

  // Breaks and repairs

  setRepairAllowed(flag: boolean): void {
    this.#session.allowRepair(flag);
  }
  getRepairAllowed(): boolean {
    this.#log(`CNetwork::getRepairAllowed() ${this.#session.repairAllowed}`);
    return this.#session.repairAllowed;
  }

  breakEventPipe(): void {
    this.#log('CNetwork::breakEventPipe()');
    this.#session.allowRepair(this.#session.stage !== 'signedOut');
    this.#pipe.kill('breakEventPipe');
    this.#messages.simulate('EndSession', 'attempting_reconnect');
  }

  breakAndDoNotRepairEventPipe(eventReason = 'eventPipe_Manualy_Stopped'): void {
    this.#log(`CNetwork::breakAndDoNotRepairEventPipe() ${eventReason}`);
    this.#endPatientProbe();
    this.#stop();
    this.#pipe.kill('breakAndDoNotRepairEventPipe');
    this.#messages.simulate('EndSession', eventReason);
  }

  restoreAndRepairEventPipe(): void {
    const isConnected = this.#session.stage === 'signedIn';
    this.#log(`CNetwork::restoreAndRepairEventPipe() ${isConnected ? 'no repair is needed' : 'repair'}`);
    this.#session.allowRepair(true);
    if (!isConnected) this.#repair('socket_broken');
    this.#keepAlive.restart();
  }

  setBackgroundMode(val: boolean): void {
    this.#log(`CNetwork::setBackgroundMode() ${val}`);
    if (val === this.#backgroundMode) return;
    this.#backgroundMode = val;
    if (val) this.breakAndDoNotRepairEventPipe();
    // The user may have signed out meanwhile.
    else if (this.#session.stage !== 'signedOut') this.restoreAndRepairEventPipe();
  }

  #repair(reason: RepairReason): void {
    const label = `CNetwork::repair(${Math.floor(Math.random() * 10000)})`;
    if (this.#session.guest && reason === 'end_session') {
      this.#log(`${label} a guest's session is not repaired`);
      this.breakAndDoNotRepairEventPipe();
      this.#messages.simulate('EndSession', 'no repair in anonymous mode when end session occured');
    }
    this.#log(`${label} reason=${reason}, allowed=${this.#session.repairAllowed}, background=${this.#backgroundMode}`);
    if (!this.#session.repairAllowed || this.#backgroundMode) {
      this.#session.enter('stopped');
      return;
    }
    const announce = () => {
      if (ANNOUNCED.includes(reason)) this.#messages.simulate('EndSession', 'attempting_reconnect');
    };
    if (!this.#stop() || !this.#session.runUndisturbed(announce)) return;
    this.#session.beginAt('repairing');
    const onDelay = this.#session.later('repair', () => this.#reconnect(reason, label));
    this.#session.timers.pendingRepair._setTimeout(onDelay, repairDelay(this.#repairIndex));
  }

  /** Signs in again once the server answers at all. */
  #reconnect(reason: RepairReason, label: string): void {
    this.#repairIndex++;
    this.#statistics?.updateRelogin();
    this.#frame?.watch(false);
    const onAnswer = (_text: string, success: boolean, reasonOfFailure: Reason) => {
      this.#log(`${label} the server ${success ? 'answers, sign in again' : "doesn't answer"}`);
      if (success) {
        this.#signInAgain();
        return;
      }
      if (reasonOfFailure === 'abort') this.#probePatiently();
      this.#session.allowRepair(true);
      this.#repair(reason);
    };
    const probed = this.#session.later('repair_callback', onAnswer);
    this.#commands.send(probed, 'zuk', 'display', 'display=none', REPAIR_PROBE_TIMEOUT);
  }

  #signInAgain(): void {
    if (this.#session.guest) {
      // The conference has called the guest's phone already.
      const [username, password, pushParams, confParams, ...others] = this.#session.guest;
      this.logIn(username, password, pushParams, confParams && { ...confParams, phone: '' }, ...others);
    } else this.logIn(undefined, undefined, undefined, undefined, undefined, { calledFrom: 'repair - local_login' });
  }

  /** A busy server answers too late for the probes: one more waits for it, while they go on. */
  #probePatiently(): void {
    this.#patientProbe ??= this.#commands.probe((isThere) => {
      this.#patientProbe = undefined;
      if (isThere && this.#session.stage === 'repairing') this.#signInAgain();
    }, PATIENT_PROBE_TIMEOUT);
  }

  #endPatientProbe(): void {
    this.#patientProbe?.abort();
    this.#patientProbe = undefined;
  }

  #log(text: string): void {
    this.#messages.log(text);
  }
}

/** 13 Sep 2016 14:02:03.04 */
function readableTime(date: Date): string {
  const day = `${digits(date.getDate())} ${MONTHS[date.getMonth()]} ${date.getFullYear()}`;
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => digits(part)).join(':');
  return `${day} ${time}.${digits(date.getMilliseconds() % 100)}`;
}
