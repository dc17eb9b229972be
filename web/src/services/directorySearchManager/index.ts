import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { CNativeUser } from '../nativeUser';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { ClientSearch } from './clientSearch';
import { PhoneSearch } from './phoneSearch';
import { ServerSearch } from './serverSearch';

export interface SearchResult {
  participants: ParticipantJson[];
  requestId?: string;
}

interface NativeResult extends SearchResult {
  /** The contacts from which the participants were made, in the same order; not in every answer. */
  nativeUsers?: CNativeUser[];
}

const EVENTS = {
  /** Answers `searchOnServer`, which searches the company directory. */
  onDirectorySearchMgr_SearchOnServerResult: event<[SearchResult]>(),
  /** More people were found than are shown: in place of `…_SearchOnServerResult` this event brings the first ones. */
  onDirectorySearchMgr_SearchOnServerTooManyResults: event<[SearchResult]>(),
  /** Answers `searchOnLocal`: the favourites that were found, followed by others of the address book. */
  onDirectorySearchMgr_SearchOnLocalResult: event<[SearchResult]>(),
  /**
   * Answers `searchOnNative`: the contacts that were found in the desktop's address book. The event also comes before each
   * answer to `searchOnLocal`, which has them, too.
   */
  onDirectorySearchMgr_SearchOnNativeResult: event<[NativeResult]>(),
  onDirectorySearchMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

const parts = (manager: CDirectorySearchManager) =>
  [new ServerSearch(manager), new ClientSearch(manager), new PhoneSearch(manager)] as const;

/** Finds people for the host: in the company directory, among the favourites and in the device's address book. */
export class CDirectorySearchManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** Results are announced from the user's first connection on. */
  canDispatchEvents = false;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'directorySearchManager', EVENTS);
  }

  protected start(): void {
    this.followConnection(
      () => {
        this.canDispatchEvents = true;
        this.resumeServerSearch();
        this.reportReady(true);
      },
      () => {
        this.endServerSearch();
        this.reportReady(false);
      },
      { report: 'event' },
    );
  }

  protected override forgetUser(): void {
    this.canDispatchEvents = false;
  }
}
