import { platform, type XmlDocument } from '../../platform';
import type { CDebug } from '../debug';
import { CEventDispatcher, event } from '../events';
import { logger } from '../logging';
import { CNetwork, encodeForm, type FormValue, type GuestParameters, type HostPipe, type PublicInfo } from '../network';
import { operation } from '../operation';
import { maskText } from '../secrets';
import { SignedInUser } from '../signedInUser';
import { cutMessages, describeArguments, lendConsole, localTime } from './log';
import type { PipeMessages, Value } from './messages';
import { CQORSettings } from './settings';

/** The fields of a command, in order. */
export type CommandArguments = Record<string, FormValue | readonly FormValue[]>;

/** The events that are known before a sign-in. The server's first message names its further ones, which are added then. */
const EVENTS = {
  SetAllowedMessages: event<PipeMessages['SetAllowedMessages']>(),
  Initialize: event<PipeMessages['Initialize']>(),
  LoginInProgress: event<PipeMessages['LoginInProgress']>(),
  /** Before a command leaves: "bix" goes to the conferencing interface, "event" to the session server itself. */
  onSend: event<[api: 'event' | 'bix', action: string, args: CommandArguments]>(),
  /** After the callback of a conferencing command. */
  onSendComplete:
    event<[api: 'bix', action: string, args: CommandArguments, document: XmlDocument | undefined, success: boolean]>(),
};

export type ServerEvents = PipeMessages & typeof EVENTS;

type LogFunction = (line: string) => void;

const MOST_LOG_LINES = 1000;

/**
 * The session server as the rest of the system sees it: the bus on which its messages arrive under their names, and the
 * way to send it commands. The network layer beneath signs in and keeps the event pipe open.
 */
export class CQORServer extends CEventDispatcher<ServerEvents> {
  enableLog = false;
  readonly logData: string[] = [];
  readonly settings: CQORSettings;
  readonly user: SignedInUser;
  pushParams = '';
  /** Whether the next successful sign-in is a reconnection. */
  _isReconnect = false;
  logInclTime = true;
  readonly _defaultLogFunc: LogFunction = (line) => {
    if (this.logData.push(line) > MOST_LOG_LINES) this.logData.shift();
  };
  _logFunc = this._defaultLogFunc;
  #evalAllowed = true;
  #network: CNetwork;

  constructor(debug?: CDebug, user = new SignedInUser()) {
    super(EVENTS, true);
    this.user = user;
    user.onReplaced(this, () => this.#forgetUser());
    this.settings = new CQORSettings(this);
    this.subscribe(this, 'SetAllowedMessages', (...names) => {
      for (const name of names) this.addEvent(name);
      return true;
    });
    // This comes after the login manager, which still announces the old value with the sign-in.
    const onLoginSucceeded = () => {
      this._isReconnect = true;
      return true;
    };
    this.subscribe(this, 'LoginSucceeded', onLoginSucceeded, undefined, 9);
    lendConsole((line) => this.log(line));
    this.#network = new CNetwork(this, debug);
  }

  get logCategory(): string {
    return logger.Category.serverInterface;
  }

  /** Whether the host permits evaluation at run time. Nothing that the server sends is ever evaluated. */
  get evalAllowed(): boolean {
    return this.#evalAllowed;
  }
  set evalAllowed(allowed: boolean) {
    this.log(`set evalAllowed : ${allowed}!`);
    this.#evalAllowed = allowed;
  }

  /** Takes a pipe message and hands it to the subscribers of its name. */
  qorEvent(name: string, args: unknown[]): void {
    if (this.enableLog) this.log(`ServerInterface.${name}(${describeArguments(name, args)})`);
    this.dispatch(name as keyof PipeMessages, args as PipeMessages[keyof PipeMessages]);
  }

  /** Plays a message as if it had come on the pipe. The arguments may be the JSON text of their list. */
  injectEventPipeEvent(e: string, params: unknown[] | string): void {
    const args: unknown[] = typeof params === 'string' ? JSON.parse(params) : params;
    this.log(`CServer::injectEventPipeEvent : event : ${e}, params : ${describeArguments(e, args)}`);
    this.#network.takeMessage(e, args);
  }

  #forgetUser(): void {
    this._isReconnect = false;
    this.settings.forgetUser();
    this.#network.forgetUser();
  }

