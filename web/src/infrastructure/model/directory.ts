import { CEventDispatcher, event } from '../events';
import { logger } from '../logging';
import { operation } from '../operation';
import { type CQORServer, hear } from '../server';

const EVENTS = {
  /** A search has ended. Its arguments begin with the source only when the server has been searched. */
  onSearchComplete: event<
    [source: string, text: string, userIds: string[]] | [text: string, userIds: readonly string[]]
  >(),
};

/** Searches the session server's users. The middleware itself searches over the web services: front ends may use this. */
export class CDirectory extends CEventDispatcher<typeof EVENTS> {
  readonly #server: CQORServer;
  readonly #source: string;

  /** Only the source "qad" can be searched. */
  constructor(server: CQORServer, source: string) {
    super(EVENTS);
    this.#server = server;
    this.#source = source;
  }

  get logCategory(): string {
    return logger.Category.contacts;
  }

  /** The server doesn't say which search a result is for: of two at once both get the results of both. */
  @operation()
  search(text: string, numResults = 50): void {
    if (this.#source !== 'qad') {
      this.dispatch('onSearchComplete', [text, []]);
      return;
    }
    const onStart = (found: string) => {
      stopWaiting();
      const userIds: string[] = [];
      const onEnd = () => {
        stopCollecting();
        this.dispatch('onSearchComplete', [this.#source, found, userIds]);
      };
      const onResult = (userId: string) => userIds.push(userId);
      const stopCollecting = hear(this, this.#server, { UserSearchResult: onResult, UserSearchEnd: onEnd });
    };
    const stopWaiting = hear(this, this.#server, { UserSearchStart: onStart }, { about: text });
    this.#server.send(undefined, undefined, 'search_users', { max_results: numResults, match: text });
  }
}
