import { vi } from 'vitest';
import { type Destination, destinationsOf, type Route } from '../../web/src/infrastructure/records/routing';
import { PRIVATE } from '../server/webServices';
import { logIn, seconds } from '../testing/middleware';
import { place, pyxCompany, startRouting } from '../testing/routing';
import { type Day, type Deed, type Dice, diary, dice, readAll, testDays, Weather } from './weather';

/**
 * Bad days of somebody who takes his calls at his desk, at home and at his computer. Then all is well, and his host has to
 * show where they ring, with the softphone or the mini user agent that this needs, and with nothing else running.
 *
 *     CHAOS=1-100 npx vitest run dev/days/routing.test.ts
 */
const KNOWN = [16, 39, 45, 52, 67];

const DESK = '5000';
const FRONT_END = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };

type Phone = Awaited<ReturnType<typeof startRouting>>;

async function live(seed: number): Promise<Day> {
  const decide = dice(seed);
  const { chance, pick, upTo, happen, random } = decide;
  const isSharing = chance(0.5);
  const company = pyxCompany(isSharing ? 'PYX_FLEXOFFICE' : 'PYX');
  const phone = await startRouting({ company, frontEnd: { ...FRONT_END } });
  const { root, routing, routeTo, host, onEvent } = phone;
  vi.spyOn(Math, 'random').mockImplementation(random);
  const { note, story } = diary();
  const weather = new Weather(company, dice(-seed), note);
  const computer = new Computer(phone, decide, note);
  const problems: string[] = [];
  readAll(host, (problem) => problems.push(problem));

  /** The requests whose outcome the host hasn't heard. */
  const open = new Set<string>();
  let shown = placesOf(company.routing.of('al').presentation);
  onEvent(({ name, data }) => {
    if (!name.startsWith('onRoutingMgr')) return;
    const text = JSON.stringify(data);
    note(`  ${name} ${text.slice(0, 100)}`);
    for (const id of [...open]) if (text.includes(`"${id}"`)) open.delete(id);
    // Of a change that brings nothing new the host only hears the state, and a failure to read it bears no id.
    if (name === 'onRoutingMgr_GetRoutingStateError') open.clear();
    const [{ routingState }] = data as [{ routingState: { presentationRoute: Route[] } }];
    if (name === 'onRoutingMgr_StateChanged') shown = placesOf(routingState.presentationRoute[0]);
  });

  let last = 0;
  const requestId = () => {
    const id = `r${++last}`;
    open.add(id);
    return id;
  };
  const flag = () => pick(undefined, undefined, true, false);
  const go = (type: string) => () => {
    const route = routeTo(type, ...(chance(0.2) ? ['MOBILE'] : []));
    routing.setRoutes(route, undefined, undefined, requestId(), flag(), flag());
  };
  const forward = () => {
    const route = { destination: [place('VOICEMAIL', '', chance(0.5))] };
    routing.setRoutes(undefined, route, undefined, requestId());
  };
  const changeElsewhere = () => {
    // Away from the desks calls come to no other phone without the computer.
    const presentationRoute = [routeTo(isSharing ? 'OFFICE' : pick('OFFICE', 'HOME'))];
    company.routing.act('al', 'setRoutes', { presentationRoute });
  };
  let isLoggedIn = true;
  const logInOrOut = () => {
    isLoggedIn = !isLoggedIn;
    if (isLoggedIn) root.connectManager.login('al', 'pw', false, undefined, PRIVATE);
    else root.connectManager.logout();
  };
  const deeds: Deed[] = [
    [6, 'goes to his computer', go('PC')],
    [6, 'goes to his desk', go('OFFICE')],
    [6, 'goes home', go('HOME')],
    [2, 'forwards his calls', forward],
    [1, 'gives his calls back', () => routing.pleaseStopNomadic_sipMode()],
    [2, 'changes his routes at another phone', changeElsewhere],
    [1, 'looks', () => routing.getRoutingState()],
    [isSharing ? 3 : 0, 'sits down or stands up', () => computer.sitDownOrStandUp()],
    [isSharing ? 1 : 0, 'leaves his desk set', () => routing.putOutOfService({ deviceId: DESK }, requestId())],
    [1, 'is away', () => weather.breakOff()],
    [1, 'hears nothing', () => weather.swallow()],
    [2, 'has a bad line', () => Object.assign(weather, { faults: pick(0, 0.05, 0.2) })],
    [isSharing ? 0 : 1, 'logs in or out', logInOrOut],
  ];
  for (let count = 10 + upTo(40); count > 0; count--) {
    happen(deeds, note);
    await seconds(upTo(0, 0.01, 0.05, 0.3, 2, 5, 10, 60, 200));
  }
  note('the evening');
  weather.clear();
  root.connectManager.checkNetworkConnection();
  await seconds(1200);
  if (!root.connectManager.isQadConnected()) {
    // A login that has failed is in the way of the next one.
    root.connectManager.logout();
    await logIn(root);
  }
  await seconds(1200);

  const places = placesOf(company.routing.of('al').presentation);
  const isAtHome = /HOME|OTHER/.test(places);
  const isAtComputer = places.includes('PC');
  if (shown !== places) problems.push(`The host shows ${shown}, and the calls ring at ${places}`);
  if (open.size) problems.push(`No outcome of ${[...open]}`);
  if (computer.isRegistered !== isAtComputer) problems.push(`The softphone is registered: ${computer.isRegistered}`);
  const needsAgent = isSharing && (isAtComputer || isAtHome);
  if (needsAgent ? !computer.isInService : computer.isAgentRunning) {
    problems.push(`The mini user agent runs: ${computer.isAgentRunning}, and the calls ring at ${places}`);
  }
  return { problems, story: story() };
}