  /** Sends a command. A list gives one field for each element. The callback is dropped when another user has signed in since. */
  send<T>(
    thisObj: T,
    callback: ((this: T, text: string, success: boolean) => void) | null | undefined,
    action: string,
    args?: CommandArguments,
  ): void {
    const record = { ...args, display: args?.['display'] || 'none' };
    this.dispatch('onSend', ['event', action, record]);
    const fields = encodeForm(
      Object.entries(record).flatMap(([name, value]) => [value].flat().map((element) => [name, element] as const)),
    );
    this.log(`Action: ${action} ${fields}`);
    const answered = callback ? this.user.whileCurrent(callback.bind(thisObj)) : undefined;
    this.#network.send(answered, 'qor', action, fields);
  }

  /** Sends a command to the conferencing interface, which answers in XML. A list gives one field, joined with ",". */
  @operation({ text: '!!! CATCH ERROR in server::sendBIX : ' })
  sendBIX<T>(
    thisObj: T,
    callback: ((this: T, document: XmlDocument | undefined) => void) | null | undefined,
    action: string,
    args: CommandArguments,
  ): void {
    const record = { ...args, settings: args['settings'] || 'none' };
    this.dispatch('onSend', ['bix', action, record]);
    const fields = encodeForm(Object.entries(record).map(([name, value]) => [name, String(value)]));
    this.log(`BIX Action: ${action} ${fields}`);
    const onAnswer = (text: string) => {
      const answer = text === '' ? undefined : platform().parseXml(text);
      if (answer?.error !== undefined) this.log(`ERROR: XML parse error in sendBIX : ${answer.error}`);
      callback?.call(thisObj, answer?.document);
      this.dispatch('onSendComplete', ['bix', action, record, answer?.document, text !== '']);
    };
    this.#network.send(callback ? this.user.whileCurrent(onAnswer) : undefined, 'bix', action, fields);
  }

  /** The address for forms with a file, for a host that sends one by itself. */
  formAddress(action: string): string {
    return this.#network.formAddress(action);
  }

  /** Sends a form with a file. It holds up no command, and its errors are told to the callback only. */
  sendForm(callback: (text: string, success: boolean) => void, action: string, form: FormData): void {
    this.#network.sendForm(this.user.whileCurrent(callback), action, form);
  }

  /** Asks the server for fewer messages while the app is in the background. The pipe stays open. */
  setBackgroundMode(val: boolean): void {
    this.send(undefined, undefined, 'set_optimization', { keepalive: 'full', presence: val ? 'none' : 'full' });
  }

  logIn(
    username?: string | null,
    password?: string | null,
    confParams?: GuestParameters | null,
    otherParams?: unknown,
    isReconnect?: boolean,
  ): void {
    this._isReconnect = isReconnect === true;
    this.#network.logIn(username, password, this.pushParams, confParams, otherParams, { calledFrom: 'server - logIn' });
  }
  logOut(): void {
    this._isReconnect = false;
    this.#network.logOut();
  }
  forceReconnect(): void {
    this._isReconnect = true;
    this.#network.forceReconnect();
  }
  /** Returns a step that does nothing any more once another session has begun, or the user has signed out. */
  whileCurrent<A extends unknown[]>(step: (...args: A) => void): (...args: A) => void {
    return this.#network.whileCurrent(step);
  }
  setAuthToken(token: string): void {
    this.#network.setAuthToken(token);
  }

