import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { CBADParameterError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CQORConnectMgr } from '.';
import { isLoggingInAgain } from './channelStates';

/** Seconds from a change of the phone's network until both channels are tried. */
const NETWORK_CHECK_DELAY = 6;

/** Keeps the connection, as the host wishes it. */
export class KeepingConnected extends ManagerPart<CQORConnectMgr> {
  readonly #connection = this.manager.connection;

  @operation({ report: 'record' })
  enableKeepAlive(): void {
    // A session that was lost while the keep-alive was off is only replaced now.
    if (!this.#connection.isKeepAliveOff && this.#refusesKeepAlive('enable')) return;
    this.#connection.isKeepAliveOff = false;
    this.#connection.sessionServer.resume();
    this.manager.library.zukProtocol.restoreAndDoKeepAlive();
  }

  @operation({ report: 'record' })
  disableKeepAlive(): void {
    if (this.#refusesKeepAlive('disable')) return;
    this.#connection.isKeepAliveOff = true;
    this.#connection.sessionServer.suspend();
    this.manager.library.zukProtocol.breakAndDoNotRestartKeepAlive();
  }

  /** Tries both channels, some time after the phone's network has changed. */
  @operation({ report: 'record' })
  checkNetworkConnection(): void {
    const { networkTimer, zuk, library } = this.#connection;
    if (this.#isNothingLoggedIn()) {
      logger.info(this.logCategory, `no network check while ${zuk.state}`);
      return;
    }
    if (networkTimer.get_timeoutId() !== undefined) {
      logger.info(this.logCategory, 'a network check is running already');
      return;
    }
    const check = () => {
      // A login that is under way may have gone into the former network, and is sent again.
      library.zukProtocol.onNetworkChange();
      if (isLoggingInAgain(zuk.state)) return;
      library.zukProtocol.doKeepAliveZUK();
      library.server.doKeepAliveQAD(() => logger.info(this.logCategory, 'the session server has been tried'));
      this.manager.root.participantManager.renewOverduePresences();
    };
    networkTimer._setTimeout(this.#connection.handler('checkNetworkConnection', check), NETWORK_CHECK_DELAY);
  }

  #refusesKeepAlive(action: 'enable' | 'disable'): boolean {
    const isRelogging = isLoggingInAgain(this.#connection.zuk.state);
    if (!this.#isNothingLoggedIn() && !isRelogging) return false;
    const comment = `${isRelogging ? 'Reconnecting' : 'Not connected'}, can not ${action} keepAlive`;
    this.manager.report(CBADParameterError.getNewInstance(), { comment });
    return true;
  }

  #isNothingLoggedIn(): boolean {
    const { zuk, qad } = this.#connection;
    const isWithoutWebServices = zuk.state === 'loggedout' || zuk.state === 'disconnected';
    return isWithoutWebServices && qad.state === 'disconnected' && !this.manager.isSurvivabilityMode;
  }
}
