/*
 * Keeps in memory which assistant filters which manager's calls, at what level, and answers SOAP
 * actions from that store. The handlers read logins from the request's XML body, query or change
 * the one shared `Assistants`, and give back elements, a plain object or a `Refusal`. A new level
 * is stored first and then pushed to both logins. Without a session the store works the same, but
 * nobody is told.
 */
import { text } from '../../../web/src/infrastructure/formats/xmlReader';
import { el } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { SessionServer } from '../sessionServer';
import { Refusal, type WebServices } from '../webServices';

/** Who filters whose calls. Manager and assistant hear of every change. */
export class Assistants {
  /** The level of each pair, by the manager's login and then by the assistant's. */
  readonly #levels = new Map<string, Map<string, string>>();
  readonly #session: SessionServer | undefined;

  constructor(session?: SessionServer) {
    this.#session = session;
  }

  /** Makes a pair, or changes its level. */
  set(manager: string, assistant: string, level = 'NO_FILTER'): this {
    // The inner map is copied, which also serves a manager who has none yet, as `new
    // Map(undefined)` is empty. A known assistant keeps his place and a new one goes last, and
    // `levelOf` depends on that order.
    this.#levels.set(manager, new Map(this.#levels.get(manager)).set(assistant, level));
    this.#tell(manager, assistant, level);
    return this;
  }

  /** Ends a pair, which the users hear as a change to no filter. */
  part(manager: string, assistant: string): void {
    this.#levels.get(manager)?.delete(assistant);
    this.#tell(manager, assistant, 'NO_FILTER');
  }

  assistantsOf(manager: string): string[] {
    return [...(this.#levels.get(manager)?.keys() ?? [])];
  }

  managersOf(assistant: string): string[] {
    return [...this.#levels].flatMap(([manager, levels]) => (levels.has(assistant) ? manager : []));
  }

  /**
   * One level stands for the manager: that of the assistant who was added last. If bo was added
   * before cy, it is cy's, even after a later change to bo's.
   */
  levelOf(manager: string): string | undefined {
    return [...(this.#levels.get(manager)?.values() ?? [])].at(-1);
  }

  #tell(manager: string, assistant: string, filteringLevel: string): void {
    const change = { manager, assistant, filteringLevel };
    for (const login of [manager, assistant]) {
      this.#session?.pushEvent(login, 'managerAssistant', 'onMAFilteringLevelChanged', change);
    }
  }
}

export function serveAssistants(services: WebServices, assistants: Assistants): void {
  const serve = (action: string, answer: Parameters<WebServices['soap']>[2]) =>
    services.soap('ZukManagerAssistant', action, answer);
  serve('getAssistants', ({ body }) =>
    assistants.assistantsOf(text('manager')(body)).map((login) => el('assistant', login)),
  );
  serve('getManagers', ({ body }) =>
    assistants.managersOf(text('assistant')(body)).map((login) => el('manager', login)),
  );
  // A fixed context, in which just the manager is taken from the request.
  serve('getNotificationContexts', ({ body }) => [
    el('context', [
      el('manager', text('manager')(body)),
      el('assistant', 'bo'),
      el('callRef', 'c1'),
      el('canBePickedUp', 'true'),
      el('participant', { participantId: 'p1', login: 'cy', hidden: 'TRUE' }),
      el('tag', { name: 'subject', value: 'x' }),
    ]),
  ]);
  serve('getFilteringLevel', ({ body }) => {
    const filteringLevel = assistants.levelOf(text('manager')(body));
    return filteringLevel ? { filteringLevel } : new Refusal('ERROR_NOT_MANAGER', 'He has no assistant');
  });
  serve('setFilteringLevel', ({ body }) => {
    const [manager, assistant] = [text('manager')(body), text('assistant')(body)];
    // Checked before `set`, which would otherwise make a new pair here.
    if (!assistants.assistantsOf(manager).includes(assistant)) {
      return new Refusal('ERROR_NOT_ASSISTANT', `${assistant} doesn't work for ${manager}`);
    }
    assistants.set(manager, assistant, text('filteringLevel')(body));
    return undefined;
  });
}
