/*
 * Merges what the servers tell into the manager's one `systemParameters` object and announces the
 * changes. The first settings of a user are merged without an event and lead to a request for the
 * global conferencing settings, whose answer makes the first announcement; later settings are
 * announced only when they change something. The fields remember how far this has come and which
 * requests failed, so that the next connection can ask again. Each connection also lengthens the
 * SOAP time-out, announces the restrictions and asks for the collaboration servers.
 */
import { deepCopy, equals } from '../../infrastructure/data';
import { digits, MONTHS } from '../../infrastructure/dates';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { isCutShort, type ServiceError } from '../../infrastructure/outcome';
import type { CQORSettings, LocalUserSettings } from '../../infrastructure/server';
import { SOAPProxy } from '../../infrastructure/ZUK/SOAPProxy';
import { CQADError, CStartUpError } from '../errorsHandler';
import type { ErrorLabel } from '../labels';
import { ManagerPart } from '../managerParts';
import type { CollaborationServer, CSystemManager } from '.';
import {
  differs,
  fromSettings,
  invitationPhones,
  passwordPolicy,
  productVersion,
  type SystemParameters,
} from './parameters';

/** The SOAP time-out while every manager loads after a connection, and once they have. */
const LOADING_TIMEOUT = 150_000;
const USUAL_TIMEOUT = 90_000;

/**
 * An answer without `servers` is a failure and then carries the fields of a service error.
 */
type ServersAnswer = { servers?: CollaborationServer[] } & Partial<ServiceError>;

/** What the servers tell once the user is connected, and whenever it changes: it goes into the system parameters. */
export class ServerSettings extends ManagerPart<CSystemManager> {
  /** The conferencing settings are asked for with the first settings of each user, and again only after a failure. */
  #conferencing: 'unasked' | 'asked' | 'failed' = 'unasked';
  /** The user's conferencing settings couldn't be read: the next connection asks again. */
  #lacksUserSettings = false;
  /**
   * A copy of the payload last announced from `#takeSettings`, against which the next one is
   * compared.
   */
  #lastSent: object | undefined;

  /**
   * Goes back to the initial state, so that the next user's first settings ask for the
   * conferencing settings again and aren't held to be a repeat of what the previous user was told.
   */
  override forgetUser(): void {
    this.#conferencing = 'unasked';
    this.#lacksUserSettings = false;
    this.#lastSent = undefined;
  }

