import type { XmlDocument } from '../../platform';
import { CEventDispatcher, event } from '../events';
import type { CommandArguments, CQORServer, Value } from '../server';
import { readPairs } from '../settings';
import { errorMessages } from './conferencing';

/** What the server tells of an error: the message's pairs and, where they apply, the members named here. */
export interface ErrorParams {
  callid?: Value;
  /** The command that failed. */
  source?: string;
  /** The user whom an instant message didn't reach. */
  user?: string;
  text?: string;
  data?: string;
  api?: 'bix';
  apiAction?: string;
  /** What was sent. It may hold a conference's passwords: the log masks them by their names. */
  apiArguments?: CommandArguments;
  avatar?: unknown;
  avatars?: string[];
  [pair: string]: unknown;
}

type ServerError = [id: Value, params: ErrorParams];

const EVENTS = {
  onLoginError: event<ServerError>(),
  onCallError: event<ServerError>(),
  onCallWarning: event<ServerError>(),
  onIMError: event<ServerError>(),
  onContactError: event<ServerError>(),
  onLocalUserError: event<ServerError>(),
  onConfError: event<ServerError>(),
  onRecordingError: event<ServerError>(),
  onHistoryError: event<ServerError>(),
  onGeneralError: event<ServerError>(),
  onNotSignedInError: event<ServerError>(),
  onReLoginReady: event<ServerError>(),
  onDirectoryError: event<ServerError>(),
};

export type ErrorEvents = typeof EVENTS;
type ErrorEvent = keyof ErrorEvents;

/** The errors that the pipe reports, by the event that they raise. Any other raises none. */
const ERRORS: Partial<Record<ErrorEvent, string>> = {
  onCallError: `call_max callctrl_forbidden callee_no_phone callee_not_found conn_lost dialout_forbidden no_participants
    sys_unavailable wex_unavailable transfer_target_unavailable user_not_in_appshare user_not_in_call
    user_not_in_session owner_cant_be_changed leg_not_in_session leg_not_call_by_phone
    100 400 401 402 403 404 413 480 481 500 503
    1001 1002 1005 1006 1007 1008 1010 1011 1012 1013 1015 1016 1017`,
  onGeneralError: `invalid_parameter unknown_action sip_serv_unavailable user_unavailable user_unknown
    presence_to_anyone_not_allowed 4001 4007 4008 4018`,
  onContactError: `cant_add_self contact_accept_failed contact_delete_failed contact_not_found contact_block_failed
    contact_rename_failed group_create_failed group_delete_failed group_rename_failed`,
  onIMError: `im_callid_forbidden im_no_callid im_no_recips im_invalid_user im_invalid_user_unknown
    im_may_not_be_delivered invalid_callid participant_busy participant_offline`,
  onLocalUserError: 'invalid_location options_not_changed invalid_presence invalid_presence_xml',
  onNotSignedInError: 'not_signed_in',
  onHistoryError: 'modify_history_failed',
  onDirectoryError: 'user_search_failed',
  onReLoginReady: 'relogin_ready',
  onLoginError: '1500 1501',
  onConfError: '4004 4019 1600',
  onRecordingError: '1800 1801 1802 1803 1804 1807 1809 1810 1853',
};

const EVENT_OF = new Map(
  Object.entries(ERRORS).flatMap(([event, ids]) => ids.split(/\s+/).map((id) => [id, event as ErrorEvent])),
);

/** The events for the conferencing interface's own codes. The first row whose range holds a code decides. */
const CONFERENCING_CODES: readonly (readonly [from: number, to: number, event: ErrorEvent])[] = [
  [1500, 1599, 'onLoginError'],
  [4012, 4012, 'onConfError'],
  [1600, 1600, 'onConfError'],
  [4000, 4100, 'onGeneralError'],
  [1900, 1911, 'onLocalUserError'],
  [1800, 1899, 'onRecordingError'],
];

const CONFERENCING_ACTIONS: Record<string, ErrorEvent> = {
  bix_conf_schedule: 'onConfError',
  bix_conf_delete: 'onConfError',
  bix_call: 'onCallError',
};

/** The errors whose report names the user whom the instant message didn't reach. */
const NAME_USER: readonly Value[] = ['im_invalid_user', 'user_unavailable', 'participant_busy', 'participant_offline'];

/** Milliseconds for which the calls of the latest commands are remembered. */
const MEMORY = 120_000;
/** Milliseconds between closing the event pipe and opening it anew. */
const RESTORE_DELAY = 4000;

