import type { Destination, Profile, Route } from '../../web/src/infrastructure/records/routing';
import type { CRoutingManager } from '../../web/src/services/routingManager';
import type { RoutingStateJson } from '../../web/src/services/routingManager/records';
import { Company } from '../server/company';
import { type StartOptions, seconds, startSignedIn } from './middleware';

export function place(type: string, number = '', selected = false): Destination {
  return { type, deviceId: number, number, acceptable: true, selected };
}

/** A company where "al" has his phone on a PYX call server: a desk phone, and a mobile that may ring with it. */
export function pyxCompany(userType = 'PYX'): Company {
  const company = new Company();
  const devices = [
    { type: 'DESKPHONE', id: '5000', label: 'Desk', subType: 'KDX4410' },
    { type: 'MOBILE', id: '7000', label: 'Mobile', subType: 'Remote_Extension' },
  ];
  company.people.hire('al', { userType, devices });
  const desk = place('OFFICE', '5000', true);
  const others = [place('PC', '5099'), place('MOBILE', '7000'), place('HOME', '030'), place('OTHER', '040')];
  const presentation = { destination: [desk, ...others] };
  const forward = { destination: [place('VOICEMAIL'), place('NUMBER')] };
  const profiles = ['BUSINESS_ONLY', 'BUSINESS_AND_MOBILE', 'HOME_ONLY', 'OTHER'].map((name, index) => {
    return { id: String(index), name, activable: true, presentationRoute: [structuredClone(presentation)] };
  });
  Object.assign(company.routing.of('al'), { presentation, forward, profiles, applied: '0' });
  return company;
}

/** A company where "al" has a softphone as his phone on a PYX call server, and a mobile that may ring with it. */
export function pyxSoftphoneCompany(): Company {
  const company = pyxCompany();
  const [main] = company.people.hire('al').devices;
  Object.assign(main ?? {}, { type: 'SOFTPHONE', subType: 'SIP_Extension' });
  return company;
}

/**
 * Starts the middleware of "al", and waits until his routing has been told. `told` runs a step and gives what the host
 * hears then, in short: "StateChanged r1 OFFICE,MOBILE", "ErrorOccurred r2 ROUTING_UNKNOWN_PROFILE". Times are a "#".
 */
export async function startRouting(options: StartOptions = {}) {
  const phone = await startSignedIn('routingManager', options);
  const { company, root } = phone;
  const first = phone.events().map(inShort);
  const told = async (step: () => void, duration = 1) => {
    step();
    await seconds(duration);
    return phone.events().map(inShort);
  };
  /** The user's route as the host knows it, but with these places selected. */
  const routeTo = (...types: string[]): Route => {
    const route = structuredClone(company.routing.of('al').presentation);
    for (const destination of route.destination) destination.selected = types.includes(destination.type);
    return route;
  };
  const routing = root.routingManager as CRoutingManager;
  /** The routing's state as the host gets it when it asks. */
  const readState = async () => {
    routing.getRoutingState('state');
    await seconds(1);
    const answers = phone.events().map(([, answer]) => answer as Details);
    return answers.find(({ requestId }) => requestId === 'state')?.routingState as RoutingStateJson;
  };
  return { ...phone, first, told, routeTo, readState, routing };
}

interface Details {
  requestId?: string;
  labelKey?: string;
  resultCode?: string;
  routingState?: RoutingStateJson;
  profiles?: Profile[];
  profile?: Profile;
}

function inShort([name, ...data]: [string, ...unknown[]]): string {
  const words = data.map((argument) => {
    if (typeof argument !== 'object' || !argument) return String(argument ?? '');
    const { requestId, labelKey, resultCode, routingState, profiles, profile } = argument as Details;
    const { presentationRoute = [], forwardRoute = [] } = routingState ?? {};
    const chosen = [...presentationRoute, ...forwardRoute].flatMap(({ destination }) => destination);
    const places = chosen.filter(({ selected }) => selected).map(({ type }) => type);
    const names = (profiles ?? (profile ? [profile] : [])).map((one) => one.name);
    return [requestId, labelKey ?? resultCode, [...places, ...names].join()].filter(Boolean).join(' ');
  });
  return [name.replace('onRoutingMgr_', ''), ...words.filter(Boolean)].join(' ').replace(/\d{13}/g, '#');
}
