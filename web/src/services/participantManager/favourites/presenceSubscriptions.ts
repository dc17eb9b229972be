import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { unhurried } from '../../../infrastructure/unhurried';
import { userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import type { CParticipant } from '../participant';

/** Seconds for which the session server goes on telling of somebody's presence. */
const LEASE = 900;
const RENEWAL = LEASE - 90;

/** Seconds after a break until presences are asked for again. Right after it there are other things to do. */
const RESTART = 10;

interface Subscription {
  readonly userid?: string;
  /** Who follows the presence: the name of a manager, or "UI" for the host. */
  readonly managerName?: string;
}

/** Keeping the presences current that the host or another manager follows. Those of favourites are told anyway. */
export class PresenceSubscriptions extends ManagerPart<CParticipantManager> {
  /** Who follows whom, by `userIdKey`. */
  readonly #followers = new Map<string, Set<string>>();
  #renewal: ReturnType<typeof setTimeout> | undefined;
  /** When the renewal is due, in milliseconds since 1970. */
  #renewalDue = 0;

  override forgetUser(): void {
    this.#followers.clear();
    this.#renewIn();
  }

  isPresenceSubscribed(userid: string | undefined): boolean {
    return this.#followers.has(userIdKey(userid ?? ''));
  }

  @operation({ names: ['info', 'requestId'], makesRequestId: true })
  subscribePresence(info?: Subscription, requestId?: string): void {
    this.#needFeature('subscribePresence');
    this._subscribePresence({ ...info, managerName: 'UI' }, requestId);
  }

  @operation({ names: ['info', 'requestId'], makesRequestId: true })
  unSubscribePresence(info?: Subscription, requestId?: string): void {
    this.#needFeature('unSubscribePresence');
    const subscription = { ...info, managerName: 'UI' };
    this.#read(subscription, 'unSubscribePresence');
    this._unSubscribePresence(subscription, requestId);
  }

  /** For managers. A presence is followed as long as one of them wants it. */
  @operation({ names: ['info', 'requestId'], makesRequestId: '(internal)_subscribePresence' })
  _subscribePresence(info: Subscription, requestId?: string): void {
    if (!this.#isOffered()) return;
    const [userid, follower] = this.#read(info, '_subscribePresence');
    const known = this.#followers.get(userid);
    this.#followers.set(userid, (known ?? new Set()).add(follower));
    if (known) return;
    this.#follow(userid, requestId);
  }

  @operation({ names: ['info', 'requestId'], makesRequestId: '(internal)_unSubscribePresence' })
  _unSubscribePresence(info: Subscription, requestId?: string): void {
    if (!this.#isOffered()) return;
    const [userid, follower] = this.#read(info, '_unSubscribePresence');
    const followers = this.#followers.get(userid);
    if (!followers?.delete(follower) || followers.size) return;
    this.#followers.delete(userid);
    if (!this.#followers.size) this.#renewIn();
    const participant = this.#whomToAskFor(userid);
    if (!participant) return;
    // From now on nobody tells when the presence changes.
    participant.presence = undefined;
    participant.basicPresence = undefined;
    const { manager } = this;
    manager.getCollaborationPresence({ userid }, requestId, ({ presence }) => {
      logger.debug(this.logCategory, `Nobody follows ${userid} any more. His presence is ${presence}`);
    });
    const json = manager.serializeParticipant(participant, true, true);
    manager.announce('onParticipantMgr_participantUpdate', [{ participant: json, from: '_unSubscribePresence' }]);
  }

  /**
   * Asks for somebody's presence. The latest question says how long the server goes on telling of it, also where the presence
   * is followed.
   */
  askForPresence(userid: string): void {
    this.manager.library.buddies.requestPresenceByUserId(userid, this.isPresenceSubscribed(userid) ? LEASE : 0);
  }

  /** Asks again for somebody who is followed, after the data model has asked for him by itself. */
  goOnFollowing(userid: string | undefined): void {
    if (userid && this.isPresenceSubscribed(userid)) this.#follow(userIdKey(userid));
  }

  /** Asks for all presences that are followed, and again before the server stops telling of them. */
  @operation()
  requestPresenceFromQad(): void {
    this.#renewIn();
    // After the next connection all are asked for again.
    if (!this.#followers.size || !this.#isOffered() || !this.manager.root.connectManager.isQadConnected()) return;
    this.#renewIn(RENEWAL);
    // The commands of a call mustn't wait behind these questions.
    unhurried(() => {
      for (const userid of this.#followers.keys()) this.#follow(userid);
    });
  }

  /** A phone that sleeps stops its timers, and the server has stopped telling by the time it wakes. */
  renewOverduePresences(): void {
    if (this.#renewal && Date.now() > this.#renewalDue) this.requestPresenceFromQad();
  }

  /** A new session of the server knows of no subscription. */
  reloadSubcribePresenceRequest(): void {
    if (this.#followers.size) this.#renewIn(RESTART);
  }

  /** Writes into the log who follows whom. */
  @operation()
  _dumpSubscribePresenceDatas(): void {
    const dump = (text: string) => logger.info(this.logCategory, `subscribed presences : ${text}`);
    dump(`the server allows them : ${this.#isOffered()}, lease : ${LEASE} s, renewal due : ${!!this.#renewal}`);
    if (!this.#followers.size) dump('no user id is subscribed');
    for (const [userid, followers] of this.#followers) {
      dump(`${userid}, asked for : ${!!this.#whomToAskFor(userid)}, followed by ${[...followers].join()}`);
    }
  }

  /**
   * Asks for one presence, once it is known whose it is: the directory may have been out of reach before. The others
   * needn't be asked for again, since a group may bring many at once.
   */
  #follow(userid: string, requestId?: string): void {
    const ask = () => {
      if (this.#followers.has(userid) && this.#askFor(userid) && !this.#renewal) this.#renewIn(RENEWAL);
    };
    const participant = this.manager.getInfoParticipant(userid, 'userid');
    if (participant && participant.type !== 'PENDING') ask();
    else this.manager.getParticipant({ userid }, requestId, ask);
  }

  /** False for whoever isn't asked for. Without a connection nobody is. */
  #askFor(userid: string): boolean {
    const { root, library } = this.manager;
    if (!this.#whomToAskFor(userid) || !root.connectManager.isQadConnected()) return false;
    library.buddies.requestPresenceByUserId(userid.toLowerCase(), LEASE);
    return true;
  }

  /** The colleague of that id, unless he is a favourite. */
  #whomToAskFor(userid: string): CParticipant | undefined {
    const participant = this.manager.getInfoParticipant(userid, 'userid');
    if (!participant || participant.type === 'PENDING') {
      logger.warn(this.logCategory, `Nobody knows yet whether ${userid} has a presence`);
    }
    return participant?.type === 'USER' && !participant.isFavourite ? participant : undefined;
  }

  /** Sets the next renewal, in so many seconds, in place of the one that was set before. Without a delay there is none. */
  #renewIn(delay?: number): void {
    clearTimeout(this.#renewal);
    this.#renewalDue = Date.now() + (delay ?? 0) * 1000;
    this.#renewal = delay === undefined ? undefined : setTimeout(() => this.requestPresenceFromQad(), delay * 1000);
  }

  #isOffered(): boolean {
    const isOffered = !!this.manager.library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8_1();
    if (!isOffered) logger.warn(this.logCategory, 'The server is too old for subscribed presences');
    return isOffered;
  }

  #needFeature(name: string): void {
    if (this.#isOffered()) return;
    this.manager.refuse('SUBSCRIBE_PRES_UNUSABLE_FEATURE_FOR_THIS_VERSION', `${name}() unusable for this version!`);
  }

  /** Who is followed, by `userIdKey`, and who follows him. */
  #read({ userid, managerName }: Subscription, name: string): [userid: string, follower: string] {
    const { manager } = this;
    if (!userid) return manager.refuse('MISSING_USER_ID_PARAMETER', `${name}() called without userid!`);
    if (!managerName) return manager.refuse('MISSING_MANAGER_NAME_PARAMETER', `${name}() called without managerName!`);
    return [userIdKey(userid), managerName];
  }
}