  /**
   * Only subscribes. The work begins with a successful connection or with the first settings
   * event, whichever comes first.
   */
  override start(): void {
    const { manager } = this;
    const { connectManager } = manager.root;
    const { server, localUser, communicationsLog } = manager.library;
    const onConnectError = () => {
      logger.info(this.logCategory, 'the connection failed');
      manager.announce('onSystemMgr_initApplication', [{ key: 'LOGIN_FAIL' }]);
    };
    // Ends the longer time-out that `#load` sets at each connection.
    const onLogComplete = () => {
      logger.info(this.logCategory, 'most of the web-service requests of a connection are done');
      SOAPProxy.setAjaxRequestsTimeout(USUAL_TIMEOUT);
    };
    // Heard before the other managers, whose loading needs the longer time-out, and after them when the history has loaded.
    const first = (name: string) => ({ name, report: 'record', priority: 1 }) as const;
    const last = (name: string) => ({ ...first(name), priority: 9 });
    server.settings.subscribe(manager, 'onSettingsChange', this.#onSettings);
    // New preferences lead to a fresh request for the user's settings, and so to a new password
    // policy and new duration limits.
    manager.hear(localUser.prefs, 'onSettingsChange', () => this.getBixLocalUserSettings(), {
      name: 'onPreferencesChange',
    });
    manager.hear(connectManager, 'onConnectionMgr_ConnectSuccess', () => this.#load(), first('onConnectSuccess'));
    manager.hear(connectManager, 'onConnectionMgr_ConnectError', onConnectError, first('onConnectError'));
    manager.hear(communicationsLog, 'onCommunicationsLogComplete', onLogComplete, last('onLogComplete'));
  }

  serializeSystemParameters(settings: CQORSettings): SystemParameters {
    return fromSettings(settings);
  }

  /**
   * Asks for the time zones. Their arrival also tells `#takeGlobal` to read the phones and the
   * password rules from the library's settings.
   */
  @operation()
  getBixGlobalSettings(): void {
    logger.debug(this.logCategory, 'Get BIX settings <global>');
    const take = (timezones: string[] | undefined) => this.#takeGlobal(timezones);
    const onAnswer = this.manager.handler('onGlobalSettings', take, { report: 'event' });
    this.manager.library.server.settings.get('timezones', onAnswer);
  }

  @operation()
  getBixLocalUserSettings(): void {
    logger.debug(this.logCategory, 'Get BIX settings <user>');
    const take = (user: LocalUserSettings | undefined) => this.#takeUser(user);
    const onAnswer = this.manager.handler('onLocalUserSettings', take, { report: 'event' });
    this.manager.library.server.settings.getLocalUser(onAnswer);
  }

  /**
   * Runs at each successful connection. The time-out is set first, so that the requests made below
   * already have the longer one.
   */
  #load(): void {
    const { manager } = this;
    logger.info(this.logCategory, `the time-out of web-service requests is set to ${LOADING_TIMEOUT} ms`);
    SOAPProxy.setAjaxRequestsTimeout(LOADING_TIMEOUT);
    // No event tells of a server's new build when its settings are the same: the settings are compared here.
    if (this.#conferencing !== 'unasked') {
      // After a failure the state goes back to "unasked", which makes `#takeSettings` skip its
      // comparison and ask for the global settings again even if the server's settings are the
      // same as before.
      if (this.#conferencing === 'failed') this.#conferencing = 'unasked';
      this.#onSettings(manager.library.server.settings);
    }
    if (this.#lacksUserSettings) this.getBixLocalUserSettings();
    // Read after the settings were gone through, since a new build changes the restrictions.
    const { interfaceServicesRestrictions: servicesInterfaceRestrictions } = manager;
    manager.announce('onSystemMgr_servicesInterfaceRestrictions', [{ servicesInterfaceRestrictions }]);
    const requestId = requestIdAt(new Date());
    logger.info(this.logCategory, `retrieve servers for collaboration. requestId : ${requestId}`);
    // The request id comes back with the answer and is passed on in the event, so that a listener
    // can match the two.
    const take = (answer: ServersAnswer, id?: string) => this.#takeServers(answer, id);
    manager.library.zukProtocol.getServers(manager.handler('onServers', take), requestId);
  }

  #takeServers(answer: ServersAnswer, requestId?: string): void {
    logger.info(this.logCategory, `servers : ${JSON.stringify(answer)} ${requestId}`);
    const { servers, resultCode, comment } = answer;
    if (!servers) {
      const error = Object.assign(CStartUpError.getNewInstance(), { resultCode, comment });
      const details = { label: 'SERVERS_GET_FAILED', requestId } as const;
      // When the connection broke this isn't an error: the next one asks again.
      if (isCutShort(answer)) this.manager.note(error, details);
      else this.manager.report(error, details);
      return;
    }
    // When several servers have this type the last one counts. When none has it the parameter
    // becomes undefined, which clears the value of an earlier connection.
    const collaboration = servers.filter(({ type }) => type === 'EXT_COLLABORATION').at(-1);
    this.manager.systemParameters.serverForExternalCollaboration = collaboration?.subType;
    this.manager.announce('onSystemMgr_serversLoaded', [{ servers, requestId }]);
  }

  /**
   * Kept in a field because it serves twice: as the callback of the settings subscription and for
   * the direct call in `#load`.
   */
  readonly #onSettings = this.manager.handler(
    'onSettingsChange',
    (settings: CQORSettings) => this.#takeSettings(settings),
    { report: 'event' },
  );

  /**
   * Merges settings and decides whether to tell. There are three ways out without an event:
   * nothing differs, the conferencing settings are only now being asked for, or the payload equals
   * the last one sent.
   */
  #takeSettings(settings: CQORSettings): void {
    const { manager } = this;
    const given = fromSettings(settings);
    // Must come before the merge, which would make both sides equal. The first settings pass in
    // any case, because they have to start the request for the conferencing settings.
    if (this.#conferencing !== 'unasked' && !differs(given, manager.systemParameters)) {
      this.#logUnchanged('There is no change on system parameters. No need to dispatch event.');
      return;
    }
    // The object is changed in place, so a parameter that the settings don't bring keeps its
    // value. `federatedDomains` is the exception: it is emptied first, so that old domains don't
    // outlive settings that name none.
    const parameters = Object.assign(manager.systemParameters, { federatedDomains: [] }, given);
    const build = settings.qadBuild;
    // A build with fewer than three numbers, such as [10, 1], leaves the version and the
    // restrictions as they were. The restrictions are worked out from the system parameters, so
    // this has to follow the merge.
    if (build.length >= 3) {
      parameters.KorvaneVersion = productVersion(build);
      manager.initInterfaceServicesRestrictionsFromQadVersion();
    }
    if (this.#conferencing === 'unasked') {
      // Set before the request, so that settings arriving while it runs don't send a second one.
      // The event is left to `#takeGlobal`, which has the complete parameters.
      this.#conferencing = 'asked';
      this.getBixGlobalSettings();
      return;
    }
    const payload = { parameters };
    if (equals(payload, this.#lastSent)) {
      this.#logUnchanged(
        'There is no change on system parameters (Get settings params in progress). No need to dispatch event.',
      );
      return;
    }
    // Listeners get the live parameters object, not a copy.
    manager.announce('onSystemMgr_systemParametersChange', [payload]);
    // Without the copy, `#lastSent` would hold the same object that the next merge changes, and
    // the comparison above would find every later payload equal.
    this.#lastSent = deepCopy(payload);
  }

