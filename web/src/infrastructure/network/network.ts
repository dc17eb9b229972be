import { type HttpAnswer, type HttpCall, platform } from '../../platform';
import { digits, MONTHS } from '../dates';
import type { CDebug } from '../debug';
import { logger } from '../logging';
import { guard } from '../operation';
import { keepPassword, keepSecret } from '../secrets';
import type { PipeMessages } from '../server/messages';
import { timerObj } from '../timers';
import { Undertaking } from '../undertaking';
import { browser } from '../utils';
import { leadingNumber, nextWish, repairDelay, retryDelay, watchdogDelay } from './delays';
import { encodeForm, encodeValue, type PublicInfo } from './forms';
import { FramePipe } from './frame';
import { type GuestParameters, GuestSignIn } from './guest';
import { LineCutter, parsePipeLine, pipeAddress } from './pipe';
import { CAjaxQueue } from './queue';
import { STAGES, type Stage } from './stages';
import { CNetDebug } from './statistics';

/** Who hears the pipe's messages: the server object. */
export interface Dispatcher {
  log(text: string): void;
  qorEvent(name: string, args: unknown[]): void;
  hasEvent(name: string): unknown;
}

/** A pipe that the host runs itself. It reports what arrives through the native interface. */
export interface HostPipe {
  openEventPipe(signInAddress: string, pipeAddress: string): void;
  killEventPipe(): void;
}

/** "zuk": the layer's own commands; "qor": the server object's; "bix": those of the conferencing interface. */
export type Channel = 'zuk' | 'qor' | 'bix';

type SignInArguments = [
  username?: string | null,
  password?: string | null,
  pushParams?: string | null,
  confParams?: GuestParameters | null,
  otherParams?: unknown,
  callerInformations?: { calledFrom: string },
];
type Answer = (text: string, success: boolean) => void;
type Step = (...args: unknown[]) => void;
type OwnWork = { [K in keyof PipeMessages]?: (...args: PipeMessages[K]) => void };

/** A message that the server may send, with what the layer does itself before anybody else hears of it. */
interface Message {
  readonly name: string;
  readonly work: Step | undefined;
}

type RepairReason =
  'timeout' | 'socket_broken' | 'siAjax::onerror' | 'end_session' | 'externalEventPipe_broken_during_openSI';

interface Pipe {
  call?: HttpCall;
  readonly lines: LineCutter;
  /** Neither ended nor killed. */
  live: boolean;
}

const PUSH_PARAMS = 'client_type=QOR;jeb_events=all';
/** These repairs tell the server object that the session broke. The others come with a message of their own. */
const ANNOUNCED: readonly RepairReason[] = ['timeout', 'socket_broken', 'siAjax::onerror'];

/** Seconds. */
const SIGN_IN_TIMEOUT = 40;
const OPEN_TIMEOUT = 300;
const PROBE_TIMEOUT = 15;
const REPAIR_PROBE_TIMEOUT = 10;
const ERROR_RETRY = 1;
const BIX_KEEP_ALIVE = 3600;
const FORM_TIMEOUT = 1800;

/** Milliseconds. */
const FAILURE_DELAY = 2000;

/**
 * The session with the session server: signs in and out, holds the event pipe open, notices when it falls silent and
 * repairs it, and sends commands one at a time.
 */
export class CNetwork {
  readonly #messages = new Map<string, Message>();
  #latest: Message | undefined;
  pushParams: string | undefined;
  #dispatcher: Dispatcher;
  #domain = firstDomain();
  readonly #queue: CAjaxQueue;
  readonly #guest: GuestSignIn;
  readonly #statistics: CNetDebug | undefined;
  readonly #autoCreated = new Set<string>();
  readonly #timers;

  /** From a sign-in, a repair, a break on purpose or a sign-out to the next one. */
  readonly #session = new Undertaking();
  #stage: Stage = 'signedOut';
  /** The sign-in is about to be reported as failed. */
  #failure: ReturnType<typeof setTimeout> | undefined;
  #repairAllowed = true;
  #backgroundMode = false;
  #repairIndex = 0;
  #keepAliveWish: number | undefined;

  #authToken: string | undefined;
  #callDataFilters: Readonly<Record<string, string>> = {};
  /** The arguments of the last sign-in, when it was a guest's. */
  #savedAnonLogin: SignInArguments | undefined;

