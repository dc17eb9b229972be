import type { XmlNode } from '../platform';
import { deepCopy } from './data';
import { CEventDispatcher, event } from './events';
import { asWritten, documentOf, record, textOf, type XmlReader, type XmlScope } from './formats/xmlReader';
import { logger } from './logging';
import { operation } from './operation';

const { attribute, first, list, text, within } = asWritten;

type Texts<N extends string> = { [K in N]: XmlReader<string> };

/** Readers that give a member for each element name, with its text. */
function texts<N extends string>(...names: N[]): Texts<N> {
  return Object.fromEntries(names.map((name) => [name, text(name)])) as Texts<N>;
}

/** Readers for the texts of elements inside the elements called `scope`, wherever these stand. */
function textsIn<N extends string>(scope: string, ...names: N[]): Texts<N> {
  return Object.fromEntries(names.map((name) => [name, within(scope, text(name))])) as Texts<N>;
}

/** Reads a tag: its first node holds the name, the second one the value, whatever they are called. */
function readTag(scope: XmlScope): { name: string; value: string } {
  const name = (scope as XmlNode).firstChild;
  const value = name?.nextSibling;
  if (!value) throw new Error('A tag has no value');
  return { name: textOf(name), value: textOf(value) };
}

const deviceCapabilities = record(textsIn('deviceCapabilities', 'deviceId', 'makeCall'));

/** The readers for each kind of call event. All values are texts: a capability is there when its text isn't empty. */
const KINDS = {
  onCallCreated: record({
    ...texts('loginName', 'callRef', 'requestId', 'initiator'),
    callData: record({
      ...textsIn('callData', 'deviceCall', 'callUUID', 'state', 'initialCalled'),
      tag: within('callData', list('tag', readTag)),
      capabilities: record(textsIn('callData', 'redirect', 'pickedUp', 'reject', 'terminate')),
    }),
    leg: record({
      ...textsIn('leg', 'deviceId', 'media', 'state'),
      capabilities: record(textsIn('leg', 'answer', 'drop', 'sendDtmf')),
    }),
    participant: record({
      ...textsIn('participant', 'participantId', 'phoneNumber', 'login', 'name', 'firstName', 'email'),
      ...textsIn('participant', 'collaborationId', 'displayName', 'anonymous'),
      type: within('participant', first('type')),
      mediaCapability: record(textsIn('mediaCapability', 'type')),
    }),
    deviceCapabilities,
  }),
  onCallModified: record({
    ...texts('loginName', 'callRef'),
    callData: record({
      ...textsIn('callData', 'initialCalled', 'deviceCall', 'callUUID', 'state'),
      capabilities: record({
        ...textsIn('callData', 'addParticipant', 'intruded', 'blindTransfer', 'terminate', 'redirect', 'reject'),
        addMedia: record(textsIn('addMedia', 'type')),
      }),
    }),
    modifiedLeg: list(
      'modifiedLeg',
      record({
        ...texts('deviceId', 'media', 'state', 'muted'),
        capabilities: record(textsIn('capabilities', 'drop', 'hold', 'mute', 'unMute', 'sendDtmf', 'answer')),
      }),
    ),
    addedLeg: record(textsIn('addedLeg', 'deviceId', 'media', 'state')),
    removedLeg: record(textsIn('removedLeg', 'deviceId', 'media')),
    modifiedParticipant: record(textsIn('modifiedParticipant', 'participantId', 'phoneNumber', 'displayName')),
    deviceCapabilities,
  }),
  onCallRemoved: record({ ...texts('loginName', 'callRef', 'cause', 'reason'), deviceCapabilities }),
  onLegModified: record({
    ...texts('loginName', 'callRef'),
    legs: list(
      'leg',
      record({
        ...texts('deviceId', 'media', 'state', 'muted'),
        capabilities: record(texts('drop', 'hold', 'sendDtmf', 'mute', 'unMute')),
      }),
    ),
  }),
};

