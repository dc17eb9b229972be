import type { XmlDocument, XmlElement } from '../../../platform';
import { clear, keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { joinList, splitList } from '../../formats/texts';
import { find, textOf } from '../../formats/xmlReader';
import { logger } from '../../logging';
import { continued, operation } from '../../operation';
import { type CommandArguments, type CQORServer, hear } from '../../server';
import type { ObjectCache } from '../../storage';
import { unhurried } from '../../unhurried';
import { askConferencing, type ConferencingAnswer, type ConferencingError } from '../conferencing';
import { CDocumentList } from '../documents';
import { type ErrorEvents, getErrorHandler } from '../serverErrors';
import { Activity, type ConferenceState, hasAccessCode } from './activity';
import { CConference, DETAILS } from './conference';
import { asksForList, FetchedConferences } from './fetched';
import { type ProfileFlags, Profiles } from './profiles';

const EVENTS = {
  onConfDeleted: event<[conferences: CConference[]]>(),
  /** A conference is new or has changed. */
  onConfChanged: event<[conference: CConference]>(),
  onConfActiveChanged: event<[state: ConferenceState, conference: CConference]>(),
  onError: event<ErrorEvents['onConfError']>(),
};

export type ConferenceErrors = readonly ConferencingError[];
/** A conference, or why there is none; nothing when its description can't be read. */
export type ConferenceAnswer = CConference | ConferenceErrors | undefined;
type OnConference = (answer: ConferenceAnswer) => void;
/** Gets the list itself, the errors, or nothing when the server knows no such conference. */
type OnList = (answer: CConferenceList | ConferenceErrors | undefined) => void;
type Answer = ConferencingAnswer<XmlElement[]>;

/** The cache's table for conferences. */
const CACHED = 'conference';
/** Stands for the access code of a new conference, which has none yet. */
const NEW = '';
/** Seconds that an automatic conference for a presentation lasts. */
const PRESENTATION_LENGTH = 21_600;

/**
 * The user's conferences of some types. It follows the server's messages, and tells when a conference changes, goes, begins
 * or ends.
 */
export class CConferenceList extends CEventDispatcher<typeof EVENTS> {
  /** The conferences by access code. */
  readonly conference = keyedRecord<CConference>();
  readonly conferenceById = keyedRecord<CConference>();
  readonly #server: CQORServer;
  readonly #cache: ObjectCache | undefined;
  readonly #types: ReadonlySet<string>;
  /** Each conference's documents, by its id. A new record of the conference keeps the list, since others follow that. */
  readonly #documents = keyedRecord<CDocumentList>();
  readonly #profiles = new Profiles();
  readonly #fetched = new FetchedConferences();
  /** The ids that a list of the server's has named. Its next list names them too, unless they were deleted or are over. */
  readonly #listed = new Set<string>();
  /** The ids of the conferences that the server has told of since the connection stands: it also tells when they are deleted. */
  readonly #told = new Set<string>();
  #isLoading = false;
  #waiting: (() => void)[] = [];
  /** What the server pushes of a conference while the answer to the user's own change is under way, by access code. */
  readonly #awaited = new Map<string, CConference[]>();
  /** Whether the next pushed recording is loaded in full, since the server has been told to do something with its video links. */
  #refetches = false;
  /** The ids and access codes of the conferences that the server has deleted, in order. */
  readonly #deleted: string[] = [];
  readonly #activity = new Activity(
    () => Object.values(this.conference),
    (...change) => this.dispatch('onConfActiveChanged', change),
  );

  constructor(server: CQORServer, types: readonly string[], cache?: ObjectCache) {
    super(EVENTS);
    this.#server = server;
    this.#cache = cache;
    this.#types = new Set(types);
    getErrorHandler(server).subscribe(this, 'onConfError', (...error) => this.dispatch('onError', error));
    hear(this, server, {
      UpdateConference: (type, xml) => {
        const pushed = this.#types.has(type) && this.#read(xml);
        if (pushed) this.#update(pushed);
      },
      Initialize: () => this.#forgetSession(),
    });
    const onDelete = (vanityList: string) => {
      const vanities = splitList(vanityList);
      this.#deleted.push(...vanities);
      const known = vanities.flatMap((vanity) => this.conference[vanity] ?? []);
      this.#takeAway(known.filter(({ type }) => this.#types.has(type)));
    };
    // This step runs last: whoever else hears the message still finds the conferences.
    hear(this, server, { DeleteConference: onDelete }, { priority: 9 });
    server.user.onReplaced(this, () => this.#forgetUser());
  }

  get logCategory(): string {
    return logger.Category.conferences;
  }

  /** Loads the conferences that the parameters select; what this session has loaded already isn't asked for again. */
  @operation()
  get(callback: OnList, params?: CommandArguments): void {
    const load = continued(this, () => this.#load(callback, params));
    if (this.#isLoading || this.#waiting.length) this.#waiting.push(load);
    else load();
  }

  /** Gives a conference: the one that is held, unless `forceUpdate` asks the server in any case. */
  @operation()
  getConf(
    vanity: string,
    callback: (conference: CConference | undefined) => void,
    params?: CommandArguments,
    forceUpdate?: boolean,
    currentConference?: CConference,
  ): void {
    const known = this.conference[vanity];
    if (known && !forceUpdate) {
      callback(known);
      return;
    }
    const target = currentConference?.copy() ?? this.#create();
    const since = this.#deleted.length;
    target.get(vanity, () => this.#add(target, callback, since), params);
  }

  /** Creates a conference, or changes the one that has its access code. The record given stays as it is. */
  @operation()
  schedule(conf: CConference, callback: OnConference, profile?: string, params?: CommandArguments): void {
    if (conf.isRecording) {
      this.#rename(conf, callback, params);
      return;
    }
    const target = conf.copy();
    const { vanity, send_roster_email } = target;
    // A new conference gets its invitees once it has an access code.
    const roster = vanity ? '' : this.#withoutUser(target.roster);
    if (!vanity) target.roster = '';
    if (profile) this.#profiles.apply(profile, target);
    const request: CommandArguments = { ...params, conf_type: target.type, ...DETAILS, show_video_links: 'true' };
    target.time.getSchedParams(request);
    if (vanity) request['mod_vanity'] = vanity;
    const { id, ...fields } = plainValues(target);
    Object.assign(request, fields);
    if (request['video_links']) this.#refetches = true;
    const take = (element: XmlElement, since: number) => {
      const scheduled = this.#read(element);
      if (!scheduled) callback(undefined);
      else if (roster && scheduled.vanity) {
        const onAnswer: OnConference = (answer) => {
          // The conference exists, even if nobody could be invited.
          if (!(answer instanceof CConference)) this.#add(scheduled, undefined, since);
          callback(answer);
        };
        this.schedule(Object.assign(scheduled.copy(), { roster, send_roster_email }), onAnswer, profile);
      } else this.#add(scheduled, callback, since);
    };
    this.#change('bix_conf_schedule', request, callback, take, vanity ?? NEW);
  }

  /** Changes the given fields of a conference, or the name of a recording. The callback gets 0 when the answer can't be read. */
  @operation()
  modify(conf: CConference, callback: (answer: ConferenceAnswer | 0) => void, params?: object): void {
    const changes = plainValues(params ?? {});
    if (conf.isRecording) {
      this.#rename(conf, callback, changes);
      return;
    }
    const { vanity = '' } = conf;
    const request = { ...changes, mod_vanity: vanity, partial_update: 'true', ...DETAILS };
    const take = (element: XmlElement, since: number) => {
      const { roster } = changes;
      // Loading keeps the invitees that a record has, and the answer may not name the new ones.
      if (roster !== undefined) conf.roster = undefined;
      const isRead = conf.loadFromXML(element);
      if (roster !== undefined) conf.roster ??= String(roster);
      if (isRead) this.#add(conf, callback, since, false);
      else callback(0);
    };
    this.#change('bix_conf_schedule', request, callback, take, vanity);
  }

  /** Deletes conferences, given as records or by access code. They leave the list when the server says so. */
  @operation()
  remove(
    confs: CConference | string | readonly (CConference | string)[],
    callback?: (errors: ConferenceErrors) => void,
    no_email?: boolean,
  ): void {
    const vanities = [confs].flat().map((conf) => (typeof conf === 'string' ? conf : conf.vanity));
    const request = { delete_vanity: joinList(vanities), send_roster_email: no_email ? 0 : 1, settings: 'none' };
    this.#ask('bix_conf_delete', request, (answer) => {
      if (answer.outcome === 'unanswered') callback?.([{ text: 'Empty XML' }]);
      else callback?.(answer.outcome === 'failed' ? answer.errors : []);
    });
  }

  registerProfile(name: string, flags: ProfileFlags): void {
    this.#profiles.register(name, flags);
  }

  /** The name of the profile that a conference has by its options. */
  getProfile(conf: CConference): string | undefined {
    return this.#profiles.match(conf);
  }

  sort(compare: (a: CConference, b: CConference) => number): CConference[] {
    return Object.values(this.conference).sort(compare);
  }

  /** False without a cache. */
  restoreFromCache(callback?: (failed?: boolean) => void, sendEvents?: boolean): boolean {
    const add = this.#server.user.whileCurrent((conference: CConference) => {
      // All conference lists share one table.
      if (this.#types.has(conference.type)) this.conference[conference.vanity ?? ''] ??= conference;
    });
    const onDone = this.#server.user.whileCurrent((failed?: boolean) => {
      for (const conference of Object.values(this.conference)) {
        this.conferenceById[conference.id ?? ''] = conference;
        if (sendEvents) this.dispatch('onConfChanged', [conference]);
      }
      callback?.(failed);
    });
    this.#cache?.restoreAll(CACHED, () => this.#create(), add, onDone);
    return !!this.#cache;
  }

  #forgetUser(): void {
    this.#cache?.clear(CACHED);
    for (const documents of Object.values(this.#documents)) documents.unsubscribeAll();
    for (const record of [this.conference, this.conferenceById, this.#documents]) clear(record);
    this.#forgetSession();
    this.#listed.clear();
    this.#deleted.length = 0;
    this.#isLoading = false;
    this.#waiting = [];
    this.#refetches = false;
  }

  #forgetSession(): void {
    for (const marks of [this.#fetched, this.#awaited, this.#activity, this.#told]) marks.clear();
  }

  #load(callback: OnList, given: CommandArguments = this.#usualParameters()): void {
    try {
      const params: CommandArguments = { ...given, show_conf_passwords: true };
      const isList = asksForList(params);
      if (isList) {
        Object.assign(params, { documents: DETAILS.documents, hide_temp_confs: 1 });
        this.#server.send(undefined, undefined, 'get_roster_invites');
      }
      const request = this.#fetched.reduce(params);
      if (!request) {
        callback(this);
        return;
      }
      this.#isLoading = true;
      const since = this.#deleted.length;
      this.#ask('bix', request, (answer) => {
        this.#isLoading = false;
        try {
          const named = request['all_vanities'] || request['current_vanities'] ? namedIn(answer) : undefined;
          if (named) this.#takeAwayUnlisted(named);
          this.#takeList(answer, since, callback);
          if (named) this.#askForUntold();
          if (answer.outcome === 'unanswered') return;
          if (isList) this.#activity.check();
          if (answer.outcome !== 'failed') this.#fetched.add(request);
        } finally {
          this.#loadNext();
        }
      });
    } finally {
      this.#loadNext();
    }
  }

  #usualParameters(): CommandArguments {
    return {
      ...(this.#types.has('conference') && { current_vanities: 1, num_occurrences: DETAILS.num_occurrences }),
      ...(this.#types.has('recording') && { all_recordings: 1 }),
    };
  }

  /** Takes away what is missing in the server's list: it was deleted while nobody could hear of that. */
  #takeAwayUnlisted(named: ReadonlyMap<string, XmlElement>): void {
    const isMissing = ({ id = '' }: CConference) => this.#listed.has(id) && !named.has(id);
    this.#takeAway(this.#untold.filter(isMissing));
    for (const id of named.keys()) this.#listed.add(id);
  }

  /**
   * The server's lists may lack a conference that was pushed, or that the user has looked for by its access code. One request
   * asks which of these still exist, and whether he is still invited.
   */
  #askForUntold(): void {
    const asked = this.#untold.filter(hasAccessCode);
    if (!asked.length) return;
    const request = { vanity: joinList(asked.map(({ vanity }) => vanity)), num_occurrences: 1 };
    const take = (answer: Answer) => {
      const named = namedIn(answer);
      if (!named) return;
      const isGone = (conference: CConference) => {
        const element = named.get(conference.id ?? '');
        return !element || this.#isUninvited(conference, element);
      };
      this.#takeAway(asked.filter((conference) => this.#isUntold(conference) && isGone(conference)));
    };
    unhurried(() => this.#ask('bix', request, take));
  }

  get #untold(): CConference[] {
    return Object.values(this.conference).filter((conference) => this.#isUntold(conference));
  }

  /** Whether a conference may have been deleted while nobody could hear of that. One that is over stays as it is. */
  #isUntold(conference: CConference): boolean {
    const { id = '', time } = conference;
    return this.conferenceById[id] === conference && !this.#told.has(id) && !time.isExpired();
  }

  /** Whether the user is invited no longer. If he never was, he has found the conference by himself or was called into it. */
  #isUninvited({ owner, roster }: CConference, element: XmlElement): boolean {
    const [invitees] = find('roster', element);
    if (!invitees || this.#server.settings.isOwnUser(owner)) return false;
    return this.#isInvited(roster) && !this.#isInvited(textOf(invitees));
  }

  #takeList(answer: Answer, since: number, callback: OnList): void {
    if (answer.outcome !== 'data') {
      callback(answer.outcome === 'empty' ? undefined : errorsOf(answer));
      return;
    }
    for (const element of answer.data) {
      const conference = this.#read(element);
      if (conference) this.#add(conference, undefined, since, false);
    }
    callback(this);
  }

  /** Starts the next waiting load, unless one is running. */
  #loadNext(): void {
    if (this.#isLoading || !this.#waiting.length) return;
    setTimeout(
      this.#server.user.whileCurrent(() => this.#waiting.shift()?.()),
      1,
    );
  }

  /** Names a recording anew: nothing else of it can be changed. */
  #rename(conf: CConference, callback: OnConference, params?: CommandArguments): void {
    const { vanity: action_vanity = '', subject = '', audio_password = '' } = conf;
    const { show_conf_passwords } = DETAILS;
    const request = { ...params, action: 'rename', action_vanity, subject, audio_password, show_conf_passwords };
    this.#change('bix_recording', request, callback, (element, since) => {
      const renamed = this.#read(element);
      if (renamed) this.#add(renamed, callback, since);
      else callback(undefined);
    });
  }

  /** Whether the invitees include the user. If he has been dropped from the meeting he may still have an entry. */
  #isInvited(roster: string | undefined): boolean {
    return splitList(roster).some((entry) => {
      const [userid, ...flags] = entry.split(':');
      return this.#server.settings.isOwnUser(userid) && !flags.includes('drop');
    });
  }

  #withoutUser(roster: string | undefined): string {
    return splitList(roster)
      .filter((entry) => !this.#server.settings.isOwnUser(entry.split(':', 1)[0]))
      .join(';');
  }

  /**
   * Sends a change, and hands the answer's description of the conference to `take`. The server also pushes that description,
   * which is then left out. What else it has pushed of the conference meanwhile is taken after the answer.
   */
  #change(
    action: string,
    request: CommandArguments,
    callback: (errors: ConferenceErrors) => void,
    take: (element: XmlElement, since: number) => void,
    awaited?: string,
  ): void {
    const pushed: CConference[] = [];
    if (awaited !== undefined) this.#awaited.set(awaited, pushed);
    const since = this.#deleted.length;
    this.#ask(action, request, (answer) => {
      if (awaited !== undefined && this.#awaited.get(awaited) === pushed) this.#awaited.delete(awaited);
      const element = answer.outcome === 'data' ? answer.data[0] : undefined;
      if (element) take(element, since);
      else callback(errorsOf(answer));
      const own = pushed.findIndex(({ id }) => id === element?.getAttribute('id'));
      const news = pushed.filter((conference, at) => at !== own && !this.#isDeleted(conference, since));
      for (const conference of news) this.#update(conference);
    });
  }

  /** Sends a request whose answer may describe conferences. */
  #ask(action: string, request: CommandArguments, take: (answer: Answer) => void): void {
    const read = (document: XmlDocument) => find('conference', document);
    askConferencing(this.#server, action, request, read, continued(this, take));
  }

  #create(): CConference {
    const server = this.#server;
    return new CConference(server, (id) => (this.#documents[id] ??= new CDocumentList(id, server)));
  }

  #read(source: XmlElement | string): CConference | undefined {
    const conference = this.#create();
    return conference.loadFromXML(source) ? conference : undefined;
  }

  /** Takes a conference, unless it has been deleted since its description was asked for. */
  #add(
    conference: CConference,
    callback?: (answer: CConference | undefined) => void,
    since = this.#deleted.length,
    checks = true,
  ): void {
    const { id, vanity = '', subject } = conference;
    if (this.#isDeleted(conference, since)) {
      this.#leaveDocuments(conference);
      callback?.(undefined);
      return;
    }
    if (!id || isForPresentation(conference)) {
      const what = id ? `Conference auto '${subject}'` : `Conference '${subject}' without id`;
      logger.warn(this.logCategory, `${what} not taken into account`);
      this.#leaveDocuments(conference);
      callback?.(undefined);
      return;
    }
    const known = this.conferenceById[id];
    if (known && known.vanity !== conference.vanity) {
      this.dispatch('onConfDeleted', [[known]]);
      this.#drop(known);
    }
    // The access code of a deleted conference can be given to another one.
    const namesake = this.conference[vanity];
    if (namesake && namesake.id !== id && hasAccessCode(conference)) this.#takeAway([namesake]);
    this.#told.add(id);
    this.conference[vanity] = conference;
    this.conferenceById[id] = conference;
    callback?.(conference);
    this.#cache?.save(CACHED, conference);
    this.dispatch('onConfChanged', [conference]);
    if (checks) this.#activity.check([conference]);
  }

  #drop(conference: CConference): void {
    const { id = '', vanity = '' } = conference;
    delete this.conference[vanity];
    delete this.conferenceById[id];
    this.#activity.forget(vanity);
    this.#cache?.remove(CACHED, conference);
  }

  /** Removes conferences that the server has deleted. */
  #takeAway(conferences: CConference[]): void {
    if (conferences.length) this.dispatch('onConfDeleted', [conferences]);
    for (const conference of conferences) {
      this.#drop(conference);
      this.#listed.delete(conference.id ?? '');
      this.#leaveDocuments(conference);
    }
  }

  /** Stops following a conference's documents, unless the conference is in the list. */
  #leaveDocuments({ id = '' }: CConference): void {
    if (this.conferenceById[id]) return;
    this.#documents[id]?.unsubscribeAll();
    delete this.#documents[id];
  }

  /** Whether the server has deleted a conference since the list of deleted ones had the length `since`. */
  #isDeleted({ id = '', vanity = '' }: CConference, since: number): boolean {
    return this.#deleted.slice(since).some((key) => key === id || key === vanity);
  }

  /** Takes a conference that the server has pushed. */
  #update(pushed: CConference): void {
    const { id = '', vanity = '', action, isInvitation, isRecording, owner } = pushed;
    const known = this.conferenceById[id];
    if (action === 'delete') {
      this.#deleted.push(id);
      if (known) this.#takeAway([known]);
      return;
    }
    this.#told.add(id);
    const awaiting = this.#awaited.get(vanity) ?? (known || isInvitation ? undefined : this.#awaited.get(NEW));
    if (awaiting) {
      awaiting.push(pushed);
      return;
    }
    const refetches = this.#refetches;
    this.#refetches = false;
    if (isInvitation && this.#server.settings.isOwnUser(owner)) return;
    if (isRecording && !refetches) {
      this.#add(pushed);
      return;
    }
    const onFound = (conference: CConference | undefined) => {
      if (conference) this.dispatch('onConfChanged', [conference]);
    };
    this.getConf(vanity, onFound, undefined, true, pushed);
  }
}

