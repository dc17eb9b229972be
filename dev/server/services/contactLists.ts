/*
 * Keeps each user's contact lists in memory and serves their reading, setting and removal over
 * SOAP. The answers reach the lists through `listsOf`, and changes are pushed as events to the
 * login that made them.
 */
import { list, text, textOf } from '../../../web/src/infrastructure/formats/xmlReader';
import { el } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { SessionServer } from '../sessionServer';
import { Refusal, type WebServices } from '../webServices';

/** The named lists of numbers that each user has. He hears of their changes where there is a session server. */
export function serveContactLists(services: WebServices, session?: SessionServer): void {
  const known = new Map<string, Map<string, string[]>>();
  // A user's first request gives him the list `private`. The map is stored at once, so what is set
  // or removed later stays.
  const listsOf = (login: string) => {
    const own = known.get(login) ?? new Map([['private', ['5001', '5002']]]);
    known.set(login, own);
    return own;
  };
  const contactList = ([name, numbers]: [string, string[]]) =>
    el('contactList', [el('name', name), ...numbers.map((phoneNumber) => el('contact', { phoneNumber }))]);
  const tell = (login: string, event: string, about: ReturnType<typeof el>) =>
    session?.pushEvent(login, 'contactList', event, [el('loginName', login), about]);
  services.soap('ZukContactList', 'getContactLists', ({ login }) => [...listsOf(login)].map(contactList));
  services.soap('ZukContactList', 'getContactList', ({ login, body }) => {
    const name = text('listName')(body);
    const numbers = listsOf(login).get(name);
    // A list without numbers is still found, since an empty array is truthy.
    return numbers ? [contactList([name, numbers])] : new Refusal('ERROR_UNKNOWN_LIST', `There is no list ${name}`);
  });
  services.soap('ZukContactList', 'setContactList', ({ login, body }) => {
    const lists = listsOf(login);
    const [name, numbers] = [text('name')(body), list('phoneNumber', textOf)(body)];
    // Asked before `set`, after which each name would seem modified.
    const event = lists.has(name) ? 'onContactListModified' : 'onContactListCreated';
    lists.set(name, numbers);
    tell(login, event, contactList([name, numbers]));
    return undefined;
  });
  services.soap('ZukContactList', 'removeContactList', ({ login, body }) => {
    const name = text('listName')(body);
    // `delete` gives false for an unknown list, and then no event goes out and nothing is refused.
    if (listsOf(login).delete(name)) tell(login, 'onContactListRemoved', el('contactListName', name));
    return undefined;
  });
}
