import { type HttpAnswer, type HttpCall, platform } from '../../platform';
import { guard } from '../operation';
import { timerObj } from '../timers';
import type { Commands } from './commands';
import type { FramePipe } from './frame';
import { LineCutter, pipeAddress } from './pipe';
import type { RepairReason, Session } from './session';

/** A pipe that the host runs itself. It reports what arrives through the native interface. */
export interface HostPipe {
  openEventPipe(signInAddress: string, pipeAddress: string): void;
  killEventPipe(): void;
}

/** A request whose answer is the event pipe: it grows as long as the session lives. */
interface Request {
  call?: HttpCall;
  readonly lines: LineCutter;
  /** Neither ended nor killed. */
  live: boolean;
}

/** Seconds. */
const OPEN_TIMEOUT = 300;
const ERROR_RETRY = 1;

/** Opens and ends the event pipe, whoever carries it: the layer itself, a page in a hidden frame, or the host. */
export class EventPipe {
  hostPipe: HostPipe | undefined;
  /** Each one is added to the address of the next pipe. */
  callDataFilters: Readonly<Record<string, string>> = {};
  readonly #session: Session;
  readonly #commands: Commands;
  readonly #frame: FramePipe | undefined;
  readonly #repair: (reason: RepairReason) => void;
  #request: Request | undefined;

  constructor(
    session: Session,
    commands: Commands,
    frame: FramePipe | undefined,
    repair: (reason: RepairReason) => void,
  ) {
    this.#session = session;
    this.#commands = commands;
    this.#frame = frame;
    this.#repair = repair;
  }

  /** Whether the layer itself carries the pipe. */
  get isOwn(): boolean {
    return this.#request !== undefined;
  }

  open(pushParams: string | undefined, keepAlive: number | undefined): void {
    const { hostPipe } = this;
    const { domain } = this.#commands;
    const address = pipeAddress({
      domain,
      mode: this.#frame ? 'frame' : hostPipe ? 'host' : 'request',
      keepAlive,
      pushParams,
      filters: this.callDataFilters,
    });
    this.#session.log(`CNetwork::openSI() ${address}`);
    if (this.#frame) {
      this.#frame.load(address);
      return;
    }
    const onTimeout = this.#session.later('openSI_timeout', () => this.#onOpenTimeout());
    this.#session.timers.siAjax._setTimeout(onTimeout, OPEN_TIMEOUT);
    if (hostPipe) hostPipe.openEventPipe(this.#commands.signInAddress(), address);
    else this.#send(address);
  }

  kill(label: string): void {
    const { hostPipe } = this;
    if (hostPipe) {
      guard(this.#session, 'killEventPipe', () => hostPipe.killEventPipe())();
      return;
    }
    if (this.#request) {
      this.#session.log(`CNetwork::killEventPipe() ${label}`);
      this.#abort(this.#request);
      this.#request = undefined;
    }
    this.#frame?.stop();
  }

  /** The pipe's first data have come: from here on a break is repaired. */
  onFirstData(): void {
    if (!this.#session.repairAllowed && this.#session.enter('pipeOpen')) {
      this.#session.messages.simulate('LoginInProgress', 'Event pipe opened, login in progres !');
    }
  }

  #send(url: string): void {
    const onLine = (line: string) => {
      this.#session.messages.takeLine(line);
      return request.live;
    };
    const request: Request = { lines: new LineCutter(onLine), live: true };
    this.#request = request;
    const onText = guard(this.#session, 'readEventPipe', (piece: string) => {
      request.lines.take(piece);
      if (request.live) this.onFirstData();
    });
    const headers = this.#commands.queue.sessionHeaders();
    request.call = platform().http.send({ method: 'GET', url, headers, cookies: true, onText }, (answer) =>
      this.#onAnswered(request, answer),
    );
  }

  #onAnswered(request: Request, { status, statusText, failure }: HttpAnswer): void {
    this.#session.log(`CNetwork::openSI() the event pipe has ended : ${status} ${statusText}`);
    this.#end(request);
    if (!failure) return;
    const retry = new timerObj('siAjaxErrorRetry', 'CNetwork', (line) => this.#session.log(line));
    const onRetry = this.#session.later('siAjax_onerror', () => this.#repair('siAjax::onerror'));
    retry._setTimeout(onRetry, ERROR_RETRY);
  }

  /** An aborted request reports nothing more, so what follows its end is done here. */
  #abort(request: Request): void {
    if (!request.live) return;
    request.call?.abort();
    this.#end(request);
  }

  #end(request: Request): void {
    request.live = false;
    this.#repair('socket_broken');
    // Where the pipe isn't repaired, a sign-in under way has failed.
    this.#session.planFailure();
  }

  #onOpenTimeout(): void {
    this.#session.log(`CNetwork::openSI() no sign-in on the event pipe after ${OPEN_TIMEOUT}s`);
    this.#session.allowLateRepair();
    if (this.#request) this.#abort(this.#request);
    else if (this.hostPipe) this.#repair('externalEventPipe_broken_during_openSI');
  }
}
