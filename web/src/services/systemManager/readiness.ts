/*
 * Keeps two tables of the system manager up to date: the restrictions, which say who was started
 * and what the server's build allows, and the status table, which makes the application ready once
 * it is complete. `start` fills in the start flags; the build's levels are applied later, from
 * `qadBuild` in the system parameters, and partly read those flags. A manager counts as started
 * when its slot in the root holds something other than a mock.
 */
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { CStartUpError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import { MockManager } from '../mockManager';
import type { CSystemManager } from '.';
import { applyLevels, levelsOf, type Restriction, STARTABLE_MANAGERS } from './restrictions';

/** Which managers there are, when all of them are ready, and what of them the server allows. */
export class Readiness extends ManagerPart<CSystemManager> {
  override start(): void {
    for (const name of STARTABLE_MANAGERS) this.#restriction(name).accessibleInterface = this.#isStarted(name);
    logger.info(this.logCategory, 'CSystemManager::init() init successfull for CSystemManager !');
  }

  /** Takes a manager's report; with the one that completes the table the application is ready. */
  @operation({ names: ['managerName', 'readyState'], logged: true })
  setManagerReady(managerName: string, readyState: boolean): void {
    // Only the table's own keys count, so a name such as "constructor" is unknown and doesn't
    // reach the prototype.
    const status =
      Object.hasOwn(this.manager.managers_status, managerName) && this.manager.managers_status[managerName];
    if (status) status.startCompleted = readyState;
    else logger.info(this.logCategory, `Unknown manager : ${managerName}`);
    // With two managers at true and undefined, nothing happens until the second reports true. A
    // report that finds the table complete announces again, and a report of false makes it
    // incomplete.
    if (!Object.values(this.manager.managers_status).every(({ startCompleted }) => startCompleted === true)) return;
    logger.info(this.logCategory, JSON.stringify(this.manager.managers_status));
    this.manager.announce('onSystemMgr_initApplication', [{ key: 'APPLICATION_READY' }]);
  }

  /** Reports each manager that the caller can't do without and that was not started. */
  @operation({ names: ['managerName', 'managersTabName'], logged: true })
  areMandatoriesManagersCreated(managerName: string, managersTabName: readonly string[]): void {
    for (const required of managersTabName) {
      // An undefined flag counts as not started, just like false. A name without an entry throws
      // and ends the loop.
      if (this.#restriction(required).accessibleInterface === true) continue;
      const comment = `Manager '${managerName}' will not work correctly because the mandatory '${required}' manager is not started during QOR initialisation. Please add it to the parameter jsonObj of the 'new qorLib.CQOR(jsonObj);'`;
      this.manager.report(Object.assign(CStartUpError.getNewInstance(), { comment }));
    }
  }

  @operation({ report: 'record' })
  initInterfaceServicesRestrictionsFromQadVersion(): void {
    // Without a build the list is empty and no level is reached. A build of [10, 0, 2] reaches
    // 8.0.0 and 8.0.2 but not 8.1.0.
    const levels = levelsOf(this.manager.systemParameters.qadBuild ?? []);
    logger.debug(this.logCategory, `levels of the server : ${JSON.stringify(levels)}`);
    // The slots are asked again because the flags of the levelled managers are overwritten with
    // "started and allowed": after an old build turned one off, only the slot still tells that it
    // was started.
    applyLevels(this.manager.interfaceServicesRestrictions, levels, (slot) => this.#isStarted(slot));
  }

  #restriction(name: string): Restriction {
    const restriction =
      Object.hasOwn(this.manager.interfaceServicesRestrictions, name) &&
      this.manager.interfaceServicesRestrictions[name];
    if (!restriction) throw new Error(`${name} has no entry in the restriction table`);
    return restriction;
  }

  #isStarted(slot: string): boolean {
    const manager = (this.manager.root as unknown as Record<string, unknown>)[slot];
    return !!manager && !(manager instanceof MockManager);
  }
}
