/*
 * Turns each filtering level change from the server into events for the host, and keeps the
 * manager's two lists and the local participant's role in step. A change waits until both people
 * are found, is dropped if a newer one for the same pair has come, and is then handled from the
 * user's side of the pair. Someone new on the other side is entered in the list and announced. For
 * someone already listed, a level of `NO_FILTER` leads to a question to the server, whose answer
 * decides whether the relation has ended. The lists and the role belong to the manager object and
 * the participant manager, so both are updated from here.
 */
import { Changes, type GoOut } from '../../infrastructure/changes';
import { clear } from '../../infrastructure/data';
import type { JebEvents } from '../../infrastructure/jebEvents';
import { ManagerPart } from '../managerParts';
import type { ParticipantJson } from '../participantManager';
import type { CManagerAssistantManager } from '.';
import { bareLogin, SERVICE } from './service';

const CHANGED = 'onMAFilteringLevelChanged';
type LevelChange = JebEvents[typeof CHANGED][0];

/** A pair with this level may be none any more. */
const NO_FILTER = 'NO_FILTER';

/** The lists are read again at the next connection. */
const REQUEST = { service: SERVICE, isRepeated: true };

/**
 * A change whose people have been looked up. The logins are in bare form, as the lists use them
 * for keys.
 */
interface Change {
  readonly managerLogin: string;
  readonly assistantLogin: string;
  /**
   * Serialised once, before any question to the server, so an event sent after the answer still
   * shows the people as they were when the change was taken.
   */
  readonly told: { manager?: ParticipantJson; assistant?: ParticipantJson; filteringLevel: string };
  /** False once something newer has been told of the two. */
  readonly isNewest: () => boolean;
}

/** Following what the server tells of filtering levels, from which the user's role and his managers or assistants follow. */
export class FilteringChanges extends ManagerPart<CManagerAssistantManager> {
  /** The levels by pair. Some wait for people who are looked for, or for an answer. */
  readonly #levels = new Changes();
  /**
   * Keyed by the event object: a change that is dispatched again keeps the place in the order it
   * got at first, and doesn't pass for newer than one that came while it waited.
   */
  readonly #begun = new WeakMap<LevelChange, GoOut>();

  /**
   * The next user's changes must not be measured against levels told to the former one.
   */
  override forgetUser(): void {
    this.#levels.clear();
  }

  override start(): void {
    const { manager } = this;
    manager.hear(manager.library.jebEvents, CHANGED, (event) => this.#take(event), { report: 'record' });
  }

  /**
   * Runs again for the same event object while somebody is looked for, so nothing before the wait
   * may announce anything.
   */
  #take(event: LevelChange): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    const { managerLogin, assistantLogin, filteringLevel } = event;
    // `isOwn` is false as long as the user's own login is unknown, which gives NONE. If both
    // logins were his own, ASSISTANT would win.
    const role = manager.isOwn(assistantLogin) ? 'ASSISTANT' : manager.isOwn(managerLogin) ? 'MANAGER' : 'NONE';
    if (role === 'NONE') {
      participantManager.updateManagerAssistantRoleForLocalParticipant(role);
      return;
    }
    const goOut = this.#begun.get(event) ?? this.#levels.begin();
    this.#begun.set(event, goOut);
    // The key names the pair, manager first: a change for "m1 a1" outdates an earlier one for "m1
    // a1", but not one for "m2 a1".
    const isNewest = () => !!goOut({ [`${bareLogin(managerLogin)} ${bareLogin(assistantLogin)}`]: filteringLevel });
    const people = [manager.find(managerLogin), manager.find(assistantLogin)];
    // The very same object must be sent, since both `#begun` and the time limit in `tryAgainSoon`
    // find it by identity.
    const again = () => void manager.library.jebEvents.dispatch(CHANGED, [event]);
    if (manager.tryAgainSoon(people, event, again) || !isNewest()) return;
    // Without a role so far, whatever the lists still hold is out of date. The role is set here so
    // that the comparison below lets this first change through.
    if (participantManager.localParticipant.managerAssistantRole === 'NONE') {
      clear(manager.managersList);
      clear(manager.assistantsList);
      participantManager.updateManagerAssistantRoleForLocalParticipant(role);
    }
    const change = {
      managerLogin: bareLogin(managerLogin),
      assistantLogin: bareLogin(assistantLogin),
      told: { manager: manager.serialize(people[0]), assistant: manager.serialize(people[1]), filteringLevel },
      isNewest,
    };
    // Somebody's assistant may have one himself. The host is shown the people of one role: the first that he has had.
    if (participantManager.localParticipant.managerAssistantRole !== role) {
      const { told } = change;
      this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
    } else if (role === 'ASSISTANT') this.#takeAsAssistant(change);
    else this.#takeAsManager(change);
  }

