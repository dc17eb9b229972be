/*
 * Gives out softphone configuration as XML files, by path or through a login request that names
 * the file's address. Both ways end in `sendFile`, which finds the person owning the softphone
 * number and builds the phone's or the desktop's form. Both forms take their SIP account from
 * `account`.
 */
import { el, type SOAPObject, serialize } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Reply } from '..';
import type { Company } from '../company';
import type { Person } from '../people';
import { PRIVATE } from '../webServices';

/** What a user's account says of his phone's softphone, beside its number. */
export const SOFTPHONE = { type: 'SOFTPHONE', label: 'Phone', subType: 'VIQ_MOBILE_IPHONE' };
/** The password of every SIP account. */
export const SIP_PASSWORD = 'sip-secret-1';

/** The configuration of each softphone device, below "/DM/": in the phone's form, or in the desktop's. */
export function serveDeviceManagement(company: Company): void {
  const sendFile = (path: string, reply: Reply) => {
    // `/DM/VIQMobile/5001@` followed by the domain and `.xml` gives folder VIQMobile and number
    // 5001. The path is decoded first, as the `@` may come escaped. A path of another form leaves
    // `domain` undefined and ends in the 404.
    const [, folder, number = '', domain] = /^\/DM\/(\w+)\/(.*)@([^@]+)\.xml$/.exec(decodeURIComponent(path)) ?? [];
    const isOwner = ({ devices }: Person) => devices.some(({ id, type }) => type === 'SOFTPHONE' && id === number);
    const owner = [...company.people.values()].find(isOwner);
    if (!owner || domain !== PRIVATE) reply.send(404, '<html><body>Not found</body></html>');
    else reply.send(200, folder === 'VIQMobile' ? mobileFile(number, owner) : desktopFile(number, owner));
  };
  company.route('/DM/', ({ path }, reply) => sendFile(path, reply));
  // With a server below API 8 a phone asks here for its file, and names its session.
  company.route('/UnifiedLogin/authenticate', ({ query }, reply) => {
    const fields = new URLSearchParams(query);
    const target = fields.get('VopApplicationUrl') ?? '';
    const isKnown = !!company.web.userOf(fields.get('VopUserId') ?? '');
    // `canParse` keeps `new URL` from throwing on an empty or broken address. Host and query of
    // the address are ignored.
    if (isKnown && URL.canParse(target)) sendFile(new URL(target).pathname, reply);
    else reply.send(401);
  });
}

function mobileFile(number: string, owner: Person): string {
  const group = { sipgroup1domainname: PRIVATE, sipgroup1authenticationpassword: SIP_PASSWORD };
  const codec = { codec: 'PCMA', rtp_map: '8', enable: 'true', payloadType: '8', samplingRate: '8000' };
  const data = [el('sipUser', account(number, owner)), el('RTP', [el('audio_codec', codec)]), el('SIP', group)];
  const root = serialize(el('Mobile', [el('data', data)]));
  // The prefix and its namespace are put in after serializing. The first pattern needs a root
  // without attributes, and the second is anchored to the end so that it hits the closing root
  // tag.
  return root
    .replace('<Mobile>', '<Mobile:Mobile xmlns:Mobile="urn:mobile">')
    .replace(/<\/Mobile>$/, '</Mobile:Mobile>');
}

function desktopFile(number: string, owner: Person): string {
  const data: SOAPObject[] = [
    el('sipUser', { ...account(number, owner), SIPMaxCall: '3' }),
    el('video', { Video_capability: 'true' }),
  ];
  return serialize(el('sipuriVIQPC', [el('data', data)]));
}

/**
 * The device's number is the user name, while the login name is the owner's.
 */
function account(user_name: string, { loginName, firstName }: Person) {
  const login = { login_name: loginName, user_password: SIP_PASSWORD };
  return { user_name, display_name: firstName, ...login, user_domain: PRIVATE };
}
