import { isRecord } from '../data';
import { encodeForm } from './forms';

/** How a guest joins a conference. */
export interface GuestParameters {
  accessCode: string | number;
  /** A number that the conference calls. */
  phone?: string | null;
  webPassword?: string | null;
  /** "true" or "false". */
  video_client_enabled?: string | null;
  /** The guest joins with the device's own audio and video. */
  webRTCFlag?: boolean;
  /** The guest is on a local network. */
  LANisUsed?: boolean;
  avatarFile?: Blob | null;
  avatarLink?: string | null;
}

/** What a guest's sign-in needs of the network layer. No more answers come once another sign-in has begun. */
interface GuestNetwork {
  ask(channel: 'zuk' | 'bix', action: string, fields: string | FormData, done: Answer): void;
  /** Signs in to the session server and opens the pipe. */
  signIn(fields: string, onFailure: () => void): void;
  fail(code: string | number): void;
}

type Answer = (text: string, success: boolean) => void;
type ErrorReader = (text: string) => string | number;
type Guest = readonly [username: string, password: string, conference: GuestParameters];

/** The servers that have this fix answer the join request in XML. */
const XML_ANSWERS = '31693';
const REQUEST_FAILED = 0;
const UNKNOWN_ERROR = 1;

/** What an error page may say, with the error's code. */
const ALERTS: readonly (readonly [code: string, phrase: string])[] = [
  ['1002', 'is not currently active'],
  ['1006', 'has not yet begun'],
  ['1007', 'has ended'],
  ['1008', 'User ID you specified was invalid'],
  ['1011', 'cannot be joined through the web'],
  ['1012', 'no web presentation'],
  ['1013', 'conference is locked'],
  ['1016', 'All phone lines are busy'],
  ['1017', 'You are not permitted to call'],
  ['1018', 'invalid password.'],
  ['1020', 'dial-in number for the conference'],
  ['1501', 'User ID or password was incorrect'],
  ['4009', 'access code for this call is invalid'],
  ['4011', 'call leader must be present'],
];

function pageErrorCode(page: string): string | number {
  const alert = /<span class="alert">([^<]*)<\/span>/i.exec(page)?.[1];
  return ALERTS.find(([, phrase]) => alert?.includes(phrase))?.[0] ?? UNKNOWN_ERROR;
}

function xmlErrorCode(answer: string): string | number {
  return /<message type="error" code="(\d+)"/.exec(answer)?.[1] ?? UNKNOWN_ERROR;
}

/** Lets a guest without an account into a conference, by its access code, and then into the session server. */
export class GuestSignIn {
  readonly #network: GuestNetwork;
  /** The numbers of the fixes that the server has; none until it has told them. */
  #fixes: Record<string, unknown> | undefined;

  constructor(network: GuestNetwork) {
    this.#network = network;
  }

  /** The next guest may come to another server, with other fixes. */
  forgetUser(): void {
    this.#fixes = undefined;
  }

  start(...guest: Guest): void {
    const [username, password, { phone, accessCode }] = guest;
    this.#askForFixes(() => {
      if (this.#hasFix(XML_ANSWERS)) this.#join(guest, xmlErrorCode);
      else if (phone) this.#join(guest, pageErrorCode);
      else {
        const fields = { username, password, access_code: accessCode, lang: 'ENG-US' };
        this.#ask('conference', encodeForm(Object.entries(fields)), (page) => {
          if (page.includes('How do you want to join the conference')) this.#join(guest, pageErrorCode);
          else this.#network.fail(pageErrorCode(page));
        });
      }
    });
  }

  #askForFixes(next: () => void): void {
    if (this.#fixes) next();
    else {
      this.#network.ask('zuk', 'display', 'display=server_info&bug_fixes=1', (text, success) => {
        if (success) this.#fixes = readFixes(text);
        next();
      });
    }
  }

  #hasFix(number: string): boolean {
    return this.#fixes !== undefined && Object.hasOwn(this.#fixes, number);
  }

  #join(guest: Guest, errorCode: ErrorReader): void {
    const [username, password] = guest;
    this.#ask('conference1', joinForm(guest, this.#hasFix(XML_ANSWERS)), (answer) => {
      if (answer.includes('TEXT_OPENING_PRODUCT')) {
        const fields = encodeForm(Object.entries({ userid: username, password }));
        this.#network.signIn(fields, () => this.#network.fail(REQUEST_FAILED));
      } else this.#network.fail(errorCode(answer));
    });
  }

  #ask(action: string, fields: string | FormData, onAnswer: (text: string) => void): void {
    this.#network.ask('bix', action, fields, (text, success) => {
      if (success) onAnswer(text);
      else this.#network.fail(REQUEST_FAILED);
    });
  }
}

/** None when the answer can't be read: the next sign-in asks again. Empty when the server knows of no fixes. */
function readFixes(text: string): Record<string, unknown> | undefined {
  if (text === '') return {};
  try {
    const { fixes, unsupported } = JSON.parse(text);
    return isRecord(fixes) && !unsupported ? fixes : {};
  } catch {
    return undefined;
  }
}

function joinForm([username, password, conference]: Guest, inXml: boolean): string | FormData {
  const { accessCode, phone, webPassword, video_client_enabled, webRTCFlag, LANisUsed } = conference;
  const fields = Object.entries({
    output_mode: 'text/xml',
    handler: 'confhandler',
    ui: 'zuk',
    lang: 'ENG-US',
    username,
    password,
    access_code: String(accessCode),
    dial: phone ? '1' : '0',
    phone: phone || '',
    web_password: webPassword || '',
    video_client_enabled: webRTCFlag ? 'true' : video_client_enabled || 'false',
    ...(inXml && { output: 'xml' }),
    ...(webRTCFlag && {
      join_mode: '0',
      use_computer_audio: 'true',
      accept_pez: 'true',
      use_computer_video: 'true',
      enable_webrtc_compatibility: LANisUsed ? 'true' : 'false',
    }),
  });
  const { avatarFile, avatarLink } = conference;
  if (!avatarFile && !avatarLink) return encodeForm(fields);
  const form = new FormData();
  for (const [name, value] of fields) form.append(name, value);
  if (avatarFile) form.append('avatar_file', avatarFile);
  if (avatarLink) form.append('avatar_link', avatarLink);
  return form;
}
