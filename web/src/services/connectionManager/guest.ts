/*
 * Signs a guest in to the session server with a nickname and the conference's parameters, without
 * a password. Before that it clears cookies, switches to the guest's mode, logs out a user who is
 * still connected and drops older plans. With a phone number, the sign-in waits until the phone
 * rules are loaded.
 */
import { logger } from '../../infrastructure/logging';
import type { GuestParameters } from '../../infrastructure/network';
import { operation } from '../../infrastructure/operation';
import { maskData } from '../../infrastructure/secrets';
import { ManagerPart } from '../managerParts';
import type { CQORConnectMgr } from '.';
import { isLive } from './channelStates';
import { deleteAllCookies, getDomainOfCookies } from './cookies';

/** A guest joins one conference, on the session server alone. */
export class JoiningAsGuest extends ManagerPart<CQORConnectMgr> {
  readonly #connection = this.manager.connection;

  @operation({ names: ['nickname', 'confParams'], report: 'record', called: true })
  joinConfUsingAccessCode(nickname: string, confParams: GuestParameters): void {
    deleteAllCookies();
    // A cookie set for a domain is erased only under that domain, hence the second pass. The name
    // "ed_client_guid.example.com" gives "example.com".
    const domain = getDomainOfCookies();
    if (domain) deleteAllCookies(domain);
    const { library, logout, webServices, sessionServer, qad } = this.#connection;
    library.enableLibLogging('logger', false);
    logger.info(this.logCategory, `${nickname} joins a conference : ${JSON.stringify(maskData(confParams))}`);
    // Worked out before the steps run, since `beginGuestMode` may itself stop the web services.
    const isToLogOut = (webServices.isInUse || isLive(qad.state)) && !logout.wasAsked;
    const steps = [
      () => this.#connection.beginGuestMode(),
      () => {
        if (isToLogOut) logout.begin();
      },
    ];
    // `every` stops at the first step that answers false: the join is then given up.
    if (!steps.every((step) => this.#connection.runUndisturbed(step)) || !logout.settle()) return;
    this.#connection.dropPlans();
    this.#takeGuest();
    const join = () => sessionServer.signIn(nickname, undefined, false, confParams);
    if (!confParams.phone) {
      join();
      return;
    }
    const { rules } = library.localUser.phones;
    // Wrapped after `dropPlans`, whose `begin` ends what was under way. The converted number is
    // written into the caller's own record.
    const joinByPhone = this.#connection.whileCurrent(() => {
      confParams.phone = rules.apply(confParams.phone as string);
      join();
    });
    rules.load(this.#connection.handler('joinConfUsingAccessCode', joinByPhone, 'joinConfUsingAccessCode'));
  }

  /** The guest comes the way that the phone is on: through the gate, where it is outside the company. */
  #takeGuest(): void {
    // Both values are read before `take` and written back after it.
    const { server } = this.#connection.library;
    const [isOutside, gate] = [server.getRemoteWorker(), server.getpublicInfo()];
    this.#connection.lastLogin.take({});
    server.setNetworkDomain(server.getNetworkDomain(), gate);
    server.setRemoteWorker(isOutside);
  }
}
