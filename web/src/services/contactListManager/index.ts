import { clear, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { JebEvents, PushedContactList } from '../../infrastructure/jebEvents';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { AnsweredErrorFirst } from '../../infrastructure/outcome';
import { runningOperation } from '../../infrastructure/runningOperations';
import type { ContactLists } from '../../infrastructure/ZUK/ZUKContactList';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import type { CQOR } from '../qor';

interface Numbers {
  phoneNumbers: string[];
}
interface Named {
  /** The list's name at the server, where the white list is called "private". */
  contactListName: string;
}
interface Told extends Numbers {
  name?: string;
  /** The id of the request that the event answers; missing when the server has pushed the change. */
  requestId?: string;
}

const EVENTS = {
  onContactListMgr_whiteListDeleted: event<[{ name: string }]>(),
  onContactListMgr_contactListDeleted: event<[{ name: string }]>(),
  /** The white list has changed. The event also answers `getWhiteList`. */
  onContactListMgr_whiteListUpdated: event<[Told]>(),
  /** A list has changed. The event also answers `getContactList`. */
  onContactListMgr_contactListUpdated: event<[Told]>(),
  /** Answers `getContactLists`. */
  onContactListMgr_contactListsUpdated: event<[{ contactList: (Numbers & { name: string })[]; requestId?: string }]>(),
  /** The first change of the white list that the server tells since the start. The host may know the list already. */
  onContactListMgr_whiteListCreated: event<[Told]>(),
  /** The first change of a list that the server tells since the start. The host may know the list already. */
  onContactListMgr_contactListCreated: event<[Told]>(),
  /** The server has accepted a change. What has become of the list follows with an event of its own. */
  onContactListMgr_operationSuccess: event<[{ operation: 'setContactList' | 'removeContactList' }]>(),
  onContactListMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** The host's and the server's name for the white list, which has operations and events of its own. */
const WHITELIST = 'WhiteList';
const WHITECONTACTLIST = 'private';

const kindOf = (name: string) => (name === WHITECONTACTLIST ? 'whiteList' : 'contactList');
const hostNameOf = (name: string) => (name === WHITECONTACTLIST ? WHITELIST : name);

/** The user's named lists of phone numbers, which the server keeps. */
export class CContactListManager extends CManager<typeof EVENTS> {
  /** The lists that the server has told of and not removed since, by its names. */
  readonly myContactLists = keyedRecord<true>();

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'contactListManager', EVENTS);
  }

  protected start(): void {
    this.followConnection(() => this.reportReady(true), undefined, { report: 'event' });
    const hear = <K extends `onContactList${string}` & keyof JebEvents>(
      event: K,
      step: (...args: JebEvents[K]) => void,
    ) => this.hear(this.library.jebEvents, event, step, { report: 'log' });
    hear('onContactListCreated', (list) => this.#treatEventModifyAndCreated(list));
    hear('onContactListModified', (list) => this.#treatEventModifyAndCreated(list));
    hear('onContactListRemoved', ({ loginName, contactListName }) => {
      if (!this.#isOwn(loginName)) return;
      delete this.myContactLists[contactListName];
      this.announce(`onContactListMgr_${kindOf(contactListName)}Deleted`, [{ name: hostNameOf(contactListName) }]);
    });
  }

  protected override forgetUser(): void {
    clear(this.myContactLists);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true })
  setWhiteList(jsonObj: Partial<Numbers> | undefined, requestId?: string): void {
    const phoneNumbers = jsonObj?.phoneNumbers;
    if (!phoneNumbers?.length) {
      const comment = "setContactList() : JSON object doesn't contain contactList key.";
      this.refuse('MISSING_CONTACTLISTNUMBERS_IN_CONTACTLIST', comment);
    }
    this.setContactList({ contactListName: WHITECONTACTLIST, phoneNumbers }, requestId);
  }

  /** Creates the list, or replaces its numbers. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  setContactList(jsonObj: Partial<Numbers & Named> | undefined, _requestId?: string): void {
    const { contactListName, phoneNumbers } = jsonObj ?? {};
    if (!contactListName) this.refuse('MISSING_CONTACTLISTNAME_IN_CONTACTLIST');
    if (!phoneNumbers?.length) {
      const comment = "setContactList() : JSON object doesn't contain phoneNumbers keys.";
      this.refuse('MISSING_PHONENUMBERS_IN_CONTACTLIST', comment);
    }
    const answered = this.#answered('onSetContactListResponse', () => this.#succeed('setContactList'));
    this.library.zukProtocol.setContactList(contactListName, phoneNumbers, answered);
  }

  @operation({ names: ['requestId'], called: true })
  getWhiteList(requestId?: string): void {
    this.getContactList({ contactListName: WHITECONTACTLIST }, requestId);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true })
  getContactList(jsonObj: Partial<Named> | undefined, requestId?: string): void {
    const contactListName = jsonObj?.contactListName;
    if (!contactListName) {
      const comment = "getContactList() : JSON object doesn't contain contactList name.";
      this.refuse('MISSING_CONTACTLISTNAME_IN_CONTACTLIST', comment);
    }
    if (contactListName === WHITELIST) logger.info(this.logCategory, 'getWhiteList should be used for the white list');
    const answered = this.#answered('onGetContactListResponse', (lists: ContactLists) => {
      const [name, phoneNumbers = []] = [...lists].at(-1) ?? [];
      const list = { phoneNumbers, name: name && hostNameOf(name), requestId };
      this.announce(`onContactListMgr_${kindOf(contactListName)}Updated`, [list]);
    });
    this.library.zukProtocol.getContactList(contactListName, answered);
  }

  /** Asks for all lists. In the answer the white list has the server's name, "private". */
  @operation({ names: ['requestId'], called: true })
  getContactLists(requestId?: string): void {
    const answered = this.#answered('onGetContactListResponse', (lists: ContactLists) => {
      const contactList = Array.from(lists, ([name, phoneNumbers]) => ({ name, phoneNumbers }));
      this.announce('onContactListMgr_contactListsUpdated', [{ contactList, requestId }]);
    });
    this.library.zukProtocol.getContactLists(answered);
  }

  @operation({ names: ['requestId'], called: true })
  removeWhiteList(requestId?: string): void {
    this.removeContactList({ contactListName: WHITECONTACTLIST }, requestId);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true })
  removeContactList({ contactListName }: Named, _requestId?: string): void {
    const answered = this.#answered('onRemoveContactListContactListResponse', () => this.#succeed('removeContactList'));
    this.library.zukProtocol.removeContactList(contactListName, answered);
  }

  /** Makes the callback for the running operation's request. `answer` names the service's answer in an error record. */
  #answered<T = string>(answer: string, step: (value: T) => void): AnsweredErrorFirst<T> {
    const comment = `${runningOperation()?.name} callback : error on ${answer}`;
    return this.answered({ service: 'ZUKContactList', comment }, step);
  }

  #succeed(operation: 'setContactList' | 'removeContactList'): void {
    this.announce('onContactListMgr_operationSuccess', [{ operation }]);
  }

  /** Tells the host of a list as new when the server hasn't told of it before, whichever event the server has sent. */
  #treatEventModifyAndCreated({ loginName, contactListName, phoneNumbers }: PushedContactList): void {
    if (!this.#isOwn(loginName)) return;
    const change = this.myContactLists[contactListName] ? 'Updated' : 'Created';
    this.myContactLists[contactListName] = true;
    const list = { phoneNumbers, name: hostNameOf(contactListName) };
    this.announce(`onContactListMgr_${kindOf(contactListName)}${change}`, [list]);
  }

  #isOwn(loginName: string): boolean {
    return loginName === this.root.participantManager.localParticipant.participant?.login;
  }
}