/** The conferences in an answer, by id; undefined for any that doesn't show that a conference is missing. */
function namedIn(answer: Answer): Map<string, XmlElement> | undefined {
  if (answer.outcome !== 'data' && answer.outcome !== 'empty') return undefined;
  const elements = answer.outcome === 'data' ? answer.data : [];
  return new Map(elements.map((element) => [element.getAttribute('id') ?? '', element]));
}

function errorsOf(answer: Answer): ConferenceErrors {
  if (answer.outcome === 'failed') return answer.errors;
  return [{ text: `${answer.outcome === 'unanswered' ? 'No' : 'Empty'} response from BIX` }];
}

/** Whether the server has made the conference for a presentation: it gives such conferences these subjects. */
function isForPresentation({ subject = '', time, documents }: CConference): boolean {
  return (
    /Presentation on |Présentation le /.test(subject) &&
    time.timezone !== undefined &&
    subject.includes(time.timezone) &&
    time.getDeltaTime() === PRESENTATION_LENGTH &&
    !!documents?.docsId
  );
}

/** The members of a record that a form can hold. */
function plainValues(record: object): CommandArguments {
  const isPlain = (value: unknown) => ['string', 'number', 'boolean'].includes(typeof value);
  return Object.fromEntries(Object.entries(record).filter(([, value]) => isPlain(value)));
}