/** The user's computer, with a softphone and a mini user agent that take their time and may fail. */
class Computer {
  isRegistered = false;
  isAgentRunning = false;
  #isAtDesk = false;
  readonly #phone: Phone;

  constructor(phone: Phone, { chance, upTo }: Dice, note: (text: string) => void) {
    this.#phone = phone;
    const { root, host, follow, onEvent } = phone;
    let registration: ReturnType<typeof setTimeout> | undefined;
    let agent: ReturnType<typeof setTimeout> | undefined;
    const tell = (outcome: 'started' | 'stopped' | 'error', requestId: string) =>
      root.nativeInterface.dispatch(`onNativeInterface_miniUA_${outcome}`, [chance(0.9) ? { requestId } : undefined]);
    const start = (requestId: string) => {
      if (chance(0.1)) {
        tell('error', requestId);
        return;
      }
      this.isAgentRunning = true;
      const steps = [() => tell('started', requestId), () => this.#tellDesk()];
      if (chance(0.5)) steps.reverse();
      steps[0]?.();
      setTimeout(() => steps[1]?.(), upTo(0, 1, 5) * 1000);
    };
    const stop = (requestId: string) => {
      this.isAgentRunning = false;
      this.#tellDesk();
      tell('stopped', requestId);
    };
    host.register('nativeApplication', {
      stopLocalStackSip: () => {
        clearTimeout(registration);
        this.isRegistered = false;
      },
      startMiniUA: (_info: unknown, requestId: string) => {
        note(`  the mini user agent is to start for ${requestId}`);
        clearTimeout(agent);
        agent = setTimeout(start, upTo(0, 1, 10) * 1000, requestId);
      },
      stopMiniUA: (requestId: string) => {
        note(`  the mini user agent is to stop for ${requestId}`);
        clearTimeout(agent);
        agent = setTimeout(stop, upTo(0, 1) * 1000, requestId);
      },
    });
    follow('localSipManager', 'onLocalSipMgr_DeviceManagementLoaded');
    const register = () => {
      if (chance(0.1)) return;
      this.isRegistered = true;
      root.nativeInterface.dispatch('onNativeInterface_SIPRegisterChange', ['connect', 'success']);
    };
    onEvent(({ name }) => {
      if (name !== 'onLocalSipMgr_DeviceManagementLoaded') return;
      clearTimeout(registration);
      registration = setTimeout(register, upTo(0, 1, 10) * 1000);
    });
    this.#tellDesk();
  }

  /** The main device: the desk set that he sits at, or the mini user agent that stands in for it. */
  get isInService(): boolean {
    return this.#isAtDesk || this.isAgentRunning;
  }

  sitDownOrStandUp(): void {
    this.#isAtDesk = !this.#isAtDesk;
    this.#tellDesk();
  }

  #tellDesk(): void {
    this.#phone.company.deviceStates.set('al', DESK, this.isInService ? 'IN_SERVICE' : 'OUT_OF_SERVICE');
  }
}

function placesOf(route: Route | undefined): string {
  const selected = destinationsOf(route).filter((one: Destination) => one.selected);
  return selected.map(({ type }) => type).join();
}

testDays('day %i at changing phones ends well', KNOWN, live);
