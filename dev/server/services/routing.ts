import { text } from '../../../web/src/infrastructure/xmlReader';
import { el, encodeXml, type XmlContent } from '../../../web/src/infrastructure/xmlWriter';
import { Refusal, type WebServices } from '../webServices';

/** The profile's name stands in XML as escaped as the service writes it. */
const NAME = 'Office & <more>';
const DESK = { type: 'OFFICE', deviceId: 'desk1', number: '5000', acceptable: true, selected: true };

const XML_ROUTES = [
  el('presentationRoute', [el('destination', DESK)]),
  el('forwardRoute', [
    el('destination', [
      el('type', 'USER'),
      el('information', { login: 'bo', name: encodeXml("O'Ek"), firstName: 'Bo' }),
    ]),
  ]),
];
const XML_SUMMARY = { id: '1', name: encodeXml(NAME), default: true };
const XML_PROFILE = [
  el('id', '1'),
  el('name', encodeXml(NAME)),
  el('default', true),
  el('updatable', true),
  ...XML_ROUTES,
];

const JSON_ROUTES = {
  presentationRoutes: [{ destinations: [DESK] }],
  forwardRoutes: [
    {
      forwardType: 'IMMEDIATE',
      destinations: [{ type: 'USER', information: { loginName: 'bo', lastName: "O'Ek", firstName: 'Bo', email: '' } }],
    },
  ],
};
const JSON_SUMMARY = { id: '1', name: NAME, defaultProfile: true };
const JSON_PROFILE = { ...JSON_SUMMARY, updatable: true, ...JSON_ROUTES };

const OFFERED = ['presentationRoute', 'forwardRoute', 'overflowRoute', 'currentDevice', 'manageProfile'];
const CAPABILITIES = {
  ...Object.fromEntries(OFFERED.map((name) => [name, true])),
  applyProfileRoutes: false,
  maxProfiles: 5,
};

/** Where the calls of "al" go: to his desk, and on to "bo". He has one profile, "1". */
export function serveRouting(services: WebServices): void {
  const serve = (action: string, answer?: XmlContent) =>
    services.soap('ZukRoutingManagement', action, ({ body }) => {
      const id = text('profileId')(body);
      return id && id !== '1' ? new Refusal('ERROR_UNKNOWN_PROFILE', `There is no profile ${id}`) : answer;
    });
  serve('getProfiles', [el('profile', XML_PROFILE)]);
  for (const action of ['getProfile', 'createProfile', 'setProfile']) serve(action, XML_PROFILE);
  serve('getRoutingState', [
    el('appliedProfile', XML_SUMMARY),
    el('activableProfile', XML_SUMMARY),
    el('currentDeviceId', 'desk1'),
    ...XML_ROUTES,
    el('overflowRoute', [el('overflowType', 'BUSY'), el('destination', { type: 'VOICEMAIL' })]),
  ]);
  serve('getCapabilities', CAPABILITIES);
  for (const action of ['deleteProfiles', 'deleteAllProfiles', 'applyProfileRoutes']) serve(action);
  for (const action of ['setRoutes', 'setOverflowRoutes', 'cancelOverflowRoutes']) serve(action);

  services.rest('GET', '/1.0/routing', CAPABILITIES);
  services.rest('POST', '/1.0/routing');
  services.rest('GET', '/1.0/routing/state', {
    appliedProfile: JSON_SUMMARY,
    activableProfiles: [JSON_SUMMARY],
    currentDeviceId: 'desk1',
    ...JSON_ROUTES,
    overflowRoutes: [{ overflowType: 'BUSY', destinations: [{ type: 'VOICEMAIL' }] }],
  });
  services.rest('GET', '/1.0/routing/profiles', { profiles: [JSON_PROFILE] });
  services.rest('PUT', '/1.0/routing/profiles', JSON_PROFILE);
  services.rest('DELETE', '/1.0/routing/profiles');
  services.rest('GET', '/1.0/routing/profiles/1', JSON_PROFILE);
  services.rest('POST', '/1.0/routing/profiles/1', JSON_PROFILE);
  services.rest('PUT', '/1.0/routing/profiles/1');
  services.rest('DELETE', '/1.0/routing/profiles/1');
  services.rest('POST', '/1.0/routing/overflowroute');
  services.rest('DELETE', '/1.0/routing/overflowroute');
  services.rest('GET', '/1.0/routing/personalComputerMode', { mode: 'NOMADIC_SIP' });
  services.rest('POST', '/1.0/routing/sipNomadicNumber', { number: '5099' });
}
