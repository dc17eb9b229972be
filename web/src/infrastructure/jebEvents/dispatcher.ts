import type { XmlDocument } from '../../platform';
import { isRecord } from '../data';
import { CEventDispatcher } from '../events';
import { logger } from '../logging';
import { guard, operation } from '../operation';
import type { CQORServer } from '../server';
import { asWritten, onlyChild, textOf } from '../xmlReader';
import { communicationLog, communicationLogJson } from './communicationLog';
import { EVENTS, type JebEvents } from './events';
import type { Announcement, Family, JsonFamily, WebServices } from './family';
import { groupsJson, supervisedUpdatedJson, supervision } from './groups';
import { managerAssistant } from './managerAssistant';
import { parsePayload } from './payload';
import { routingManagement, routingManagementJson } from './routing';
import { contactList, eventSummary, framework, messaging, telephony } from './user';

/** By the element that carries one event, in the order in which a payload's events are announced. */
const FAMILIES: Readonly<Record<string, Family>> = {
  framework,
  telephony,
  communicationLog,
  messaging,
  eventSummary,
  routingManagement,
  supervision,
  managerAssistant,
  contactList,
};

const JSON_EVENTS: JsonFamily = { ...communicationLogJson, ...routingManagementJson, ...groupsJson };

/** What the log calls them when they can't be read. */
const UNREAD: Readonly<Record<string, string>> = {
  OnComRecordCreated: 'creation Com Log',
  OnComRecordModified: 'creation Com Log',
  OnRoutingStateChanged: 'Routing state changed',
  OnRoutingProfilesChanged: 'Routing profiles changed',
};

/** Servers of this version on push what happens to voice messages. */
const PUSHES_MESSAGES = 8;

/** Reads what the server pushes of its web services, inside the pipe message `JebEvent`, into typed events. */
export class CJebEventsDispatcher extends CEventDispatcher<JebEvents> {
  readonly #server: CQORServer;
  readonly #library: { readonly zukProtocol?: WebServices };
  /** The families whose XML events are announced. */
  readonly #enabled = new Set<string>();

  constructor(server: CQORServer, library: { readonly zukProtocol?: WebServices }) {
    super(EVENTS);
    this.#server = server;
    this.#library = library;
    server.subscribe(this, 'JebEvent', (_callid, data) => {
      this.#take(data);
      return true;
    });
  }

  get logCategory(): string {
    return logger.Category.jebEvents;
  }

  @operation()
  subscribeToEvents(family: string): void {
    if (this.#enabled.has(family)) return;
    this.#enabled.add(family);
    logger.info(this.logCategory, `Adding susbscriber for events : ${family}`);
  }

  @operation()
  isAvailableMessagingJebEvent(): boolean {
    const { jeb_version: version } = this.#server.settings;
    if (version !== undefined) this.#debug(`server.settings.jeb_version : ${version}`);
    const isAvailable = Number.parseFloat(version ?? '') >= PUSHES_MESSAGES;
    this.#debug(`isAvailableMesssagingJebEvent : ${isAvailable}`);
    return isAvailable;
  }

  treatOnSupervisedUpdatedJSONEvent(event: unknown): void {
    this.#debug('Reception of event onSupervisedUpdated');
    this.#announce('treatOnSupervisedUpdatedJSONEvent', () => supervisedUpdatedJson(event));
  }

  #take(text: string): void {
    const services = this.#library.zukProtocol;
    const payload = parsePayload(text, services);
    if (!payload) return;
    if ('xml' in payload) this.#takeXml(payload.xml, services);
    else if (isRecord(payload.json)) this.#takeJson(payload.json, services);
  }

  #takeXml(document: XmlDocument, services: WebServices | undefined): void {
    for (const [name, family] of Object.entries(FAMILIES)) {
      if (!this.#enabled.has(name)) continue;
      for (const element of asWritten.find(name, document)) {
        const event = onlyChild(element);
        const decode = event && Object.hasOwn(family, event.localName) ? family[event.localName] : undefined;
        if (!event || !decode) continue;
        this.#logReception(event.localName, asWritten.optional('requestId', textOf)(event));
        this.#announce(name, () => decode(event, services));
      }
    }
  }

  /** Events in JSON don't wait until their family is enabled. */
  #takeJson(event: Record<string, unknown>, services: WebServices | undefined): void {
    const name = String(event['eventName']);
    const decode = Object.hasOwn(JSON_EVENTS, name) ? JSON_EVENTS[name] : undefined;
    if (!decode) return;
    this.#debug(`Reception of event ${name} in JSON format !`);
    if (event['requestId'] !== undefined) this.#logReception(name, event['requestId']);
    const succeeded = this.#announce(`treat${name}JSONEvent`, () => decode(event, services));
    if (succeeded || !UNREAD[name]) return;
    logger.warn(this.logCategory, `Reception of event ${name} but ${UNREAD[name]} from JSON failed !`);
  }

  /** False when the event can't be read. */
  #announce(decoder: string, decode: () => Announcement[]): boolean {
    const text = `!!! CATCH Error : JebEvents::${decoder}() : Exception thrown : `;
    const announcements: Announcement[] | undefined = guard(this, decoder, decode, { text })();
    for (const [event, ...args] of announcements ?? []) this.dispatch(event, args);
    return announcements !== undefined;
  }

  #logReception(event: string, requestId: unknown): void {
    this.#debug(`Reception of event ${event}${requestId === undefined ? '' : ` requestId ${requestId}`}`);
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }
}
