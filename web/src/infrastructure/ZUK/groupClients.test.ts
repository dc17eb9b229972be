/*
 * Checks the SOAP and the REST client for groups against test services that answer in place of a
 * real server. Each test hands the same callback to its calls, awaits `seconds(1)`, and then
 * compares two records: the requests that reached the services and the arguments that came back.
 * Both the services and the list of callback arguments are renewed before each test, so nothing
 * carries over from one to the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveGroups } from '../../../../dev/server/services/groups';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import type { MemberRole } from '../records/groups';

let company: Services;
let calls: unknown[][];
/**
 * Keeps the whole argument list, so a call with no arguments (`[]`) differs from one with an
 * explicit undefined (`[undefined]`).
 */
const done = (...args: unknown[]) => void calls.push(args);

beforeEach(async () => {
  company = await startServices();
  serveGroups(company.services);
  calls = [];
});
afterEach(() => vi.useRealTimers());

/**
 * A function and not a constant, because `company` is replaced before each test.
 */
const soap = () => company.core.getSupervision();
const rest = () => company.core.getGroupsRest();

test('the SOAP service reads groups and changes roles', async () => {
  soap().getCapabilities(done);
  soap().getGroup('g1', done);
  soap().getMyGroups(done);
  soap().getGroupMode('g1', done);
  soap().loginGroup('g1', 'BOTH', done);
  // Without a role the request carries no `role` element at all.
  soap().loginGroup('g1', undefined, done);
  soap().logoffGroup('g1', done);
  soap().refreshSupervised('g7', done);
  await seconds(1);
  const sent = company.asked().map((body) => body.replace('<fwSessionId>SID</fwSessionId>', ''));
  expect(sent).toEqual([
    '<getCapabilitiesRequest></getCapabilitiesRequest>',
    '<getGroupRequest><groupId>g1</groupId></getGroupRequest>',
    '<getMyGroupsRequest></getMyGroupsRequest>',
    '<getGroupModeRequest><groupId>g1</groupId></getGroupModeRequest>',
    '<loginGroupRequest><groupId>g1</groupId><role>BOTH</role></loginGroupRequest>',
    '<loginGroupRequest><groupId>g1</groupId></loginGroupRequest>',
    '<logoffGroupRequest><groupId>g1</groupId></logoffGroupRequest>',
    '<refreshSupervisedRequest><groupId>g7</groupId></refreshSupervisedRequest>',
  ]);
  const identity = {
    firstName: 'Al',
    lastName: 'Bundy',
    login: 'al',
    phones: { number: '5000', type: 'OFFICE' },
    email: 'al@example.com',
    tags: [{ name: 'room', value: '7' }],
  };
  const group = {
    identifier: 'g1',
    name: 'Sales',
    type: 'MANAGED',
    members: [{ identity, right: 'BOTH', logRole: 'SUPERVISOR' }],
  };
  expect(calls).toStrictEqual([
    [{ get: true, log: true, mask: false }],
    [group],
    [[group]],
    ['REGULAR'],
    [undefined, undefined],
    [undefined, undefined],
    [undefined, undefined],
    [{ resultCode: 'ERROR_UNKNOWN_GROUP', cause: '', comment: 'There is no group g7' }],
  ]);
});

test('a list of roles is refused by the SOAP service, which would take it for none', async () => {
  soap().loginGroup('g1', [{ l_role: 0 }], done);
  await seconds(1);
  // The refusal comes from the client: nothing is sent, yet the callback gets the error.
  expect(company.asked()).toEqual([]);
  expect(calls).toMatchObject([[{ resultCode: 'ERROR_INVALID_OPERATION' }]]);
});

test('answers without groups give none', async () => {
  for (const action of ['getGroup', 'getMyGroups', 'getGroupMode']) company.services.soap('ZukSupervision', action);
  soap().getGroup('g1', done);
  soap().getMyGroups(done);
  soap().getGroupMode('g1', done);
  await seconds(1);
  // Each getter has its own form of nothing: a group with an empty identifier, an empty list, an
  // empty mode.
  expect(calls).toStrictEqual([[{ identifier: '' }], [[]], ['']]);
});

