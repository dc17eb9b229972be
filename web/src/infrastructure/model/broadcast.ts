import type { XmlDocument, XmlElement } from '../../platform';
import { clear, keyedRecord } from '../data';
import { CEventDispatcher, event } from '../events';
import { joinList } from '../formats/texts';
import { find } from '../formats/xmlReader';
import { CBIXParser, listOf, type XmlRecord } from '../formats/xmlRecord';
import { logger } from '../logging';
import { continued, operation } from '../operation';
import { type CommandArguments, type CQORServer, hear } from '../server';
import { CBixTime, CConferenceList } from './conference';
import { askConferencing, type ConferencingAnswer } from './conferencing';

const parser = new CBIXParser();

/** A record that is read from an XML element of its own in the conferencing interface's answers. */
abstract class Described {
  readonly #server: CQORServer;

  constructor(server: CQORServer) {
    this.#server = server;
  }

  get logCategory(): string {
    return logger.Category.conferences;
  }

  /** False for an element that can't be read. */
  @operation({ answer: false })
  load(element: XmlElement): boolean {
    this.read(parser.parse(element) as XmlRecord);
    return true;
  }

  protected abstract read(record: XmlRecord): void;

  /** Loads the record from the first element of that name in the answer. */
  protected ask(name: string, parameters: CommandArguments, callback: (isLoaded: boolean) => void): void {
    const take = continued(this, (element: XmlElement | undefined) => callback(!!element && this.load(element)));
    askConferencing(
      this.#server,
      'bix',
      parameters,
      (document) => find(name, document)[0],
      (answer) => take('data' in answer ? answer.data : undefined),
    );
  }
}

/** A recorded message that is played to the members of a dial list. */
export class CBroadcast extends Described {
  id = '';
  readonly time = new CBixTime();
  active: boolean | string = false;
  inProgress: boolean | string = false;
  owner = '';
  name = '';
  callType = '';
  domain = '';
  /** The recording's access code. */
  recordingVanity = '';
  /** The id of the dial list. */
  groupId = '';

  @operation()
  get(id: string, callback: (broadcast: CBroadcast | undefined) => void): void {
    this.ask('session', { brec_session_id: id }, (isLoaded) => callback(isLoaded ? this : undefined));
  }

  protected override read({ $attr = {}, ...children }: XmlRecord): void {
    const { owner, name, call_type, domain, broadcast_recording, dial_list, time } = children;
    this.id = $attr['id'] ?? '';
    this.active = $attr['active'] ?? false;
    this.inProgress = $attr['in_progress'] ?? false;
    this.owner = owner?.$text ?? '';
    this.name = name?.$text ?? '';
    this.callType = call_type?.$text ?? '';
    this.domain = domain?.$text ?? '';
    this.recordingVanity = broadcast_recording?.vanity?.$text ?? this.recordingVanity;
    this.groupId = dial_list?.group?.$attr?.id ?? this.groupId;
    if (time) this.time.loadTimeFromXml(time);
  }
}

/** A dial list: contacts who are called together. */
export class CBroadcastGroup extends Described {
  id: string | undefined;
  name = '';
  count: number | string = 0;
  dialList: { username?: string; alias?: string; type?: string }[] = [];
  dialListLoaded = false;
  declare owner?: string;

  constructor(server: CQORServer, id?: string) {
    super(server);
    this.id = id;
  }

  @operation()
  get(callback: (group: CBroadcastGroup | undefined) => void, expandGroups = false): void {
    const parameters = { group_id: this.id ?? '', expand_groups: expandGroups ? 1 : 0 };
    this.ask('group', parameters, (isLoaded) => callback(isLoaded ? this : undefined));
  }

  protected override read({ $attr = {}, name, contact }: XmlRecord): void {
    this.id = $attr['id'];
    this.name = name?.$text ?? '';
    this.count = $attr['count'] ?? 0;
    this.dialList = listOf(contact).map(({ $attr: { username, alias, type } = {} }) => ({ username, alias, type }));
    this.dialListLoaded = this.dialList.length > 0;
  }
}

const EVENTS = {
  onBroadcastGroupChanged: event<[group: CBroadcastGroup]>(),
  onBroadcastGroupDeleted: event<[group: CBroadcastGroup]>(),
  onBroadcastChange: event<[broadcast: CBroadcast]>(),
  onBroadcastDelete: event<[broadcast: CBroadcast]>(),
  /** Never comes: the server's errors are announced by `serverErrors.ts`. */
  onError: event<unknown[]>(),
};

interface Told {
  readonly broadcasts: CBroadcast[];
  readonly groups: { readonly group: CBroadcastGroup; readonly owner: string | undefined }[];
}

type OneOrMore<T> = string | T | readonly (string | T)[];

/** The type of the recordings that are broadcast. */
const RECORDING = 'vm_broadcast_recording';

