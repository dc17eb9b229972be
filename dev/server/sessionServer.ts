import type { PipeMessages } from '../../web/src/infrastructure/server';
import type { CompanyServer, Reply, ServerRequest } from '.';

/** A command as it arrived: "signin", or the path behind "/cgi-bin/". */
export interface Command {
  readonly action: string;
  readonly fields: Readonly<Record<string, string>>;
  readonly request: ServerRequest;
}

type Answering = (command: Command, reply: Reply) => void;
type Answer = string | Answering;

const MESSAGES = `SetAllowedMessages Initialize LoginInProgress LoginSucceeded LoginFailed EndSession KeepAlive
  SetSystemTime SetSystemPreferences SetFeatureset SetUserLanguage SetUserTheme AddPresenceFilterDefaults
  SetFederatedServer SetVideoProfile SetUserPreferences InitPhoneParams HandleError AddIMError HandleInfo UpdateCall
  UpdateCallLeg UpdateCallEnd ConversationEnded SetConversationPreferences ModifyHistory UpdatePresentation AddDocument
  DeleteDocument UpdatePoll UpdateAnnotation AddIM IMIsTyping AddIMAppSharing UpdateConference DeleteConference
  UpdateBroadcast DeleteBroadcast UpdateDialLists ClientMessage AddGroup DeleteGroup RenameGroup AddBuddy DeleteBuddy
  NewBuddyRequest AddPresenceFilters UpdateBuddy UpdatePresence UpdateBuddyData SetUserDataExternal SetAvatarBase
  AddAvatar DeleteAvatar SetPhoneNumber AddPhoneNumber ModifyPhoneNumber DeletePhoneNumber AddLocation SetLocation
  AddLocationDevice AddDeferredEvent UpdateDeferredEvent UpdateDeferredEventCount UserSearchStart UserSearchResult
  UserSearchEnd JebEvent`.split(/\s+/);

/** Writes a pipe line. */
export function line<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): string {
  return `Server.${name}(${args.map((arg) => JSON.stringify(arg)).join(',')});\n`;
}

/** The company server's part that signs users in, takes their commands and pushes messages to them. */
export class SessionServer {
  /** Every command that arrived, in order. */
  readonly commands: Command[] = [];
  /** What a new pipe begins with. */
  greeting = [line('SetAllowedMessages', ...MESSAGES), line('Initialize', '11.1.2b003', 'al'), line('LoginSucceeded')];
  /** The latest pipe. */
  pipe: Reply | undefined;
  readonly #answers = new Map<string, Answer>();
  #session = 0;

  constructor(server: CompanyServer) {
    server.route('/zuk', (request, reply) => {
      const fields = fieldsOf(request.body || request.query);
      this.#take({ action: fields['action'] ?? '', fields, request }, reply);
    });
    server.route('/cgi-bin/', (request, reply) => {
      this.#take({ action: request.path.slice('/cgi-bin/'.length), fields: fieldsOf(request.body), request }, reply);
    });
    this.answer('signin', (_command, reply) => {
      this.#session++;
      reply.send(200, 'OK', { 'Set-Cookie': `zuk_session=${this.#session}; Path=/` });
    });
    this.answer('signout', (_command, reply) => {
      this.#session++;
      reply.send(200, 'OK');
      this.pipe?.end();
    });
    this.answer('open_server_interface', ({ request }, reply) => {
      if (!request.headers['cookie']?.includes(`zuk_session=${this.#session}`)) {
        reply.send(401);
        return;
      }
      reply.open();
      this.pipe = reply;
      for (const text of this.greeting) reply.write(text);
    });
    this.answer('prepare_for_relogin', (_command, reply) => {
      reply.send(200);
      this.push('HandleError', 'relogin_ready');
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

  push<K extends keyof PipeMessages>(name: K, ...args: PipeMessages[K]): void {
    this.pipe?.write(line(name, ...args));
  }

  /** How many commands of that name have arrived. */
  count(action: string): number {
    return this.commands.filter((command) => command.action === action).length;
  }

  #take(command: Command, reply: Reply): void {
    this.commands.push(command);
    this.answerOf(command.action)(command, reply);
  }
}

function fieldsOf(form: string): Record<string, string> {
  return Object.fromEntries(new URLSearchParams(form));
}
