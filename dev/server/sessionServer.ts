import { el, serialize, type XmlContent } from '../../web/src/infrastructure/formats/xmlWriter';
import type { PipeMessages } from '../../web/src/infrastructure/server';
import type { CompanyServer, Reply, Route, ServerRequest } from '.';
import { MESSAGES } from './messages';
import { guarded } from './webServices';

/** A command as it arrived: "signin", or the path behind "/cgi-bin/". */
export interface Command {
  readonly action: string;
  /** The user in whose session the command came; empty before a sign-in. */
  readonly login: string;
  readonly fields: Readonly<Record<string, string>>;
  readonly request: ServerRequest;
}

type Answering = (command: Command, reply: Reply) => void;
type Answer = string | Answering;

/** Writes a pipe line. */
export function line<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): string {
  return `Server.${name}(${args.map((arg) => JSON.stringify(arg)).join(',')});\n`;
}

/** A sign-in, with the pipe that belongs to it. */
interface Session {
  /** Empty when the server has refused the user. */
  readonly login: string;
  readonly refusal: PipeMessages['LoginFailed'];
  pipe?: Reply;
}

/** The commands that anybody may send. */
const OPEN = ['signin', 'signout', 'open_server_interface', 'conference', 'conference1'];
const NOT_SIGNED_IN = '<ulvar_bix><message type="error" code="1500"/></ulvar_bix>';

/** Stands in the greeting for the user id of whoever hears it. */
const USER_ID = '%user%';

/** The company server's part that signs users in, takes their commands and pushes messages to them. */
export class SessionServer {
  /** Every command that arrived, in order. */
  readonly commands: Command[] = [];
  /** What a new pipe begins with. */
  greeting = [
    line('SetAllowedMessages', ...Object.keys(MESSAGES)),
    line('Initialize', '11.1.2b003', USER_ID),
    line('LoginSucceeded'),
  ];
  /** Finds out who signs in: his login, or the reason why he may not. */
  identify: (command: Command) => string | PipeMessages['LoginFailed'] = () => 'al';
  /** Whether only those who are signed in may send commands. */
  isGuarded = false;
  /** The latest pipe. */
  pipe: Reply | undefined;
  readonly #server: CompanyServer;
  readonly #answers = new Map<string, Answer>();
  readonly #welcomes: ((login: string) => string[])[] = [];
  readonly #sessions = new Map<string, Session>();
  #lastSession = 0;

  constructor(server: CompanyServer) {
    this.#server = server;
    const route = (path: string, take: Route) => server.route(path, guarded(take));
    route('/zuk', (request, reply) => {
      const fields = fieldsOf(request.body || request.query);
      this.#take(fields['action'] ?? '', fields, request, reply);
    });
    route('/cgi-bin/', (request, reply) => {
      this.#take(request.path.slice('/cgi-bin/'.length), fieldsOf(request.body), request, reply);
    });
    this.answer('signin', (command, reply) => {
      const found = this.identify(command);
      const id = String(++this.#lastSession);
      // The phone's earlier session ends.
      this.#sessions.delete(sessionIdOf(command.request));
      this.#sessions.set(id, typeof found === 'string' ? { login: found, refusal: [] } : { login: '', refusal: found });
      reply.send(200, 'OK', { 'Set-Cookie': `zuk_session=${id}; Path=/; Secure; SameSite=None` });
    });
    this.answer('signout', ({ request }, reply) => {
      const id = sessionIdOf(request);
      const session = this.#sessions.get(id);
      this.#sessions.delete(id);
      reply.send(200, 'OK');
      session?.pipe?.end();
    });
    this.answer('open_server_interface', ({ request }, reply) => {
      const session = this.#sessions.get(sessionIdOf(request));
      if (session) this.#openPipe(session, reply);
      else reply.send(401);
    });
    this.answer('prepare_for_relogin', ({ request }, reply) => {
      reply.send(200);
      this.#sessions.get(sessionIdOf(request))?.pipe?.write(line('HandleError', 'relogin_ready'));
    });
  }

  /** Says how a command is answered from now on: with a text, or by a step that may take its time. */
  answer(action: string, answer: Answer): void {
    this.#answers.set(action, answer);
  }

  /** How a command is answered now. */
  answerOf(action: string): Answering {
    const answer = this.#answers.get(action) ?? '';
    return typeof answer === 'string' ? (_command, reply) => reply.send(200, answer) : answer;
  }

  /** Does what a user commands on another device, whether or not he is signed in there. */
  act(login: string, action: string, fields: Command['fields'] = {}): void {
    const body = new URLSearchParams(fields).toString();
    const request = { method: 'POST', host: '', path: '/zuk', query: '', headers: {}, body };
    const nobody = () => {};
    const reply = { send: nobody, open: nobody, write: nobody, end: nobody, cut: nobody, onGone: nobody };
    this.answerOf(action)({ action, login, fields, request }, reply);
  }

  /** Adds to what each user's new pipe tells him before the greeting's last line, which says that all has been told. */
  welcome(lines: (login: string) => string[]): void {
    this.#welcomes.push(lines);
  }

  /** Pushes to the latest pipe. */
  push<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): void {
    this.pipe?.write(line(name, ...args));
  }

  /** Pushes to a user, on each phone on which he is signed in. */
  pushTo<K extends keyof PipeMessages>(login: string, name: K, ...args: PipeMessages[K]): void {
    for (const pipe of this.pipesOf(login)) pipe.write(line(name, ...args));
  }

  /** Pushes an event of the web services, in the form that they all share. */
  pushEvent(login: string, family: string, event: string, content: XmlContent): void {
    this.pushTo(login, 'JebEvent', '', serialize(el('jebEvent', [el(family, [el(event, content)])])));
  }

  /** A user's open pipes: none while he is away. */
  pipesOf(login: string): Reply[] {
    return [...this.#sessions.values()].flatMap(({ login: user, pipe }) => (user === login && pipe ? [pipe] : []));
  }

  /** How many commands of that name have arrived. */
  count(action: string): number {
    return this.commands.filter((command) => command.action === action).length;
  }

  #openPipe(session: Session, reply: Reply): void {
    const { login, refusal } = session;
    reply.open();
    this.pipe = reply;
    session.pipe = reply;
    reply.onGone(() => {
      if (session.pipe === reply) session.pipe = undefined;
    });
    const [messages = ''] = this.greeting;
    const userId = this.#server.people.userIdOf(login);
    const lines = login
      ? [
          ...this.greeting.slice(0, -1),
          ...this.#welcomes.flatMap((welcome) => welcome(login)),
          ...this.greeting.slice(-1),
        ]
      : [messages, line('LoginFailed', ...refusal)];
    for (const text of lines) reply.write(text.replace(USER_ID, () => userId));
  }

  #take(action: string, fields: Command['fields'], request: ServerRequest, reply: Reply): void {
    const login = this.#sessions.get(sessionIdOf(request))?.login ?? '';
    const command = { action, login, fields, request };
    this.commands.push(command);
    const isOpen = !this.isGuarded || OPEN.includes(action) || fields['display'] === 'server_info';
    if (login || isOpen) this.answerOf(action)(command, reply);
    else reply.send(200, NOT_SIGNED_IN);
  }
}

function sessionIdOf({ headers }: ServerRequest): string {
  return /zuk_session=(\d+)/.exec(headers['cookie'] ?? '')?.[1] ?? '';
}

function fieldsOf(form: string): Record<string, string> {
  return Object.fromEntries(new URLSearchParams(form));
}
