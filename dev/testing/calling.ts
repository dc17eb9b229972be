import type { CCommunicationManager } from '../../web/src/services/communicationManager';
import type { ManagerSlot } from '../../web/src/services/managers';
import type { ServerRequest } from '../server';
import { type SignedIn, type StartOptions, seconds } from './middleware';
import { place, pyxCompany, pyxSoftphoneCompany } from './routing';
import { plugIn, plugInForDeskPhone, startWithSoftphone, type TestSoftphone } from './softphone';

export interface Calling extends SignedIn {
  readonly softphone: TestSoftphone;
  readonly manager: CCommunicationManager;
  /** A colleague calls. Gives the call's id. */
  callFrom(login: string): Promise<string>;
  /** A colleague calls, and the user answers: on his phone, or on the device that is named. Gives the call's id. */
  talkTo(login: string, deviceId?: string): Promise<string>;
  /** From now on the server's news come so many seconds late. The softphone and all answers are as prompt as before. */
  delayNews(seconds: number): void;
  /**
   * What has been asked since the last look, in short, with the values in the order in which they were sent:
   *
   *     "softphone HoldCall sip1"          a command to the softphone
   *     "exchange hold desk1 call:3"       a request to the exchange
   *     "server drop leg-5"                a command of the session server for a call's legs, or for a conference
   */
  asked(): string[];
  /**
   * Runs a step and gives what it has asked, and then what the host hears of failures: "dialingFailure r1 INVALID_NUMBER"
   * or "ErrorOccurred r1 HOLD_ACTION_FAILED".
   */
  told(step: () => void, duration?: number): Promise<string[]>;
}

interface CallingOptions extends StartOptions {
  /** How the exchange and the softphone hear of each other. */
  readonly plug?: typeof plugIn;
}

/** Starts the phone of "al" in a company whose exchange calls him on it, and follows it and other managers named. */
export async function startCalling(options: CallingOptions = {}, ...others: ManagerSlot[]): Promise<Calling> {
  const phone = await startWithSoftphone('communicationManager', ...others, options);
  const { company, softphone, root, events } = phone;
  const login = options.login ?? 'al';
  const { plug = plugIn } = options;
  plug(softphone, company, login);
  const manager = root.communicationManager as CCommunicationManager;
  const callFrom = async (caller: string) => {
    const known = Object.keys(manager.conversationContexts);
    const deviceId = company.people.hire(caller).devices[0]?.id;
    company.calls.act(caller, 'makeCall', { deviceId, callee: company.people.hire(login).officePhone });
    await seconds(1);
    const callId = Object.keys(manager.conversationContexts).find((id) => !known.includes(id));
    if (!callId) throw new Error(`${caller} hasn't called`);
    return callId;
  };
  let seen = company.requests.length;
  const asked = () => {
    const requests = company.requests.slice(seen).flatMap(inShort);
    seen = company.requests.length;
    return [...softphone.commands().map((command) => `softphone ${command.join(' ')}`), ...requests];
  };
  return {
    ...phone,
    manager,
    asked,
    callFrom,
    async talkTo(caller, deviceId) {
      const callId = await callFrom(caller);
      if (deviceId) company.calls.act(login, 'answer', { deviceId });
      else softphone.onCommand('AcceptCall', Object.keys(manager.sipContextsStorage).at(-1));
      await seconds(1);
      return callId;
    },
    delayNews(delay) {
      for (const pipe of company.session.pipesOf(login)) {
        const { write } = pipe;
        pipe.write = (text) => void setTimeout(() => write(text), delay * 1000);
      }
    },
    async told(step, duration = 1) {
      events();
      asked();
      step();
      await seconds(duration);
      return [
        ...asked(),
        ...events().flatMap(([name, info]) => {
          const { requestId, cause, labelKey } = info as Readonly<Record<string, string>>;
          const isFailure = name === 'onComMg_dialingFailure' || name === 'onComMg_ErrorOccurred';
          return isFailure ? `${name.replace('onComMg_', '')} ${requestId} ${cause ?? labelKey}` : [];
        }),
      ];
    },
  };
}

/** Starts the desktop's front end of "al", in a company whose exchange calls him on its softphone. */
export async function startOnDesktop(options: CallingOptions = {}, localDeviceNumber = '65000'): Promise<Calling> {
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
  const phone = await startCalling({ ...options, frontEnd });
  const sipConfig = { sipUser: { user_domain: 'uc.example.com' } };
  Object.assign(phone.root.localSipManager, { sipConfig, localDeviceNumber });
  return phone;
}

/** Starts a PYX user at his desktop: the softphone is his phone, or takes the calls of his desk phone "5000". */
export async function startAtComputer(mode: 'SIP' | 'NOMADIC_SIP' = 'SIP'): Promise<Calling> {
  const company = mode === 'SIP' ? pyxSoftphoneCompany() : pyxCompany();
  company.routing.computer.mode = mode;
  company.routing.of('al').presentation = { destination: [place('PC', '5099', true)] };
  return mode === 'SIP' ? startOnDesktop({ company }, '5000') : startOnDesktop({ company, plug: plugInForDeskPhone });
}

/** Starts "al" with the front end that places and answers calls on his desk phone: no softphone rings. */
export function startAtDeskPhone(company = pyxCompany()): Promise<Calling> {
  const frontEnd = { zukAccess: 'ui_entry', managersToStart: [] };
  return startCalling({ company, frontEnd, plug: () => {} });
}

function inShort({ path, body }: ServerRequest): string[] {
  const [, operation, content = ''] = /<(\w+)Request xmlns[^>]*telephonyServiceSchema">(.*)/.exec(body) ?? [];
  if (operation) {
    const values = [...content.matchAll(/<(\w+)>([^<]*)<\/\1>/g)].flatMap(([, name = '', value]) =>
      name === 'fwSessionId' || name === 'loginName' || !value ? [] : value,
    );
    return [['exchange', operation, ...values].join(' ')];
  }
  const [, callRef = '', action] = /telephony\/(?:calls\/)?([^/]+)\/(\w+)$/.exec(path) ?? [];
  if (action)
    return [['exchange', action, decodeURIComponent(callRef), ...Object.values(JSON.parse(body || '{}'))].join(' ')];
  const fields = Object.fromEntries(new URLSearchParams(body));
  const shown = COMMANDS[fields['action'] ?? ''];
  return shown ? [['server', ...shown.flatMap((name) => fields[name] || [])].join(' ')] : [];
}

/** The session server's commands for calls, each with the fields that `asked` shows. */
const COMMANDS: Readonly<Record<string, readonly string[]>> = {
  control_call: 'request leglist target buddyid privs type override_phone enable_webrtc_compatibility'.split(' '),
  open_conference_window: ['action', 'callid', 'privs'],
  join_bix_conference: ['action', 'callid', 'vanity', 'call_type', 'phone', 'privs'],
};
