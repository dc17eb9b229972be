import { freshTime } from '../../infrastructure/ids';
import type { MessageInfo, PushedMessage } from '../../infrastructure/jebEvents';
import { logger } from '../../infrastructure/logging';
import { continued, guard, operation } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import type { VoiceMessage } from '../../infrastructure/ZUK/ZUKMessaging';
import { changedParty } from '../changedParty';
import { ManagerPart } from '../managerParts';
import { askCanonical } from '../numbers';
import type { CParticipant, ParticipantInfo, ParticipantJson } from '../participantManager';
import type { CMessagingManager } from '.';

/** What the server tells of a message, in a list or when it changes. */
type MessageData = Omit<PushedMessage, 'forwardable' | 'replyAllowed'>;

/** A voice message as the host sees it. */
export interface VoiceMessageJson extends Omit<MessageData, 'msgId'> {
  id: string;
  /** The sender's nickname. */
  name?: string;
  /** `isCanonical` tells whether the sender's number has a canonical form. Only messages of a loaded list have it. */
  sender?: ParticipantJson & { isCanonical?: boolean };
  /** When it came. Not a number when its date can't be read. */
  msSinceFirstOf1970: number;
}

interface KeysChange {
  readonly participant: ParticipantInfo;
  readonly requestId?: string;
}

export const LIST_REQUEST = { service: 'ZUKMessaging', operation: 'getAllVoiceMsg' };
const ANONYMOUS = 'anonymous';

/** Keeps the list of the user's voice messages, and tells the host what becomes of each. */
export class VoiceMessages extends ManagerPart<CMessagingManager> {
  /** By message id: when the server last told of the message, but for lists. A list that was asked for earlier knows less. */
  readonly #pushed = new Map<string, number>();
  /** When the newest list was asked for that the known messages have been compared with. */
  #latest = 0;
  /** How many new messages the server has told of by itself, and when. */
  #counted = { newVoice: 0, since: 0 };
  /** The messages that the host doesn't hear of before it is known who has sent them. */
  readonly #waiting = new Map<string, VoiceMessageJson>();

