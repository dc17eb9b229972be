import { CompanyServer } from '.';
import { serveContacts } from './services/contacts';
import { serveDirectory } from './services/directory';
import { serveGroups } from './services/groups';
import { serveHistory } from './services/history';
import { serveRouting } from './services/routing';
import { serveTelephony } from './services/telephony';
import { serveUsers } from './services/users';
import { serveVoicemail } from './services/voicemail';
import { line, SessionServer } from './sessionServer';
import { PRIVATE, WebServices } from './webServices';

/** Seconds within which a pipe says something. */
const KEEP_ALIVE = 120;

/** The conferencing interface's settings. */
const GLOBAL = `<settings><global feature_set="conference">
  <access_code_definition length="6" prefix="9"/><reserve_ports>false</reserve_ports><email_delimiter>;</email_delimiter>
  <conf_audio_password_rules><min_length>4</min_length></conf_audio_password_rules>
  <conf_web_password_rules><min_length>6</min_length><digit>true</digit></conf_web_password_rules>
  <phones><phone type="Paris" in_invitations="true" promptset="fr">xx3314000</phone>
    <phone type="Web" in_invitations="true" promptset="en" sip="true">sip:conf@uc.example.com</phone>
    <phone type="Lab" in_invitations="false">1</phone></phones>
  <timezones><timezone><name>Europe/Paris</name></timezone></timezones></global></settings>`;
const USERS = `<settings><user><username>al</username><max_sched_conf_duration>7200</max_sched_conf_duration>
  <require_web_password>true</require_web_password></user></settings>`;

/** The fixes that a server of today has. */
const FIXES = '{"fixes":{"31693":"conference answers in XML"}}';

const SERVICES = [serveContacts, serveDirectory, serveGroups, serveRouting, serveTelephony, serveUsers, serveVoicemail];

/** A whole company: web services and a session server that know the same users. */
export class Company extends CompanyServer {
  readonly web: WebServices;
  readonly session: SessionServer;
  /** Lets guests into the one conference. */
  accessCode = '912345';

  constructor(options?: ConstructorParameters<typeof WebServices>[1]) {
    super();
    this.web = new WebServices(this, options);
    for (const serve of SERVICES) serve(this.web);
    serveHistory(this.web, []);
    this.session = new SessionServer(this);
    const [messages = '', , ...rest] = this.session.greeting;
    rest.push(
      line('SetSystemPreferences', 'max_im_length=2000'),
      line('SetUserPreferences', 'presentations_allowed=true'),
    );
    const signIn = this.session.answerOf('signin');
    const guests = new Set<string | undefined>();
    this.session.answer('display', ({ fields }, reply) => {
      reply.send(200, fields['display'] === 'server_info' ? FIXES : '');
    });
    this.session.answer('conference1', ({ fields }, reply) => {
      const isWelcome = fields['access_code'] === this.accessCode;
      if (isWelcome) guests.add(fields['username']);
      reply.send(200, isWelcome ? 'TEXT_OPENING_PRODUCT' : '<message type="error" code="4009"/>');
    });
    // Whoever brings a live web-service session is signed in as its user. Others have a password or are guests.
    this.session.answer('signin', (command, reply) => {
      const { external_auth_cookie = '', userid = '', password } = command.fields;
      const isKnown = guests.has(userid) || (userid !== '' && this.web.passwords[userid] === password);
      const user = this.web.userOf(external_auth_cookie.replace('KVUCSSO=', '')) ?? (isKnown ? userid : undefined);
      this.session.greeting = user
        ? [messages, line('Initialize', '11.1.2b003', user), ...rest]
        : [
            messages,
            userid ? line('LoginFailed', 'operator', 'user_unknown') : line('LoginFailed', 'login', 'no_login_cookie'),
          ];
      signIn(command, reply);
    });
    this.session.answer('bix', ({ fields }, reply) => reply.send(200, fields['settings'] === 'user' ? USERS : GLOBAL));
    const openPipe = this.session.answerOf('open_server_interface');
    this.session.answer('open_server_interface', (command, reply) => {
      openPipe(command, reply);
      const timer = setInterval(() => reply.write(line('KeepAlive', KEEP_ALIVE)), (KEEP_ALIVE / 2) * 1000);
      reply.onGone(() => clearInterval(timer));
    });
  }
}

export { PRIVATE };
