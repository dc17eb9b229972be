/*
 * Writes the device configuration to a local table in sealed form, and reads it back as the
 * manager's current one. Storing, loading and purging answer through callbacks, so they share one
 * queue, in which a step starts when the step before calls `done`. Table and login are settled
 * when an operation is called, not when its turn comes, so a change of user in between doesn't
 * redirect it.
 */
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import { platform } from '../../platform';
import { CStartUpError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CLocalSipManager } from '.';
import { publish, type SipConfig } from './configuration';

const TABLE = 'QOR_LocalSIP_DM_';

/** Keeps each user's last configuration, sealed: it holds his passwords. */
export class ConfigurationStore extends ManagerPart<CLocalSipManager> {
  #table: string | undefined;
  /** The operations on the table, the first of which is running. Sealing takes time, and they must keep their order. */
  readonly #steps: ((done: () => void) => void)[] = [];

  @operation({ names: ['server'], report: 'record' })
  setStorageTableNameOfDM(server: string | undefined): void {
    // For the server 'uc' the table is 'QOR_LocalSIP_DM_uc'. Another server means another table;
    // what was stored before stays under the old name.
    this.#table = TABLE + server;
  }

  getStorageTableNameOfDM(): string {
    if (this.#table === undefined) this.setStorageTableNameOfDM(this.manager.library.zukProtocol.getUrlParamDomain());
    return this.#table as string;
  }

  @operation({ report: 'record' })
  storeDeviceManagementInLocalStorage(config: SipConfig): void {
    const table = this.getStorageTableNameOfDM();
    const id = this.#login;
    // Made into text at once, since the caller may change the object while this waits:
    // `ConfigurationFiles` adjusts the account's user name and call limit after storing, and the
    // table is to keep the file's values.
    const text = JSON.stringify(config);
    const fail = (failure: unknown, error: unknown = failure) => {
      const place =
        'localSipManager::storeDeviceManagementInLocalStorage() : Failed to store xmlData for DM in local Storage';
      logger.warn(this.logCategory, `${place} : ${JSON.stringify(error)}`);
    };
    this.#inTurn((done) =>
      platform().sealing.seal(text, (data) => {
        // Without sealed data nothing is written, so the passwords don't reach the table as plain
        // text.
        if (data === undefined) fail({ message: 'There is no key to seal it with' });
        else this.manager.library.localStorage.add(table, [{ id, data }], fail);
        done();
      }),
    );
  }

  /** Makes the stored configuration the current one, and tells the host of it. */
  @operation({ report: 'record' })
  loadDeviceManagementFromLocalStorage(): void {
    const table = this.getStorageTableNameOfDM();
    const id = this.#login;
    const fail = (comment: string) =>
      this.manager.report(CStartUpError.getNewInstance(), { label: 'UNABLE_TO_DOWNLOAD_DM_FILE', comment });
    const take = (text: string | undefined) => {
      if (text === undefined) {
        fail('No data for Device Management in local storage');
        return;
      }
      // `sourceConfig` comes after the spread, so it wins over a value in the stored text.
      const config: SipConfig = { ...JSON.parse(text), sourceConfig: 'LOCAL_STORAGE' };
      this.manager.sipConfig = config;
      publish(this.manager, 'onLocalSipMgr_SIPConfigurationLoaded', config);
    };
    const whileWanted = <A extends unknown[]>(step: (...args: A) => void) =>
      this.manager.fetch.whileCurrent(continued(this, step));
    const onText = whileWanted(take);
    const onFailure = whileWanted((error: unknown) =>
      fail(`Error on retrieve Device Management in local storage: ${JSON.stringify(error)}`),
    );
    this.#inTurn((done) => {
      // `done` stands outside the wrapped `onText`, so the queue moves on even when the wrapper
      // drops the text.
      const finish = (text?: string) => {
        onText(text);
        done();
      };
      this.manager.library.localStorage.getItem(
        table,
        id,
        (row) => {
          // A missing row, or one without a text, finishes with undefined, which `take` reports as
          // missing data.
          if (typeof row?.data === 'string') platform().sealing.unseal(row.data, finish);
          else finish();
        },
        (failure, error) => {
          onFailure(error ?? failure);
          done();
        },
      );
    });
  }

  @operation({ report: 'record' })
  purgeLocalStorageDeviceManagement(): void {
    const table = this.getStorageTableNameOfDM();
    this.#inTurn((done) => {
      this.manager.library.localStorage.remove(table, undefined, (failure, error) => {
        const text = `Failed to purge local storage table ${table} of Device Management: ${JSON.stringify(error ?? failure)}`;
        logger.warn(this.logCategory, text);
      });
      done();
    });
  }

  get #login(): string {
    return this.manager.root.connectManager.getStoredLogin() ?? '';
  }

  #inTurn(step: (done: () => void) => void): void {
    const next = () => {
      this.#steps.shift();
      this.#steps[0]?.(next);
    };
    // A running step stays at the head until its `done`, so a length of 1 means that nothing else
    // runs. If a load follows a store, its push returns 2 and it waits; the store's `done` removes
    // the store and starts the load. Each step must call `done` exactly once: without it the queue
    // stands still, and a second call would remove a step that hasn't finished.
    if (this.#steps.push(step) === 1) step(next);
  }
}