  #logUnchanged(text: string): void {
    logger.info(this.logCategory, `CSystemManager::subscribe of 'onSettingsChange' : ${text}`);
  }

  #takeGlobal(timezones: string[] | undefined): void {
    const { manager } = this;
    // An undefined answer and an empty list both count as a failure. The state "failed" lasts
    // until the next connection.
    if (!timezones?.length) {
      this.#conferencing = 'failed';
      this.#report('getBixGlobalSettings', 'BIX_GLOBAL_SETTINGS_GET_FAILED', 'Error on BIX global settings !');
      return;
    }
    // The answer brings only the time zones; the rest is read from the library's settings at this
    // moment.
    const { phones, conf_audio_password_rules, conf_web_password_rules } = manager.library.server.settings;
    const parameters = Object.assign(manager.systemParameters, {
      timezones,
      invitationPhones: invitationPhones(phones),
      conf_audio_password_rules,
      conf_web_password_rules,
    });
    // For a user's first settings this is the event that `#takeSettings` held back.
    manager.announce('onSystemMgr_systemParametersChange', [{ parameters }]);
    // The password policy may have been told before its rules were known: it is told again.
    if (parameters.meetingPassword) this.getBixLocalUserSettings();
  }

  #takeUser(user: LocalUserSettings | undefined): void {
    const { manager } = this;
    // Set on both outcomes: a success clears what an earlier failure left, so the next connection
    // doesn't ask again.
    this.#lacksUserSettings = !user;
    if (!user) {
      this.#report('getBixLocalUserSettings', 'BIX_USER_SETTINGS_GET_FAILED', 'Error on BIX local user settings !');
      return;
    }
    // The policy depends on the system parameters too, where `#takeGlobal` puts the password
    // rules.
    const meetingPassword = passwordPolicy(user, manager.systemParameters);
    manager.systemParameters.meetingPassword = meetingPassword;
    manager.announce('onSystemMgr_meetingPasswordPolicyChange', [{ meetingPassword }]);
    const { max_recurring_conf_duration, max_res_conf_duration, max_sched_conf_duration } = user;
    const limits = [max_recurring_conf_duration, max_res_conf_duration, max_sched_conf_duration];
    // Zero, missing and non-numeric limits become undefined but keep their place: "60", 0 and
    // undefined give 60, undefined, undefined. The setter takes the limits by position, so they
    // mustn't be filtered out.
    const usable = limits.map((limit) => Number(limit) || undefined);
    // With no usable limit the setter isn't called at all.
    if (usable.some((limit) => limit)) manager.setMaximumConferenceDuration(...usable);
  }

  #report(calledApi: string, label: ErrorLabel, comment: string): void {
    const error = CQADError.getNewInstance();
    error.setCalledApi(calledApi);
    this.manager.report(error, { label, comment });
  }
}

/** A request id with the time, such as "requestId_2016_Sep_05_09_03_07". */
function requestIdAt(date: Date): string {
  // Local time. `getMonth` counts from 0, so 8 picks "Sep" from `MONTHS`, and a day of 9 is
  // written "09".
  const rest = [date.getDate(), date.getHours(), date.getMinutes(), date.getSeconds()].map((value) => digits(value));
  return `requestId_${date.getFullYear()}_${MONTHS[date.getMonth()]}_${rest.join('_')}`;
}
