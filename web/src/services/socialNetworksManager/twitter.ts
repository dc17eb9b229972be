import OAuth from 'oauth-1.0a';
import { keepSecret } from '../../infrastructure/secrets';
import { type HttpAnswer, platform } from '../../platform';

/** The keys of the application, and of the account in whose name it asks. */
export interface TwitterCredentials {
  readonly consumerKey: string;
  readonly consumerSecret: string;
  readonly accessToken: string;
  readonly accessTokenSecret: string;
}

const API = 'https://api.twitter.com/1.1/';
const TIMEOUT = 30_000;

/** Asks an endpoint of the service. `done` runs once, with the answer's data or with the reason of a failure. */
export function askTwitter(
  credentials: TwitterCredentials,
  endpoint: string,
  parameters: Readonly<Record<string, string>>,
  done: (data: unknown, failure?: string) => void,
): void {
  for (const secret of Object.values(credentials)) keepSecret(secret);
  const { consumerKey, consumerSecret, accessToken, accessTokenSecret } = credentials;
  let [unsigned, signingKey] = ['', ''];
  const oauth = new OAuth({
    consumer: { key: consumerKey, secret: consumerSecret },
    signature_method: 'HMAC-SHA1',
    // The platform can only sign asynchronously: the text and the key are kept, and the signature is added below.
    hash_function(text, key) {
      [unsigned, signingKey] = [text, key];
      return '';
    },
  });
  const request = { method: 'GET', url: `${API}${endpoint}.json`, data: parameters };
  const token = { key: accessToken, secret: accessTokenSecret };
  const authorization = oauth.authorize(request, token);
  const url = `${request.url}?${new URLSearchParams(parameters)}`;
  platform().sign(unsigned, signingKey, (oauth_signature = '') => {
    const headers = { ...oauth.toHeader({ ...authorization, oauth_signature }) };
    platform().http.send({ method: request.method, url, headers, timeout: TIMEOUT }, (answer) => {
      const data = dataOf(answer);
      if (data === undefined) done(undefined, `${answer.status} ${answer.statusText}`);
      else done(data);
    });
  });
}

function dataOf({ status, text }: HttpAnswer): unknown {
  if (status !== 200) return undefined;
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
