import { nothing } from '../formats/reader';
import { flag, list, outline, record, text, textOf, within, type XmlReader } from '../formats/xmlReader';
import { el, given, type XmlContent } from '../formats/xmlWriter';
import { guard, operation } from '../operation';
import { type AnsweredErrorFirst, errorFirst, type Finished, type ServiceError } from '../outcome';
import type { Hub } from './hub';
import { type Page, PageCache } from './pageCache';
import { SOAPProxy, type SOAPRequest } from './SOAPProxy';
import { SoapClient } from './soapClient';
import { XAB } from './XAB';

declare module './hub' {
  interface Topics {
    /** The page that has been stored. */
    'ZUKMessaging.all_messages_updated': number;
    'ZUKMessaging.error': Notice;
  }
}

export type VoiceMessage = ReturnType<typeof readMessage>;
export type MediaSession = ReturnType<typeof readSession>;
/** The session of a new record, with the addresses to hear it at. */
type DraftSession = ReturnType<typeof readDraft>;
export type MessagingCapabilities = ReturnType<typeof readCapabilities>;

/** The counters are the server's texts. */
type MailboxAnswered = (
  error?: ServiceError,
  totalVoice?: string,
  newVoice?: string,
  totalFax?: string,
  newFax?: string,
  totalEmail?: string,
  newEmail?: string,
) => void;
type VoiceMessagesAnswered = (
  error?: ServiceError,
  messages?: VoiceMessage[],
  totalVoice?: string,
  newVoice?: string,
) => void;

const flags = <N extends string>(...names: N[]) =>
  record<Record<N, boolean>>(
    Object.fromEntries(names.map((name) => [name, flag(name)])) as Record<N, XmlReader<boolean>>,
  );

const readMessage = record({
  id: text('msgId'),
  type: text('type'),
  name: text('name'),
  /** A phone number, a login or a user id. */
  from: text('from'),
  date: text('date'),
  length: text('length'),
  priority: text('priority'),
  callable: flag('callable'),
  unRead: flag('unRead'),
});
const readMessages = list('messages', readMessage);

const SESSION = {
  position: text('position'),
  mediaSessionState: text('mediaSessionState'),
  availableCommands: within(
    'availableCommands',
    flags(
      'dialInvocable',
      'playInvocable',
      'stopInvocable',
      'pauseInvocable',
      'recordInvocable',
      'forwardInvocable',
      'appendInvocable',
      'sendInvocable',
      'cancelInvocable',
      'callbackInvocable',
      'abortInvocable',
      'hangupInvocable',
      'getDraftUrlInvocable',
    ),
  ),
};
const readUrls = list('urls', textOf);
const readSession = record(SESSION);
const readDraft = record({ ...SESSION, urls: readUrls });

const readCapabilities = flags(
  'play',
  'playOffsetAbsolute',
  'pause',
  'record',
  'recordInterruptible',
  'hangup',
  'forward',
  'append',
  'list',
  'delete',
  'get',
  'update',
  'getDraft',
  'nonBlockingDial',
  'dialInterruptible',
  'callBack',
  'nonBlockingCallBack',
  'callBackInterruptible',
  'nomadic',
  'events',
  'sendByMailboxNumber',
  'sendByVpimAddress',
  'sendByEmail',
  'msgVoice',
  'msgFax',
  'msgEmail',
  'msgNotifications',
  'mailboxInformation',
);

const readCounters = record({
  totalVoice: text('totalVoice'),
  newVoice: text('newVoice'),
  totalFax: text('totalFax'),
  newFax: text('newFax'),
  totalEmail: text('totalEmail'),
  newEmail: text('newEmail'),
});

/** Milliseconds from a deletion to the fetch of the page that it changed. */
const DELETION_DELAY = 1000;

/** The user's voice mailbox: lists, plays, records and deletes messages. */
export class ZUKMessaging extends SoapClient {
  readonly E_MSG_UP = 'ZUKMessaging.all_messages_updated';
  readonly E_MSG_ERROR = 'ZUKMessaging.error';
  readonly #pages = new PageCache<VoiceMessage>();

