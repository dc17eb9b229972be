import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import { userIdKey } from './keys';

/** Keeping the presences current that the host or another manager wants to follow. */
export class PresenceSubscriptions extends ManagerPart<CParticipantManager> {
  /** Who follows whom, by `userIdKey`. */
  readonly #followers = new Map<string, Set<string>>();

  override forgetUser(): void {
    this.#followers.clear();
  }

  isPresenceSubscribed(userid: string | undefined): boolean {
    return this.#followers.has(userIdKey(userid ?? ''));
  }
}