/** The user's broadcasts, the dial lists that they call, and the recordings that they play. */
export class CBroadcastList extends CEventDispatcher<typeof EVENTS> {
  readonly groups = keyedRecord<CBroadcastGroup>();
  readonly broadcasts = keyedRecord<CBroadcast>();
  readonly recordings: CConferenceList;
  readonly #server: CQORServer;
  #isLoading = false;

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    this.recordings = new CConferenceList(server, [RECORDING]);
    hear(this, server, {
      UpdateDialLists: (action, groupId) => {
        if (!groupId) this.#refreshGroups();
        else if (action === 'add') this.#updateGroup(groupId);
      },
      UpdateBroadcast: (id) => {
        const broadcast = this.broadcasts[id] ?? new CBroadcast(server);
        broadcast.get(id, (loaded) => {
          if (!loaded) return;
          this.broadcasts[loaded.id] = loaded;
          this.dispatch('onBroadcastChange', [loaded]);
        });
      },
      DeleteBroadcast: (id) => {
        const broadcast = this.broadcasts[id];
        if (!broadcast) return;
        this.dispatch('onBroadcastDelete', [broadcast]);
        delete this.broadcasts[id];
      },
    });
    server.user.onReplaced(this, () => {
      clear(this.groups);
      clear(this.broadcasts);
      this.#isLoading = false;
    });
  }

  get logCategory(): string {
    return logger.Category.conferences;
  }

  /** Loads everything. The callback gets this list, or undefined when all has failed. During another load it never runs. */
  @operation()
  get(callback?: (list: CBroadcastList | undefined) => void, _forceRefresh?: boolean): void {
    if (this.#isLoading) return;
    this.#isLoading = true;
    const outcomes: boolean[] = [];
    const end = continued(this, (succeeded: boolean) => {
      if (outcomes.push(succeeded) === 2) callback?.(outcomes.includes(true) ? this : undefined);
    });
    this.#ask({ all_brec_sessions: 1, show_group_type: 'dial_list', suppress_delegates: 1 }, (answer) => {
      this.#isLoading = false;
      const { broadcasts = [], groups = [] } = ('data' in answer && answer.data) || {};
      for (const broadcast of broadcasts) this.broadcasts[broadcast.id] = broadcast;
      for (const { group, owner } of groups) this.groups[group.id ?? ''] = Object.assign(group, { owner });
      end(answer.outcome !== 'unanswered');
    });
    this.recordings.get((answer) => end(answer === this.recordings), { rec_type: RECORDING });
  }

  /** Asks the server to delete the broadcasts. They leave the list once it pushes their end; so do groups after `removeGroup`. */
  removeBroadcast(broadcasts: OneOrMore<CBroadcast>, _callback?: unknown): void {
    const args = { request: 'delete', session_id: idsOf(broadcasts) };
    this.#server.send(undefined, undefined, 'manage_brec_session', args);
  }

  removeGroup(groups: OneOrMore<CBroadcastGroup>, _callback?: unknown): void {
    this.#server.send(undefined, undefined, 'delete_dial_list', { id: idsOf(groups) });
  }

  /** These two do nothing: front ends may call them, but the server creates neither broadcasts nor dial lists. */
  createBroadcast(_broadcast?: unknown, _callback?: unknown): void {}
  createGroup(_group?: unknown, _callback?: unknown): void {}

  #updateGroup(id: string): void {
    const group = this.groups[id] ?? new CBroadcastGroup(this.#server, id);
    group.get((loaded) => {
      if (!loaded) return;
      this.groups[loaded.id ?? ''] = loaded;
      this.dispatch('onBroadcastGroupChanged', [loaded]);
    });
  }

  /** Looks which of the known dial lists have changed or gone. The server tells of a new one by a message with its id. */
  #refreshGroups(): void {
    this.#ask({ show_group_type: 'dial_list', show_brec_phone_lists: true }, (answer) => {
      if (answer.outcome !== 'data' && answer.outcome !== 'empty') return;
      const groups = answer.outcome === 'data' ? answer.data.groups : [];
      const told = new Map(groups.map(({ group }) => [group.id, group]));
      for (const [id, known] of Object.entries(this.groups)) {
        const group = told.get(id);
        if (group) {
          this.groups[id] = group;
          this.dispatch('onBroadcastGroupChanged', [group]);
        } else {
          this.dispatch('onBroadcastGroupDeleted', [known]);
          delete this.groups[id];
        }
      }
    });
  }

  #ask(parameters: CommandArguments, take: (answer: ConferencingAnswer<Told>) => void): void {
    const server = this.#server;
    const read = (document: XmlDocument): Told | undefined => {
      const broadcasts = find('session', find('broadcast_sessions', document)[0]).flatMap((element) =>
        loaded(new CBroadcast(server), element),
      );
      const groups = find('groups', document).flatMap((groups) => {
        const owner = groups.getAttribute('owner') ?? undefined;
        const members = find('group', groups).flatMap((element) => loaded(new CBroadcastGroup(server), element));
        return members.map((group) => ({ group, owner }));
      });
      return broadcasts.length || groups.length ? { broadcasts, groups } : undefined;
    };
    askConferencing(server, 'bix', parameters, read, continued(this, take));
  }
}

function loaded<T extends Described>(record: T, element: XmlElement): T[] {
  return record.load(element) ? [record] : [];
}

function idsOf(items: OneOrMore<{ id: string | undefined }>): string {
  return joinList([items].flat().map((item) => (typeof item === 'string' ? item : item.id)));
}
