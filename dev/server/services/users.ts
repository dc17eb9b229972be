import { find, text } from '../../../web/src/infrastructure/xmlReader';
import { el } from '../../../web/src/infrastructure/xmlWriter';
import type { WebServices } from '../webServices';

/** What the server keeps of the users themselves: rights, profile, account, and the servers they are also served by. */
export function serveUsers(services: WebServices): void {
  const profile = new Map([
    ['NICKNAME', 'Al'],
    ['BUSINESS_NUMBER', '5000'],
  ]);
  services.soap('ZukUserProfile', 'getRights', [el('right', { name: 'VOICE_MAIL', value: 'true' })]);
  services.soap('ZukUserProfile', 'getProfile', () =>
    Array.from(profile, ([name, value]) => el('attribute', { name, value })),
  );
  services.soap('ZukUserProfile', 'updateProfile', ({ body }) => {
    for (const attribute of find('attribute', body)) profile.set(text('name')(attribute), text('value')(attribute));
    return {};
  });

  services.rest('GET', '/locator/servers', {
    servers: [{ type: 'EXT_COLLABORATION', subType: 'SAMETIME', integrationMode: 'ATTACHED' }],
  });
  services.rest('GET', '/1.0/users/al', {
    companyPhone: '5000',
    firstName: 'Al',
    lastName: '',
    instantMessagingId: 'al@im.example.com',
    devices: [{ type: 'DESKPHONE', id: 'desk1', subType: '' }],
    voicemail: {},
    dialingRule: { countryCode: '49', externalPrefix: '0', addPfxForNbLength: 6, exceptionRules: [] },
  });
  services.rest('GET', '/1.0/users/al/preferences', { guiLanguage: 'en', telephony: { clirMode: 'ON' } });
}
