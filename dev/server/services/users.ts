/*
 * Registers how the web services answer questions about users: a fixed right, fixed preferences,
 * personal data out of people, and a profile that clients can change. The profiles live in a map
 * made by this call, so what updateProfile sets shows in the next getProfile.
 */
import { find, text } from '../../../web/src/infrastructure/formats/xmlReader';
import { el } from '../../../web/src/infrastructure/formats/xmlWriter';
import { Refusal, type RestQuestion, type WebServices } from '../webServices';

/** What the server keeps of the users themselves: rights, profile, account, and the servers they are also served by. */
export function serveUsers(services: WebServices): void {
  const { people } = services;
  const profiles = new Map<string, Map<string, string>>();
  // Builds the profile at the first question and keeps it, so later changes in people don't reach
  // it. An unknown login gets one with empty values.
  const profileOf = (login: string) => {
    const { firstName = '', officePhone = '' } = people.get(login) ?? {};
    const profile =
      profiles.get(login) ??
      new Map([
        ['NICKNAME', firstName],
        ['BUSINESS_NUMBER', officePhone],
      ]);
    profiles.set(login, profile);
    return profile;
  };
  services.soap('ZukUserProfile', 'getRights', [el('right', { name: 'VOICE_MAIL', value: 'true' })]);
  services.soap('ZukUserProfile', 'getProfile', ({ login }) =>
    Array.from(profileOf(login), ([name, value]) => el('attribute', { name, value })),
  );
  services.soap('ZukUserProfile', 'updateProfile', ({ login, body }) => {
    const profile = profileOf(login);
    // Attributes new to the profile are added; those that the body doesn't name keep their values.
    for (const attribute of find('attribute', body)) profile.set(text('name')(attribute), text('value')(attribute));
    return {};
  });

  services.rest('GET', '/locator/servers', {
    servers: [{ type: 'EXT_COLLABORATION', subType: 'SAMETIME', integrationMode: 'ATTACHED' }],
  });
  // The "*" is the login: /1.0/users/bo asks for "bo", and an unknown one is refused with 404.
  services.rest('GET', '/1.0/users/*', ({ id }: RestQuestion) => {
    const person = people.get(id);
    if (!person) return new Refusal('NOT_FOUND', `There is no user ${id}`, 404);
    return {
      companyPhone: person.officePhone,
      firstName: person.firstName,
      lastName: person.name,
      instantMessagingId: person.collaborationId,
      devices: person.devices.map(({ type, id, subType }) => ({ type, id, subType })),
      voicemail: {},
      dialingRule: { countryCode: '49', externalPrefix: '0', addPfxForNbLength: 6, exceptionRules: [] },
    };
  });
  services.rest('GET', '/1.0/users/*/preferences', { guiLanguage: 'en', telephony: { clirMode: 'ON' } });
}
