import { logger } from '../../../infrastructure/logging';
import type { DeferredMessage, MessageCounts } from '../../../infrastructure/model/deferredMessages';
import { operation } from '../../../infrastructure/operation';
import { hear } from '../../../infrastructure/server';
import { CQADError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';

const EVENTS = {
  new: 'onComMg_offlineImAdded',
  old: 'onComMg_offlineImUpdated',
  deleted: 'onComMg_offlineImDeleted',
} as const;

/** Messages that have waited for the user. */
export class OfflineMessages extends ManagerPart<CCommunicationManager> {
  /** The numbers of messages that the host has been told since the connection began. */
  #told: { readonly nbNewOfflineIMs: number; readonly nbOldOfflineIMs: number } | undefined;

  override start(): void {
    const { manager } = this;
    const { server, messages } = manager.library;
    // A connection begins.
    hear(this, server, { Initialize: () => this.forgetUser() });
    manager.hear(messages, 'onUpdateCount', (counts) => this.#count(counts));
    manager.hear(messages, 'onAddMessage', (message) => this.#take(message));
  }

  override forgetUser(): void {
    this.#told = undefined;
  }

  /** The history manager keeps these messages, and deletes them at the server, too. */
  @operation({ names: ['idIM', 'requestId'], called: true, logged: true })
  deleteOfflineIm(idIM: string, requestId?: string): void {
    this.manager.root.startedManager('historyManager')?.deleteOfflineIm(idIM, requestId);
  }

  /** Marks one message as read, or "all". */
  @operation({ names: ['idIM', 'requestId'], called: true, logged: true })
  setOfflineImRead(idIM: string, requestId?: string): void {
    this.manager.root.startedManager('historyManager')?.setOfflineImRead(idIM, requestId);
  }

  #count({ new: nbNewOfflineIMs, old: nbOldOfflineIMs }: MessageCounts): void {
    if (this.#told?.nbNewOfflineIMs === nbNewOfflineIMs && this.#told.nbOldOfflineIMs === nbOldOfflineIMs) return;
    const { manager } = this;
    this.#told = { nbNewOfflineIMs, nbOldOfflineIMs };
    manager.announce('onComMg_offlineImCount', [{ nbOfflineIMs: nbNewOfflineIMs, ...this.#told }]);
    // The server sends them when it is asked, also while he is signed in but shows himself as offline.
    const { messages } = manager.library;
    const number = nbNewOfflineIMs + nbOldOfflineIMs;
    if (number > messages.messages.filter(Boolean).length) messages.getMore(number);
  }

  /** A message has come, or its state has changed. */
  #take(told: DeferredMessage): void {
    const { manager } = this;
    const { id, type, callid = '', from, fromAlias: displayName, message, state = '' } = told;
    if (type !== 'im') {
      logger.info(this.logCategory, `${id} has waited for the user, and is no message but of type ${type}`);
      return;
    }
    if (!callid) {
      const comment = 'Inconsistent offline IM in QAD event onAddMessage: No callid !!!';
      manager.report(CQADError.getNewInstance(undefined, told), { comment });
      return;
    }
    if (!Object.hasOwn(EVENTS, state)) return;
    const event = EVENTS[state as keyof typeof EVENTS];
    const history = manager.root.startedManager('historyManager');
    if (state === 'deleted') history?.deleteOfflineHistoryItem(id);
    else history?.storeOfflineImAsHistoryItem(id);
    const senderParticipant = manager.root.participantManager.serializeParticipant(manager.getUserCompleteInfo(from));
    const time = told.time ? new Date(Number(told.time) * 1000) : undefined;
    const texts = { id, callid: withoutSuffix(callid), senderParticipant, displayName, message };
    manager.announce(event, [{ imDatas: { ...texts, time, msSinceFirstOf1970: time?.getTime() } }]);
  }
}

/** Behind a dot the server may say more than the call id. */
function withoutSuffix(callid: string): string {
  const dot = callid.indexOf('.');
  return dot > 0 ? callid.slice(0, dot) : callid;
}
