/*
 * Puts a company together in one process: web services and a session server on the same people,
 * with the individual services hooked onto both. The constructor fixes the order, since later
 * parts are handed earlier ones. Afterwards a session command is tied to a user by his web
 * session, his password or his guest name, and the registered answers do the rest. Services share
 * their state through the fields of the Company.
 */
import { CompanyServer } from '.';
import { Conversations } from './conversations';
import { Assistants } from './services/assistants';
import { serveBuddies } from './services/buddies';
import { serveCallCommands } from './services/callCommands';
import { Calls } from './services/calls';
import { serveClientMessages } from './services/clientMessages';
import { Conferences, serveConferences } from './services/conferences';
import { serveConferencing } from './services/conferencing';
import { serveContacts } from './services/contacts';
import { serveDeferredMessages } from './services/deferredMessages';
import { serveDeviceManagement } from './services/deviceManagement';
import { serveDirectory } from './services/directory';
import { serveDocuments } from './services/documents';
import { serveEventSummary } from './services/eventSummary';
import { Groups, serveGroups } from './services/groups';
import { CommunicationLog, serveHistory } from './services/history';
import { serveMessages } from './services/messages';
import { servePersonal } from './services/personal';
import { Routing, serveRouting } from './services/routing';
import { serveSharing } from './services/sharing';
import { DeviceStates, serveTelephony } from './services/telephony';
import { serveUsers } from './services/users';
import { serveVoicemail, Voicemail } from './services/voicemail';
import { type Command, line, SessionServer } from './sessionServer';
import { WebServices } from './webServices';

/** Seconds within which a pipe says something. */
const KEEP_ALIVE = 120;

/** The services that are only asked over the web services. */
const WEB_SERVICES = [serveDirectory, serveUsers];

/** The services that answer commands of the session server, or push something to the users' pipes. */
const SERVICES = [
  serveBuddies,
  serveConferencing,
  serveConferences,
  serveCallCommands,
  serveMessages,
  serveDeferredMessages,
  serveDocuments,
  serveSharing,
  serveDeviceManagement,
  servePersonal,
  serveClientMessages,
  serveEventSummary,
];

/** A whole company: web services and a session server that know the same users. */
export class Company extends CompanyServer {
  /**
   * These fields are filled one after another in the constructor, so a service may read in its
   * set-up only those assigned before it.
   */
  readonly web: WebServices;
  readonly session: SessionServer;
  readonly conversations: Conversations;
  readonly calls: Calls;
  readonly deviceStates: DeviceStates;
  readonly history: CommunicationLog;
  readonly voicemail: Voicemail;
  readonly groups: Groups;
  readonly routing: Routing;
  readonly assistants: Assistants;
  /**
   * Initialised right after super() and before the rest of the constructor, when web, session and
   * conversations are still undefined. Its constructor can keep the company but not use those.
   */
  readonly conferences = new Conferences(this);
  /** Lets guests into the one conference. */
  accessCode = '912345';
  /** The names of those who were let in. */
  readonly guests = new Set<string>();

  /**
   * The options concern the web services alone.
   */
  constructor(options?: ConstructorParameters<typeof WebServices>[1]) {
    super();
    this.web = new WebServices(this, options);
    this.session = new SessionServer(this);
    for (const serve of WEB_SERVICES) serve(this.web);
    this.deviceStates = new DeviceStates(this);
    this.routing = new Routing(this.web, this.session);
    serveRouting(this.web, this.routing);
    this.assistants = new Assistants(this.session);
    serveContacts(this.web, this.session, this.assistants);

    this.session.welcome(() => [
      line('SetSystemPreferences', 'max_im_length=2000', 'jeb_version=11'),
      line('InitPhoneParams', '00', '0', '49'),
    ]);
    // The arrow function keeps this bound to the company, which the private method needs.
    this.session.identify = (command) => this.#identify(command);
    this.session.isGuarded = true;
    // Fetched before the next statement registers another answer under the same name, which wraps
    // this one.
    const openPipe = this.session.answerOf('open_server_interface');
    this.session.answer('open_server_interface', (command, reply) => {
      openPipe(command, reply);
      // Writes every 120 / 2 * 1000 = 60,000 ms, twice within the time announced, so a line that
      // comes somewhat late still arrives in time.
      const timer = setInterval(() => reply.write(line('KeepAlive', KEEP_ALIVE)), (KEEP_ALIVE / 2) * 1000);
      // Without this the interval would go on writing to a pipe that is gone.
      reply.onGone(() => clearInterval(timer));
    });
    // Calls are built on the conversations, and telephony on the calls and the device states, so
    // these have to exist in this order.
    this.conversations = new Conversations(this);
    this.calls = new Calls(this.conversations, this.people);
    serveTelephony(this.web, this.calls, this.deviceStates);
    this.history = new CommunicationLog(this);
    serveHistory(this.web, this.history);
    this.voicemail = new Voicemail(this);
    serveVoicemail(this.web, this.voicemail);
    this.groups = new Groups(this);
    serveGroups(this.web, this.groups);
    // Comes last because these services get the whole company and may use any of its fields.
    for (const serve of SERVICES) serve(this);
  }

  /** Whoever brings a live web-service session is signed in as its user. Others have a password or are guests. */
  #identify({ fields }: Command): ReturnType<SessionServer['identify']> {
    // The password has no default: a command without one leaves it undefined.
    const { external_auth_cookie = '', userid = '', password } = fields;
    // The field holds a whole cookie, so 'KVUCSSO=abc' is looked up as 'abc'.
    const user = this.web.userOf(external_auth_cookie.replace('KVUCSSO=', ''));
    // A live web session decides alone, whatever userid or password comes with it.
    if (user) return user;
    // A plain text names the user, whereas a pair like this one is a refusal.
    if (!userid) return ['login', 'no_login_cookie'];
    const person = this.people.find(userid);
    if (person && person.password === password) return person.loginName;
    // A wrong password ends up here too, and gets the same user_unknown as a name that nobody has.
    return this.guests.has(userid) ? userid : ['operator', 'user_unknown'];
  }
}
