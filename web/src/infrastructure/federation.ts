import { setNamedMember } from './data';
import { readPairs } from './settings';

/** A server of another company whose users can be reached. Each setting that it has becomes a member. */
export class CFederatedServer {
  server_name: string | undefined;
  domain_name: string | undefined;
  multi_party_im = false;
  limit_im_to_buddy = false;

  constructor(params: readonly string[]) {
    if (!params) throw new Error('CFederatedServer: Bad parameters to constructor');
    for (const pair of readPairs(params)) setNamedMember(this, ...pair);
  }
}
