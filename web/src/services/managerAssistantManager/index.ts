import { clear, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { guard, operation } from '../../infrastructure/operation';
import { Undertaking } from '../../infrastructure/undertaking';
import type { Disconnect } from '../connectionEvents';
import type { ErrorPayload } from '../errorsHandler';
import { loginText } from '../identity';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { CParticipant, ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { FilteringChanges } from './changes';
import { HostRequests } from './requests';
import { bareLogin } from './service';

/** Null stands for somebody of whom nothing is known. */
type People = (ParticipantJson | null)[];

const EVENTS = {
  /**
   * How a manager's calls are filtered: after each connection, after each change, and as the answer to `getFilteringLevel`.
   * Only after a change the assistant is named, too.
   */
  onManagerAssistantMgr_filteringLevelUpdated:
    event<
      [
        {
          manager?: ParticipantJson | Readonly<Partial<CParticipant>>;
          assistant?: ParticipantJson;
          filteringLevel: string;
          requestId?: string;
        },
      ]
    >(),
  /** Answers `setFilteringLevel`. `onManagerAssistantMgr_filteringLevelUpdated` tells the new level. */
  onManagerAssistantMgr_setFilteringLevelSuccess: event<[{ requestId?: string }]>(),
  /**
   * All managers of an assistant: after each connection, when one comes or goes, and as the answer to `getManagers`. The list
   * is empty or missing where there are none.
   */
  onManagerAssistantMgr_managersListUpdated:
    event<[{ managers?: People; assistant?: ParticipantJson; requestId?: string }]>(),
  /** He works for a further manager. The whole list follows. */
  onManagerAssistantMgr_managerAdded: event<[{ manager?: ParticipantJson }]>(),
  /** He no longer works for a manager. The whole list follows. */
  onManagerAssistantMgr_managerDeleted: event<[{ manager?: ParticipantJson }]>(),
  /** All assistants of a manager: after each connection, when one comes or goes, and as the answer to `getAssistants`. */
  onManagerAssistantMgr_assistantsListUpdated:
    event<[{ assistants?: People; manager?: ParticipantJson; requestId?: string }]>(),
  /** He has another assistant. In spite of its name the member holds one person. The whole list follows. */
  onManagerAssistantMgr_assistantAdded: event<[{ assistants?: ParticipantJson }]>(),
  /** He no longer has an assistant. The whole list follows. */
  onManagerAssistantMgr_assistantDeleted: event<[{ assistant?: ParticipantJson }]>(),
  onManagerAssistantMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** Milliseconds after which people who are still looked for are looked at again, and how long that goes on. */
const LOOK_AGAIN = 750;
const PATIENCE = 30_000;

const parts = (manager: CManagerAssistantManager) =>
  [new HostRequests(manager), new FilteringChanges(manager)] as const;

/** Managers whose calls are filtered by assistants: who belongs to whom, and how much is let through. */
export class CManagerAssistantManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** The user's managers or his assistants, from login to user id. */
  readonly managersList = keyedRecord<string | undefined>();
  readonly assistantsList = keyedRecord<string | undefined>();
  /** By list of logins or event: when it first had to wait for people who were still looked for. */
  readonly #tried = new WeakMap<object, number>();
  readonly #session = new Undertaking();
  #latestLogins: readonly string[] = [];

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'managerAssistantManager', EVENTS);
  }

  protected start(): void {
    const disconnected = ({ cause }: Disconnect) => {
      if (cause === 'LOGOUT') this.#session.begin();
      this.reportReady(false);
    };
    this.followConnection(() => this.reportReady(true), disconnected, { report: 'event' });
  }

  protected override forgetUser(): void {
    clear(this.managersList);
    clear(this.assistantsList);
    this.#latestLogins = [];
    this.#session.begin();
  }

  /** Takes the logins of the user's managers. */
  @operation('managers')
  handleAssistantData(managers: readonly string[]): void {
    const found = this.#findAll(managers, this.managersList, () => this.handleAssistantData(managers));
    if (!found) return;
    const list = { managers: found.length ? found : undefined, assistant: this.serialize(this.own) };
    this.announce('onManagerAssistantMgr_managersListUpdated', [list]);
    for (const { type, userid } of found) {
      if (type !== 'PENDING') this.getFilteringLevel({ manager: { userid } }, undefined, true);
    }
  }

  /** Takes the logins of the user's assistants. */
  @operation('assistants')
  handleManagerData(assistants: readonly string[]): void {
    const found = this.#findAll(assistants, this.assistantsList, () => this.handleManagerData(assistants));
    if (!found) return;
    const list = { assistants: found.length ? found : undefined, manager: this.serialize(this.own) };
    this.announce('onManagerAssistantMgr_assistantsListUpdated', [list]);
    this.getFilteringLevel({ manager: { userid: this.own?.userid } }, undefined, true);
  }

  #findAll(
    logins: readonly string[],
    list: CManagerAssistantManager['managersList'],
    again: () => void,
  ): ParticipantJson[] | undefined {
    this.#latestLogins = logins;
    const retry = () => {
      if (this.#latestLogins === logins) again();
    };
    const found = logins.map((login) => [bareLogin(login), this.find(login)] as const);
    const people = found.map(([, party]) => party);
    if (this.tryAgainSoon(people, logins, retry)) return undefined;
    // Whoever has left meanwhile isn't among them.
    clear(list);
    for (const [login, party] of found) list[login] = party?.userid;
    return people.flatMap((party) => this.serialize(party) ?? []);
  }

  // For the parts

  get own(): CParticipant | undefined {
    return this.root.participantManager.localParticipant.participant;
  }

  get ownLogin(): string {
    return bareLogin(this.own?.login ?? '');
  }

  isOwn(login: string): boolean {
    return !!this.ownLogin && bareLogin(login) === this.ownLogin;
  }

  find(login: string): CParticipant | undefined {
    return this.isOwn(login) ? this.own : this.root.participantManager.party(loginText(bareLogin(login)));
  }

  serialize(party: CParticipant | undefined): ParticipantJson | undefined {
    return this.root.participantManager.serializeParticipant(party);
  }

  /**
   * Where one of these people is still looked for, what names them is tried again a little later. False when nobody is, or
   * when that has gone on for too long.
   */
  tryAgainSoon(people: readonly (CParticipant | undefined)[], subject: object, again: () => void): boolean {
    const pending = people.find((party) => party?.type === 'PENDING');
    if (!pending) return false;
    const since = this.#tried.get(subject) ?? Date.now();
    this.#tried.set(subject, since);
    if (Date.now() - since >= PATIENCE) return false;
    logger.warn(this.logCategory, `${pending.id} is still looked for: tried again in ${LOOK_AGAIN} ms`);
    setTimeout(this.#session.whileCurrent(guard(this, 'tryAgainSoon', again)), LOOK_AGAIN);
    return true;
  }
}
