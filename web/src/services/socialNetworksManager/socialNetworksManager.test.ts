import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { serveTwitter } from '../../../../dev/server/services/twitter';
import { logIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CSocialNetworksManager, TwitterCredentials } from '.';

const CREDENTIALS: TwitterCredentials = {
  consumerKey: 'consumerKey7',
  consumerSecret: 'consumerSecret7',
  accessToken: '123-accessToken7',
  accessTokenSecret: 'accessTokenSecret7',
};

const BO = {
  name: 'Bo',
  location: 'Paris',
  lang: 'fr',
  description: "Bo's",
  statuses_count: 5,
  followers_count: 4,
  favourites_count: 3,
  friends_count: 2,
  listed_count: 0,
  profile_image_url: 'http://p/bo.png',
  profile_banner_url: 'http://p/bo-banner.png',
  screen_name: "bo!*'()é ~",
  time_zone: null,
  entities: { url: { urls: [{ expanded_url: 'http://bo.example.com' }] } },
};
const BO_IN_LISTS = {
  name: 'Bo',
  location: 'Paris',
  language: 'fr',
  description: "Bo's",
  tweetsNbr: 5,
  followersNbr: 4,
  favouriteNbr: 3,
  friendsNbr: 2,
  listedNbr: 0,
  profileImage: 'http://p/bo.png',
  idTwitter: BO.screen_name,
  timezone: null,
  personnalWebSite: 'http://bo.example.com',
};

async function start(twitter?: TwitterCredentials) {
  const company = new Company();
  serveTwitter(company, CREDENTIALS, [BO, { screen_name: 'cy', entities: {} }]);
  const frontEnd = { zukAccess: 'ui_desktop', managersToStart: ['socialNetworksManager'], twitter };
  const middleware = await startSignedIn('socialNetworksManager', { company, frontEnd });
  company.requests.length = 0;
  return { ...middleware, manager: middleware.root.socialNetworksManager as CSocialNetworksManager };
}

test('the host reads tweets, a profile, and those who follow and are followed', async () => {
  const { manager, events, company } = await start(CREDENTIALS);
  const bo = { twitterId: BO.screen_name, count: 1 };
  manager.loadTweeterInformations(bo, 'r1');
  await seconds(1);
  manager.loadTwitterUserAccount(bo, 'r2');
  await seconds(1);
  manager.getFriendsList(bo, 'r3');
  await seconds(1);
  manager.getFollowersList({ twitterId: 'cy', count: 0 }, 'r4');
  await seconds(1);
  const profile = { profileBanner: BO.profile_banner_url, idTwitter: `@${BO.screen_name}`, requestId: 'r2' };
  expect(events()).toEqual([
    [
      'onSocialNetworksManager_newTweetsReceived',
      { tweets: [{ id: 1, user: { screen_name: BO.screen_name } }], requestId: 'r1' },
    ],
    ['onSocialNetworksManager_TwitterAccountInfosReceived', { ...BO_IN_LISTS, ...profile }],
    ['onSocialNetworksManager_FriendsListResult', [BO_IN_LISTS]],
    ['onSocialNetworksManager_FollowersListResult', [BO_IN_LISTS, { idTwitter: 'cy' }]],
  ]);
  expect(company.requests.map(({ query }) => new URLSearchParams(query).get('count'))).toEqual(['1', null, '1', null]);
});

test('each failure has its reason, and no credential gets out', async () => {
  const { manager, events, company, host } = await start({ ...CREDENTIALS, consumerSecret: 'anotherSecret7' });
  manager.getFriendsList({ twitterId: '' }, 'r1');
  expect(company.requests).toEqual([]);
  manager.loadTweetsOfUser({ twitterId: 'cy' }, 'r2');
  await seconds(1);
  company.reachable = false;
  manager.getFollowersList({ twitterId: 'cy' }, 'r3');
  await seconds(1);
  company.reachable = true;
  company.route('/1.1/', (_request, reply) => reply.send(200, '<p>Sign in to this network</p>'));
  manager.loadTwitterUserAccount({ twitterId: 'cy' }, 'r4');
  await seconds(1);
  company.route('/1.1/', () => {});
  manager.getFriendsList({ twitterId: 'cy' }, 'r5');
  await seconds(60);
  const errors = events().map(([name, payload]) => [name, payload] as [string, Record<string, unknown>]);
  const asked = (what: string) => `An error occured during the request to retrieve ${what}`;
  const missing = 'SocialNetworksManager::getFriendsList : Missing twitterId parameter !';
  expect(
    errors.map(([, { calledApi, labelKey, requestId, middleWareInfo }]) => [
      ...[calledApi, labelKey, requestId, (middleWareInfo as { comment: string }).comment],
    ]),
  ).toEqual([
    ['getFriendsList', 'MISSING_TWITTERID_PARAMETER', 'r1', missing],
    ['loadTweetsOfUser', 'LOAD_TWEETS_FAILED', 'r2', asked('tweets for the specified user.')],
    ['getFollowersList', 'LOAD_FOLLOWERS_LIST_FAILED', 'r3', asked('followers list of the specified user.')],
    ['loadTwitterUserAccount', 'LOAD_TWITTER_ACCOUNT_FAILED', 'r4', asked('twitter user account.')],
    ['getFriendsList', 'LOAD_FRIENDS_LIST_FAILED', 'r5', asked('friends list of the specified user.')],
  ]);
  expect(JSON.stringify(host.notices)).not.toMatch(/(Key|Secret|Token)7/);
});

test('late tweets reach only the user who has asked for them', async () => {
  const { manager, events, company, root } = await start(CREDENTIALS);
  company.people.hire('bo');
  company.route('/1.1/', (_request, reply) => void setTimeout(() => reply.send(200, '[]'), 10_000));
  manager.loadTweetsOfUser({ twitterId: 'cy' });
  root.connectManager.logout();
  await seconds(3);
  await logIn(root, 'bo');
  await seconds(10);
  expect([root.connectManager.isQadConnected(), events()]).toEqual([true, []]);
});

test('without credentials nothing is sent, and the host hears it', async () => {
  const { manager, events, company } = await start();
  manager.loadTweetsOfUser({ twitterId: 'cy' });
  expect(events()).toMatchObject([['onSocialNetworksManager_ErrorOccurred', { labelKey: 'LOAD_TWEETS_FAILED' }]]);
  expect(company.requests).toEqual([]);
});
