/*
 * Turns the host's requests into calls to the server and the answers into events. Each request
 * takes the same path: the party is looked up by user id or number, its login is cut to the form
 * the service knows, and a callback made by the manager is handed to the protocol library.
 * Whatever is missing is refused before anything is sent. The request id travels in the callback's
 * closure, so the host can match an answer to its question.
 */
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { AnsweredErrorFirst } from '../../infrastructure/outcome';
import { runningOperation } from '../../infrastructure/runningOperations';
import { loginText } from '../identity';
import { ManagerPart } from '../managerParts';
import type { CParticipant, ParticipantJson } from '../participantManager';
import type { CManagerAssistantManager } from '.';
import { bareLogin, SERVICE } from './service';

/** Somebody by his user id or, without one, his number. */
interface PartyReference {
  userid?: string;
  phoneNumber?: string;
}

const NO_IDENTITY = {
  manager: 'MISSING_USERID_OR_PHONENUMBER_PARAMETER_IN_MANAGER',
  assistant: 'MISSING_USERID_OR_PHONENUMBER_PARAMETER_IN_ASSISTANT',
} as const;

/** For the host: who is whose manager or assistant, and how a manager's calls are filtered. */
export class HostRequests extends ManagerPart<CManagerAssistantManager> {
  /** `isRepeated` where the host hasn't asked: each connection reads the level again. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  getFilteringLevel(jsonObj: { manager?: PartyReference } | undefined, requestId?: string, isRepeated = false): void {
    const party = this.#find(
      'manager',
      jsonObj?.manager,
      'getFilteringLevel() called without manager JSON parameter !',
    );
    const login = this.#loginOf(party, "getFilteringLevel() : JSON manager or assistant doesn't contain login key.");
    const comment = 'getFilteringLevel callback : error on onGetFilteringLevelResponse';
    const request = { service: SERVICE, comment, isRepeated };
    const answered = this.manager.answered(request, (filteringLevel: string) => {
      const told = { filteringLevel, manager: { ...party, login }, requestId };
      this.manager.announce('onManagerAssistantMgr_filteringLevelUpdated', [told]);
    });
    this.manager.library.zukProtocol.getFilteringLevel(login, answered);
  }

  /** The server's event tells the new level. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  setFilteringLevel(
    jsonObj: { manager?: PartyReference; assistant?: PartyReference; filteringLevel?: string } | undefined,
    requestId?: string,
  ): void {
    const { manager, assistant, filteringLevel } = jsonObj ?? {};
    const missing = 'setFilteringLevel() called without manager/assistant/filteringLevel JSON parameters !';
    // An empty level counts as missing, too. `refuse` doesn't return, so the lines below can rely
    // on all three values.
    if (!filteringLevel || !manager || !assistant) {
      this.manager.refuse('MISSING_PARAMETER_MANAGER_ASSISTANT', missing);
    }
    const parties = [this.#find('manager', manager, missing), this.#find('assistant', assistant, missing)] as const;
    const noLogin = "setFilteringLevel() : JSON manager or assistant doesn't contain login key.";
    const [managerLogin, assistantLogin] = [this.#loginOf(parties[0], noLogin), this.#loginOf(parties[1], noLogin)];
    // The answer's content isn't used: its arrival without an error is the success. The event is
    // sent even if the host gave no request id, which is then undefined.
    const answered = this.manager.answered<string>(SERVICE, () => {
      this.manager.announce('onManagerAssistantMgr_setFilteringLevelSuccess', [{ requestId }]);
    });
    this.manager.library.zukProtocol.setFilteringLevel(managerLogin, assistantLogin, filteringLevel, answered);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true })
  getManagers(jsonObj: { assistant?: PartyReference } | undefined, requestId?: string): void {
    const party = this.#find('assistant', jsonObj?.assistant, 'getManagers() called without assistant parameter !');
    const login = this.#loginOf(party);
    const answered = this.#listed((managers) => {
      // The person is serialized when the answer arrives and not when the request is made, so the
      // host gets the state of that moment. The bare login comes last to replace the one in the
      // record.
      const assistant = { ...this.manager.serialize(party), login };
      this.manager.announce('onManagerAssistantMgr_managersListUpdated', [{ managers, assistant, requestId }]);
    });
    this.manager.library.zukProtocol.getManagers(login, answered);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true })
  getAssistants(jsonObj: { manager?: PartyReference } | undefined, requestId?: string): void {
    const party = this.#find('manager', jsonObj?.manager, 'getAssistants() called without manager parameter!');
    const login = this.#loginOf(party);
    const answered = this.#listed((assistants) => {
      const manager = { ...this.manager.serialize(party), login };
      this.manager.announce('onManagerAssistantMgr_assistantsListUpdated', [{ assistants, manager, requestId }]);
    });
    this.manager.library.zukProtocol.getAssistants(login, answered);
  }

  #find(role: 'manager' | 'assistant', party: PartyReference | undefined, missing: string): CParticipant | undefined {
    if (!party) this.manager.refuse('MISSING_PARAMETER_MANAGER_ASSISTANT', missing);
    const { userid, phoneNumber } = party;
    if (!userid && !phoneNumber) {
      // The name is that of the public method now running, which gives "getFilteringLevel() : JSON
      // manager …" for an empty manager there. This has to be called directly from the operation,
      // before any callback.
      const comment = `${runningOperation()?.name}() : JSON ${role} doesn't contain userid or phoneNumber keys !`;
      this.manager.refuse(NO_IDENTITY[role], comment);
    }
    // The result may be undefined for somebody unknown. Callers pass it on to `#loginOf`, which
    // refuses it.
    return this.manager.root.participantManager.party(userid, phoneNumber);
  }

  /**
   * Nobody found and somebody without a login end in the same refusal, so a caller that gets past
   * this has both a person and a login.
   */
  #loginOf(party: CParticipant | undefined, comment?: string): string {
    if (party?.login) return bareLogin(party.login);
    return this.manager.refuse('MISSING_LOGIN_KEY_IN_MANAGER_OR_ASSISTANT', comment);
  }

  /** The callback for a list of logins. The step gets the people, or nothing in place of an empty list. */
  #listed(step: (people: (ParticipantJson | null)[] | undefined) => void): AnsweredErrorFirst<string[]> {
    const { manager } = this;
    // Logged when the request is made, while the running operation's name is still at hand, and
    // not when the answer comes.
    logger.warn(manager.logCategory, `${runningOperation()?.name}() should not be used any more`);
    // The signed-in user is recognised first and taken from the manager itself; others are looked
    // up by their bare login. Somebody unknown becomes null and keeps his place: of two logins
    // with the second unknown, the host gets one person and one null.
    const known = (login: string) => {
      const { participantManager } = manager.root;
      const party = manager.isOwn(login)
        ? manager.own
        : participantManager.getInfoParticipant(loginText(bareLogin(login)));
      if (!party) logger.warn(manager.logCategory, `Nobody is known by the login ${login}`);
      return (party && manager.serialize(party)) ?? null;
    };
    return manager.answered(SERVICE, (logins: string[]) => step(logins.length ? logins.map(known) : undefined));
  }
}
