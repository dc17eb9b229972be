/*
 * Asks the REST service for a user's account or preferences and turns the JSON into objects with
 * the field names declared here. Two readers, built once when the module loads, hold the whole
 * mapping. Both operations hand theirs to one private method, which sends the request and gives
 * the caller's request id back beside the answer. Nothing is kept between requests.
 */
import { each, filled, inside, type JsonReader, jsonRecord, member } from '../formats/jsonReader';
import { unlessEmpty } from '../formats/reader';
import { operations } from '../operation';
import { type ServiceError, valueOrError } from '../outcome';
import { address, RestClient } from './restClient';

/** Whatever the server doesn't tell is missing, here and below. */
interface UserInformation {
  phoneNumber?: string;
  firstName?: string;
  lastName?: string;
  companyEmail?: string;
  loginName?: string;
  type?: string;
  collaborationId?: string;
  devicesList?: UserDevice[];
  voiceMail?: string;
  dialingRule?: UserDialingRule;
  apiRights?: unknown;
}

interface UserDevice {
  type: string;
  id: string;
  label?: string;
  subType?: string;
  associatedNumber?: string;
  configId?: string;
}

interface UserDialingRule {
  countryCode: string;
  externalPrefix: string;
  addPfxForNbLength: number;
  areaCode?: string;
  exceptionRules?: { lengthException: number; beginPatternException: string }[];
}

interface UserPreferences {
  guiLanguage?: string;
  personalMobile?: string;
  professionalMobile?: string;
  personalPhone?: string;
  clirMode?: string;
}

/**
 * Some fields change their names on the way: phoneNumber is read from companyPhone,
 * collaborationId from instantMessagingId, and voiceMail from the number inside voicemail. In a
 * device, `member` keeps even an empty text, such as the subType '' of a desk phone.
 */
const readInformation = jsonRecord<UserInformation>({
  phoneNumber: filled('companyPhone'),
  firstName: filled('firstName'),
  lastName: filled('lastName'),
  companyEmail: filled('companyEmail'),
  loginName: filled('loginName'),
  type: filled('type'),
  collaborationId: filled('instantMessagingId'),
  devicesList: unlessEmpty(
    each(
      'devices',
      jsonRecord<UserDevice>({
        type: member('type'),
        id: member('id'),
        label: member('label'),
        subType: member('subType'),
        associatedNumber: member('associatedNumber'),
        configId: member('configId'),
      }),
    ),
  ),
  voiceMail: inside('voicemail', filled('number')),
  dialingRule: inside(
    'dialingRule',
    jsonRecord<UserDialingRule>({
      countryCode: member('countryCode'),
      externalPrefix: member('externalPrefix'),
      addPfxForNbLength: member('addPfxForNbLength'),
      areaCode: member('areaCode'),
      exceptionRules: unlessEmpty(
        each(
          'exceptionRules',
          jsonRecord({
            lengthException: member<number>('lengthException'),
            beginPatternException: member<string>('beginPatternException'),
          }),
        ),
      ),
    }),
  ),
  apiRights: filled('apiRights'),
});

/**
 * clirMode lies one level deeper in the answer, under telephony, and is lifted beside the others.
 */
const readPreferences = jsonRecord<UserPreferences>({
  guiLanguage: filled('guiLanguage'),
  personalMobile: filled('personalMobile'),
  professionalMobile: filled('professionalMobile'),
  personalPhone: filled('personalPhone'),
  clirMode: inside('telephony', filled('clirMode')),
});

/**
 * Success and failure come in the same place: a resultCode tells an error from an answer.
 */
type UserCallback<T> = (answer: T | ServiceError, requestId: string | undefined) => void;

/** Reads a user's account and preferences. */
@operations
export class ZUKRestUserInfo extends RestClient {
  getUserInformation(loginName: string, requestId: string | undefined, callback?: UserCallback<UserInformation>): void {
    this.#get(address`/${loginName}`, readInformation, requestId, callback);
  }

  getUserPreferences(loginName: string, requestId: string | undefined, callback?: UserCallback<UserPreferences>): void {
    this.#get(address`/${loginName}/preferences`, readPreferences, requestId, callback);
  }

  #get<T extends object>(
    path: string,
    read: JsonReader<T | undefined>,
    requestId: string | undefined,
    callback?: UserCallback<T | object>,
  ): void {
    // An answer that yields nothing becomes {}, so the callback gets an object even then; a
    // failure gives its error in that place. The request id isn't sent: it only comes back, to
    // tell apart answers that share a callback.
    this.call(
      'GET',
      path,
      (data) => read(data) ?? {},
      (outcome) => callback?.(valueOrError(outcome), requestId),
    );
  }
}
