/*
 * Keeps a list of records for each user, answers queries about it, and pushes every change
 * together with the new count of missed calls. Each change in the conversations updates what every
 * participant has had so far; when he has no leg left, that becomes a record by way of `add`.
 * Lists and records are replaced, not altered. The version of the web services decides at each
 * push between XML and JSON.
 */
import { has, list, text, textOf } from '../../../web/src/infrastructure/formats/xmlReader';
import { el, type SOAPObject } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Conversation, Conversations } from '../conversations';
import type { People } from '../people';
import type { SessionServer } from '../sessionServer';
import type { RestQuestion, WebServices } from '../webServices';
import { VOICEMAIL } from './calls';

/** A call as its user sees it, or an exchange of messages. */
export interface HistoryCall {
  /**
   * Digits if `add` gives it out, though a caller may bring his own.
   */
  readonly id: string;
  /**
   * ISO text as `toISOString` writes it. The filters compare it as text, which works because this
   * form sorts by time.
   */
  readonly date: string;
  readonly end?: string;
  /**
   * Missing counts as false, here and in `answered`, so a record with neither is a missed call.
   */
  readonly outgoing?: boolean;
  readonly answered?: boolean;
  readonly acknowledged?: boolean;
  /** User ids or numbers, or other names of colleagues; "bo" unless told. */
  readonly others?: readonly string[];
  /** "AUDIO" unless told. */
  readonly medias?: readonly string[];
  /** The conversation whose messages are kept. */
  readonly conversation?: string;
}

/** What somebody has had of a conversation so far. */
interface Part {
  /**
   * When he was first seen in the conversation; it becomes the date of the record.
   */
  readonly since: string;
  readonly medias: Set<string>;
  readonly others: Set<string>;
  readonly outgoing: boolean;
  /**
   * Goes from false to true and not back, so a call stays answered after its leg has changed
   * state.
   */
  answered: boolean;
}

/**
 * Looking at a call doesn't stop it from being missed; whoever counts what is new has to check
 * `acknowledged` as well.
 */
const isMissed = ({ outgoing, answered }: HistoryCall) => !outgoing && !answered;

/** The company's communication log: what each user has had of calls and messages. He hears of every change. */
export class CommunicationLog {
  readonly #people: People;
  readonly #session: SessionServer | undefined;
  /**
   * A function, so that the version is read anew at each use and may change while the server runs.
   */
  readonly #isOlder: () => boolean;
  /** By login, the latest record first. */
  readonly #records = new Map<string, HistoryCall[]>();
  /**
   * By conversation object and then by login. An entry outlives the conversation's place in the
   * list, so that its last records can still be written.
   */
  readonly #parts = new Map<Conversation, Map<string, Part>>();
  #lastId = 1000;

