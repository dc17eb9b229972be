import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type RecordingHost, startLog } from '../../../dev/testing';
import { keyedRecord } from '../infrastructure/data';
import { CEventDispatcher } from '../infrastructure/events';
import { logger } from '../infrastructure/logging';
import { continued, operation } from '../infrastructure/operation';
import type { Answered } from '../infrastructure/outcome';
import { CStorage } from '../infrastructure/storage';
import { timerObj } from '../infrastructure/timers';
import type { ConnectionEvents } from './connectionEvents';
import { CBADParameterError, CZUKError, type ErrorPayload } from './errorsHandler';
import { CManager, type ManagerRoot } from './manager';

interface Group {
  id: string;
  name: string;
}

interface GroupEvents {
  onHistoryMgr_group: [{ group: Group; requestId?: string }];
  onHistoryManager_ErrorOccurred: [ErrorPayload];
  onHistoryMgr_ErrorOccurred: [ErrorPayload];
}

/** A small manager, as they are written: it keeps the user's groups, in memory and in the store. */
class Groups extends CManager<GroupEvents> {
  readonly groups = keyedRecord<Group>();
  readonly #store = new CStorage();
  readonly #refreshTimer = new timerObj('refreshGroups');
  readonly #ask: (id: string, callback: Answered<Group>) => void;

  constructor(root: ManagerRoot, ask: (id: string, callback: Answered<Group>) => void) {
    super(root, 'historyManager', [
      'onHistoryMgr_group',
      'onHistoryManager_ErrorOccurred',
      'onHistoryMgr_ErrorOccurred',
    ]);
    this.#ask = ask;
  }

  protected start(): void {
    this.#refreshTimer.setLogger(logger, this.logCategory);
    this.followConnection((_event, userChanged) => {
      if (userChanged) for (const id of Object.keys(this.groups)) delete this.groups[id];
      this.reportReady(true);
      this.#refreshTimer._setInterval(() => Object.keys(this.groups).forEach((id) => void this.getGroup({ id })), 60);
    });
  }

  @operation({ names: ['query', 'requestId'], called: true, makesRequestId: true })
  getGroup(query: { id?: string }, requestId?: string): void {
    this.logCall();
    if (!query.id) {
      const comment = 'getGroup() called without id!';
      this.report(CBADParameterError.getNewInstance(), { label: 'MISSING_GROUP_ID_PARAMETER', comment });
      return;
    }
    const answered = continued(this, (group?: Group, error?: { resultCode: string; comment: string }) => {
      if (error) {
        this.report(CZUKError.getNewInstance(error.resultCode, error.comment, 'ZUKRestGroups', 'getGroup'));
        return;
      }
      const { id, name } = group as Group;
      this.groups[id] = { id, name };
      this.#store.add('groups', [{ id, data: name }]);
      this.announce('onHistoryMgr_group', [{ group: { id, name }, requestId }]);
    });
    this.#ask(query.id, answered);
  }
}

let host: RecordingHost;
let manager: Groups;
let answer: Answered<Group>;
const ready: unknown[][] = [];
const heard: [string, Record<string, unknown>][] = [];
const bus = () =>
  new CEventDispatcher<ConnectionEvents>(['onConnectionMgr_ConnectSuccess', 'onConnectionMgr_Disconnect']);
let connectManager: ManagerRoot['connectManager'] & { loginParams: { server: string } };
const connect = (useridZuk?: string) => {
  const success = { useridZuk, isReconnect: false, ignoreReloadData: false, domainType: 'PRIVATE' } as const;
  expect(connectManager.dispatch('onConnectionMgr_ConnectSuccess', [success])).toBe(true);
};

beforeEach(async () => {
  vi.useFakeTimers({ now: 1000 });
  ({ host } = await startLog());
  connectManager = Object.assign(bus(), { loginParams: { server: 'uc.example.com' } });
  const root = {
    connectManager,
    systemManager: { setManagerReady: (...report: unknown[]) => void ready.push(report) },
  };
  manager = new Groups(root, (_id, callback) => {
    answer = callback;
  });
  manager.init();
  heard.length = 0;
  for (const event of ['onHistoryMgr_group', 'onHistoryManager_ErrorOccurred', 'onHistoryMgr_ErrorOccurred'] as const) {
    manager.subscribe(null, event, (payload) => heard.push([event, JSON.parse(JSON.stringify(payload))]));
  }
});
afterEach(() => vi.useRealTimers());

test('an answer goes on with the operation that asked: its errors carry its name, arguments and request id', () => {
  manager.getGroup({ id: 'a' }, 'r1');
  const first = answer;
  manager.getGroup({ id: 'b' });
  answer({ id: 'b', name: 'B' });
  first(undefined, { resultCode: 'E', comment: 'no' });
  first();
  expect(heard.map(([event]) => event)).toEqual([
    'onHistoryMgr_group',
    ...['onHistoryManager_ErrorOccurred', 'onHistoryMgr_ErrorOccurred'],
    ...['onHistoryManager_ErrorOccurred', 'onHistoryMgr_ErrorOccurred'],
  ]);
  const called = { calledApi: 'getGroup', calledApiParameters: { query: { id: 'a' }, requestId: 'r1' } };
  expect(heard[0]?.[1]).toEqual({ group: { id: 'b', name: 'B' }, requestId: 'QOR_MDW_getGroup_1000' });
  expect(heard[1]?.[1]).toMatchObject({ ...called, requestId: 'r1', resultCode: 'E', labelKey: 'GLOBAL_ZUK_ERROR' });
  expect(heard[4]?.[1]).toMatchObject({ ...called, requestId: 'r1', labelKey: 'GLOBAL_CATCH_ERROR' });
});

test('a refusal names the precise reason, and the request id as the caller left it', () => {
  manager.getGroup({});
  expect(heard[1]?.[1]).toMatchObject({
    labelKey: 'MISSING_GROUP_ID_PARAMETER',
    middleWareInfo: { comment: 'getGroup() called without id!', functionName: 'getGroup' },
    calledApiParameters: { query: {}, requestId: 'undefined' },
    requestId: 'QOR_MDW_getGroup_1000',
  });
});

test('a manager starts once, and knows when another user signs in', () => {
  manager.init();
  expect(host.log.at(-1)).toContain('init has been called more than one time!!!');
  const keeps = (useridZuk?: string) => {
    manager.groups['a'] = { id: 'a', name: 'A' };
    connect(useridZuk);
    connectManager.dispatch('onConnectionMgr_Disconnect', [{ cause: 'LOGOUT' }]);
    return 'a' in manager.groups;
  };
  // A guest has no user id.
  expect(['al', 'al', 'bo', undefined, 'bo'].map(keeps)).toEqual([true, true, false, false, false]);
  connectManager.loginParams.server = 'uc.example.org';
  expect(keeps('bo')).toBe(false);
  expect(ready.slice(-2)).toEqual([
    ['historyManager', true],
    ['historyManager', false],
  ]);
});
