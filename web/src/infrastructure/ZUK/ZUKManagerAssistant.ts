import { list, text, textOf, within, type XmlReader } from '../formats/xmlReader';
import type { XmlContent } from '../formats/xmlWriter';
import { type AnsweredErrorFirst, errorFirst } from '../outcome';
import { type NotificationContext, readNotificationContext } from '../records/managerAssistant';
import { type ActionOptions, SoapClient } from './soapClient';
import { XAB } from './XAB';

/** The managers, then the assistants. Elements that are all empty name nobody. */
const readLogins: XmlReader<string[]> = (scope) =>
  ['manager', 'assistant'].flatMap((role) => {
    const logins = list(role, textOf)(scope);
    return logins.some(Boolean) ? logins : [];
  });

/** Managers whose calls are filtered by assistants. */
export class ZUKManagerAssistant extends SoapClient {
  constructor() {
    super({
      name: 'ZukManagerAssistant',
      namespace: '/ruv/ns/2009/10/05/zuk/managerAssistantServiceSchema',
      errorTexts: ['cause'],
    });
  }

  getManagers(assistant: string, callback?: AnsweredErrorFirst<string[]>): void {
    XAB.log(`getManagers of user ${assistant}`);
    this.#ask('getManagers', { assistant }, readLogins, callback);
  }

  getAssistants(manager: string, callback?: AnsweredErrorFirst<string[]>): void {
    this.#ask('getAssistants', { manager }, readLogins, callback);
  }

  /** The filtered calls that assistants see for the manager. */
  getNotificationContexts(manager: string, callback?: AnsweredErrorFirst<NotificationContext[]>): void {
    this.#ask('getNotificationContexts', { manager }, list('context', readNotificationContext), callback);
  }

  /** `manager` may be the login of an assistant, too. */
  getFilteringLevel(manager: string, callback?: AnsweredErrorFirst<string>): void {
    this.#ask('getFilteringLevel', { manager }, text('filteringLevel'), callback);
  }

  setFilteringLevel(
    manager: string,
    assistant: string,
    filteringLevel: string,
    callback?: AnsweredErrorFirst<string>,
  ): void {
    const options = { changes: `calls of ${manager} to ${assistant}` };
    this.#ask('setFilteringLevel', { manager, assistant, filteringLevel }, text('resultCode'), callback, options);
  }

  #ask<T>(
    action: string,
    content: XmlContent,
    read: XmlReader<T>,
    callback?: AnsweredErrorFirst<T>,
    options?: ActionOptions,
  ): void {
    this.call(action, content, within(`${action}Response`, read), errorFirst(callback), options);
  }
}
