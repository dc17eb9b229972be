/*
 * Runs the REST clients for servers and for a user's account against the development server, and
 * gathers their answers in one spy, so that what comes back and in which order is compared at
 * once.
 */
import { expect, test, vi } from 'vitest';
import { serveUsers } from '../../../../dev/server/services/users';
import { seconds, startServices } from '../../../../dev/testing/services';

test("the REST services tell a user's account and preferences, and the servers beside the company's", async () => {
  const { core, services, server } = await startServices();
  const done = vi.fn();
  // Asked before a session is opened, this gets no answer at all: 'early' is missing from the
  // calls expected below.
  core.getRestServers().getServers(done, 'early');
  core.getApiFwk().openRestSession(true);
  await seconds(1);
  core.getRESTLocators();
  await seconds(1);
  serveUsers(services);
  core.getRestServers().getServers(done, 'r1');
  core.getRestUserInfo().getUserInformation('al', 'r2', done);
  core.getRestUserInfo().getUserPreferences('al', 'r3', done);
  await seconds(1);
  services.rest('GET', '/locator/servers');
  core.getRestServers().getServers(done, 'r4');
  // The slash belongs to the name: the refusal names b/o whole, so it wasn't taken for a further
  // step of the path.
  core.getRestUserInfo().getUserInformation('b/o', 'r5', done);
  await seconds(1);
  expect(done.mock.calls).toEqual([
    [{ servers: [{ type: 'EXT_COLLABORATION', subType: 'SAMETIME', integrationMode: 'ATTACHED' }] }, 'r1'],
    [
      {
        phoneNumber: '5000',
        firstName: 'Al',
        lastName: 'Bundy',
        collaborationId: 'al@im.example.com',
        devicesList: [{ type: 'DESKPHONE', id: 'desk1', subType: '' }],
        dialingRule: { countryCode: '49', externalPrefix: '0', addPfxForNbLength: 6 },
      },
      'r2',
    ],
    [{ guiLanguage: 'en', clirMode: 'ON' }, 'r3'],
    [{}, 'r4'],
    [{ resultCode: 'NOT_FOUND', comment: 'There is no user b/o' }, 'r5'],
  ]);
  expect(server.requests.at(-2)?.query).toBe('');
  vi.useRealTimers();
});
