/*
 * Checks the profile client against a served SOAP service: what an update sends, how answers
 * become records of texts, how failures reach the callback, and that an older API has no client.
 * The callbacks of all requests go to the one mock `done`, so its calls are compared in order and
 * cleared after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { serveUsers } from '../../../../dev/server/services/users';
import { Refusal } from '../../../../dev/server/webServices';
import { seconds, startServices } from '../../../../dev/testing/services';
import { el } from '../formats/xmlWriter';

const done = vi.fn();

afterEach(() => {
  done.mockClear();
  vi.useRealTimers();
});

// The client's namespace depends on the API version, so the same steps run with two of them.
test.each(['7.3', '8.1'])('what can be changed of a profile is changed on a server of API %s', async (api) => {
  const { core, services, host, asked } = await startServices({ api });
  serveUsers(services);
  const client = core.getUserProfile();
  // Two of the four keys are sent. The empty fax number goes along, since a value isn't checked,
  // and `constructor` counts as unknown although every plain object inherits that name.
  client?.updateProfile({ nickname: 'A & B', public_photo_url: 'x', constructor: 'y', fax_number: '' }, done, 'r1');
  await seconds(1);
  expect(asked()).toEqual([
    '<updateProfileRequest><fwSessionId>SID</fwSessionId><attribute><name>NICKNAME</name><value>A & B</value></attribute><attribute><name>FAX_NUMBER</name><value></value></attribute></updateProfileRequest>',
  ]);
  expect(host.log.join()).toContain("public_photo_url can't be changed");
  client?.getProfile(done);
  client?.getRights(done);
  await seconds(1);
  // The update reports no error and hands its request id back. The profile read afterwards holds
  // the new nickname.
  expect(done.mock.calls).toEqual([
    [undefined, 'r1'],
    [{ NICKNAME: 'A & B', BUSINESS_NUMBER: '5000', FAX_NUMBER: '' }],
    [{ VOICE_MAIL: 'true' }],
  ]);
});

test('nameless texts are left out, the last of a name counts, and failures come behind an empty record', async () => {
  const { core, services } = await startServices();
  const right = (name: string, value: string) => el('right', { name, value });
  services.soap('ZukUserProfile', 'getRights', [
    right('A', '1'),
    right('', '2'),
    right('__proto__', '3'),
    right('A', '4'),
  ]);
  services.soap('ZukUserProfile', 'updateProfile', new Refusal('ERROR_X', 'why'));
  const client = core.getUserProfile();
  client?.getRights(done);
  client?.getProfile(done);
  client?.updateProfile({}, done, 'r1');
  await seconds(1);
  const [rights, profile, update] = done.mock.calls;
  // The second A overwrites the value 1 with 4 but keeps the first place. `__proto__` has to
  // arrive as an ordinary key of the record.
  expect(Object.entries(rights?.[0])).toEqual([
    ['A', '4'],
    ['__proto__', '3'],
  ]);
  // No answer is set up for `getProfile`, so the request fails, and the callback still gets a
  // record before the error.
  expect(profile).toEqual([{}, { resultCode: 'ERROR_UNEXPECTED', comment: 'No action getProfile' }]);
  expect(update).toEqual([{ resultCode: 'ERROR_X', comment: 'why' }, 'r1']);
});

test('a server without the service has no client', async () => {
  const { core } = await startServices({ api: '7.2' });
  expect(core.getUserProfile()).toBeUndefined();
});
