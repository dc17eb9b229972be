import { present } from '../data';
import { readTime } from '../dates';
import { filled, inside, type JsonReader, jsonRecord, member } from '../formats/jsonReader';
import { asWritten, find, list, record, text, type XmlReader } from '../formats/xmlReader';
import { logger } from '../logging';

/**
 * The entries of the user's history, in the one form that all who tell of them use: the web services' answers and the
 * server's pushed events. A member without a value is left out, and flags are the texts "true" and "false".
 */
export type HistoryRecord = ComLogRecord | HistoryEntry;

export interface ComLogRecord {
  id?: string;
  recordId?: string;
  remoteParties: RemoteParty[];
  phoneNumber?: string;
  callRef?: string;
  beginDate?: string;
  endDate?: string;
  answered: string;
  acknowledged: string;
  outgoing: string;
  mediaType: string;
  confCallId?: string;
  conferenceSubject?: string;
  reason?: string;
  /** Whom the caller wanted, when somebody else answered. */
  initialCalled?: InitialCalled;
  /** The colleague who answered a call meant for the user. */
  participantWhoFinallyAnswered?: RemoteParty;
}

export interface RemoteParty {
  firstname?: string;
  lastname?: string;
  login?: string;
  displayName?: string;
  phoneNumber?: string;
  gsmCanonicalNumber: string;
  anonymous: string;
  userType?: string;
  subType?: string;
  imgSrc?: string;
}

interface InitialCalled {
  id?: { loginName?: string; phoneNumber?: string };
  type?: UserType;
}

interface UserType {
  main?: string;
  subType?: string;
}

/** An exchange of instant messages, in the form of the session server's own history. */
export interface HistoryEntry {
  /** Seconds since 1970; 0 when the server doesn't tell. */
  startUtc: number;
  endUtc: number;
  id: string;
  recordId: string;
  subject: string;
  callid?: string;
  /** The media, joined with ";". The participants are joined so, too. */
  features: string;
  replayId?: string;
  participants: string;
  acknowledged?: string;
}

type Readers = Pick<typeof asWritten, 'find' | 'list' | 'text'>;

/** One record of the communication-log service's answer. */
export const readComLog = comLogReader({ find, list, text }, false);

/** The record of a pushed event in XML. Its parties may tell their number with more detail. */
export const readPushedComLog = comLogReader(asWritten, true);

function comLogReader({ find, list, text }: Readers, detailed: boolean): XmlReader<ComLogRecord> {
  const readParty = record({
    firstname: text('firstName'),
    lastname: text('lastName'),
    login: text('loginName'),
    displayName: text('displayName'),
    phoneNumber: text('phoneNumber'),
    gsmCanonicalNumber: text('gsmCanonicalNumber'),
    anonymous: text('anonymous'),
    userType: text('userType'),
  });
  const readPhone = record({
    phoneNumber: text('number'),
    gsmCanonicalNumber: text('canonicalNumber'),
    userType: text('type'),
    subType: text('subtype'),
  });
  const readTags = list('tag', record({ name: text('name'), value: text('value') }));
  const readRecord = record({
    id: text('recordId'),
    remoteParties: list('remoteParty', (scope): RemoteParty => {
      const phone = detailed ? find('phone', scope)[0] : undefined;
      return { ...readParty(scope), ...(phone && { ...readPhone(phone), login: text('login')(scope) }) };
    }),
    phoneNumber: text('initialCalledNumber'),
    callRef: text('callRef'),
    beginDate: text('beginDate'),
    endDate: text('endDate'),
    answered: text('answered'),
    acknowledged: text('acknowledged'),
    outgoing: text('outgoing'),
    mediaType: text('mediaType'),
    confCallId: (scope): string | undefined =>
      readTags(scope)
        .filter(({ name }) => name === 'APP_TAG_QAD_CALL')
        .at(-1)?.value,
  });
  return (scope) => {
    const comLog = readRecord(scope);
    if (comLog.outgoing === 'true') for (const party of comLog.remoteParties) nameByNumber(party, comLog.phoneNumber);
    return comLog;
  };
}

/** Names a service or an unknown party by the number that the user called: the server may tell nothing else of them. */
function nameByNumber(party: RemoteParty, initialCalledNumber: string): void {
  const nameless = !party.displayName && !party.phoneNumber;
  if (!nameless || (party.userType !== 'UNKNOWN' && party.userType !== 'SERVICE')) return;
  party.displayName = initialCalledNumber;
  party.phoneNumber = initialCalledNumber;
}

/** A record of the unified history, as the server answers and pushes it in JSON. */
export interface ComHistoryRecord {
  recordId?: string | number;
  /** "AUDIO" and "IM" count: a record gives one entry for each. */
  medias?: string[];
  beginDate?: string;
  endDate?: string;
  acknowledge?: boolean;
  acknowledged?: boolean;
  comRef?: string;
  comref?: string;
  participants?: Participant[];
  extensions?: { name: string; value: string }[];
  attachments?: { description: string; value: string }[];
}

interface Participant {
  identity?: {
    id?: Partial<Record<(typeof IDENTIFIERS)[number], string>>;
    firstName?: string;
    lastName?: string;
    displayName?: string;
    type?: UserType;
    vcardUrl?: string;
  };
  role?: string;
  answered?: boolean;
  anonymous?: boolean;
  reason?: string;
  initialCalled?: InitialCalled;
}

/** The members that can name a participant of an exchange of messages, the best first. */
const IDENTIFIERS = ['instantMessagingId', 'companyEmail', 'phoneNumber', 'loginName'] as const;

/** The server writes "null" for what it doesn't know. */
const known =
  (name: string): JsonReader<string | undefined> =>
  (source) => {
    const value = filled<string>(name)(source);
    return value === 'null' ? undefined : value;
  };