const readInfosService = record({
  origin_value: attribute('origin', 'value'),
  origin_state: attribute('origin', 'state'),
  reason_severity: attribute('reason', 'severity'),
  reason_value: attribute('reason', 'value'),
  reason_reference: attribute('reason', 'reference'),
  reason_comment: attribute('reason', 'comment'),
  reason_service: attribute('reason', 'service'),
});

type Kind = keyof typeof KINDS;
type KindRecord<K extends Kind> = ReturnType<(typeof KINDS)[K]>;

/** A call event as it is announced. */
export type SoftphoneEvent<K extends Kind> = { eventType: K } & KindRecord<K>;
/** A notice of the softphone that isn't about one of its calls. */
export type ServiceNotice = ReturnType<typeof readInfosService>;

const EVENTS = {
  onSipXabParser_onCallCreated: event<[SoftphoneEvent<'onCallCreated'>]>(),
  onSipXabParser_onCallModified: event<[SoftphoneEvent<'onCallModified'>]>(),
  onSipXabParser_onCallRemoved: event<[SoftphoneEvent<'onCallRemoved'>]>(),
  onSipXabParser_onLegModified: event<[SoftphoneEvent<'onLegModified'>]>(),
  onSipXabParser_onInfosService: event<[ServiceNotice]>(),
};

export type SipParserEvents = typeof EVENTS;

/** Turns what the phone's SIP stack tells of its calls, in XML, into records of texts, and announces them at once. */
export class CSipXABParser extends CEventDispatcher<typeof EVENTS> {
  readonly logName = 'sipXabParser';
  /** The kind of the latest call event. */
  eventType: Kind | undefined;
  onCallCreated: KindRecord<'onCallCreated'> | undefined;
  onCallModified: KindRecord<'onCallModified'> | undefined;
  onCallRemoved: KindRecord<'onCallRemoved'> | undefined;
  onLegModified: KindRecord<'onLegModified'> | undefined;

  constructor() {
    super(EVENTS);
    logger.info(this.logCategory, 'Starting of sipXabParser ..');
  }

  get logCategory(): string {
    return logger.Category.sipXabParser;
  }

  @operation()
  parseXMLHandle(xmlText: string): void {
    const kind = this.parseSIPXML(xmlText)?.eventType;
    if (!kind) return;
    const announced = { eventType: kind, ...deepCopy(this[kind]) };
    this.dispatch(`onSipXabParser_${kind}`, [announced as never]);
  }

  /** Reads a call event, and keeps it as the latest of its kind. Returns undefined for a text that holds none. */
  @operation({ text: 'sipXabParser::parseSIPXML() : Exception thrown, message : ' })
  parseSIPXML(xmlText: string): this | undefined {
    logger.debug(this.logCategory, 'Parsing of a call event ..');
    const document = xmlText ? documentOf(xmlText) : undefined;
    const kinds = Object.keys(KINDS) as Kind[];
    // If the text holds several kinds of event the last one counts.
    const kind = kinds.filter((name) => text(name)(document)).at(-1);
    if (!kind) {
      logger.warn(this.logCategory, `A text of ${xmlText.length} characters holds no call event : it is ignored`);
      return undefined;
    }
    this.eventType = kind;
    const parsed = KINDS[kind](document);
    this[kind] = parsed as never;
    logger.info(this.logCategory, () => `${kind} : ${JSON.stringify(parsed, (_name, value) => value || undefined)}`);
    return this;
  }

  @operation({ text: 'sipXabParser::parseXMLInfosService() : Exception thrown, message : ' })
  parseXMLInfosService(xmlText: string): void {
    logger.debug(this.logCategory, 'Parsing of an information service ..');
    const notice = readInfosService(xmlText ? documentOf(xmlText) : undefined);
    logger.info(this.logCategory, `Parsing result for information service is : ${JSON.stringify(notice)}`);
    this.dispatch('onSipXabParser_onInfosService', [notice]);
  }
}
