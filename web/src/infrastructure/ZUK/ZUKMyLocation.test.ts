import { expect, test, vi } from 'vitest';
import { seconds, startServices } from '../../../../dev/testing/services';
import { el, serialize } from '../formats/xmlWriter';
import { ZUKMyLocation } from './ZUKMyLocation';

test('profiles are read one by one or all together, and a failure brings empty ones', async () => {
  const { server, core, asked } = await startServices();
  let resultCode = 'SUCCESS';
  const profile = el('profile', { id: 'p1', active: 'TRUE', activable: 'true', ringingDevice: 'a' });
  profile.append_child(el('ringingDevice', 'b'));
  server.route('/api/services/ZukMyLocation', (_request, reply) =>
    reply.send(200, serialize(el('answer', [el('resultCode', resultCode), el('comment', 'why'), profile]))),
  );
  const location = new ZUKMyLocation();
  location.setUp('https://uc.example.com/api/services/ZukMyLocation', core, '7.0');
  const told: unknown[][] = [];
  const tell = (...args: unknown[]) => told.push(args);
  for (resultCode of ['SUCCESS', 'ERROR_X']) {
    location.getProfile('p1', tell);
    location.getProfiles(tell);
    await seconds(1);
  }
  const empty = {
    id: '',
    label: '',
    defaultProfile: false,
    active: false,
    activable: false,
    customAvailable: false,
    customRequired: false,
    currentDeviceId: '',
    ringingDevice: [],
    customNumber: '',
  };
  const read = { ...empty, id: 'p1', activable: true, ringingDevice: ['a', 'b'] };
  const error = { code: 'ERROR_X', comment: 'why' };
  expect(told).toEqual([[read], [[read]], [empty, error], [[], error]]);
  expect(asked()[0]).toBe(
    '<getProfileRequest><fwSessionId>SID</fwSessionId><loginName>al</loginName><profileId>p1</profileId></getProfileRequest>',
  );
  vi.useRealTimers();
});