/** The readers of people in answers and in pushed records, which differ in the sub-type: pushed ones keep the text "null". */
function partyReaders(subType: JsonReader<string | undefined>) {
  const identity = <T>(read: JsonReader<T>) => inside('identity', read);
  return {
    readParty: jsonRecord<RemoteParty>({
      firstname: identity(filled('firstName')),
      lastname: identity(filled('lastName')),
      login: identity(inside('id', known('loginName'))),
      displayName: identity(member('displayName')),
      phoneNumber: identity(inside('id', known('phoneNumber'))),
      gsmCanonicalNumber: () => '',
      anonymous: (participant) => String(member('anonymous')(participant) !== false),
      userType: identity(inside('type', filled('main'))),
      subType: identity(inside('type', subType)),
      imgSrc: identity((person) => {
        const url = filled<string>('vcardUrl')(person);
        return url && url !== 'photo:null' ? extractPhotoFromVcardUrl(url) : undefined;
      }),
    }),
    readInitialCalled: jsonRecord<InitialCalled>({
      id: inside('id', jsonRecord({ loginName: known('loginName'), phoneNumber: known('phoneNumber') })),
      type: inside('type', jsonRecord({ main: filled<string>('main'), subType })),
    }),
  };
}

const FROM_SERVICE = partyReaders(known('subType'));
const PUSHED = partyReaders(filled('subType'));

/** The call that a record tells of, as the user with this login sees it. */
export function audioComLog(source: ComHistoryRecord, userLogin: string | undefined, pushed = false): ComLogRecord {
  const { readParty, readInitialCalled } = pushed ? PUSHED : FROM_SERVICE;
  const participants = source.participants ?? [];
  const isUser = ({ identity }: Participant) => !!identity?.id && String(identity.id.loginName) === userLogin;
  const own = participants.filter(isUser);
  const outgoing = own.some(({ role }) => role === 'CALLER');
  const recordId = idOf(source);
  const comLog: ComLogRecord = {
    ...present({
      id: source.recordId ? recordId : undefined,
      beginDate: source.beginDate || undefined,
      endDate: source.endDate || undefined,
      callRef: source.comRef || source.comref || undefined,
      ...conferenceOf(source),
    }),
    recordId,
    mediaType: 'AUDIO',
    outgoing: String(outgoing),
    answered: String(own.some(({ answered }) => answered === true)),
    acknowledged: String(source.acknowledge !== false && source.acknowledged !== false),
    remoteParties: [],
  };
  for (const participant of participants) {
    const { identity, role, answered, reason, initialCalled } = participant;
    if (initialCalled) comLog.initialCalled = readInitialCalled(initialCalled);
    if (reason && reason !== 'UNKNOWN') comLog.reason = reason;
    const party = identity?.id && !isUser(participant) ? readParty(participant) : undefined;
    if (!party) continue;
    if (pushed && party.phoneNumber) comLog.phoneNumber = party.phoneNumber;
    if (initialCalled && role === 'CALLEE' && !outgoing) {
      comLog.participantWhoFinallyAnswered = FROM_SERVICE.readParty(participant);
      if (answered === true) comLog.answered = 'true';
      const { jebEvents, zukProtocol } = logger.Category;
      logger.info(pushed ? jebEvents : zukProtocol, `The call of record ${recordId} was taken by somebody else`);
    } else comLog.remoteParties.push(party);
  }
  return comLog;
}

/** The exchange of messages that a record tells of. */
export function imHistoryEntry(source: ComHistoryRecord): HistoryEntry {
  const { medias = [], participants, attachments } = source;
  const recordId = idOf(source);
  const scheduled = titlesOf(source).length > 0;
  const identifiers = (participants ?? []).map(({ identity }) =>
    IDENTIFIERS.map((name) => known(name)(identity?.id)).find(Boolean),
  );
  return {
    startUtc: readTime(source.beginDate) / 1000,
    endUtc: readTime(source.endDate) / 1000,
    id: recordId,
    recordId,
    subject: '',
    features: medias
      .filter((media) => media === 'AUDIO' || media === 'IM')
      .join(';')
      .toLowerCase(),
    participants: identifiers.filter(Boolean).join(';'),
    ...present({
      callid: replaysOf(source)
        .map((replay) => (scheduled ? afterDot(replay) : replay.split('.')[1]))
        .at(-1),
      replayId: attachments?.length === 1 ? attachments[0]?.value : undefined,
    }),
  };
}

/** The address of the photo that a person's card names after "photo:", up to a semicolon. */
export function extractPhotoFromVcardUrl(url: string | undefined): string {
  return /^[^;]*?photo:([^;]*)/.exec(url ?? '')?.[1] ?? '';
}

function idOf({ recordId }: ComHistoryRecord): string {
  if (recordId === undefined || recordId === null) throw new Error('The record has no id');
  return String(recordId);
}

/** A scheduled conference gives its title to the records of its calls and messages. */
function titlesOf({ extensions }: ComHistoryRecord): string[] {
  return (extensions ?? []).filter(({ name }) => name === 'conferenceTitle').map(({ value }) => value);
}

function conferenceOf(source: ComHistoryRecord) {
  const titles = titlesOf(source);
  return titles.length ? { conferenceSubject: titles.at(-1), confCallId: replaysOf(source).map(afterDot).at(-1) } : {};
}

function replaysOf({ attachments }: ComHistoryRecord): string[] {
  return (attachments ?? []).filter(({ description }) => description === 'IM replay').map(({ value }) => value);
}

/** What follows the first dot; the whole text when there is none. */
function afterDot(text: string): string {
  return text.slice(text.indexOf('.') + 1);
}
