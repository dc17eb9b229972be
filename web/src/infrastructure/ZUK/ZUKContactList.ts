import { list, text, textOf, within, type XmlReader } from '../formats/xmlReader';
import { el, type XmlContent } from '../formats/xmlWriter';
import { errorFirst, type ServiceError } from '../outcome';
import { SOAPProxy } from './SOAPProxy';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

/** The phone numbers of each list by its name. The lists keep the server's order, whatever their names. */
export type ContactLists = Map<string, string[]>;

type ListsCallback = (error: ServiceError | undefined, lists: ContactLists) => void;
type ChangeCallback = (error?: ServiceError, resultCode?: string) => void;

const readEntries = list('contactList', (entry): [string, string[]] => [
  text('name')(entry),
  list('phoneNumber', textOf)(entry),
]);
const readLists: XmlReader<ContactLists> = (scope) => new Map(readEntries(scope));

/** The named lists of phone numbers that the server keeps for each user. */
export class ZUKContactList extends SoapClient {
  constructor() {
    super({
      name: 'ZukContactList',
      namespace: '/ruv/ns/2009/11/12/zuk/contactListServiceSchema',
      loginName: true,
      errorTexts: ['cause'],
    });
  }

  getContactList(listName: string, callback?: ListsCallback): void {
    XAB.log(`getContactList named ${listName} of user ${this.core?.getUser()}`);
    this.#read('getContactList', { listName }, callback);
  }

  getContactLists(callback?: ListsCallback): void {
    this.#read('getContactLists', undefined, callback);
  }

  /** Without numbers nothing is sent: an empty list empties the server's. */
  setContactList(name: string, phoneNumbers: readonly string[] | undefined, callback?: ChangeCallback): void {
    if (!phoneNumbers) {
      SOAPProxy.sendRequest(this.url, undefined);
      return;
    }
    const contacts = phoneNumbers.map((phoneNumber) => el('contact', { phoneNumber }));
    this.#change(name, 'setContactList', [el('contactList', [el('name', name), ...contacts])], callback);
  }

  removeContactList(listName: string, callback?: ChangeCallback): void {
    this.#change(listName, 'removeContactList', { listName }, callback);
  }

  #read(action: string, content: XmlContent, callback?: ListsCallback): void {
    this.call(action, content, within(`${action}Response`, readLists), (outcome) =>
      outcome.ok ? callback?.(undefined, outcome.value) : callback?.(outcome.error, new Map()),
    );
  }

  #change(list: string, action: string, content: XmlContent, callback?: ChangeCallback): void {
    const read = within(`${action}Response`, text('resultCode'));
    this.call(action, content, read, errorFirst(callback), { changes: `contact list ${list}` });
  }
}