  constructor() {
    super({
      name: 'ZukMessaging',
      namespace: '/ruv/ns/2009/10/01/zuk/messagingServiceSchema',
      loginName: true,
      // Sent twice, these would call the user's phone again, or change messages that have come meanwhile.
      once: ['play', 'record', 'updateMessages', 'deleteAllMessages'],
      changes: { play: 'playback', record: 'playback', pause: 'playback', stop: 'playback', hangup: 'playback' },
    });
  }

  addEvents(hub: Hub): void {
    hub.add(this.E_MSG_UP);
    hub.add(this.E_MSG_ERROR);
  }

  forgetUser(): void {
    this.#pages.forget();
  }

  // The list, page by page

  setPagesSize(size: number): void {
    this.#pages.size = size;
  }

  getPagesSize(): number {
    return this.#pages.size;
  }

  /** Gives what is held of the page, and fetches it when that is missing, old or to be refreshed. */
  getMessages(page: number, forceRefresh?: boolean): Page<VoiceMessage> {
    XAB.log(`ZUKMessaging::getMessages of page ${page}`);
    const { found, needed, time } = this.#pages.lookUp(page, forceRefresh);
    if (needed) this.#fetch(page);
    else {
      const state = `last_up_date : ${time}, is_up_to_date : ${found.uptodate}`;
      XAB.log(`ZUKMessaging::genericGetMsg do not synchronize the messages. ${state}`);
    }
    return found;
  }

  /** The next look at the page fetches it. */
  clearHistory(page: number): void {
    this.#pages.outdate(page);
  }

  clearAllCache(): void {
    XAB.log('ZUKMessaging::clearAllCache');
    this.#pages.clear();
  }

  /** Fetches the page that held a deleted message, once the server has had time to close the gap. */
  onDeleteCb(id?: string): void {
    const place = this.#pages.find(id);
    if (place && this.core)
      setTimeout(
        this.core.user.whileCurrent(() => this.#fetch(place.page)),
        DELETION_DELAY,
      );
  }

  #fetch(page: number): void {
    const { size } = this.#pages;
    const store = this.#pages.expect(page);
    const hub = this.core?.getHub();
    this.call('getMessages', { index: String(page * size), nbItems: size }, readMessages, (outcome, status, detail) => {
      if (outcome.ok) {
        store(outcome.value);
        hub?.send(this.E_MSG_UP, page);
      } else if (status === SOAPProxy.FAILURE) {
        hub?.send(this.E_MSG_ERROR, { code: 'SERVER_FAILURE', comment: String(detail) });
      } else hub?.send(this.E_MSG_ERROR, { code: status, comment: outcome.error.comment });
    });
  }

  // The mailbox as a whole

  loadMessage(filters: readonly string[], cb?: MailboxAnswered): void {
    XAB.log(`loadMessage of user ${this.core?.getUser()}`);
    const content = filters.map((filter) => el('filters', filter));
    this.call('loadMessages', content, readCounters, (outcome) => {
      if (!outcome.ok) {
        cb?.(outcome.error);
        return;
      }
      const { totalVoice, newVoice, totalFax, newFax, totalEmail, newEmail } = outcome.value;
      cb?.(undefined, totalVoice, newVoice, totalFax, newFax, totalEmail, newEmail);
    });
  }

  /** Counts the voice messages and then asks for all of them at once. */
  getAllVoiceMsg(cb?: VoiceMessagesAnswered): void {
    this.loadMessage(['VOICE'], (error, totalVoice, newVoice) => {
      const user = this.core?.getUser();
      XAB.log(`onLoadMessageResult VOICE of user ${user}: nbTotalVoice=${totalVoice}, nbNewVoice=${newVoice}`);
      if (error) {
        cb?.(error);
        return;
      }
      if (!(Number(totalVoice) > 0)) {
        cb?.(undefined, [], totalVoice, newVoice);
        return;
      }
      XAB.log(`ZUK getMessages of user ${user}`);
      this.call(
        'getMessages',
        { nbItems: totalVoice },
        (answer) => {
          XAB.log(() => `onGetAllMsgResult : ${answer && outline(answer)}`);
          return readMessages(answer);
        },
        (outcome) => {
          if (outcome.ok) cb?.(undefined, outcome.value, totalVoice, newVoice);
          else cb?.(outcome.error, [], totalVoice, newVoice);
        },
      );
    });
  }