  /** Sets the seconds between the pipe's keep-alive messages. */
  setKeepAlive(keepAliveQad?: number | string | null): void {
    this.#network.setKeepAlive(keepAliveQad);
  }
  forceStopKeepAlive(): void {
    this.#network.forceStopKeepAlive();
  }
  forceRestartKeepAlive(): void {
    this.#network.forceRestartKeepAlive();
  }
  doKeepAliveQAD(cb?: () => void): void {
    this.#network.pingQadConnection(cb);
  }
  cancelPingQadTimer(): void {
    this.#network.cancelPingQadTimer();
  }

  breakEventPipe(): void {
    this.#network.breakEventPipe();
  }
  breakAndDoNotRepairEventPipe(): void {
    this.#network.breakAndDoNotRepairEventPipe();
  }
  restoreAndRepairEventPipe(): void {
    this.#network.restoreAndRepairEventPipe();
  }

  setExternalEventPipe(pipe: HostPipe): void {
    this.#network.setExternalEventPipe(pipe);
  }
  nativeEventPipeIsOpening(): void {
    this.#network.nativeEventPipeIsOpening();
  }
  nativeEventPipeIsBroken(): void {
    this.#network.nativeEventPipeIsBroken();
  }
  HandleEventFromNativeEventPipe(text: string): void {
    this.#network.HandleEventFromNativeEventPipe(text);
  }

  /** Chooses the data that the server pushes of calls. The filters stand in the address of the next event pipe. */
  setCallDataFilters(filters: Readonly<Record<string, string>>): void {
    this.#network.setCallDataFilters(filters);
  }
  setNetworkDomain(qadUrl: string, publicInfo?: PublicInfo | null): void {
    this.#network.setDomain(qadUrl, publicInfo);
  }
  getNetworkDomain(): string {
    return this.#network.getDomain();
  }
  setRemoteWorker(flag: boolean): void {
    this.#network.setRemoteWorker(flag);
  }
  getRemoteWorker(): boolean {
    return this.#network.getRemoteWorker();
  }
  getpublicInfo(): PublicInfo | undefined {
    return this.#network.getpublicInfo();
  }
  getNetwork(): CNetwork {
    return this.#network;
  }
  setNetwork(n: CNetwork): void {
    this.#network = n;
  }

  /** Plays the messages by which the server tells that a leg has been dropped. It writes the blank before "USER", too. */
  simulateLegDropped(
    callId: string,
    recip_id: Value,
    legid: Value,
    owner: string,
    userid: string,
    creator: string,
    override_phone: string,
    typeMedia: string,
  ): void {
    this.log(`call of simulateLegDropped is done for legId=${legid}`);
    this.#simulate('UpdateCall', callId, `owner=${owner}`);
    this.#simulate(
      'UpdateCallLeg',
      callId,
      recip_id,
      legid,
      typeMedia,
      `creator=${creator}`,
      'statuscode=4',
      'wuz_type= USER',
      `userid=${userid}`,
      'statustype=dropped',
      `override_phone=${override_phone}`,
    );
    this.#simulate('UpdateCallEnd', callId);
  }
  forceSimulateOnEndConversationForDefenseCases(callId: string): void {
    this.log('call of forceSimulateOnEndConversationForDefenseCases is done!');
    this.#simulate('ConversationEnded', callId);
  }
  forceSimulateEndPresentation(callId: string): void {
    this.log('call of forceSimulateEndPresentation is done!');
    this.#simulate('UpdatePresentation', callId, '', '', '', -1);
  }
  #simulate<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): void {
    this.qorEvent(name, args);
  }

  /** Writes a line of the server-interface log. */
  log(text: string): void {
    if (!this.enableLog) return;
    const line = maskText(cutMessages(text));
    this._logFunc(this.logInclTime ? `[${localTime(new Date())}] ${line}` : line);
  }
  changeLogger(logFunc: LogFunction | undefined, inclTimestamp: boolean): void {
    this._logFunc = logFunc ?? this._defaultLogFunc;
    this.logInclTime = inclTimestamp;
  }
}
