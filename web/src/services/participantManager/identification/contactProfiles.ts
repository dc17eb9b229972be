import { isSameId } from '../../../infrastructure/ids';
import { type FillRules, fill } from '../../../infrastructure/model/fill';
import type { ContactProfile } from '../../../infrastructure/ZUK/ZUKContactProfile';
import type { CParticipant, ParticipantInfo } from '../participant';

/** Asking the company directory who somebody is, and taking over what it says. */

/** The login that the server gives to guests from the web. It is nobody's own. */
const WEB_GUESTS_LOGIN = 'KV_USER_TAG_FOR_QOR_WEB';

type ProfileType = 'LOGIN_NAME' | 'PHONE_NUMBER' | 'EMAIL';

const PROFILE_TYPES = {
  login: 'LOGIN_NAME',
  phoneNumber: 'PHONE_NUMBER',
  userid: 'EMAIL',
  email: 'EMAIL',
  phoneNumberList: 'PHONE_NUMBER',
  emailList: 'EMAIL',
  imAddressList: 'EMAIL',
} as const satisfies Record<string, ProfileType>;

type ProbeKind = keyof typeof PROFILE_TYPES;

/** One question to the directory: does it know the party by this value? */
export interface Probe {
  readonly kind: ProbeKind;
  readonly value: string;
  readonly profileType: ProfileType;
  /** The place in a list at which the next question goes on. */
  readonly nextIndex: number;
}

interface ProbeRules {
  /** Only such numbers are in the directory. */
  isInternal(number: string): boolean;
  /** A favourite is wanted in any case: fewer questions seem hopeless. */
  readonly isForFavourite?: boolean;
}

/** The next question that may find a party among the company's users: the first of all, or the one after a vain one. */
export function nextProbe(party: ParticipantInfo, rules: ProbeRules, after?: Probe): Probe | undefined {
  const kinds = Object.keys(PROFILE_TYPES) as ProbeKind[];
  for (const kind of after ? kinds.slice(kinds.indexOf(after.kind)) : kinds) {
    const start = kind === after?.kind ? after.nextIndex : 0;
    const values = valuesOf(party, kind);
    const index = values.findIndex(
      (value, at) => at >= start && !!value && isWorthAsking(party, rules, kind, value, after),
    );
    if (index >= 0) {
      return { kind, value: values[index] as string, profileType: PROFILE_TYPES[kind], nextIndex: index + 1 };
    }
  }
  return undefined;
}

function valuesOf(party: ParticipantInfo, kind: ProbeKind): (string | undefined)[] {
  if (kind === 'phoneNumberList') return party.phoneNumberList?.map((entry) => entry?.number) ?? [];
  if (kind === 'emailList' || kind === 'imAddressList') return party[kind]?.map((entry) => entry?.email) ?? [];
  return [party[kind]];
}

function isWorthAsking(
  { phoneNumber, userid, email }: ParticipantInfo,
  { isInternal, isForFavourite }: ProbeRules,
  kind: ProbeKind,
  value: string,
  after: Probe | undefined,
): boolean {
  switch (kind) {
    case 'login':
      return true;
    case 'phoneNumber':
      return isInternal(value);
    case 'phoneNumberList':
      return value !== phoneNumber && isInternal(value);
    case 'userid':
      return !!isForFavourite || (value !== phoneNumber && value.includes('@'));
    case 'email':
      return !after || !isSameId(value, userid);
    default:
      if (after) return !isSameId(value, userid) && !isSameId(value, email);
      return !!isForFavourite || value !== userid;
  }
}

const IDENTITY = [
  'id',
  'phoneNumber',
  'canonicalNumber',
  'dialableNumber',
  'userid',
  'login',
  'email',
  'collaborationId',
  'companyMobile',
  'type',
] as const;

/** What the directory's word counts for, beside what is known already. */
const PROFILE_RULES = {
  /** Nothing is known. */
  new: { always: [...IDENTITY, 'firstName', 'lastName'], filled: ['imgSrc'] },
  /** The host, or another manager, has described the party. */
  described: { always: IDENTITY, filled: ['firstName', 'lastName', 'imgSrc'] },
  /** The user has chosen the party himself, as he knows it. */
  favourite: {
    filled: ['phoneNumber', 'canonicalNumber', 'dialableNumber'],
    missing: ['login', 'companyMobile', 'firstName', 'lastName', 'imgSrc', 'email', 'collaborationId'],
  },
} as const satisfies Record<string, FillRules<CParticipant>>;

/** Tells whether the directory has found somebody. */
export function isCompanyUser(profile: ContactProfile | undefined): profile is ContactProfile {
  return !!profile?.loginName;
}

/** Makes a party the company user whom the directory has found. Gives the fields that changed. */
export function applyProfile(
  party: CParticipant | ParticipantInfo,
  profile: ContactProfile,
  mode: keyof typeof PROFILE_RULES,
): string[] {
  const { loginName, officePhone, userId: userid, photoUrl: imgSrc, companyMobile, firstName, lastName } = profile;
  // A favourite who has a number keeps it in all its forms.
  const number = mode === 'favourite' && party.phoneNumber ? undefined : officePhone;
  const found = {
    // A colleague without a desk phone has an empty number, which is no id.
    id: officePhone || userid,
    phoneNumber: number,
    canonicalNumber: number,
    dialableNumber: number,
    userid,
    login: loginName === WEB_GUESTS_LOGIN ? undefined : loginName,
    email: profile.email,
    collaborationId: profile.collaborationId,
    companyMobile,
    firstName,
    lastName,
    imgSrc,
    type: 'USER',
  };
  return fill(party as CParticipant, found, PROFILE_RULES[mode]);
}
