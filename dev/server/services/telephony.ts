/*
 * Answers call control and device states for the web services. Requests over SOAP and REST are
 * reduced to plain arguments and passed to a replaceable call control, whose default knows one
 * fixed call. Device states are written on the people's own device records, which the state query
 * reads back, and each change is pushed to the device's owner if there is a session.
 */
import { text } from '../../../web/src/infrastructure/formats/xmlReader';
import { el, type XmlContent } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { People } from '../people';
import type { SessionServer } from '../sessionServer';
import { Refusal, type RestQuestion, type WebServices } from '../webServices';

/** What a request says, by the names of its elements. */
export type CallArguments = Readonly<Partial<Record<string, string>>>;

/** A call as its user sees it. */
export interface UserCall {
  readonly callRef: string;
  readonly participants: readonly Readonly<Record<'firstName' | 'name' | 'phoneNumber', string>>[];
  readonly leg: { readonly deviceId: string; readonly media: string; readonly state: string };
}

/** The calls that the web services act on. */
export interface CallControl {
  /**
   * A refusal is returned, not thrown; the REST handlers test the result for it.
   */
  act(login: string, action: string, args: CallArguments): XmlContent | Refusal;
  callsOf(login: string): UserCall[];
}

const ACTIONS = `makeCall pickup answer reject redirect redirectToVoiceMail overflowToVoiceMail hold retrieve alternate
  transfer blindTransfer merge switchDevice sendDtmf startRecord stopRecord pauseRecord resumeRecord addParticipant
  holdParticipant retrieveParticipant dropParticipant dropMe terminate`.split(/\s+/);

/** The actions that newer clients ask for over REST. */
const REST_ACTIONS = ['sendDtmf', 'callback'];

/** The one call of each user, "call:1" with "bo" on the device "desk1". Nothing changes it. */
const STILL_CALL: CallControl = {
  act(_login, action, { callRef, activeCallRef, otherCallRef }) {
    // Taken from the list that clients are shown, so both agree on the reference. It is reached
    // through "this", so "act" has to be called on its object.
    const [{ callRef: known }] = this.callsOf('') as [UserCall];
    if (action === 'makeCall') return { requestId: 'r1', callRef: known };
    // Only the first reference given is checked: a transfer with activeCallRef "call:1" and
    // otherCallRef "call:9" succeeds. An empty callRef counts as given and is refused.
    const wanted = callRef ?? activeCallRef ?? otherCallRef;
    return wanted === known ? {} : new Refusal('ERROR_CALL_NOT_FOUND', `There is no call ${wanted}`);
  },
  callsOf: () => [
    {
      callRef: 'call:1',
      participants: [{ firstName: 'Bo', name: 'Ek', phoneNumber: '5001' }],
      leg: { deviceId: 'desk1', media: 'AUDIO', state: 'ACTIVE' },
    },
  ],
};

/** Whether the users' devices are in service. A device's owner hears of its changes. */
export class DeviceStates {
  readonly #people: People;
  readonly #session: SessionServer | undefined;

  constructor({ people, session }: { people: People; session?: SessionServer }) {
    this.#people = people;
    this.#session = session;
  }

  /** False where the user has no such device. */
  set(loginName: string, deviceId: string, state: 'IN_SERVICE' | 'OUT_OF_SERVICE'): boolean {
    // An unknown user and an unknown device end alike: false, with nothing changed or pushed.
    const device = this.#people.get(loginName)?.devices.find(({ id }) => id === deviceId);
    if (!device) return false;
    // Changes the person's own record, so the new state shows in getDevicesState without another
    // store.
    device.state = state;
    this.#session?.pushEvent(loginName, 'telephony', 'onDeviceStateModified', { loginName, deviceId, state });
    return true;
  }
}

/** Call control, and the state of the users' devices. */
export function serveTelephony(services: WebServices, calls = STILL_CALL, states = new DeviceStates(services)): void {
  const { people } = services;
  for (const action of ACTIONS) {
    services.soap('ZukTelephony', action, ({ login, body }) => {
      const args: Record<string, string> = {};
      // The arguments are the direct children of the body by element name. If a name comes twice,
      // the last one counts.
      for (let node = body.firstChild; node; node = node.nextSibling) args[node.nodeName] = node.textContent ?? '';
      return calls.act(login, action, args);
    });
  }
  for (const action of REST_ACTIONS) {
    services.rest('POST', `/1.0/telephony/*/${action}`, ({ login, id, json }: RestQuestion) => {
      // The call in the path is spread last and wins over a callRef in the body.
      const answer = calls.act(login, action, { ...(json as object), callRef: id });
      // Whatever content the call control gives on success is dropped, and REST answers null.
      return answer instanceof Refusal ? answer : null;
    });
  }
  services.soap('ZukTelephony', 'getTelephonicState', ({ login }) =>
    calls
      .callsOf(login)
      .map(({ callRef, participants, leg }) =>
        el('call', [
          el('callRef', callRef),
          ...participants.map((participant) => el('participant', participant)),
          el('leg', leg),
          el('capabilities', { terminate: 'true' }),
        ]),
      ),
  );
  // The const assertions keep the two states as literal types, which "set" demands; plain strings
  // would not compile.
  for (const [action, state] of [
    ['putInService', 'IN_SERVICE'] as const,
    ['putOutOfService', 'OUT_OF_SERVICE'] as const,
  ]) {
    services.soap('ZukTelephony', action, ({ login, body }) => {
      const id = text('deviceId')(body);
      return states.set(login, id, state) ? {} : new Refusal('ERROR_UNKNOWN_DEVICE', `${login} has no device ${id}`);
    });
  }
  // A device whose state was never set counts as in service.
  services.soap('ZukTelephony', 'getDevicesState', ({ login }) =>
    people.get(login)?.devices.map(({ id, state = 'IN_SERVICE' }) => el('deviceState', { deviceId: id, state })),
  );
  // A fixed answer, the same for every user.
  services.rest('GET', '/1.0/telephony/incomingCallbacks', { callbacks: [{ callbackId: 'cb1' }] });
}
