import type { XmlDocument, XmlElement } from '../../platform';
import { isRecord } from '../data';
import { CEventDispatcher } from '../events';
import { asWritten, onlyChild } from '../formats/xmlReader';
import { logger } from '../logging';
import { guard, operation } from '../operation';
import type { CQORServer } from '../server';
import { communicationLog, communicationLogJson } from './communicationLog';
import { EVENTS, type JebEvents } from './events';
import type { Announcement, Family, JsonFamily, WebServices } from './family';
import { groupsJson, supervisedUpdatedJson, supervision } from './groups';
import { managerAssistant } from './managerAssistant';
import { parsePayload } from './payload';
import { routingManagement, routingManagementJson } from './routing';
import { contactList, eventSummary, framework, messaging, telephony } from './user';

/**
 * The kinds of event, each with the element that carries one, and the log's words for one that can't be read. The events
 * of one payload are announced in this order.
 */
const FAMILIES: readonly (readonly [name: string, place: string, events: Family])[] = [
  ['framework', 'treatFrameworkEvent onFrameworkAccountInfoChanged error', framework],
  ['telephony', 'treatTelephonyEvent()', telephony],
  ['communicationLog', 'treatCommunicationLogEvent()', communicationLog],
  ['messaging', 'treatMessagingEvent()', messaging],
  ['eventSummary', 'treatEventSummaryEvent()', eventSummary],
  ['routingManagement', 'treatRoutingEvent()', routingManagement],
  ['supervision', 'treatSupervisionEvent()', supervision],
  ['managerAssistant', 'treatManagerAssistantEvent()', managerAssistant],
  ['contactList', 'treatContactListEvent()', contactList],
];

const withRequest = (event: XmlElement) => ` requestId ${asWritten.text('requestId')(event)}`;

/** What the log adds to an event's name when it has arrived. */
const ADDED: Readonly<Record<string, (event: XmlElement) => string>> = {
  onEventSummaryUpdated: () => ' ',
  onRoutingStateChanged: withRequest,
  onRoutingManagementFailed: withRequest,
  onClearMANotificationContexts: () => ' requestId',
};

const JSON_EVENTS = new Map<unknown, JsonFamily[string]>(
  Object.entries({ ...communicationLogJson, ...routingManagementJson, ...groupsJson }),
);

/** What the log says is missing when an event can't be read. */
const MISSED = new Map<unknown, string>([
  ['OnComRecordCreated', 'OnComRecordCreated but creation Com Log'],
  ['OnComRecordModified', 'OnComRecordModified but creation Com Log'],
  ['OnRoutingStateChanged', 'OnRoutingStateChanged but Routing state changed'],
  ['OnRoutingProfilesChanged', 'routingProfilesChanged but Routing profiles changed'],
]);

/** What the log says in front of a failure. */
function thrownIn(operation: string): { text: string } {
  return { text: `!!! CATCH Error : JebEvents::${operation}() : Exception thrown : ` };
}

/** The first version of the server that pushes what happens to voice messages. */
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

  @operation(thrownIn('subscribeToEvents'))
  subscribeToEvents(family: string): void {
    if (this.#enabled.has(family)) return;
    this.#enabled.add(family);
    logger.info(this.logCategory, `Adding susbscriber for events : ${family}`);
  }

  @operation(thrownIn('isAvailableMessagingJebEvent'))
  isAvailableMessagingJebEvent(): boolean {
    const { jeb_version: version } = this.#server.settings;
    if (version !== undefined) this.#debug(`server.settings.jeb_version : ${version}`);
    const isAvailable = Number.parseFloat(version ?? '') >= PUSHES_MESSAGES;
    this.#debug(`isAvailableMesssagingJebEvent : ${isAvailable}`);
    return isAvailable;
  }

  @operation(thrownIn('treatOnSupervisedUpdatedJSONEvent'))
  treatOnSupervisedUpdatedJSONEvent(event: unknown): void {
    this.#debug('Reception of event onSupervisedUpdated');
    this.#announce(supervisedUpdatedJson(event));
  }

  #take(text: string): void {
    const services = this.#library.zukProtocol;
    const payload = parsePayload(text, services);
    if (!payload) return;
    if ('xml' in payload) this.#takeXml(payload.xml, services);
    else if (isRecord(payload.json)) this.#takeJson(payload.json, services);
  }

  #takeXml(document: XmlDocument, services: WebServices | undefined): void {
    for (const [name, place, family] of FAMILIES) {
      if (!this.#enabled.has(name)) continue;
      for (const element of asWritten.find(name, document)) {
        const event = onlyChild(element);
        // The lists inside an event have the family's name too: the log shows each.
        if (family === contactList) this.#debug(`===============${event?.localName ?? ''}`);
        const decode = event && Object.hasOwn(family, event.localName) ? family[event.localName] : undefined;
        if (!event || !decode) continue;
        const read = () => {
          this.#debug(`Reception of event ${event.localName}${ADDED[event.localName]?.(event) ?? ''}`);
          return decode(event, services);
        };
        this.#announce(guard(this, name, read, { text: `!!! CATCH Error : jebEvents::${place} : ` })());
      }
    }
  }

  /** Events in JSON don't wait until their family is enabled. */
  #takeJson(event: Record<string, unknown>, services: WebServices | undefined): void {
    const { eventName } = event;
    const decode = JSON_EVENTS.get(eventName);
    if (!decode) return;
    this.#debug(`Reception of event ${eventName} in JSON format !`);
    // A changed record is read like a new one.
    const decoder = `treat${eventName === 'OnComRecordModified' ? 'OnComRecordCreated' : eventName}JSONEvent`;
    const missed = MISSED.get(eventName);
    const succeeded = this.#announce(guard(this, decoder, () => decode(event, services), thrownIn(decoder))());
    if (!succeeded && missed) logger.warn(this.logCategory, `Reception of event ${missed} from JSON failed !`);
  }

  /** False without announcements: the event couldn't be read. */
  #announce(announcements: Announcement[] | undefined): boolean {
    for (const [event, ...args] of announcements ?? []) this.dispatch(event, args);
    return announcements !== undefined;
  }

  #debug(line: string): void {
    logger.debug(this.logCategory, line);
  }
}
