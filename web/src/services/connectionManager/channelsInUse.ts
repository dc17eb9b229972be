/*
 * Turns a requested mode into work on the two channels: it compares the new flags with those in
 * force, stores the mode, and then suspends, resumes, stops or signs in whichever channel has
 * changed. The one-channel shortcuts all go through `setConnectionMode`, as a guest's join does.
 * The mode is kept in the configuration, and stays stored even when a switch ends in a report.
 */
import { deepCopy } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { type ConnectionMode, setParam } from '../config';
import { CQADError, CZUKError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CQORConnectMgr } from '.';

/** Which channels are in use: the web services, the session server or both. */
export class ChannelsInUse extends ManagerPart<CQORConnectMgr> {
  /**
   * Can be read this early because `parts` creates the connection before it constructs the parts.
   */
  readonly #connection = this.manager.connection;

  getConnectionMode(): ConnectionMode {
    return deepCopy(this.#connection.mode);
  }

  /** Switches each channel on or off. A key that is missing counts as false. */
  @operation({ names: ['mode', 'requestId'], report: 'record' })
  setConnectionMode(mode?: Partial<ConnectionMode>, requestId?: string): void {
    if (!mode) return;
    // The old flags are taken before `setParam` replaces the mode, since the tests below compare
    // old with new.
    const { zuk, qad } = this.#connection.mode;
    // Only booleans get through. With both channels on, a call with { qad: true } leaves
    // `wanted.zuk` undefined, so the web services go off. The object is new each time:
    // `endGuestMode` compares by identity, and so won't overwrite a mode that was set after the
    // guest's.
    const wanted: Partial<ConnectionMode> = Object.fromEntries(
      (['zuk', 'qad'] as const).filter((key) => typeof mode[key] === 'boolean').map((key) => [key, mode[key]]),
    );
    logger.info(this.logCategory, `connection mode : ${JSON.stringify(wanted)}`);
    // Stored before any switching, because `signIn` reads the mode to choose its channel.
    setParam('connectionMode', wanted);
    if (qad && !wanted.qad) this.#switchSessionServerOff(requestId);
    if (!qad && wanted.qad) this.#switchSessionServerOn(requestId);
    if (zuk && !wanted.zuk) this.#switchWebServicesOff(mode, requestId);
    if (!zuk && wanted.zuk) this.#switchWebServicesOn(mode, requestId);
  }

  /**
   * The other flag is copied along, since a missing one would switch its channel off.
   */
  enableQadConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, qad: true });
  }
  disableQadConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, qad: false });
  }
  enableZukConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, zuk: true });
  }
  disableZukConnectionMode(): void {
    this.setConnectionMode({ ...this.#connection.mode, zuk: false });
  }

  #switchSessionServerOff(requestId?: string): void {
    const { qad, sessionServer } = this.#connection;
    if (qad.state === 'disconnected') {
      const comment = 'Already disconnected from Qad Event Pipe, just set the connectionMode.qad to false';
      this.manager.report(CQADError.getNewInstance(), { comment, requestId });
      return;
    }
    sessionServer.suspend();
    const event = { cause: 'QAD_STOP', code: 'stop', comment: 'Force stop Qad EventPipe' };
    this.#connection.send('onConnectionMgr_Disconnect', event);
  }

  /**
   * Subscribes in either case, but starts no sign-in from 'disconnected'.
   */
  #switchSessionServerOn(requestId?: string): void {
    const { qad, sessionServer } = this.#connection;
    sessionServer.subscribe();
    if (qad.state === 'disconnected') {
      const comment = 'Already disconnected from Qad Event Pipe do not repair the connection';
      this.manager.report(CQADError.getNewInstance(), { comment, requestId });
    } else sessionServer.resume();
  }

  /**
   * Uses `begin` because ZUK_NEXT leads from 'loggedin' to 'reconnecting' only: `enter` would
   * refuse 'loggedout'.
   */
  #switchWebServicesOff(mode: object, requestId?: string): void {
    const { zuk, webServices, traits } = this.#connection;
    if (zuk.state === 'loggedin') {
      // Who switches them on again needn't wait for the session's end.
      zuk.begin('loggedout');
      webServices.stop();
      return;
    }
    const comment = 'CZUKError : already logout from Zuk, just set connectionMode.zuk to false!';
    if (traits.startsWithBothChannels) logger.info(this.logCategory, comment);
    else this.#reportChannel('ZUK_ALREADY_LOGOUT', comment, mode, requestId);
  }

  #switchWebServicesOn(mode: object, requestId?: string): void {
    const { zuk, webServices, sessionServer, logout, lastLogin } = this.#connection;
    if (zuk.state === 'loggedin') {
      const comment = 'CZUKError : already loggedin Zuk, just set connectionMode.zuk to true!';
      this.#reportChannel('ZUK_ALREADY_LOGGEDIN', comment, mode, requestId);
      return;
    }
    if (!this.#connection.isAnybodyToLogIn() || !logout.settle()) return;
    webServices.subscribe();
    const { loginParams } = this.manager;
    const { server, username } = loginParams;
    // `signIn` reads the manager's record, so the one fetched before `take` is put back.
    if (lastLogin.take({ server, username, kerberosName: this.#connection.kerberosName })) {
      this.manager.loginParams = loginParams;
      sessionServer.endOldPipe();
    }
    // Neither 'disconnected' nor 'loggedout' leads to 'loggedin' in ZUK_NEXT, hence `begin`. From
    // here on `wasConnected` holds, so a failure counts as a break.
    zuk.begin('loggedin');
    this.#connection.signIn();
  }

  #reportChannel(resultCode: string, comment: string, mode: object, requestId?: string): void {
    const error = CZUKError.getNewInstance(resultCode, comment, 'Zuk', 'Zuk');
    error.setCalledApiParameters({ mode, requestId });
    this.manager.report(error, { requestId });
  }
}