  sendEventFilteringLevel(
    manager: ParticipantJson | undefined,
    assistant: ParticipantJson | undefined,
    filteringLevel: string,
  ): void {
    this.manager.announce('onManagerAssistantMgr_filteringLevelUpdated', [{ manager, assistant, filteringLevel }]);
  }

  #takeAsAssistant(change: Change): void {
    const { managerLogin, told } = change;
    const { manager } = this;
    const { managersList } = manager;
    if (managersList[managerLogin]) {
      if (told.filteringLevel === NO_FILTER) this.#checkManagers(change);
      else this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
      return;
    }
    managersList[managerLogin] = told.manager?.userid;
    manager.announce('onManagerAssistantMgr_managerAdded', [{ manager: told.manager }]);
    // Null keeps the place of a manager of whom nothing is known, so the host's list is as long as
    // `managersList`.
    const managers = Object.keys(managersList).map((login) => manager.serialize(manager.find(login)) ?? null);
    manager.announce('onManagerAssistantMgr_managersListUpdated', [{ managers, assistant: told.assistant }]);
    this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
  }

  #takeAsManager(change: Change): void {
    const { assistantLogin, told } = change;
    const { manager } = this;
    const { assistantsList } = manager;
    if (assistantsList[assistantLogin]) {
      if (told.filteringLevel === NO_FILTER) this.#checkAssistants(change);
      else this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
      return;
    }
    // A manager has one assistant: the newest.
    clear(assistantsList);
    // Since the list was just emptied, it holds this one entry. The assistant who is replaced gets
    // no event of his own.
    assistantsList[assistantLogin] = told.assistant?.userid;
    manager.announce('onManagerAssistantMgr_assistantAdded', [{ assistants: told.assistant }]);
    const assistants = [told.assistant ?? null];
    manager.announce('onManagerAssistantMgr_assistantsListUpdated', [{ assistants, manager: told.manager }]);
    this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
  }

  /** Asks whether the manager is one still. */
  #checkManagers({ managerLogin, told, isNewest }: Change): void {
    const { manager } = this;
    const { managersList, library, root } = manager;
    const answered = manager.answered(
      { ...REQUEST, operation: 'getManagers', calledApi: 'getManagers' },
      (managers: string[]) => {
        // While the server was asked, a newer change for the pair may have come, and that one
        // decides instead.
        if (!isNewest()) return;
        if (managers.some((login) => bareLogin(login) === managerLogin)) {
          this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
          return;
        }
        // With m1 and m2 listed and a change for m2, the answer ["m1"] removes m2 and goes on to
        // `handleAssistantData`; an empty answer ends the role altogether.
        delete managersList[managerLogin];
        manager.announce('onManagerAssistantMgr_managerDeleted', [{ manager: told.manager }]);
        if (managers.length) {
          // Fills the list anew, announces it and asks for the level of each manager found, so
          // none of that is done here.
          manager.handleAssistantData(managers);
          return;
        }
        clear(managersList);
        const list = { managers: [], assistant: manager.serialize(manager.own) };
        manager.announce('onManagerAssistantMgr_managersListUpdated', [list]);
        // Back at NONE, the next change may give the user either role.
        root.participantManager.updateManagerAssistantRoleForLocalParticipant('NONE');
      },
    );
    library.zukProtocol.getManagers(manager.ownLogin, answered);
  }

  /** Asks whether there is an assistant still. */
  #checkAssistants({ assistantLogin, told, isNewest }: Change): void {
    const { manager } = this;
    const { assistantsList, library, root } = manager;
    const answered = manager.answered(
      { ...REQUEST, operation: 'getAssistants', calledApi: 'getAssistants' },
      (assistants: string[]) => {
        if (!isNewest()) return;
        // Unlike in `#checkManagers`, the logins aren't compared: a single one in the answer keeps
        // the entry.
        if (assistants.length) {
          this.sendEventFilteringLevel(told.manager, told.assistant, told.filteringLevel);
          return;
        }
        delete assistantsList[assistantLogin];
        manager.announce('onManagerAssistantMgr_assistantDeleted', [{ assistant: told.assistant }]);
        const list = { assistants: [], manager: manager.serialize(manager.own) };
        manager.announce('onManagerAssistantMgr_assistantsListUpdated', [list]);
        root.participantManager.updateManagerAssistantRoleForLocalParticipant('NONE');
      },
    );
    library.zukProtocol.getAssistants(manager.ownLogin, answered);
  }
}
