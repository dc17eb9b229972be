import { basicAuthorization } from '../../web/src/infrastructure/authorization';
import { find, first, list, text, textOf } from '../../web/src/infrastructure/formats/xmlReader';
import {
  addContent,
  el,
  given,
  type SOAPObject,
  serialize,
  type XmlContent,
} from '../../web/src/infrastructure/formats/xmlWriter';
import { ranksAbove } from '../../web/src/infrastructure/ZUK/versions';
import type { XmlElement } from '../../web/src/platform';
import { parseXml } from '../../web/src/platform/node';
import type { CompanyServer, Reply, Route, ServerRequest } from '.';
import type { People } from './people';

/** A SOAP request: its body's element, to be read with the XML readers. */
interface Question {
  readonly login: string;
  readonly request: ServerRequest;
  readonly body: XmlElement & { readonly namespaceURI: string | null };
}

export interface RestQuestion {
  readonly login: string;
  readonly request: ServerRequest;
  readonly json: unknown;
  /** The part of the path for which the operation's path has a "*" (see `rest`). */
  readonly id: string;
}

/** An answer that refuses. */
export class Refusal {
  readonly code: string;
  readonly comment: string;
  readonly status: number;
  /** What the routing service gives as its reason, beside the code. */
  readonly cause: string | undefined;

  constructor(code: string, comment = '', status = 400, cause?: string) {
    this.code = code;
    this.comment = comment;
    this.status = status;
    this.cause = cause;
  }

  toXml(): XmlContent {
    return { comment: this.comment, ...(this.cause && { cause: this.cause }) };
  }

  toJson(): object {
    const { code, comment, cause } = this;
    const routing = cause && { errorType: code, errorCause: cause, message: comment };
    return { type: code, helpMessage: comment, ...(routing && { routing }) };
  }
}

type Answers<Q, A> = A | Refusal | ((question: Q) => A | Refusal);

/** The company's own address, and the one for users outside, behind a gate with credentials. */
export const PRIVATE = 'uc.example.com';
export const PUBLIC = 'gate.example.com';
/** The host names that a namespace may begin with: the source's own, and the one that the build is given. */
const AUTHORITIES = [PRIVATE, process.env['NAMESPACE_AUTHORITY']];
export const GATE = { server: PUBLIC, username: 'outside', password: 'in!' };

/** The gate lets in whoever knows its credentials. Inside the company there is no gate. */
export function guarded(route: Route): Route {
  return (request, reply) => {
    const { authorization } = request.headers;
    const locked =
      request.host.startsWith(PUBLIC) && authorization !== basicAuthorization(GATE.username, GATE.password);
    if (locked) reply.send(401, 'Who are you?');
    else route(request, reply);
  };
}

const LOCATOR = 'ZukLocator';
const SESSION_SERVER = 'Crewdeck QAD';

/** The paths of the services' namespaces by version. Each version has an address of its own. */
const SERVICES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  DeviceManagement: { '7.0': '' },
  ZukApiFramework: {
    '7.0': '2009/10/01/zuk/apiframeworkServiceSchema',
    '7.1': '2011/12/01/zuk/apiframeworkServiceSchema',
  },
  ZukTelephony: { '7.0': '2009/10/01/zuk/telephonyServiceSchema', '7.1': '2011/12/01/zuk/telephonyServiceSchema' },
  ZukCommunicationLog: { '7.0': '2009/10/01/zuk/communicationLogServiceSchema' },
  ZukFep: { '7.0': '2009/10/01/zuk/fepServiceSchema' },
  ZukEventSummary: { '7.0': '2009/10/01/zuk/eventSummaryServiceSchema' },
  ZukMessaging: { '7.0': '2009/10/01/zuk/messagingServiceSchema' },
  ZukNumbering: { '7.0': '2010/01/29/zuk/numberingServiceSchema' },
  ZukInstantMessaging: { '7.0': '2010/06/23/zuk/imServiceSchema' },
  ZukPresence: { '7.0': '2009/10/16/zuk/presenceServiceSchema' },
  ZukContactProfile: {
    '7.0': '2009/10/01/zuk/contactprofileServiceSchema',
    '7.3': '2012/10/08/zuk/contactprofileServiceSchema',
  },
  ZukRoutingManagement: { '7.1': '2011/10/03/zuk/routingManagementServiceSchema' },
  ZukUserProfile: {
    '7.3': '2012/09/29/zuk/userProfileServiceSchema',
    '8.1': '2013/02/04/zuk/userProfileServiceSchema',
  },
  ZukSupervision: { '7.3': '2012/01/01/zuk/supervisionServiceSchema' },
  ZukManagerAssistant: { '7.3': '2009/10/05/zuk/managerAssistantServiceSchema' },
  ZukContactList: { '7.1': '2009/11/12/zuk/contactListServiceSchema' },
  ZukCallBackRequest: { '7.3': '2010/04/13/zuk/cbrequest' },
  [SESSION_SERVER]: {},
};

