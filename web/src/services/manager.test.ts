import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type RecordingHost, startLog } from '../../../dev/testing/platform';
import { clear, keyedRecord } from '../infrastructure/data';
import { CEventDispatcher, event } from '../infrastructure/events';
import type { CCoreLibrary } from '../infrastructure/library';
import { operation, operationsOf } from '../infrastructure/operation';
import type { Answered } from '../infrastructure/outcome';
import { SignedInUser } from '../infrastructure/signedInUser';
import { EVENTS as CONNECTION_EVENTS } from './connectionEvents';
import { CCOMMONError, type ErrorPayload } from './errorsHandler';
import { CManager } from './manager';
import { ManagerPart, withParts } from './managerParts';
import type { CQOR } from './qor';

interface Group {
  id: string;
  name: string;
}
type Ask = (id: string, callback: Answered<Group>) => void;

const EVENTS = {
  onHistoryMgr_group: event<[{ group: Group; requestId?: string }]>(),
  onHistoryMgr_groupGone: event<[{ id: string }]>(),
  onHistoryManager_ErrorOccurred: event<[ErrorPayload]>(),
  onHistoryMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** Fetching the user's groups. */
class Fetching extends ManagerPart<Groups> {
  @operation({ names: ['query', 'requestId'], called: true, makesRequestId: true })
  getGroup(query: { id?: string }, requestId?: string): void {
    this.manager.logCall();
    if (!query.id) this.manager.refuse('MISSING_GROUP_ID_PARAMETER', 'getGroup() called without id!');
    const answered = this.manager.answeredValueFirst('ZUKRestGroups', ({ id, name }: Group) => {
      this.manager.groups[id] = { id, name };
      this.manager.announce('onHistoryMgr_group', [{ group: { id, name }, requestId }]);
    });
    this.manager.ask(query.id, answered);
  }
}

/** Leaving them. */
class Leaving extends ManagerPart<Groups> {
  readonly #left: string[];

  constructor(manager: Groups, left: string[]) {
    super(manager);
    this.#left = left;
  }

  override start(): void {
    const note = (what: string) => void this.#left.push(what);
    this.manager.followConnection(
      (_event, isFirst) => note(isFirst ? 'first' : 'again'),
      () => {},
    );
  }

  /** A failure here is only logged, and a refusal is reported all the same. */
  @operation({ names: ['id'], report: 'log', answer: false })
  leaveGroup(id: string): boolean {
    this.#find(id);
    this.#left.push(id);
    delete this.manager.groups[id];
    return true;
  }

  #find(id: string): Group {
    const known = this.manager.groups[id];
    if (known) return known;
    return this.manager.endWith('onHistoryMgr_groupGone', [{ id }], CCOMMONError.getNewInstance('GONE'));
  }
}

const left: string[] = [];
const parts = (manager: Groups) =>
  [
    new Fetching(manager),
    new Leaving(manager, left),
    operationsOf(manager, {
      refreshGroup: { names: ['id'], does: (id: string) => manager.getGroup({ id }, `refresh_${id}`) },
    }),
  ] as const;

/** A small manager, as large ones are written: one object, and a part for each idea. */
class Groups extends withParts(CManager<typeof EVENTS>, parts) {
  readonly groups = keyedRecord<Group>();
  readonly ask: Ask;

  constructor(root: CQOR, library: CCoreLibrary, ask: Ask) {
    super(root, library, 'historyManager', EVENTS);
    this.ask = ask;
  }

  protected start(): void {
    this.followConnection(() => this.reportReady(true));
  }

  protected override forgetUser(): void {
    clear(this.groups);
  }
}

let host: RecordingHost;
let manager: Groups;
let answer: Answered<Group>;
let user: SignedInUser;
let connectManager: CEventDispatcher<typeof CONNECTION_EVENTS>;
const ready: unknown[][] = [];
const heard: [string, Record<string, unknown>][] = [];

