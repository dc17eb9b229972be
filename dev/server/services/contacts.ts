/*
 * Registers SOAP services for profiles, presence, number formats and callback requests, and brings
 * in the contact lists and assistants. Profile searches read the people of the services, while
 * buddies, presence and the dialing rule are fixed answers. Callback requests live in an array
 * that the answers of `serveCallBackRequests` share.
 */
import { find, flag, list, text } from '../../../web/src/infrastructure/formats/xmlReader';
import { el } from '../../../web/src/infrastructure/formats/xmlWriter';
import { BO, isSame, type Profile } from '../people';
import type { SessionServer } from '../sessionServer';
import { Refusal, type WebServices } from '../webServices';
import { Assistants, serveAssistants } from './assistants';
import { serveContactLists } from './contactLists';

/** Which of a person's identifiers a contact is named by. */
const ID_TYPES: Readonly<Record<string, keyof Profile>> = {
  LOGIN_NAME: 'loginName',
  PHONE_NUMBER: 'officePhone',
  EMAIL: 'email',
  COLLABORATION_ID: 'collaborationId',
};

/** Numbers, and the small services around a user's contacts. */
export function serveContacts(
  services: WebServices,
  session?: SessionServer,
  assistants = new Assistants().set('al', 'bo'),
): void {
  serveNumbers(services);
  serveCallBackRequests(services);
  serveContactLists(services, session);
  serveAssistants(services, assistants);
  services.soap('ZukContactProfile', 'getContactProfile', ({ body }) => {
    const id = text('value')(body);
    const field = ID_TYPES[text('type')(body)];
    // An unknown type leaves `field` undefined and an empty value stops the search, so neither
    // matches somebody by chance.
    const person = field && id && [...services.people.values()].find((other) => isSame(other[field], id));
    if (!person) return new Refusal('ERROR_UNKNOWN_CONTACT', `Nobody is ${id}`);
    const mask = find('mask', body);
    // The mask chooses what is told: a profile field without its flag is left out.
    return Object.fromEntries(Object.entries(person).filter(([field]) => flag(field)(mask)));
  });
  services.soap('ZukInstantMessaging', 'getBuddies', [el('buddy', { name: BO.email, presenceState: 'ONLINE' })]);
  services.soap('ZukInstantMessaging', 'createImSession', { imSessionId: 'im1' });
  // Both actions give the same three elements for each contact asked about, so two contacts give
  // six.
  for (const action of ['getRichPresence', 'getTelephonicAvailability']) {
    services.soap('ZukPresence', action, ({ body }) =>
      list(
        'contact',
        text('value'),
      )(body).flatMap((contactId) => [
        el('basicRoutingState', [el('contactId', contactId), el('forwardState', { type: 'NO_FORWARD' })]),
        el('presence', { contactId, imPresence: 'UNKNOWN' }),
        el('telephonicAvailability', { contactId, telephonicAvailability: 'FREE' }),
      ]),
    );
  }
}

function serveNumbers(services: WebServices): void {
  const answer = (action: string, name: string, form: (number: string) => string) =>
    services.soap('ZukNumbering', action, ({ body }) => {
      // Spaces, brackets, dots and hyphens go first: `+49 (89) 12-3` becomes `+4989123`. What is
      // left must be digits with at most one leading plus, and an empty number is refused.
      const number = text('phoneNumber')(body).replace(/[ ().-]/g, '');
      if (/^\+?\d+$/.test(number)) return { [name]: form(number) };
      return new Refusal('ERROR_INVALID_NUMBER', 'strPhoneNumber is no number: strPhoneNumber');
    });
  // `+49891` becomes `00049891`; a number without a plus stays as it is.
  answer('makeDialablePhoneNumber', 'dialablePhoneNumber', (number) => number.replace('+', '000'));
  // The prefix is optional in the pattern, so it matches any number: `00049891` and `+49891` both
  // become `+49891`, and `5001` becomes `+5001`.
  answer('makeCanonicalPhoneNumber', 'canonicalPhoneNumber', (number) => number.replace(/^(000|\+)?/, '+'));
  services.soap('ZukNumbering', 'getDialingRule', [
    el('dialingRule', [
      el('countryCode', '49'),
      el('areaCode', ''),
      el('externalPrefix', '0'),
      el('externalPrefixRule', [
        el('minNumberLength', '5'),
        el('exceptions', { begin: '89', length: '6' }),
        el('exceptions', { begin: '', length: '7' }),
      ]),
    ]),
  ]);
}

/** Whoever is asked to call back is taken for somebody who asks the user. */
function serveCallBackRequests(services: WebServices): void {
  // One list for all users. Deletions replace the array, so the answers have to read the variable
  // anew.
  let requests: { phoneNumber: string; type: string }[] = [];
  const serve = (action: string, answer: Parameters<WebServices['soap']>[2]) =>
    services.soap('ZukCallBackRequest', action, answer);
  serve('getCallBackRequests', () => requests.map((request) => el('cbr', { ...request, login: 'bo', name: 'Ek' })));
  serve('requestForCallBack', ({ body }) => {
    // The type is fixed, and a deletion has to name it together with the number.
    requests.push({ phoneNumber: text('callee')(body), type: 'ON_FREE_SET' });
    return undefined;
  });
  // Clients ask for "deleteCallBackRequest". The server takes "Request" off, with which other services' questions end.
  serve('deleteCallBack', ({ body }) => {
    const [number, kind] = [text('requesterPhoneNumber')(body), text('cbrType')(body)];
    // A request goes when both number and type match; if the same was asked twice, both go at
    // once.
    const left = requests.filter(({ phoneNumber, type }) => phoneNumber !== number || type !== kind);
    if (left.length === requests.length) return new Refusal('ERROR_UNKNOWN_REQUEST', `${number} hasn't asked`);
    requests = left;
    return undefined;
  });
  serve('deleteAllCallBackRequests', () => {
    requests = [];
    return undefined;
  });
}