/** The services that aren't SOAP services, and live elsewhere. */
const PATHS: Readonly<Record<string, string>> = { [SESSION_SERVER]: '', DeviceManagement: '/DM' };

const REST_SERVICES = ['Comlog', 'Routing', 'Telephony', 'State', 'Devices', 'Supervision', 'Users'];

/** The company server's web services: the locator, the framework service, the REST session, and what tests add. */
export class WebServices {
  /** The version of the services' API, and the product's major version. */
  api: string;
  product: string;
  /** How the locator announces the services' addresses. */
  readonly scheme: string;
  readonly #port: string;
  readonly people: People;
  /** How a question is refused whose session has ended. */
  unknownSession = new Refusal('ERROR_BAD_FRAMEWORK_SESSION_IDENTIFIER', 'There is no such session');
  /** The services that the users may not use. */
  readonly forbidden = new Set<string>();
  /** The services that the locator doesn't name, as while a part of the server starts. */
  readonly missing = new Set<string>();
  /** The ids of live sessions whose REST session has ended. */
  readonly withoutRest = new Set<string>();
  /** The live sessions, each with its user and the time of its end. */
  readonly #sessions = new Map<string, { login: string; idle: number; end: number }>();
  readonly #actions = new Map<string, Answers<Question, XmlContent>>();
  readonly #operations = new Map<string, Answers<RestQuestion, unknown>>();
  #lastSession = 0;

