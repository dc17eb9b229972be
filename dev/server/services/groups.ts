import { text } from '../../../web/src/infrastructure/xmlReader';
import { el, type XmlContent } from '../../../web/src/infrastructure/xmlWriter';
import { Refusal, type WebServices } from '../webServices';

const XML_GROUP = [
  el('identifier', 'g1'),
  el('name', 'Sales'),
  el('type', 'MANAGED'),
  el('member', [
    el('identity', [
      el('login', 'al'),
      el('phone', { number: '5000', type: 'OFFICE' }),
      el('email', 'al@example.com'),
      el('tag', { name: 'room', value: '7' }),
    ]),
    el('right', 'BOTH'),
    el('logRole', 'SUPERVISOR'),
  ]),
];

const AL = { id: { loginName: 'al', phoneNumber: '5000', companyEmail: 'al@example.com' } };
const JSON_GROUP = {
  identifier: 'g1',
  name: 'Sales',
  props: { type: 'SUPERVISION', userManaged: false, mode: 'REGULAR' },
  members: [{ partyInfo: AL, rights: ['SUPERVISOR', 'SUPERVISED'], roles: ['SUPERVISOR'] }],
};
const HUNTING_GROUP = {
  identifier: 'g2',
  name: 'Hotline',
  props: { type: 'HUNTING_GROUP', userManaged: false, mode: 'REGULAR' },
  members: [{ partyInfo: AL, rights: ['AGENT'], roles: [] }],
};

/** "al" is a supervisor in the group "g1" and may be an agent in "g2", which only the newer service knows. */
export function serveGroups(services: WebServices): void {
  const serve = (action: string, answer?: XmlContent) =>
    services.soap('ZukSupervision', action, ({ body }) => {
      const id = text('groupId')(body);
      return id && id !== 'g1' ? new Refusal('ERROR_UNKNOWN_GROUP', `There is no group ${id}`) : answer;
    });
  serve('getCapabilities', { get: 'true', log: 'true', mask: 'false' });
  serve('getGroup', [el('group', XML_GROUP)]);
  serve('getMyGroups', [el('group', XML_GROUP)]);
  serve('getGroupMode', { groupMode: 'REGULAR' });
  for (const action of ['loginGroup', 'logoffGroup', 'refreshSupervised']) serve(action);

  services.rest('GET', '/1.0/supervision', { groups: [JSON_GROUP, HUNTING_GROUP] });
  services.rest('POST', '/1.0/supervision/refresh');
  for (const group of [JSON_GROUP, HUNTING_GROUP]) {
    services.rest('GET', `/1.0/supervision/${group.identifier}`, group);
    services.rest('POST', `/1.0/supervision/${group.identifier}/changeRole`);
  }
}