  override start(): void {
    const { manager } = this;
    const { jebEvents } = manager.library;
    manager.hear(jebEvents, 'onEventSummaryUpdated', (_missedCalls, newVoice) => this.#takeCount(newVoice));
    manager.hear(jebEvents, 'jebEvents_onMessageAdded', ({ messageInfo }) => this.#takePushed(messageInfo));
    manager.hear(jebEvents, 'jebEvents_onMessageUpdated', ({ messageInfo }) => this.#takePushed(messageInfo));
    manager.hear(jebEvents, 'jebEvents_onMessageDeleted', ({ messageInfo: { messageId } }) => {
      if (messageId) this.takeDeletion(messageId);
    });
    manager.hear(manager.root.participantManager, 'onParticipantMgr_participantKeysChanged', (change) =>
      this.#replaceSender(change),
    );
  }

  override forgetUser(): void {
    this.#waiting.clear();
    this.#pushed.clear();
    this.#counted = { newVoice: 0, since: 0 };
  }

  // The whole list

  /** Loads all messages anew, and tells the host what is different from what it knows. */
  @operation({ names: ['requestId'], called: true, makesRequestId: true })
  refreshVoiceMessages(requestId = ''): void {
    const { manager } = this;
    const { systemInformation } = manager;
    if (!systemInformation) throw new Error('Nothing is known of the voicemail before the first connection');
    if (!systemInformation.capabilities.loadMessages) {
      const comment = 'refreshVoiceMessages() unusable for this voice mail type!';
      manager.refuse('REFRESHVOICEMESS_UNUSABLE_FEATURE_FOR_THIS_VOICE_MAIL_TYPE', comment);
    }
    const asked = freshTime();
    const answered = (error?: ServiceError, items: VoiceMessage[] = [], totalVoice?: string, newVoice?: string) => {
      const isCounted = newVoice !== undefined && this.#counted.since > asked;
      const counters = { requestId, totalVoice, newVoice: isCounted ? String(this.#counted.newVoice) : newVoice };
      const isLoading = manager.isLoading(requestId);
      if (isLoading) manager.takeLoading(counters, error);
      else if (error) {
        manager.reportService(error, LIST_REQUEST);
        return;
      }
      const complete = () =>
        manager.announce(isLoading ? 'onMessagingMgr_loadComplete' : 'onMessagingMgr_refreshComplete', [counters]);
      const messages = error ? [] : this.#decode(items);
      if (!messages.length) {
        // An empty list means that all messages have gone only if both counts are 0. After the connection's own list that is news
        // only where the server doesn't tell of each message that goes.
        const isNews = isLoading || !manager.tellsOfEachMessage;
        if (isNews && !error && totalVoice === '0' && newVoice === '0') this.#compare([], asked, requestId);
        complete();
        return;
      }
      this.#numberSenders(messages, () => {
        this.#compare(messages, asked, requestId);
        complete();
      });
    };
    manager.library.zukProtocol.getAllVoiceMsg(continued(this, answered));
  }

  #decode(items: readonly VoiceMessage[]): VoiceMessageJson[] {
    return items.flatMap((item) => this.#decodeInfoMessage({ ...item, msgId: item.id }) ?? []);
  }

  /** Adds the canonical form of each sender's number, and goes on once all have answered. */
  #numberSenders(messages: readonly VoiceMessageJson[], done: () => void): void {
    let left = messages.length;
    for (const { sender, from } of messages) {
      const take = (canonicalNumber?: string) => {
        if (sender) Object.assign(sender, { isCanonical: !!canonicalNumber }, canonicalNumber && { canonicalNumber });
        left--;
        if (!left) done();
      };
      if (sender?.canonicalNumber) take(sender.canonicalNumber);
      else askCanonical(this.manager, from, true, take);
    }
  }

  /** Brings the known messages in line with an answer. What the server has told since the question stays as it is. */
  #compare(messages: readonly VoiceMessageJson[], asked: number, requestId: string): void {
    if (asked < this.#latest) return;
    this.#latest = asked;
    const isOutdated = (id: string) => (this.#pushed.get(id) ?? 0) > asked;
    for (const message of messages) if (!isOutdated(message.id)) this.sendUpdateMessageEvent(message, requestId);
    const ids = new Set(messages.map(({ id }) => id));
    for (const id of [...this.manager.voiceMessages.keys()]) {
      if (!ids.has(id) && !isOutdated(id)) this.sendDeleteMessageEvent(id, requestId);
    }
  }

  // One message

  /** Tells of a message that is new, or that has been read or marked as unread. */
  @operation('message', 'requestId')
  sendUpdateMessageEvent(message: VoiceMessageJson | undefined, requestId?: string): void {
    if (!message?.id) {
      logger.debug(this.logCategory, 'A message without id is left out');
      return;
    }
    this.#waiting.delete(message.id);
    const { voiceMessages } = this.manager;
    const known = voiceMessages.get(message.id);
    if (!known) {
      this.sendAddMessageEvent(message, requestId);
      return;
    }
    voiceMessages.set(message.id, message);
    if (known.unRead === message.unRead) return;
    this.manager.reply('onMessagingMgr_updateMessage', message);
  }

  @operation('message', 'requestId')
  sendAddMessageEvent(message: VoiceMessageJson, _requestId?: string): void {
    const { voiceMessages } = this.manager;
    if (voiceMessages.has(message.id)) {
      logger.debug(this.logCategory, `The message ${message.id} is known already`);
      return;
    }
    voiceMessages.set(message.id, message);
    this.manager.reply('onMessagingMgr_newMessage', message);
  }

  /** The host hears of the deletion even where it doesn't know the message. */
  @operation('messageId', 'requestId')
  sendDeleteMessageEvent(messageId: string, _requestId?: string): void {
    this.#waiting.delete(messageId);
    this.manager.voiceMessages.delete(messageId);
    this.manager.reply('onMessagingMgr_deleteMessage', { messageId });
  }

  /** A message has been deleted: a list that was asked for earlier may still name it. */
  takeDeletion(messageId: string, requestId?: string): void {
    this.#pushed.set(messageId, freshTime());
    this.sendDeleteMessageEvent(messageId, requestId);
  }

  // What the server tells by itself

  #takeCount(newVoice: number): void {
    if (newVoice < 0) return;
    const { manager } = this;
    this.#counted = { newVoice, since: freshTime() };
    manager.announce('onMessagingMgr_messagesNumber', [{ newVoice }]);
    const { loadMessages, notification } = manager.systemInformation?.capabilities ?? {};
    if (!loadMessages || notification) return;
    this.refreshVoiceMessages(`QOR_MDW_eventHandler_jebEvents_onEventSummaryUpdated_${freshTime()}`);
  }

  #takePushed({ message: pushed }: MessageInfo): void {
    const message = this.#decodeInfoMessage(pushed);
    if (!message) return;
    this.#pushed.set(message.id, freshTime());
    const { type, login, userid, phoneNumber } = message.sender ?? {};
    // A login alone tells the host nothing.
    if (type === 'PENDING' && login && !userid && !phoneNumber) this.#waitForSender(message);
    else this.sendUpdateMessageEvent(message);
  }

  #waitForSender(message: VoiceMessageJson): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    this.#waiting.set(message.id, message);
    const take = (found?: CParticipant) => {
      if (this.#waiting.get(message.id) !== message) return;
      const sender = found ? participantManager.serializeParticipant(found) : message.sender;
      this.sendUpdateMessageEvent({ ...message, sender });
    };
    const answered = manager.handler('waitForSender', take, { report: 'event' });
    participantManager.getParticipant({ userid: message.from }, undefined, answered);
  }

  // Senders

  readonly #decodeInfoMessage = guard(
    this,
    'decodeInfoMessage',
    ({ msgId: id, type, from, date, ...rest }: MessageData): VoiceMessageJson | undefined => {
      if (type && type !== 'VOICE') return undefined;
      const { length, callable, unRead, priority } = rest;
      const sender = this.#senderOf(from);
      return {
        name: sender?.nickname || undefined,
        sender: this.manager.root.participantManager.serializeParticipant(sender ?? unknownSender(from)),
        msSinceFirstOf1970: date ? Date.parse(date) : Date.now(),
        length,
        callable,
        unRead,
        date,
        id,
        type,
        from,
        priority,
      };
    },
    { names: ['message'], report: 'event' },
  );

  #senderOf(from: string): CParticipant | undefined {
    const { participantManager } = this.manager.root;
    const text = from || ANONYMOUS;
    if (text === ANONYMOUS || text.includes('@') || participantManager.isPhoneNumber(text)) {
      return participantManager.party(text);
    }
    const reason = " Participant not found for message because 'from' data is inconsistent: ";
    logger.warn(this.logCategory, reason + text);
    return undefined;
  }

  /** Somebody has another number or user id now. For the host his messages are new ones. */
  #replaceSender({ participant, requestId }: KeysChange): void {
    const change = changedParty(this.manager, participant);
    if (!change) return;
    const isHis = ({ sender }: VoiceMessageJson) => change.isMeant(sender);
    for (const message of [...this.manager.voiceMessages.values()].filter(isHis)) {
      this.sendDeleteMessageEvent(message.id, requestId);
      const sender = this.manager.root.participantManager.serializeParticipant(change.party);
      this.sendAddMessageEvent({ ...message, sender }, requestId);
    }
  }
}

function unknownSender(phoneNumber: string): ParticipantInfo {
  const nothing = { userid: '', login: '', imgSrc: '', firstName: '', lastName: '', email: '', nickname: '' };
  return { phoneNumber, ...nothing };
}