  constructor(server: CompanyServer, { api = '8.1', product = '11', scheme = 'https', port = '' } = {}) {
    this.api = api;
    this.product = product;
    this.scheme = scheme;
    this.#port = port;
    this.people = server.people;
    server.route(
      '/api/services',
      guarded((request, reply) => this.#answerSoap(request, reply)),
    );
    server.route(
      '/api/rest',
      guarded((request, reply) => this.#answerRest(request, reply)),
    );
    server.route(
      '/UnifiedLogin/hello',
      guarded((request, reply) => this.#sayHello(request, reply)),
    );

    this.soap('ZukApiFramework', 'getFrameworkAccountInfo', ({ login }) => this.#accountOf(login));
    this.soap('ZukApiFramework', 'restartSessionTimer');
    this.soap('ZukApiFramework', 'setSessionTimerValue', ({ body }) => {
      const session = this.#sessions.get(first('fwSessionId')(body));
      if (session) session.idle = Number(text('value')(body)) * 1000;
      return undefined;
    });
    this.soap('ZukApiFramework', 'logout', ({ body }) => {
      this.#sessions.delete(text('fwSessionId')(body));
      return undefined;
    });
    this.rest('GET', '/1.0/sessions', () => ({
      services: REST_SERVICES.map((serviceName) => {
        return { serviceName, serviceVersion: '1.0', relativeUrl: `/${serviceName.toLowerCase()}` };
      }),
    }));
    this.rest('DELETE', '/1.0/sessions');
  }

  /** Says how an action of a SOAP service is answered: with the content of its response, or with a refusal. */
  soap(service: string, action: string, answer: Answers<Question, XmlContent> = {}): void {
    this.#actions.set(`${service} ${action}`, answer);
  }

  /**
   * Says how a REST operation is answered, named by its path below "/api/rest": with JSON, with nothing or with a refusal.
   * One part of the path may be "*": the question then tells what stands there.
   */
  rest(method: string, path: string, answer: Answers<RestQuestion, unknown> = () => null): void {
    this.#operations.set(`${method} ${path}`, answer);
  }

  /** Opens a session without a password, as another program of the user's does before a single sign-on. */
  openSession(login: string): string {
    const id = `fws-${++this.#lastSession}-${login}`;
    const idle = 600_000;
    this.#sessions.set(id, { login, idle, end: Date.now() + idle });
    return id;
  }

  /** Ends all sessions, as a restart of the server does. */
  loseSessions(): void {
    this.#sessions.clear();
  }

  /** The ids of the live sessions. */
  get sessions(): string[] {
    return [...this.#sessions].filter(([, { end }]) => end >= Date.now()).map(([id]) => id);
  }

  #answerSoap(request: ServerRequest, reply: Reply): void {
    const [service = '', version = ''] = request.path.split('/').slice(3);
    if (!service) {
      reply.send(200, 'The services');
      return;
    }
    const path = service === LOCATOR ? '2009/10/01/zuk/locatorServiceSchema' : SERVICES[service]?.[version];
    const body = find('Body', parseXml(request.body).document)[0]?.firstChild as Question['body'] | null | undefined;
    if (!path || !body || !AUTHORITIES.some((host) => body.namespaceURI === `http://${host}/ruv/ns/${path}`)) {
      reply.send(500, serialize(el('Fault', { faultstring: `Not a question to ${request.path}` })));
      return;
    }
    const action = body.localName.replace(/Request$/, '');
    const answer = this.#act(service, action, { body, request, login: '' });
    const refused = answer instanceof Refusal;
    const response = el(`${action}Response`, [el('resultCode', refused ? answer.code : 'SUCCESS')]);
    addContent(response, refused ? answer.toXml() : answer);
    reply.send(200, serialize(el('Envelope', [el('Body', [response])])), { 'Content-Type': 'text/xml;charset=utf-8' });
  }

  #act(service: string, action: string, question: Question): XmlContent | Refusal {
    const { body } = question;
    if (service === LOCATOR) return this.#locate(action, body);
    if (action === 'login') return this.#logIn(text('loginName')(body), text('password')(body));
    const ids = list('fwSessionId', textOf)(body);
    const opening = action === 'openFrameworkSession';
    const login = this.userOf(ids[opening ? 1 : 0]);
    if (!login) return this.unknownSession;
    if (opening) return { fwSessionId: ids[1] };
    const answer = this.#actions.get(`${service} ${action}`) ?? new Refusal('ERROR_UNEXPECTED', `No action ${action}`);
    return typeof answer === 'function' ? answer({ ...question, login }) : answer;
  }

  #logIn(login: string, password: string): XmlContent | Refusal {
    const isKnown = this.people.get(login)?.password === password;
    if (!isKnown) return new Refusal('ERROR_AUTHENTICATION_FAILED', 'Wrong name or password');
    return { fwSessionId: this.openSession(login) };
  }

  #accountOf(login: string): XmlContent {
    const person = this.people.get(login);
    const { firstName = '', name = '', officePhone = '', email = '', devices = [] } = person ?? {};
    const { voiceMail = '', voiceMailType = '', userType } = person ?? {};
    return [
      el('loginName', login),
      el('firstName', firstName),
      el('name', name),
      el('phoneNumber', officePhone),
      el('mail', email),
      given('userType', userType),
      el('voiceMail', voiceMail),
      el('voiceMailType', voiceMailType),
      ...devices.map(({ id, type, label, subType }) => el('devices', { id, type, label, subType })),
    ];
  }

  #locate(action: string, body: XmlElement): XmlContent | Refusal {
    if (action === 'getServicesTags') {
      const tags = [...Object.keys(SERVICES), LOCATOR].filter((tag) => !this.missing.has(tag));
      return tags.map((tag) => el('tags', tag));
    }
    if (action === 'getServicesLocation') {
      return list('tags', textOf)(find('tags', body)).flatMap((tag) => this.#locationsOf(tag));
    }
    return [
      el('productName', 'UC'),
      el('productType', 'KV'),
      el('productVersion', { majorVersion: this.product, minorVersion: '0' }),
      el('productAPIVersion', this.api),
      el('inHAMode', 'false'),
    ];
  }

  #locationsOf(tag: string): SOAPObject[] {
    const offered = Object.keys(SERVICES[tag] ?? {}).filter((version) => !ranksAbove(version, this.api));
    // Telephony comes in the API's own version too, which only newer clients speak.
    if (tag === 'ZukTelephony' || !offered.length) offered.push(this.api);
    return [...new Set(offered)].map((serviceVersion) => {
      const path = PATHS[tag] ?? `/api/services/${tag}/${serviceVersion}`;
      const [publicUrl, privateUrl] = [PUBLIC, PRIVATE].map((host) => `${this.scheme}://${host}${this.#port}${path}`);
      const rights = String(!this.forbidden.has(tag));
      return el('locations', { serviceName: tag, serviceVersion, rights, publicUrl, privateUrl });
    });
  }