beforeEach(async () => {
  vi.useFakeTimers({ now: 2_000_000_000_000 });
  ({ host } = await startLog());
  connectManager = new CEventDispatcher(CONNECTION_EVENTS);
  user = new SignedInUser();
  const root = {
    connectManager,
    systemManager: { setManagerReady: (...report: unknown[]) => void ready.push(report) },
  };
  manager = new Groups(root as unknown as CQOR, { user } as unknown as CCoreLibrary, (_id, callback) => {
    answer = callback;
  });
  manager.init();
  heard.length = 0;
  left.length = 0;
  for (const name of Object.keys(EVENTS) as (keyof typeof EVENTS)[]) {
    manager.subscribe(null, name, (payload) => heard.push([name, JSON.parse(JSON.stringify(payload))]));
  }
});
afterEach(() => vi.useRealTimers());

const names = () => heard.splice(0).map(([name]) => name.replace('onHistory', ''));

test('an answer goes on with the operation that asked: its errors carry its name, arguments and request id', () => {
  manager.getGroup({ id: 'a' }, 'r1');
  const first = answer;
  manager.getGroup({ id: 'b' });
  answer({ id: 'b', name: 'B' });
  first(undefined, { resultCode: 'E', comment: 'no' });
  first();
  const called = { calledApi: 'getGroup', calledApiParameters: { query: { id: 'a' }, requestId: 'r1' } };
  expect(heard[0]?.[1]).toEqual({ group: { id: 'b', name: 'B' }, requestId: 'QOR_MDW_getGroup_2000000000000' });
  expect(heard[1]?.[1]).toMatchObject({
    ...called,
    requestId: 'r1',
    resultCode: 'E',
    webService: 'ZUKRestGroups',
    webServiceOperation: 'getGroup',
    labelKey: 'GLOBAL_ZUK_ERROR',
    middleWareInfo: { className: 'Groups' },
  });
  expect(heard[3]?.[1]).toMatchObject({ ...called, requestId: 'r1', labelKey: 'GLOBAL_CATCH_ERROR' });
  const errors = ['Manager_ErrorOccurred', 'Mgr_ErrorOccurred'];
  expect(names()).toEqual(['Mgr_group', ...errors, ...errors]);
});

test('a refusal ends the operation with its precise reason, or with an event of its own', () => {
  manager.getGroup({});
  expect(heard[0]?.[1]).toMatchObject({
    labelKey: 'MISSING_GROUP_ID_PARAMETER',
    middleWareInfo: { comment: 'getGroup() called without id!', functionName: 'getGroup', className: 'Groups' },
    calledApiParameters: { query: {}, requestId: 'undefined' },
  });
  expect(names()).toHaveLength(2);
  expect(manager.leaveGroup('x')).toBe(false);
  expect(names()).toEqual(['Manager_ErrorOccurred', 'Mgr_ErrorOccurred', 'Mgr_groupGone']);
  expect(left).toEqual([]);
});

test('the manager offers what its parts and tables do, each name once', () => {
  manager.refreshGroup('a');
  answer({ id: 'a', name: 'A' });
  expect(heard[0]?.[1]).toMatchObject({ requestId: 'refresh_a' });
  expect(manager.leaveGroup('a')).toBe(true);
  expect('start' in Object.getOwnPropertyDescriptors(manager)).toBe(false);

  const twice = (owner: Groups) => [new Fetching(owner), new Fetching(owner)] as const;
  class Twice extends withParts(CManager<typeof EVENTS>, twice) {
    protected start(): void {}
  }
  const build = () => new Twice({} as CQOR, {} as CCoreLibrary, 'historyManager', EVENTS);
  expect(build).toThrow('Twice has two operations called getGroup');
});

test('a manager starts once, and forgets a user when somebody else signs in', () => {
  manager.init();
  expect(host.log.at(-1)).toContain('init has been called more than one time!!!');
  const connect = () => {
    const success = { isReconnect: true, ignoreReloadData: false, domainType: 'PRIVATE' } as const;
    expect(connectManager.dispatch('onConnectionMgr_ConnectSuccess', [success])).toBe(true);
    connectManager.dispatch('onConnectionMgr_Disconnect', [{ cause: 'LOGOUT' }]);
  };
  const { groups } = manager;
  groups['a'] = { id: 'a', name: 'A' };
  connect();
  connect();
  expect(Object.keys(groups)).toEqual(['a']);
  const late = user.whileCurrent(() => left.push('late'));
  user.replace();
  late();
  connect();
  expect([Object.keys(groups), left]).toEqual([[], ['first', 'again', 'first']]);
  expect(ready.slice(-2)).toEqual([
    ['historyManager', true],
    ['historyManager', false],
  ]);
});