  /** The callback gets neither an error nor capabilities when the answer can't be read. */
  @operation()
  getMessagingCapabilities(cb?: AnsweredErrorFirst<MessagingCapabilities>): void {
    const read = guard(this, 'unserializeCapabilities', readCapabilities);
    this.call('getCapabilities', undefined, read, errorFirst(cb));
  }

  @operation({ name: 'acknowledgeMessage' })
  acknowledgeAllMessages(requestId: string | undefined, cb?: (requestId?: string, error?: ServiceError) => void): void {
    const all = el('message', { msgId: '*', markAsRead: 'true' });
    this.#change('updateMessages', [all], (error) => cb?.(requestId, error));
  }

  // Single messages. Without its id the caller hears at once that a message can't be found.

  getMessageUrl(id: string, cb?: (id: string, error: ServiceError | undefined, urls: string[]) => void): void {
    this.call('getMessageUrl', { messageId: checked(id) }, readUrls, (outcome) => {
      if (outcome.ok) cb?.(id, undefined, outcome.value);
      else cb?.(id, outcome.error, []);
    });
  }

  deleteMessages(messageIds: readonly string[], cb?: AnsweredErrorFirst<readonly string[]>): void {
    const content = messageIds.map((id, index) => {
      XAB.log(`deleteMessages messageIds[${index}]=${id}`);
      return el('messageIds', checked(id));
    });
    this.#change('deleteMessages', content, (error) => cb?.(error, messageIds));
  }

  deleteAllMessages(cb?: Finished): void {
    this.#change('deleteAllMessages', undefined, cb);
  }

  // The phone on which the user hears and records

  playMsg(id: string, phoneNumber?: string, offset?: string | number, cb?: AnsweredErrorFirst<MediaSession>): void {
    const content = [el('messageId', checked(id)), given('offSet', offset), given('phoneNumber', phoneNumber)];
    this.call('play', content, readSession, errorFirst(cb));
  }

  pauseMsg(cb?: AnsweredErrorFirst<MediaSession>): void {
    this.call('pause', undefined, readSession, errorFirst(cb));
  }

  stopMsg(cb?: AnsweredErrorFirst<MediaSession>): void {
    this.call('stop', undefined, readSession, errorFirst(cb));
  }

  hangupMsg(cb?: AnsweredErrorFirst<MediaSession>): void {
    this.call('hangup', undefined, readSession, errorFirst(cb));
  }

  recordMsg(phoneNumber?: string, cb?: AnsweredErrorFirst<MediaSession>): void {
    this.call('record', [given('phoneNumber', phoneNumber)], readSession, errorFirst(cb));
  }

  getNewRecordedVoiceMsg(cb?: AnsweredErrorFirst<DraftSession>): void {
    this.call('getDraftUrl', undefined, readDraft, errorFirst(cb));
  }

  // Requests for callers that send them themselves

  _getCallbackRequest(id: string): SOAPRequest | undefined {
    return this.request('callback', { messageId: id, blocking: 'true' });
  }

  /** Without an id the request is for all messages that are held. */
  _getDeleteRequest(id?: string): SOAPRequest | undefined {
    const ids = id ? [id] : this.#pages.ids;
    return this.request(
      'deleteMessages',
      ids.map((messageId) => el('messageIds', messageId)),
    );
  }

  #change(action: string, content: XmlContent, cb?: Finished): void {
    this.call(action, content, nothing, errorFirst(cb));
  }
}

function checked(id: string): string {
  if (!id) throw new Error('A message has no id');
  return id;
}
