import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { continued, type OperationOptions, operation } from '../../infrastructure/operation';
import { runningOperation } from '../../infrastructure/runningOperations';
import { CCATCHError, type ErrorPayload } from '../errorsHandler';
import type { ErrorLabel } from '../labels';
import { CManager } from '../manager';
import type { CQOR } from '../qor';
import { type AccountProfile, type AccountSummary, readAccount, readAccounts, readBanner } from './account';
import { askTwitter, type TwitterCredentials } from './twitter';

export type { TwitterCredentials };

interface TweetsInformations {
  /** The messages in the service's own form. */
  readonly tweets: readonly unknown[];
  readonly requestId?: string;
}

interface AccountRequest {
  /** The account's screen name. */
  readonly twitterId: string;
  /** How many entries are wanted. */
  readonly count?: number;
}

/** A question to the service, and how its failure is told. */
interface Question {
  readonly endpoint: string;
  readonly label: ErrorLabel;
  readonly comment: string;
}

const EVENTS = {
  /** Answers `loadTweetsOfUser`. */
  onSocialNetworksManager_newTweetsReceived: event<[TweetsInformations]>(),
  /** Answers `loadTwitterUserAccount`. */
  onSocialNetworksManager_TwitterAccountInfosReceived: event<[AccountProfile]>(),
  /** Answers `getFriendsList`: the accounts that a user follows. */
  onSocialNetworksManager_FriendsListResult: event<[AccountSummary[]]>(),
  /** Answers `getFollowersList`. */
  onSocialNetworksManager_FollowersListResult: event<[AccountSummary[]]>(),
  onSocialNetworksManager_ErrorOccurred: event<[ErrorPayload]>(),
};

const TWEETS: Question = {
  endpoint: 'statuses/user_timeline',
  label: 'LOAD_TWEETS_FAILED',
  comment: 'An error occured during the request to retrieve tweets for the specified user.',
};
const ACCOUNT: Question = {
  endpoint: 'users/show',
  label: 'LOAD_TWITTER_ACCOUNT_FAILED',
  comment: 'An error occured during the request to retrieve twitter user account.',
};
const FRIENDS: Question = {
  endpoint: 'friends/list',
  label: 'LOAD_FRIENDS_LIST_FAILED',
  comment: 'An error occured during the request to retrieve friends list of the specified user.',
};
const FOLLOWERS: Question = {
  endpoint: 'followers/list',
  label: 'LOAD_FOLLOWERS_LIST_FAILED',
  comment: 'An error occured during the request to retrieve followers list of the specified user.',
};

const FRAME: OperationOptions = { names: ['jsonObj', 'requestId'], called: true, logged: true };

/** Reads what accounts of the social network show. It needs no connection to the company. */
export class CSocialNetworksManager extends CManager<typeof EVENTS> {
  onTweetsInformations: TweetsInformations = { tweets: [] };
  readonly #credentials: TwitterCredentials | undefined;

  constructor(root: CQOR, library: CCoreLibrary, { twitter }: { twitter?: TwitterCredentials }) {
    super(root, library, 'socialNetworksManager', EVENTS);
    this.#credentials = twitter;
    logger.info(this.logCategory, 'Starting of socialNetworksManager ..');
  }

  protected start(): void {
    this.reportReady(true);
  }

  protected override forgetUser(): void {
    this.onTweetsInformations = { tweets: [] };
  }

  @operation(FRAME)
  loadTweetsOfUser(jsonObj: AccountRequest, requestId?: string): void {
    this.#ask(TWEETS, jsonObj, (tweets) => {
      this.onTweetsInformations = { tweets: tweets as unknown[], requestId };
      this.announce('onSocialNetworksManager_newTweetsReceived', [this.onTweetsInformations]);
    });
  }

  @operation(FRAME)
  loadTweeterInformations(jsonObj: AccountRequest, requestId?: string): void {
    this.loadTweetsOfUser(jsonObj, requestId);
  }

  @operation(FRAME)
  loadTwitterUserAccount({ twitterId }: AccountRequest, requestId?: string): void {
    this.#ask(ACCOUNT, { twitterId }, (account) => {
      const summary = readAccount(account) as AccountSummary;
      const idTwitter = `@${summary.idTwitter}`;
      const profile = { ...summary, idTwitter, profileBanner: readBanner(account), requestId };
      this.announce('onSocialNetworksManager_TwitterAccountInfosReceived', [profile]);
    });
  }

  /** The accounts that a user follows. */
  @operation(FRAME)
  getFriendsList(jsonObj: AccountRequest, _requestId?: string): void {
    this.#ask(FRIENDS, jsonObj, (answer) =>
      this.announce('onSocialNetworksManager_FriendsListResult', [readAccounts(answer)]),
    );
  }

  @operation(FRAME)
  getFollowersList(jsonObj: AccountRequest, _requestId?: string): void {
    this.#ask(FOLLOWERS, jsonObj, (answer) =>
      this.announce('onSocialNetworksManager_FollowersListResult', [readAccounts(answer)]),
    );
  }

  #ask({ endpoint, label, comment }: Question, { twitterId, count }: AccountRequest, step: (data: unknown) => void) {
    if (!twitterId) {
      const place = `SocialNetworksManager::${runningOperation()?.name}`;
      this.refuse('MISSING_TWITTERID_PARAMETER', `${place} : Missing twitterId parameter !`);
    }
    const take = continued(this, (data: unknown, failure?: string) => {
      if (failure === undefined) {
        step(data);
        return;
      }
      logger.warn(this.logCategory, `${endpoint} : ${failure}`);
      this.report(CCATCHError.getNewInstance(''), { label, comment });
    });
    const answered = this.library.user.whileCurrent(take);
    const parameters = { screen_name: twitterId, ...(count && { count: String(count) }) };
    if (this.#credentials) askTwitter(this.#credentials, endpoint, parameters, answered);
    else answered(undefined, 'There are no credentials');
  }
}
