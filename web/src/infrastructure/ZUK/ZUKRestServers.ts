import { type ServiceError, valueOrError } from '../outcome';
import { RestClient } from './restClient';

/** `servers` is missing when the answer is empty. */
interface ServersAnswer {
  servers?: { type: string; subType: string; integrationMode: string }[];
}

/** Asks which servers belong to the company server. */
export class ZUKRestServers extends RestClient {
  getServers(
    callback?: (answer: ServersAnswer | ServiceError, requestId: string | undefined) => void,
    requestId?: string,
  ): void {
    const read = (data: unknown) => (data ?? {}) as ServersAnswer;
    this.call('GET', '', read, (outcome) => callback?.(valueOrError(outcome), requestId), {
      cache: true,
      log: { request: [`ZUKRestServers::getServers() called with URL=${this.url}`], failure: 'getServers' },
    });
  }
}