test('the REST service reads groups of every kind', async () => {
  // Called before REST is open, it calls back without arguments, the first `[]` expected below.
  rest().getMyGroups(done);
  await company.openRest();
  rest().getGroup('g2', done);
  // Without an identifier the path is that of the whole list, `/supervision`.
  rest().getGroup(undefined, done);
  rest().getMyGroups(done);
  rest().getGroup('g7', done);
  // Neither this call nor the next sends a request, and just one of the two calls back. Its "not
  // implemented" comes ahead of the answers that wait for the server.
  rest().getGroupMode(done);
  rest().getCapabilities(done);
  await seconds(1);
  const query = /^\{"loginName":"al"\}&_=\d+$/;
  expect(company.server.requests.map(({ method, path }) => `${method} ${path.slice(13)}`)).toEqual([
    'GET /supervision/g2',
    'GET /supervision',
    'GET /supervision',
    'GET /supervision/g7',
  ]);
  for (const request of company.server.requests) expect(decodeURIComponent(request.query)).toMatch(query);
  const phones = { number: '5000' };
  const identity = { firstName: 'Al', lastName: 'Bundy', login: 'al', phones, email: 'al@example.com' };
  // Members of a hunting group keep the numbers `l_right` and `l_role`, where those of a
  // supervision group have `logRole`.
  const hotline = {
    identifier: 'g2',
    name: 'Hotline',
    groupType: 'HUNTING_GROUP',
    type: 'MANAGED',
    groupMode: 'REGULAR',
    members: [{ identity, right: 'AGENT', l_right: 100, l_role: 0 }],
  };
  const sales = {
    identifier: 'g1',
    name: 'Sales',
    groupType: 'SUPERVISION',
    type: 'MANAGED',
    groupMode: 'REGULAR',
    members: [{ identity, right: 'BOTH', logRole: 'SUPERVISOR' }],
  };
  expect(calls).toStrictEqual([
    [],
    [{}, { resultCode: 'ERROR_INVALID_OPERATION', comment: 'not implemented in Rest Groups interface' }],
    [hotline],
    // The list of groups is no group.
    [undefined],
    [[sales, hotline]],
    [undefined, { resultCode: 'ERROR_UNKNOWN_GROUP', comment: 'There is no group g7' }],
  ]);
  expect(company.host.log.join()).toContain('unserializeSupGroup');
});

test('the REST service changes roles, and calls back on failures only', async () => {
  await company.openRest();
  const participant = { login: 'al', phoneNumber: '', email: 'al@example.com' };
  // Pairs a role with the names expected in the request: `l_role` 11 becomes SUPERVISOR and
  // SUPERVISED, 0 an empty list. A row without a second entry expects no `roles` key.
  const roles: [role: MemberRole | undefined, sent?: string[]][] = [
    ['BOTH', ['SUPERVISOR', 'SUPERVISED']],
    ['SUPERVISED', ['SUPERVISED']],
    [[{ l_role: 100 }], ['AGENT']],
    [[{ l_role: 11 }], ['SUPERVISOR', 'SUPERVISED']],
    [[{ l_role: 0 }], []],
    [[], []],
    [''],
    [undefined],
  ];
  for (const [role] of roles) rest().changeRoleForGroup('g1', [{ participant, role }], done);
  rest().refreshGroups(done);
  // Nobody to change: this adds no request and no callback.
  rest().changeRoleForGroup('g1', [], done);
  await seconds(1);
  const memberId = { loginName: 'al', companyEmail: 'al@example.com' };
  // The refresh has an empty body, which `&&` keeps from `JSON.parse`, since that would throw.
  const asked = company.server.requests.map(({ path, body }) => [path.slice(25), body && JSON.parse(body)]);
  // The conditional spread leaves `roles` out, because `toStrictEqual` tells a missing key from an
  // undefined one. An empty list is truthy and stays in.
  expect(asked).toStrictEqual([
    ...roles.map(([, sent]) => ['/g1/changeRole', { newMemberRoles: [{ memberId, ...(sent && { roles: sent }) }] }]),
    ['/refresh', ''],
  ]);
  expect(calls).toEqual([]);
  expect(company.host.log.join()).toMatch(/!!! CATCH ERROR in ZUKRestGroups::changeRoleForGroup : /);
  // `calls` is still empty here, so the one entry expected next belongs to this failure.
  rest().changeRoleForGroup('g7', [{ participant }], done);
  await seconds(1);
  expect(calls).toMatchObject([[{ resultCode: 'ERROR_UNKNOWN_GROUP' }]]);
});
