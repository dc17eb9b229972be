import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../dev/middlewareTesting';
import type { Route } from '../../infrastructure/records/routing';
import type { CRoutingManager } from '.';

async function start() {
  const { root, events, company } = await startSignedIn('routingManager');
  const loaded = events();
  const routing = root.routingManager as CRoutingManager;
  /** Runs the step, and gives what the host hears of it, without the errors' details. */
  const told = async (step: () => void) => {
    step();
    await seconds(1);
    return events().map(([name, ...data]) => [name.replace('onRoutingMgr_', ''), ...data]);
  };
  return { routing, told, company, loaded };
}

test('the user hears of his routing when he has signed in, and whenever the host asks', async () => {
  const { routing, told, loaded } = await start();
  const occasion = 'QOR_MDW_RoutingManager_onFirstConnection_';
  expect(loaded).toMatchObject([
    ['onRoutingMgr_ProfilesChanged', { requestId: expect.stringMatching(`^${occasion}\\d+_Profiles$`) }],
    ['onRoutingMgr_StateChanged', { requestId: expect.stringMatching(`^${occasion}\\d+_State$`) }],
  ]);
  const capabilities = { presentationRoute: true, applyProfileRoutes: false, maxProfiles: 5 };
  expect(await told(() => routing.getCapabilities('r1'))).toMatchObject([
    ['GetCapabilities', { capabilities, requestId: 'r1' }],
  ]);
  expect(await told(() => routing.getRoutingProfile('9', 'r2'))).toMatchObject([
    ['GetRoutingProfileError', { resultCode: 'NOT_FOUND' }],
    ['ErrorOccurred', { resultCode: 'ERROR_NOT_FOUND', calledApi: 'getRoutingProfile', requestId: 'r2' }],
  ]);
});

test('a change of routes goes to the server with numbers that can be dialled, or not at all', async () => {
  const { routing, told, company } = await start();
  const other = (number: string): Route => ({ destination: [{ type: 'OTHER', number, selected: true }] });
  expect(await told(() => routing.setRoutes(other('+4930'), undefined, 'desk1', 'r1'))).toEqual([
    ['onMakeDialableSuccess'],
    ['SetRoutesSuccess', 'r1'],
  ]);
  expect(company.requests.at(-1)?.body).toContain('"number":"0004930"');
  const comment = 'The presentation destination phone number (home) of type OTHER is not a phone number';
  expect(await told(() => routing.setRoutes(other('home'), undefined, 'desk1', 'r2'))).toMatchObject([
    ['onMakeDialableError', 'OTHER', { comment }],
    ['SetRoutesError', 'r2', { resultCode: 'MDW_API_BAD_PARAMETER_NUMBER' }],
    ['ErrorOccurred', { labelKey: 'GLOBAL_PARAMETER_ERROR', calledApi: 'setRoutes', requestId: 'r2' }],
  ]);
});
