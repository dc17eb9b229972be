import { each, inside, jsonRecord, member } from '../../infrastructure/formats/jsonReader';

/** What the host learns of any account. `AccountProfile` adds what only a single account's answer holds. */
export interface AccountSummary {
  name: string;
  location: string;
  language: string;
  description: string;
  tweetsNbr: number;
  followersNbr: number;
  favouriteNbr: number;
  friendsNbr: number;
  listedNbr: number;
  profileImage: string;
  idTwitter: string;
  timezone: string;
  personnalWebSite?: string;
}

export interface AccountProfile extends AccountSummary {
  profileBanner?: string;
  requestId?: string;
}

export const readAccount = jsonRecord<AccountSummary>({
  name: member('name'),
  location: member('location'),
  language: member('lang'),
  description: member('description'),
  tweetsNbr: member('statuses_count'),
  followersNbr: member('followers_count'),
  favouriteNbr: member('favourites_count'),
  friendsNbr: member('friends_count'),
  listedNbr: member('listed_count'),
  profileImage: member('profile_image_url'),
  idTwitter: member('screen_name'),
  timezone: member('time_zone'),
  personnalWebSite: inside(
    'entities',
    inside('url', (url) => each('urls', member<string>('expanded_url'))(url)[0]),
  ),
});

export const readAccounts = each('users', readAccount);

export const readBanner = member<string | undefined>('profile_banner_url');