  #pipe: Pipe | undefined;
  #hostPipe: HostPipe | undefined;
  readonly #frame = platform().page.userAgent.includes('MSIE')
    ? new FramePipe(guard(this, 'onFrameEnded', () => this.#repair('socket_broken')))
    : undefined;

  constructor(dispatcher: Dispatcher, debug?: CDebug) {
    this.#dispatcher = dispatcher;
    const log = (line: string) => dispatcher.log(line);
    const timer = (name: string) => new timerObj(name, 'CNetwork', log);
    this.#queue = new CAjaxQueue((text) => this.#log(text));
    this.#timers = {
      keepalive: timer('keepaliveTimeoutId'),
      login: timer('loginTimeoutId'),
      pendingRepair: timer('pendingRepairTimeoutId'),
      pingQad: timer('pingQadTimeoutId'),
      siAjax: timer('siAjaxTimeoutId'),
      bixKeepAlive: timer('bixKeepAliveIntervalId'),
    };
    if (debug) this.#statistics = new CNetDebug(debug, this.#autoCreated);
    this.#guest = new GuestSignIn({
      ask: (channel, action, fields, done) => this.send(this.#later('guest_callback', done), channel, action, fields),
      signIn: (fields, onFailure) => this.#sendSignIn(fields, onFailure),
      fail: (code) => {
        this.#statistics?.updateSignout('anon_signin_failed');
        this.#failSignIn('anon_login_failed', code);
      },
    });
    for (const [name, work] of Object.entries(this.#ownWork())) this.#addMessage(name, guard(this, name, work as Step));
  }

  get logCategory(): string {
    return logger.Category.serverInterface;
  }

  setDispatcher(dispatcher: Dispatcher): void {
    this.#dispatcher = dispatcher;
  }

  // The stages of the session

  /** Begins something else: what was planned or asked for before no longer goes on. */
  #begin(stage: Stage): void {
    this.#session.begin();
    this.#cancelFailure();
    this.#stage = stage;
    this.#onStage();
  }

  /** Goes on to the next stage, where the present one leads there. */
  #enter(stage: Stage): boolean {
    if (!this.#mayEnter(stage)) return false;
    this.#stage = stage;
    this.#onStage();
    return true;
  }

  #mayEnter(stage: Stage): boolean {
    return STAGES[this.#stage].next.includes(stage);
  }

  #onStage(): void {
    this.#log(`CNetwork::onStage() ${this.#stage}`);
    this.#repairAllowed = STAGES[this.#stage].repairs === 'always';
  }