/** Turns the session server's error reports into typed events, and names the call when the report doesn't. */
export class CError extends CEventDispatcher<ErrorEvents> {
  readonly #server: CQORServer;
  /** The calls of the latest commands and changed preferences. An error that names no call is taken to be about one of these. */
  #lastCallId: Value | undefined;
  #lastIMCallId: Value | undefined;
  #lastUpdatedCallId: Value | undefined;
  #forgetting: ReturnType<typeof setTimeout> | undefined;

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    server.user.onReplaced(this, () => {
      this.#lastCallId = undefined;
      this.#lastIMCallId = undefined;
      this.#lastUpdatedCallId = undefined;
    });
    server.subscribe(this, 'onSend', (_api, action, { callid }) => {
      if (action === 'send_im') this.#lastIMCallId = callid as Value;
      else if (action === 'control_call' || action === 'bix_call') this.#lastCallId = callid as Value;
      clearTimeout(this.#forgetting);
      this.#forgetting = setTimeout(() => {
        this.#lastCallId = undefined;
        this.#lastIMCallId = undefined;
      }, MEMORY);
      return true;
    });
    server.subscribe(this, 'onSendComplete', (_api, action, args, document, success) => {
      if (success) this.#readAnswer(action, args, document);
      return true;
    });
    server.subscribe(this, 'AddIMError', (callid, id, data) => {
      this.dispatch('onIMError', [id, NAME_USER.includes(id) ? { callid, user: data } : { callid }]);
      return true;
    });
    server.subscribe(this, 'HandleError', (id, source, ...pairs) => {
      this.#handleError(id, source, Object.fromEntries(readPairs(pairs)));
      return true;
    });
    server.subscribe(this, 'SetConversationPreferences', (callid) => {
      this.#lastUpdatedCallId = callid;
      return true;
    });
  }

  #handleError(id: Value, source: string | undefined, params: ErrorParams): void {
    const event = EVENT_OF.get(String(id));
    if (!event) return;
    if (event === 'onNotSignedInError') this.#restorePipe();
    if (event === 'onReLoginReady') this.#server.cancelPingQadTimer();
    if ((event === 'onCallError' || event === 'onIMError') && !params.callid) {
      const callid = this.#lastCallId || (event === 'onIMError' && this.#lastIMCallId) || this.#lastUpdatedCallId;
      if (callid) params.callid = callid;
    }
    if (source) params.source = source;
    this.dispatch(event, [id, params]);
  }

  /** Opens the event pipe anew, unless another session begins or the user signs out meanwhile. */
  #restorePipe(): void {
    const server = this.#server;
    server.breakAndDoNotRepairEventPipe();
    const restore = server.whileCurrent(() => server.restoreAndRepairEventPipe());
    setTimeout(restore, RESTORE_DELAY);
  }

  #readAnswer(action: string, args: CommandArguments, document: XmlDocument | undefined): void {
    for (const { code, text, data } of errorMessages(document)) {
      const params: ErrorParams = { api: 'bix', apiAction: action, apiArguments: args };
      if (text) params.text = text;
      if (data) params.data = data;
      const { avatar, avatar_id } = args;
      if (avatar) params.avatar = avatar;
      else if (avatar_id) {
        const ids = String(avatar_id);
        if (params.data && ids.includes(params.data)) params.avatar = params.data;
        else params.avatars = ids.split(';');
      }
      this.dispatch(conferencingEvent(action, code), [code, params]);
    }
  }
}

function conferencingEvent(action: string, code: number): ErrorEvent {
  if (Object.hasOwn(CONFERENCING_ACTIONS, action)) return CONFERENCING_ACTIONS[action] as ErrorEvent;
  return CONFERENCING_CODES.find(([from, to]) => code >= from && code <= to)?.[2] ?? 'onGeneralError';
}

/** Makes the function that returns a class's instance for the latest server object. Only its first call needs that object. */
export function singleMapper<T>(Mapper: new (server: CQORServer) => T): (server?: CQORServer) => T {
  let made: { readonly server: CQORServer; readonly mapper: T } | undefined;
  return (server) => {
    if (server && server !== made?.server) made = { server, mapper: new Mapper(server) };
    if (!made) throw new Error(`Error: Can't initialize ${Mapper.name} without a server object`);
    return made.mapper;
  };
}

export const getErrorHandler = singleMapper(CError);