  /** The user whose session has this id. With each question the session's idle time begins anew. */
  userOf(id = ''): string | undefined {
    const session = this.#sessions.get(id);
    if (!session || session.end < Date.now()) return undefined;
    session.end = Date.now() + session.idle;
    return session.login;
  }

  /** Older servers know no REST session. */
  #sayHello(request: ServerRequest, reply: Reply): void {
    if (ranksAbove('8', this.api)) {
      reply.send(404, 'Not found');
      return;
    }
    const id = new URLSearchParams(request.query).get('VopUserId') ?? '';
    if (!this.userOf(id)) {
      reply.send(401);
      return;
    }
    this.withoutRest.delete(id);
    reply.send(200, '<p>Hello</p>', {
      'Set-Cookie': `rest=${encodeURIComponent(id)}; Path=/; Secure; SameSite=None`,
    });
  }

  #findOperation(name: string): { known?: Answers<RestQuestion, unknown>; id: string } {
    const parts = name.split('/');
    for (let place = parts.length; place > 1; place--) {
      // First the name as it is, then with a "*" for each part, from the last one on.
      const known = this.#operations.get(parts.map((part, index) => (index === place ? '*' : part)).join('/'));
      if (known !== undefined) return { known, id: decodeURIComponent(parts[place] ?? '') };
    }
    return { id: '' };
  }

  #answerRest(request: ServerRequest, reply: Reply): void {
    const path = request.path.slice('/api/rest'.length);
    if (!path) {
      sendJson(reply, 200, { serverInfo: { productVersion: this.product } });
      return;
    }
    const cookie = /rest=([^;]+)/.exec(request.headers['cookie'] ?? '')?.[1];
    const session = decodeURIComponent(cookie ?? '');
    const login = this.withoutRest.has(session) ? undefined : this.userOf(session);
    const { known, id } = this.#findOperation(`${request.method} ${path}`);
    const answer = login
      ? known === undefined
        ? new Refusal('NOT_FOUND', `No operation ${path}`, 404)
        : known
      : new Refusal('FORBIDDEN', 'There is no such session', 403);
    const json: unknown = request.body ? JSON.parse(request.body) : undefined;
    const data = typeof answer === 'function' ? answer({ login, request, json, id }) : answer;
    if (data instanceof Refusal) sendJson(reply, data.status, data.toJson());
    else if (data === null) reply.send(204);
    else sendJson(reply, 200, data);
  }
}

function sendJson(reply: Reply, status: number, data: unknown): void {
  reply.send(status, JSON.stringify(data), { 'Content-Type': 'application/json' });
}