  /** Ends what is under way. Whoever has signed out stays so. False when somebody has begun anew as he heard of it. */
  #stop(): boolean {
    this.#begin(this.#stage === 'signedOut' ? 'signedOut' : 'stopped');
    const isUndisturbed = this.#session.isUndisturbed(() => this.#queue.clearAll());
    this.#clearAllTimeouts();
    return isUndisturbed;
  }

  #clearAllTimeouts(): void {
    this.#log('CNetwork::clearAllTimeouts()');
    const { pingQad, login, keepalive, pendingRepair, siAjax, bixKeepAlive } = this.#timers;
    for (const timer of [pingQad, login, keepalive, pendingRepair, siAjax]) timer._clearTimeout('clearAllTimeouts');
    bixKeepAlive._clearInterval('clearAllTimeouts');
  }

  /** A step for later. It does nothing once another session has begun, nor for a user who has signed out. */
  whileCurrent<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    return this.#session.whileCurrent((...args) => {
      if (this.#stage !== 'signedOut') step(...args);
    });
  }

  #later<A extends unknown[]>(name: string, step: (...args: A) => void): (...args: A) => void {
    return guard(this, name, this.whileCurrent(step));
  }

  // Commands

  send(
    callback: Answer | undefined,
    api: Channel,
    action: string,
    params: string | FormData = '',
    timeout?: number,
  ): void {
    const url = `${this.#domain}${api === 'bix' ? `/cgi-bin/${action}` : '/zuk'}`;
    const body = api === 'bix' || typeof params !== 'string' ? params : `action=${action}${params && `&${params}`}`;
    this.#log(`CNetwork::send() ${api} ${action} to ${url} ${typeof body === 'string' ? body : ''}`);
    this.#statistics?.action(api);
    this.#queue.send(
      (text, success, reason) => {
        this.#statistics?.actionCompleted(api, text.length);
        if (!success) {
          this.#log(`CNetwork::send() ${api} ${action} failed : ${reason}`);
          if (this.#pipe && reason !== 'abort') this.pingQadConnection();
        }
        if (!callback) return;
        const refused = api === 'zuk' && text.startsWith('SIP/2.0 400 Bad SIP');
        if (api === 'bix' && callback !== this.#onBixKeepAlive) this.#startBixKeepAlive();
        callback(refused ? '' : text, success && !refused);
      },
      url,
      body,
      'text',
      timeout,
    );
  }

  /** Where a form with a file goes. */
  formAddress(action: string): string {
    const { protocol, host } = new URL(platform().page.address);
    return `${this.#domain || firstDomain() || `${protocol}//${host}`}/cgi-bin/${action}`;
  }

  /** Sends a form beside the queue, which a big file would hold up. */
  sendForm(callback: Answer, action: string, form: FormData): void {
    const url = this.formAddress(action);
    this.#log(`CNetwork::sendForm() to ${url}`);
    const headers = this.#queue.sessionHeaders();
    platform().http.send(
      { method: 'POST', url, headers, body: form, cookies: true, timeout: FORM_TIMEOUT * 1000 },
      guard(this, 'sendForm_callback', ({ status, statusText, text }: HttpAnswer) => {
        const success = status >= 200 && status < 300;
        if (!success) this.#log(`CNetwork::sendForm() to ${url} has failed : ${status} ${statusText}`);
        callback(success ? text : '', success);
      }),
    );
  }

  // Sign-in and sign-out

  logIn(...args: SignInArguments): void {
    const [username, password, , confParams, , callerInformations] = args;
    keepPassword(password);
    this.#log(`CNetwork::logIn() called from ${callerInformations?.calledFrom}`);
    this.#stop();
    // What an older session still had to say would be taken for the new one's.
    this.killEventPipe("Close the previous connection if it's still open.");
    this.#begin('signingIn');
    this.#repairIndex = 0;
    this.pushParams = PUSH_PARAMS;
    this.#statistics?.init();
    if (confParams) {
      this.#savedAnonLogin = args;
      this.#guest.start(username ?? '', password ?? '', confParams);
      return;
    }
    this.#savedAnonLogin = undefined;
    const fields: [string, string][] = [];
    if (username) fields.push(['userid', username]);
    if (password) fields.push(['password', password]);
    else if (this.#authToken) fields.push(['external_auth_cookie', this.#authToken]);
    const onFailure = (what: string) => {
      this.#log(`CNetwork::logIn() ${what}`);
      this.#statistics?.updateSignout('signin_no_response');
      this.#planFailure();
    };
    const onTimeout = this.#later('logIn_timeout', () => onFailure(`no answer after ${SIGN_IN_TIMEOUT}s`));
    this.#timers.login._setTimeout(onTimeout, SIGN_IN_TIMEOUT);
    this.#sendSignIn(encodeForm(fields), () => onFailure('the sign-in failed'));
  }

  logOut(): void {
    this.#log('CNetwork::logOut()');
    this.#begin('signedOut');
    this.#frame?.watch(false);
    this.send(() => this.breakAndDoNotRepairEventPipe('logout'), 'zuk', 'signout');
  }

  forceReconnect(): void {
    this.#log('CNetwork::forceReconnect()');
    this.logIn(undefined, undefined, undefined, undefined, undefined, { calledFrom: 'forceReconnect' });
  }

  setAuthToken(token: string): void {
    keepSecret(token.slice(token.indexOf('=') + 1));
    this.#authToken = token;
  }

  setDomain(qadUrl: string, publicInfo?: PublicInfo | null): void {
    this.#domain = qadUrl;
    if (publicInfo) this.#queue.setpublicInfo(publicInfo);
  }
  getDomain(): string {
    return this.#domain;
  }
  getpublicInfo(): PublicInfo | undefined {
    return this.#queue.getpublicInfo();
  }
  setRemoteWorker(flag: boolean): void {
    this.#queue.setRemoteWorker(flag);
  }
  getRemoteWorker(): boolean {
    return this.#queue.getRemoteWorker();
  }

  /** Nothing of his opens a pipe or a gate any more. */
  forgetUser(): void {
    this.#authToken = undefined;
    this.#savedAnonLogin = undefined;
    this.#queue.setpublicInfo(undefined);
    this.#queue.setRemoteWorker(false);
    this.#guest.forgetUser();
    this.#statistics?.forgetUser();
  }

  #sendSignIn(fields: string, onFailure: () => void): void {
    const onAnswer = this.#later('signin_callback', (_text: string, success: boolean) => {
      if (!success) {
        onFailure();
        return;
      }
      this.#statistics?.updateSignin();
      this.#timers.login._clearTimeout('signed in');
      this.#log('CNetwork::logIn() signed in, open the event pipe');
      this.#cancelFailure();
      this.#openSI();
    });
    this.send(onAnswer, 'zuk', 'signin', fields);
  }

  /** Reports the sign-in as failed a little later, unless it succeeds meanwhile. */
  #planFailure(): void {
    if (!this.#mayEnter('failed')) return;
    const report = this.#later('earlyFailedLogin', () => this.#failSignIn('timeout'));
    this.#failure ??= setTimeout(report, FAILURE_DELAY);
  }

  #cancelFailure(): void {
    clearTimeout(this.#failure);
    this.#failure = undefined;
  }

  #failSignIn(...outcome: PipeMessages['LoginFailed']): void {
    if (!this.#enter('failed')) return;
    this.#clearAllTimeouts();
    this.#simulate('LoginFailed', ...outcome);
  }

  // Messages

  #ownWork(): OwnWork {
    return {
      Initialize: () => this.#timers.pendingRepair._clearTimeout('Initialize'),
      SetAllowedMessages: (...names) => {
        this.#frame?.watch(true);
        for (const name of names) {
          if (this.#messages.has(name)) continue;
          this.#autoCreated.add(name);
          this.#addMessage(name);
        }
      },
      LoginFailed: (product, reason) => {
        this.#enter('refused');
        this.#frame?.watch(false);
        this.#log(`CNetwork::LoginFailed() product=${product}, reason=${reason}`);
        this.#timers.bixKeepAlive._clearInterval('LoginFailed');
      },
      LoginSucceeded: () => {
        this.#timers.siAjax._clearTimeout('LoginSucceeded');
        this.#frame?.watch(true);
        this.#enter('signedIn');
        this.#startBixKeepAlive();
        this.#keepAlive(120);
      },
      EndSession: (reason, _seq, errno) => {
        this.#log(`CNetwork::EndSession() reason=${reason}, errno=${errno}`);
        this.#timers.bixKeepAlive._clearInterval('EndSession');
        this.#timers.pendingRepair._clearTimeout('EndSession');
        const isUndisturbed = this.#session.isUndisturbed(() => this.killEventPipe('EndSession received.'));
        // Whoever heard of that may have signed in at once.
        if (isUndisturbed || this.#stage !== 'signingIn') this.#repair('end_session');
      },
      SetSystemTime: (time, timezone) => {
        this.#log(`CNetwork::SetSystemTime() ${readableTime(new Date(Number(time) * 1000))} ${timezone}`);
      },
      KeepAlive: (timeout) => this.#keepAlive(timeout),
    };
  }

  #addMessage(name: string, work?: Step): void {
    const message = { name, work };
    this.#messages.set(name, message);
    if (!this.#frame) return;
    this.#frame.operations[name] = (...args) => {
      this.#statistics?.gotEvent(name, JSON.stringify(args).length);
      this.#take(message, args);
      this.#statistics?.eventCompleted(name);
    };
  }

  #take({ name, work }: Message, args: unknown[]): void {
    work?.(...args);
    if (name !== 'KeepAlive') this.#dispatcher.qorEvent(name, args);
  }

  /** Takes a message as if it had come on the pipe. */
  takeMessage(name: string, args: unknown[]): void {
    const message = this.#messages.get(name);
    if (!message) throw new Error(`CNetwork::takeMessage : the server has no message ${name}`);
    this.#take(message, args);
  }

  /** Makes a message up. The layer's own work for it isn't done. */
  #simulate<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): void {
    if (!this.#dispatcher.hasEvent(name)) {
      this.#dispatcher.qorEvent('SetAllowedMessages', ['Initialize', 'SetAllowedMessages', name]);
    }
    this.#dispatcher.qorEvent(name, args);
  }

  // The event pipe

  /** Each filter is added to the address of the next pipe. */
  setCallDataFilters(filters: Readonly<Record<string, string>>): void {
    this.#callDataFilters = filters;
  }

  setExternalEventPipe(pipe: HostPipe): void {
    this.#log('CNetwork::setExternalEventPipe() the host runs the event pipe');
    this.#hostPipe = pipe;
  }

  nativeEventPipeIsOpening(): void {
    this.#onFirstData();
  }

  nativeEventPipeIsBroken(): void {
    this.#repair('socket_broken');
  }

  /** Takes one line of the host's pipe, without its line end. */
  HandleEventFromNativeEventPipe(text: string): void {
    this.#handleLine(text);
  }

  killEventPipe(label: string): void {
    const hostPipe = this.#hostPipe;
    if (hostPipe) {
      guard(this, 'killEventPipe', () => hostPipe.killEventPipe())();
      return;
    }
    if (this.#pipe) {
      this.#log(`CNetwork::killEventPipe() ${label}`);
      this.#abort(this.#pipe);
      this.#pipe = undefined;
    }
    this.#frame?.stop();
  }

  #openSI(): void {
    const hostPipe = this.#hostPipe;
    const address = pipeAddress({
      domain: this.#domain,
      mode: this.#frame ? 'frame' : hostPipe ? 'host' : 'request',
      keepAlive: this.#keepAliveWish,
      pushParams: this.pushParams,
      filters: this.#callDataFilters,
    });
    this.#log(`CNetwork::openSI() ${address}`);
    if (this.#frame) {
      this.#statistics?.setFrame(this.#frame);
      this.#frame.load(address);
      return;
    }
    const onTimeout = this.#later('openSI_timeout', () => this.#onOpenTimeout());
    this.#timers.siAjax._setTimeout(onTimeout, OPEN_TIMEOUT);
    if (hostPipe) {
      const noCache = Math.floor(Math.random() * 2147483647);
      const token = encodeValue(this.#authToken ?? '');
      const signIn = `${this.#domain}/zuk?_nocachex=${noCache}&action=signin&external_auth_cookie=${token}`;
      hostPipe.openEventPipe(signIn, address);
      return;
    }
    const onLine = (line: string) => {
      this.#handleLine(line);
      return pipe.live;
    };
    const pipe: Pipe = { lines: new LineCutter(onLine), live: true };
    this.#pipe = pipe;
    pipe.call = platform().http.send(
      {
        method: 'GET',
        url: address,
        headers: this.#queue.sessionHeaders(),
        cookies: true,
        onText: guard(this, 'readEventPipe', (piece) => this.#read(pipe, piece)),
      },
      (answer) => this.#onPipeAnswered(pipe, answer),
    );
  }

  #read(pipe: Pipe, piece: string): void {
    pipe.lines.take(piece);
    if (pipe.live) this.#onFirstData();
  }

  #handleLine(line: string): void {
    if (line.length <= 5) return;
    const { name, args } = parsePipeLine(line);
    // Messages come in runs, and two names are compared faster than one is looked up.
    if (name !== this.#latest?.name) this.#latest = this.#messages.get(name);
    const message = this.#latest;
    if (message && args) {
      if (message.name === 'EndSession') this.#log('CNetwork::openSI() end of session sent by the server');
      this.#take(message, args);
      return;
    }
    const what = `${/^\w{1,40}$/.test(name) ? name : 'no name'}, ${line.length} characters`;
    this.#log(
      message
        ? `!!! CATCH ERROR in CNetwork::openSI() : The line can't be read. Ignore it. (${what})`
        : `CNetwork::openSI() : Wrong data received from event pipe. Ignore it. (${what})`,
    );
  }

  /** From here on a break is repaired. */
  #onFirstData(): void {
    if (!this.#repairAllowed && this.#enter('pipeOpen')) {
      this.#simulate('LoginInProgress', 'Event pipe opened, login in progres !');
    }
  }

  #onPipeAnswered(pipe: Pipe, { status, statusText, failure }: HttpAnswer): void {
    this.#log(`CNetwork::openSI() the event pipe has ended : ${status} ${statusText}`);
    this.#end(pipe);
    if (!failure) return;
    const retry = new timerObj('siAjaxErrorRetry', 'CNetwork', (line) => this.#log(line));
    const onRetry = this.#later('siAjax_onerror', () => this.#repair('siAjax::onerror'));
    retry._setTimeout(onRetry, ERROR_RETRY);
  }

  /** An aborted request reports nothing more, so what follows its end is done here. */
  #abort(pipe: Pipe): void {
    if (!pipe.live) return;
    pipe.call?.abort();
    this.#end(pipe);
  }

  #end(pipe: Pipe): void {
    pipe.live = false;
    this.#repair('socket_broken');
    // Where nobody repairs it, a sign-in under way has failed.
    this.#planFailure();
  }

  #onOpenTimeout(): void {
    this.#log(`CNetwork::openSI() no sign-in on the event pipe after ${OPEN_TIMEOUT}s`);
    this.#allowLateRepair();
    if (this.#pipe) this.#abort(this.#pipe);
    else if (this.#hostPipe) this.#repair('externalEventPipe_broken_during_openSI');
  }

  // Keep-alive

  setKeepAlive(keepAliveQad?: number | string | null): void {
    this.#keepAliveWish = nextWish(keepAliveQad);
    this.#log(`CNetwork::setKeepAlive() ${keepAliveQad} gives ${this.#keepAliveWish ?? "the server's interval"}`);
  }
  getkeepAliveQadFromUi(): number | undefined {
    return this.#keepAliveWish;
  }

  forceStopKeepAlive(): void {
    this.#timers.keepalive._clearTimeout('forceStopKeepAlive');
  }
  forceRestartKeepAlive(keepAliveTime?: number): void {
    this.#log('CNetwork::forceRestartKeepAlive()');
    this.#keepAlive(keepAliveTime || 120);
  }

  /** The server has shown that the pipe lives, and told when it will do so again. */
  #keepAlive(timeout: string | number): void {
    const interval = leadingNumber(timeout);
    this.#log(`CNetwork::KeepAlive() ${interval}`);
    this.cancelPingQadTimer();
    const onSilence = this.#later('KeepAlive_retry', () => {
      this.#log('CNetwork::KeepAlive() the event pipe is silent, repair it');
      this.#allowLateRepair();
      this.#repair('timeout');
    });
    const onDelay = this.#later('KeepAlive_timeout', () => {
      this.#log('CNetwork::KeepAlive() the keep-alive message is overdue');
      this.#timers.keepalive._setTimeout(onSilence, retryDelay(this.#keepAliveWish));
    });
    const delay = watchdogDelay(interval, this.#keepAliveWish, this.#savedAnonLogin !== undefined);
    this.#timers.keepalive._setTimeout(onDelay, delay);
  }

  /** Asks the server to prove that the pipe lives: its answer comes on the pipe, not to the request. */
  pingQadConnection(cb?: () => void): void {
    if (!this.#repairAllowed) {
      this.#log('CNetwork::pingQadConnection() skipped, repair is not allowed');
      return;
    }
    this.#log('CNetwork::pingQadConnection()');
    const onTimeout = this.#later('pingQadConnection_timeout', () => {
      this.forceRestartKeepAlive(90);
      this.#log('CNetwork::pingQadConnection() no relogin_ready received');
      this.killEventPipe('no relogin_ready received');
      cb?.();
    });
    this.#timers.pingQad._setTimeout(onTimeout, PROBE_TIMEOUT);
    platform().http.send(
      {
        method: 'GET',
        url: `${this.#domain}/zuk?action=prepare_for_relogin`,
        headers: this.#queue.sessionHeaders(),
        cookies: true,
        timeout: PROBE_TIMEOUT * 1000,
      },
      ({ status, statusText }) => this.#log(`CNetwork::pingQadConnection() answer : ${status} ${statusText}`),
    );
  }
  cancelPingQadTimer(): void {
    this.#timers.pingQad._clearTimeout('cancelPingQadTimer');
  }

  #startBixKeepAlive(): void {
    if (this.#stage !== 'signedIn') return;
    const step = guard(this, 'doBixKeepAlive', () => {
      this.#log('CNetwork::doBixKeepAlive()');
      this.send(this.#onBixKeepAlive, 'bix', 'bix_user_settings', 'settings=none');
    });
    this.#timers.bixKeepAlive._setInterval(step, BIX_KEEP_ALIVE);
  }
  readonly #onBixKeepAlive: Answer = (text, success) => {
    this.#log(`CNetwork::handle_doBixKeepAlive() success=${success}, ${text.length} characters`);
  };

  // Breaks and repairs

  setRepairAllowed(flag: boolean): void {
    this.#log(`CNetwork::setRepairAllowed() ${flag}`);
    this.#repairAllowed = flag;
  }
  getRepairAllowed(): boolean {
    this.#log(`CNetwork::getRepairAllowed() ${this.#repairAllowed}`);
    return this.#repairAllowed;
  }

  /** The pipe has been silent for too long. */
  #allowLateRepair(): void {
    if (STAGES[this.#stage].repairs !== 'never') this.setRepairAllowed(true);
  }

  breakEventPipe(): void {
    this.#log('CNetwork::breakEventPipe()');
    this.setRepairAllowed(this.#stage !== 'signedOut');
    this.killEventPipe('breakEventPipe');
    this.#simulate('EndSession', 'attempting_reconnect');
  }

  breakAndDoNotRepairEventPipe(eventReason = 'eventPipe_Manualy_Stopped'): void {
    this.#log(`CNetwork::breakAndDoNotRepairEventPipe() ${eventReason}`);
    this.#stop();
    this.killEventPipe('breakAndDoNotRepairEventPipe');
    this.#simulate('EndSession', eventReason);
  }

  restoreAndRepairEventPipe(): void {
    const isConnected = this.#stage === 'signedIn';
    this.#log(`CNetwork::restoreAndRepairEventPipe() ${isConnected ? 'no repair is needed' : 'repair'}`);
    this.setRepairAllowed(true);
    if (!isConnected) this.#repair('socket_broken');
    this.forceRestartKeepAlive();
  }

  setBackgroundMode(val: boolean): void {
    this.#log(`CNetwork::setBackgroundMode() ${val}`);
    if (val === this.#backgroundMode) return;
    this.#backgroundMode = val;
    if (val) this.breakAndDoNotRepairEventPipe();
    // The user may have signed out meanwhile.
    else if (this.#stage !== 'signedOut') this.restoreAndRepairEventPipe();
  }

  #repair(reason: RepairReason): void {
    const label = `CNetwork::repair(${Math.floor(Math.random() * 10000)})`;
    if (this.#savedAnonLogin && reason === 'end_session') {
      this.#log(`${label} a guest's session is not repaired`);
      this.breakAndDoNotRepairEventPipe();
      this.#simulate('EndSession', 'no repair in anonymous mode when end session occured');
    }
    this.#log(`${label} reason=${reason}, allowed=${this.#repairAllowed}, background=${this.#backgroundMode}`);
    if (!this.#repairAllowed || this.#backgroundMode) {
      this.#enter('stopped');
      return;
    }
    const announce = () => {
      if (ANNOUNCED.includes(reason)) this.#simulate('EndSession', 'attempting_reconnect');
    };
    if (!this.#stop() || !this.#session.isUndisturbed(announce)) return;
    this.#begin('repairing');
    const onDelay = this.#later('repair', () => this.#reconnect(reason, label));
    this.#timers.pendingRepair._setTimeout(onDelay, repairDelay(this.#repairIndex));
  }

  /** Signs in again once the server answers at all. */
  #reconnect(reason: RepairReason, label: string): void {
    this.#repairIndex++;
    this.#statistics?.updateRelogin();
    this.#frame?.watch(false);
    const onAnswer = this.#later('repair_callback', (_text: string, success: boolean) => {
      this.#log(`${label} the server ${success ? 'answers, sign in again' : "doesn't answer"}`);
      if (!success) {
        this.setRepairAllowed(true);
        this.#repair(reason);
      } else if (this.#savedAnonLogin) {
        // The conference has called the guest's phone already.
        const [username, password, pushParams, confParams, ...others] = this.#savedAnonLogin;
        this.logIn(username, password, pushParams, confParams && { ...confParams, phone: '' }, ...others);
      } else {
        this.logIn(undefined, undefined, undefined, undefined, undefined, { calledFrom: 'repair - local_login' });
      }
    });
    this.send(onAnswer, 'zuk', 'display', 'display=none', REPAIR_PROBE_TIMEOUT);
  }

  #log(text: string): void {
    this.#dispatcher.log(text);
  }
}

/** The server that the start page names, until the connection manager knows better. */
function firstDomain(): string {
  const { domain } = browser.getUrlParams();
  return domain ? `https://${domain}` : '';
}

/** 13 Sep 2016 14:02:03.04 */
function readableTime(date: Date): string {
  const day = `${digits(date.getDate())} ${MONTHS[date.getMonth()]} ${date.getFullYear()}`;
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map((part) => digits(part)).join(':');
  return `${day} ${time}.${digits(date.getMilliseconds() % 100)}`;
}
