/*
 * Imitates a few read requests of the Twitter API over a fixed list of accounts. A request is
 * first checked for host and signature, then its path picks the list function and its screen_name
 * the account. The signature is computed again from the request and the shared credentials and
 * compared with the one sent.
 */
import { createHmac } from 'node:crypto';
import type { TwitterCredentials } from '../../../web/src/services/socialNetworksManager';
import type { CompanyServer, ServerRequest } from '..';

interface Account {
  readonly screen_name: string;
  readonly [field: string]: unknown;
}

/** The social network: it knows some accounts, and answers whoever signs his request with the right credentials. */
export function serveTwitter(
  server: CompanyServer,
  credentials: TwitterCredentials,
  accounts: readonly Account[],
): void {
  // Tweets are numbered downwards, so a count of 3 gives the ids 3, 2 and 1.
  const lists: Record<string, (account: Account, count: number) => unknown> = {
    'statuses/user_timeline': ({ screen_name }, count) =>
      Array.from({ length: count }, (_tweet, index) => ({ id: count - index, user: { screen_name } })),
    'users/show': (account) => account,
    'friends/list': (_account, count) => ({ users: accounts.slice(0, count) }),
    'followers/list': (_account, count) => ({ users: accounts.slice(-count) }),
  };
  server.route('/1.1/', (request, reply) => {
    const parameters = new URLSearchParams(request.query);
    const account = accounts.find(({ screen_name }) => screen_name === parameters.get('screen_name'));
    // Cuts off both ends: '/1.1/users/show.json' becomes 'users/show'.
    const answer = lists[request.path.replace(/^\/1\.1\/|\.json$/g, '')];
    // The signature comes first, so a badly signed request gets 401 even for an unknown path.
    if (request.host !== 'api.twitter.com' || !isSigned(request, credentials)) reply.send(401, '{"errors":[]}');
    else if (!answer || !account) reply.send(404, '{"errors":[]}');
    else reply.send(200, JSON.stringify(answer(account, Number(parameters.get('count') ?? 20))));
  });
}

/** Works the signature out anew, as OAuth 1.0a describes it. */
function isSigned({ method, host, path, query, headers }: ServerRequest, credentials: TwitterCredentials): boolean {
  const { consumerKey, consumerSecret, accessToken, accessTokenSecret } = credentials;
  const header = headers['authorization'] ?? '';
  const given = Array.from(header.matchAll(/(oauth_\w+)="([^"]*)"/g), ([, name = '', value = '']): [string, string] => [
    name,
    decodeURIComponent(value),
  ]);
  // The signature cannot be part of what it signs, so it is taken out before the parameters are
  // collected.
  const { oauth_signature, ...oauth } = Object.fromEntries(given);
  // Header and query parameters are sorted together after encoding, since both sides must sign the
  // same text.
  const parameters = [...Object.entries(oauth), ...new URLSearchParams(query)]
    .map(([name, value]) => `${encode(name)}=${encode(value)}`)
    .sort()
    .join('&');
  // The joined parameters are encoded a second time here: a=b becomes a%3Db.
  const base = [method, `https://${host}${path}`, parameters].map(encode).join('&');
  const key = `${encode(consumerSecret)}&${encode(accessTokenSecret)}`;
  // Five minutes either way. A missing timestamp gives NaN, which fails the comparison.
  const isFresh = Math.abs(Number(oauth['oauth_timestamp']) - Date.now() / 1000) < 300;
  const isKnown = oauth['oauth_consumer_key'] === consumerKey && oauth['oauth_token'] === accessToken;
  return isFresh && isKnown && oauth_signature === createHmac('sha1', key).update(base).digest('base64');
}

/**
 * OAuth also wants the five characters escaped that encodeURIComponent leaves alone: "(" becomes
 * %28.
 */
function encode(text: string): string {
  return encodeURIComponent(text).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}
