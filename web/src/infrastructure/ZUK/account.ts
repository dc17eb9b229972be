import type { XmlDocument, XmlElement } from '../../platform';
import { makeDisplayName } from '../displayName';
import { has, list, own, record, text, textOf } from '../formats/xmlReader';

export interface Device {
  type: string;
  id: string;
  label: string;
  subType: string;
  /** Known once the device states have been asked. */
  state?: string;
}

/** The signed-in user, as the web services know him. In a pushed account what belongs to his session is null. */
export interface Account {
  username?: string;
  pwd?: string | null;
  /** The session's id: none without a session, 0 while a login is due. */
  sid?: string | 0 | null;
  /** The session that a single sign-on started from. */
  kerberosSessionId?: string | null;
  firstName: string;
  lastName: string;
  displayName: string;
  lang: string;
  userType: string;
  /** The id of the main device. */
  mainDevice: string;
  colleaguePhone: string;
  personalPhone: string;
  personalMobile: string;
  devicesList: Device[];
  emailsList: string[];
  collaborationId: string;
  voiceMail: string;
  voiceMailType: string;
  loginName?: string;
  phoneNumber?: string;
  clirMode?: string;
  email?: unknown;
}

/** What the server may change of an account while its session lives. */
export const UPDATED = [
  'username',
  'firstName',
  'lastName',
  'displayName',
  'collaborationId',
  'userType',
  'phoneNumber',
  'colleaguePhone',
  'personalPhone',
  'personalMobile',
  'voiceMail',
  'voiceMailType',
  'lang',
  'devicesList',
  'email',
  'clirMode',
] as const satisfies (keyof Account)[];

/** In rising priority. */
const DEVICES_TYPES_PRIOS = ['NOMADIC', 'ROAMING', 'MOBILE', 'DECT', 'SOFTPHONE', 'DESKPHONE'];

const readDetails = record({
  loginName: text('loginName'),
  firstName: text('firstName'),
  lastName: text('name'),
  collaborationId: text('collaborationId'),
  userType: text('userType'),
  phoneNumber: text('phoneNumber'),
  colleaguePhone: text('colleague'),
  personalPhone: text('personnalPhone'),
  personalMobile: text('personnalMobile'),
  voiceMail: text('voiceMail'),
  voiceMailType: text('voiceMailType'),
  lang: text('language'),
  clirMode: text('clirMode'),
});

const readDevices = list<Device>(
  'devices',
  record({ type: own('type'), id: own('id'), label: own('label'), subType: own('subType') }),
);

export function newAccount(): Account {
  return {
    firstName: '',
    lastName: '',
    displayName: '',
    lang: '',
    userType: '',
    mainDevice: '',
    colleaguePhone: '',
    personalPhone: '',
    personalMobile: '',
    devicesList: [],
    emailsList: [],
    collaborationId: '',
    voiceMail: '',
    voiceMailType: '',
  };
}

/** Whether the user's exchange is a PYX. */
export function isPyxAccount({ userType }: { userType?: string }): boolean {
  return userType === 'PYX' || userType === 'PYX_FLEXOFFICE';
}

/** Takes the account information over. Known devices aren't added again, but mail addresses are. */
export function readAccount(account: Account, document: XmlDocument | undefined): void {
  Object.assign(account, readDetails(document));
  if (account.kerberosSessionId) account.username = account.loginName;
  account.displayName = makeDisplayName(account.firstName, account.lastName);
  const devices = readDevices(document);
  for (const device of devices) {
    if (!account.devicesList.some(({ id }) => id === device.id)) account.devicesList.push(device);
  }
  account.mainDevice = isPyxAccount(account)
    ? (account.phoneNumber ?? '')
    : (mainDeviceOf(devices) ?? account.mainDevice);
  account.emailsList.push(...list('mail', textOf)(document));
}

/** The account as the server pushes it when it has changed: a record of its own, with every device and address. */
export function readPushedAccount(event: XmlElement, isPyxUser: boolean): Account {
  const { loginName, clirMode, ...details } = readDetails(event);
  const devicesList = readDevices(event);
  return {
    username: loginName,
    pwd: null,
    sid: null,
    kerberosSessionId: null,
    ...newAccount(),
    ...details,
    displayName: makeDisplayName(details.firstName, details.lastName),
    mainDevice: isPyxUser ? details.phoneNumber : (mainDeviceOf(devicesList) ?? ''),
    devicesList,
    emailsList: list('mail', textOf)(event),
    ...(has('clirMode')(event) && { clirMode }),
  };
}

/** The id of the first device of the highest priority. */
function mainDeviceOf(devices: readonly Device[]): string | undefined {
  const priorities = devices.map(({ type }) => DEVICES_TYPES_PRIOS.indexOf(type));
  return devices[priorities.indexOf(Math.max(...priorities))]?.id;
}

const readStates = list('deviceState', record({ deviceId: text('deviceId'), state: text('state') }));

/** The devices' states by id, as they were when the server was asked for them. */
export type AskedStates = Map<string, string | undefined>;

/**
 * Gives the known devices the states of an answer; returns the ids of those that came without one. A device whose state has
 * changed since the question keeps it, since the server has pushed a newer one. What an answer brings is no such change for
 * the `later` questions.
 */
export function readDeviceStates(
  account: Account,
  document: XmlDocument | undefined,
  asked: AskedStates,
  later: readonly AskedStates[],
): string[] {
  const states = readStates(document);
  for (const { deviceId, state } of states) {
    const device = account.devicesList.filter(({ id }) => id === deviceId).at(-1);
    if (!device || device.state !== asked.get(deviceId)) continue;
    device.state = state;
    for (const question of later) question.set(deviceId, state);
  }
  return states.filter(({ state }) => !state).map(({ deviceId }) => deviceId);
}
