import { continued, operation } from '../../infrastructure/operation';
import type { OnStorageError, StoredRow } from '../../infrastructure/storage';
import { Undertaking } from '../../infrastructure/undertaking';
import { CCOMMONError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CRoutingManager } from '.';
import type { KnownRouting } from './knownRouting';

interface StoredChoices {
  readonly dualRing?: unknown;
  readonly callFromMobile?: unknown;
}

/** Keeping what a PYX user has chosen and the server doesn't know: dual ring, and calling from his mobile. */
export class PyxChoices extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;
  /** His stored choices have been read, or he has chosen anew. Before that nothing may be written over them. */
  #isRowKnown = false;
  /** The reading of his stored choices. It ends when he chooses anew, since the row is older. */
  readonly #reading = new Undertaking();

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
  }

  override forgetUser(): void {
    this.#isRowKnown = false;
  }

  getStorageTableNameOfPyxParticipant(): string {
    return `QOR_RoutingMgr_PyxParticipantTable_${this.manager.library.zukProtocol.getUrlParamDomain()}`;
  }

  @operation('requestId')
  storeOwnPyxChoice(requestId?: string): void {
    this.#reading.begin();
    this.#isRowKnown = true;
    this.storePyxParticipantDatas(requestId);
  }

  @operation('requestId')
  storePyxParticipantDatas(_requestId?: string): void {
    const { root, library } = this.manager;
    const id = library.zukProtocol.getUserLoginName();
    const isStored = !root.traits.storesNobody && !root.connectManager.isSurvivabilityMode;
    if (!id || !isStored || !this.#isRowKnown) return;
    const { userid: search1, phoneNumber: search2 } = root.participantManager.localParticipant.participant ?? {};
    const data = { dualRing: this.#known.isDualRingSet, callFromMobile: this.#known.isCallFromMobileSet };
    const table = this.getStorageTableNameOfPyxParticipant();
    library.localStorage.add(table, [{ id, search1, search2, data }], this.#failed(`Sql Add on ${table} failed: `));
  }

  /** Restores what he has chosen in an earlier run. The step runs in the end, whether that succeeds or not. */
  @operation('step', 'requestId')
  restorePyxParticipantDatas(step: () => void, requestId?: string): void {
    const { library } = this.manager;
    const table = this.getStorageTableNameOfPyxParticipant();
    const take = this.#reading.whileCurrent((row: StoredRow | undefined) => {
      this.#isRowKnown = true;
      const { dualRing, callFromMobile } = (row?.data ?? {}) as StoredChoices;
      if (row?.data) {
        this.#known.isDualRingSet = dualRing === true;
        this.#known.isCallFromMobileSet = callFromMobile === true;
      }
      if (this.#known.settleDualRing() || !row?.data) this.storePyxParticipantDatas(requestId);
    });
    const read = continued(this, (row: StoredRow | undefined) => {
      take(row);
      step();
    });
    const failed = this.#failed(`Failed to load PyxDatas info in ${table} : `);
    library.localStorage.getItem(
      table,
      library.zukProtocol.getUserLoginName() ?? '',
      library.user.whileCurrent(read),
      library.user.whileCurrent((...why: Parameters<OnStorageError>) => {
        failed(...why);
        step();
      }),
    );
  }

  /** Reports a failure of the store, behind this text. */
  #failed(text: string): OnStorageError {
    return continued(this, (failure: unknown, error?: { message: string }) => {
      this.manager.report(CCOMMONError.getNewInstance(undefined, text + JSON.stringify(error ?? failure)));
    });
  }
}
