import { CompanyServer } from '.';
import { line, SessionServer } from './sessionServer';
import { PRIVATE, WebServices } from './webServices';

/** Seconds within which a pipe says something. */
const KEEP_ALIVE = 120;

/** A whole company: web services and a session server that know the same users. */
export class Company extends CompanyServer {
  readonly web: WebServices;
  readonly session: SessionServer;

  constructor(options?: ConstructorParameters<typeof WebServices>[1]) {
    super();
    this.web = new WebServices(this, options);
    this.session = new SessionServer(this);
    const [messages = '', , ...rest] = this.session.greeting;
    const signIn = this.session.answerOf('signin');
    // Whoever brings a live web-service session is signed in as its user.
    this.session.answer('signin', (command, reply) => {
      const id = command.fields['external_auth_cookie']?.replace('KVUCSSO=', '') ?? '';
      const user = this.web.userOf(id);
      this.session.greeting = user
        ? [messages, line('Initialize', '11.1.2b003', user), ...rest]
        : [messages, line('LoginFailed', 'operator', 'no_login_cookie')];
      signIn(command, reply);
    });
    const openPipe = this.session.answerOf('open_server_interface');
    this.session.answer('open_server_interface', (command, reply) => {
      openPipe(command, reply);
      const timer = setInterval(() => reply.write(line('KeepAlive', KEEP_ALIVE)), (KEEP_ALIVE / 2) * 1000);
      reply.onGone(() => clearInterval(timer));
    });
  }
}

export { PRIVATE };