  constructor(
    company: { people: People; web?: WebServices; session?: SessionServer; conversations?: Conversations },
    calls: readonly HistoryCall[] = [],
  ) {
    const { people, web, session, conversations } = company;
    this.#people = people;
    this.#session = session;
    // Without web services this compares NaN, which is false and so means the newer form.
    this.#isOlder = () => Number(web?.api) < 8;
    this.#records.set('al', [...calls]);
    conversations?.onChange(() => this.#follow(conversations));
  }

  of(login: string): readonly HistoryCall[] {
    return this.#records.get(login) ?? [];
  }

  /** How many missed calls somebody hasn't looked at. */
  countMissed(login: string): number {
    return this.of(login).filter((call) => isMissed(call) && !call.acknowledged).length;
  }

  /** Records something that has just happened. */
  add(login: string, details: Omit<HistoryCall, 'id' | 'date'> & Partial<HistoryCall>): string {
    // `details` comes last and may bring its own date: `#follow` passes the beginning of the call.
    // The counter moves on in any case, and the first id is 1001.
    const record = { id: String(++this.#lastId), date: new Date().toISOString(), ...details };
    this.#records.set(login, [record, ...this.of(login)]);
    if (this.#isOlder()) this.#push(login, 'onCallRecordCreated', [el('callRecord', this.toXml(record))]);
    else this.#pushJson(login, 'OnComRecordCreated', { record: this.toJson(login, record) });
    this.#tellCount(login);
    return record.id;
  }

  acknowledge(login: string, ids: readonly string[]): void {
    // Ids that aren't in the list change nothing, yet they are named in the event.
    const change = (call: HistoryCall) => (ids.includes(call.id) ? { ...call, acknowledged: true } : call);
    this.#records.set(login, this.of(login).map(change));
    this.#tell(login, 'Ack', ids);
  }

  /** Deletes these records, or without ids all. */
  delete(login: string, ids?: readonly string[]): void {
    // Without ids the condition is undefined and nothing is left. An empty list, in contrast,
    // keeps everything.
    const left = this.of(login).filter(({ id }) => ids && !ids.includes(id));
    this.#records.set(login, left);
    this.#tell(login, 'Deleted', ids ?? []);
  }

  toXml({ id, date, end = '', outgoing, answered, acknowledged, others = ['bo'] }: HistoryCall): SOAPObject[] {
    return [
      el('recordId', id),
      el('beginDate', date),
      el('endDate', end),
      el('outgoing', String(!!outgoing)),
      el('answered', String(!!answered)),
      el('acknowledged', String(!!acknowledged)),
      el('mediaType', 'AUDIO'),
      ...others.map((other) => {
        // Whoever isn't found is shown as external, with the id itself as his number.
        const { loginName = '', officePhone = other } = this.#people.find(other) ?? {};
        return el('remoteParty', { loginName, phoneNumber: officePhone, userType: loginName ? 'USER' : 'EXTERNAL' });
      }),
    ];
  }

  toJson(login: string, call: HistoryCall): object {
    const { id, date, end, outgoing, answered, acknowledged, others = ['bo'], medias = ['AUDIO'], conversation } = call;
    const role = outgoing ? 'CALLER' : 'CALLEE';
    // The id goes out as a number where it is one: "1001" becomes 1001. The user himself comes
    // first among the participants. The attachment's `replay.` prefix is taken off again by the
    // "display" command in messages.ts.
    return {
      recordId: Number(id) || id,
      medias,
      beginDate: date,
      endDate: end,
      acknowledged: !!acknowledged,
      attachments: conversation && [{ description: 'IM replay', value: `replay.${conversation}` }],
      participants: [
        {
          identity: { id: { loginName: login, companyEmail: this.#people.userIdOf(login) } },
          role,
          answered: !!answered,
        },
        ...others.map((other) => {
          const { loginName, officePhone = other, email, firstName, name } = this.#people.find(other) ?? {};
          const id = { loginName, phoneNumber: officePhone, companyEmail: email };
          const type = { main: loginName ? 'USER' : 'EXTERNAL' };
          return { identity: { id, firstName, lastName: name, type }, anonymous: false };
        }),
      ],
    };
  }

  /** What somebody has had of a conversation becomes a record once he has left it. */
  #follow({ all }: Conversations): void {
    // New conversations are entered first. The loop after this goes over `#parts` rather than
    // `all`, so it also meets those that have just ended.
    for (const conversation of all.values())
      if (!this.#parts.has(conversation)) this.#parts.set(conversation, new Map());
    for (const [conversation, parts] of this.#parts) {
      // The voicemail gets no record and isn't listed among the others.
      const legs = [...conversation.of('audio'), ...conversation.of('im')].filter(({ userid }) => userid !== VOICEMAIL);
      for (const { userid, creator, type, state } of legs) {
        // An outside party has no login. He gets no record of his own, but is still listed among
        // the others.
        const login = this.#people.find(userid)?.loginName ?? '';
        const since = new Date().toISOString();
        const outgoing = creator === userid;
        // Whoever has a part already keeps it, and with it the time and direction noted at first
        // sight.
        const part = parts.get(login) ?? { since, medias: new Set(), others: new Set(), outgoing, answered: false };
        if (login) parts.set(login, part);
        part.medias.add(type.toUpperCase());
        part.answered ||= type === 'audio' && state === 'ACTIVE';
        // Names are only added, so somebody who left early still appears in the records of those
        // who stayed.
        for (const other of legs) if (other.userid !== userid) part.others.add(other.userid);
      }
      for (const [login, { since, medias, others, outgoing, answered }] of parts) {
        // A leg of either kind keeps the part open: whoever hangs up but goes on writing gets one
        // record, at the end.
        if (legs.some(({ userid }) => userid === this.#people.userIdOf(login))) continue;
        parts.delete(login);
        // The older service knows calls only.
        if (this.#isOlder() && !medias.has('AUDIO')) continue;
        const end = new Date().toISOString();
        // Only an incoming call that he didn't answer waits for him. If "bo" rings "al" in vain,
        // all three conditions are false and the count goes up by one; an exchange of messages
        // alone doesn't raise it.
        const acknowledged = outgoing || answered || !medias.has('AUDIO');
        const about = { outgoing, answered, acknowledged, others: [...others], medias: [...medias] };
        this.add(login, { date: since, end, ...about, conversation: medias.has('IM') ? conversation.id : undefined });
      }
      // Has to follow the loop above, which still needs the parts of an ended conversation.
      if (!all.has(conversation.id)) this.#parts.delete(conversation);
    }
  }

  #tell(login: string, change: 'Ack' | 'Deleted', ids: readonly string[]): void {
    const recordIds = ids.map((id) => el('recordId', id));
    if (this.#isOlder()) this.#push(login, `onCallRecords${change}`, recordIds);
    else this.#pushJson(login, `OnComRecords${change}`, { recordIds: ids });
    this.#tellCount(login);
  }

  #tellCount(login: string): void {
    // Counted from the stored list, so the callers have to store their change before they get
    // here.
    const count = this.countMissed(login);
    const summary = el('eventSummary', { missedCallsNb: String(count), eventWaiting: String(count > 0) });
    this.#session?.pushEvent(login, 'eventSummary', 'onEventSummaryUpdated', [summary]);
  }

  #push(login: string, event: string, content: SOAPObject[]): void {
    this.#session?.pushEvent(login, 'communicationLog', event, content);
  }

  #pushJson(login: string, eventName: string, about: object): void {
    this.#session?.pushTo(login, 'JebEvent', '', JSON.stringify({ eventName, loginName: login, ...about }));
  }
}

/** The log as the older service tells it, and as the unified history does. */
export function serveHistory(services: WebServices, log: CommunicationLog): void {
  services.soap('ZukCommunicationLog', 'getCallRecordsByFilter', ({ login, body }) => {
    // The position counts within the filtered list: index 20 with 10 items gives the entries 20 to
    // 29, the latest being 0.
    const start = Number(text('index')(body));
    const since = text('afterDate')(body);
    return log
      .of(login)
      .filter((call) => call.date >= since && (!has('unanswered')(body) || isMissed(call)))
      .slice(start, start + Number(text('nbItems')(body)))
      .map((call) => el('record', log.toXml(call)));
  });
  services.soap('ZukCommunicationLog', 'acknowledgeCallRecords', ({ login, body }) => {
    log.acknowledge(login, list('recordId', textOf)(body));
    return {};
  });
  services.soap('ZukCommunicationLog', 'deleteCallRecords', ({ login, body }) => {
    log.delete(login, [text('recordId')(body)]);
    return {};
  });
  services.soap('ZukCommunicationLog', 'findAndDeleteCallRecords', ({ login, body }) => {
    // Without the element `unanswered` all records are meant. Their ids are passed as a list so
    // that the event names them, and if none match, the empty list deletes nothing.
    const meant = log.of(login).filter((call) => !has('unanswered')(body) || isMissed(call));
    log.delete(
      login,
      meant.map(({ id }) => id),
    );
    return {};
  });

  services.rest('GET', '/1.0/comlog', ({ login, request }: RestQuestion) => {
    const query = new URLSearchParams(request.query);
    // An empty date lets every record pass, since no text sorts before it.
    const since = query.get('afterDate') ?? '';
    const found = log
      .of(login)
      .filter((call) => call.date >= since && (!query.has('unacknowledged') || (isMissed(call) && !call.acknowledged)));
    // Without a limit everything found is returned.
    const limit = Number(query.get('limit') ?? found.length);
    return { comHistoryRecords: found.slice(0, limit).map((call) => log.toJson(login, call)) };
  });
  services.rest('DELETE', '/1.0/comlog', ({ login, request }: RestQuestion) => {
    // A missing or empty list deletes the whole log of the user.
    const ids = new URLSearchParams(request.query).get('recordIdList');
    log.delete(login, ids ? ids.split(',') : undefined);
    return undefined;
  });
}
