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
const KNOWN = [16, 39, 45, 52, 67, 77];
/** Days on which an older choice once came after the last one, or was made twice. */
const KNOWN_ON_TRAINS = [2, 15, 21, 53];

const DESK = '5000';
const FRONT_END = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };

type Phone = Awaited<ReturnType<typeof startRouting>>;

async function live(seed: number, isOnTrain = false): Promise<Day> {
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
  /** Where calls were to ring, and whether they were to go on, by the requests that haven't failed. */
  const phones = new Map<string, string>();
  const forwards = new Map<string, boolean>();
  const ended = new Set<unknown>();
  let shown: string | undefined = placesOf(company.routing.of('al').presentation);
  onEvent(({ name, data }) => {
    if (!name.startsWith('onRoutingMgr')) return;
    const text = JSON.stringify(data);
    note(`  ${name} ${text.slice(0, 100)}`);
    for (const id of [...open]) if (text.includes(`"${id}"`)) open.delete(id);
    if (/SetRoutes(Success|Error)/.test(name)) {
      if (ended.has(data[0])) problems.push(`${data[0]} has two results`);
      ended.add(data[0]);
    }
    if (name.includes('Error')) {
      for (const choices of [phones, forwards]) {
        for (const id of [...choices.keys()]) if (text.includes(`"${id}"`)) choices.delete(id);
      }
    }
    // A change that brings nothing new ends with the state alone. When that can't be read, the error names no request.
    if (name === 'onRoutingMgr_GetRoutingStateError') {
      open.clear();
      shown = undefined;
    }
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
    const id = requestId();
    phones.set(id, type);
    routing.setRoutes(route, undefined, undefined, id, flag(), flag());
  };
  const forward = () => {
    const isOn = chance(0.5);
    const id = requestId();
    forwards.set(id, isOn);
    routing.setRoutes(undefined, { destination: [place('VOICEMAIL', '', isOn)] }, undefined, id);
  };
  /** He types a number, which the server has to convert before his calls can ring there. */
  const typeNumber = () => {
    const id = requestId();
    const route = routeTo('OTHER');
    for (const other of route.destination) if (other.type === 'OTHER') other.number = `04${last}`;
    const isOn = pick(undefined, true, false);
    phones.set(id, 'OTHER');
    if (isOn !== undefined) forwards.set(id, isOn);
    const next = isOn === undefined ? undefined : { destination: [place('VOICEMAIL', '', isOn)] };
    routing.setRoutes(route, next, undefined, id);
  };
  const ringTogether = () => routing.setRoutes(undefined, undefined, undefined, requestId(), undefined, chance(0.5));
  const changeElsewhere = () => {
    // Where desks are shared, calls ring at home only with the mini user agent of his computer, which another phone can't start.
    const presentationRoute = [routeTo(isSharing ? 'OFFICE' : pick('OFFICE', 'HOME'))];
    company.routing.act('al', 'setRoutes', { presentationRoute });
  };
  let isLoggedIn = true;
  const logInOrOut = () => {
    isLoggedIn = !isLoggedIn;
    if (isLoggedIn) root.connectManager.login('al', 'pw', false, undefined, PRIVATE);
    else root.connectManager.logout();
  };
  // On a train nothing gets lost, and nobody else interferes: his last choice counts.
  const [onTrain, elsewhere] = isOnTrain ? [1, 0] : [0, 1];
  const deeds: Deed[] = [
    [6, 'goes to his computer', go('PC')],
    [6, 'goes to his desk', go('OFFICE')],
    [6, 'goes home', go('HOME')],
    [2, 'forwards his calls', forward],
    [elsewhere, 'gives his calls back', () => routing.pleaseStopNomadic_sipMode()],
    [2 * elsewhere, 'changes his routes at another phone', changeElsewhere],
    [1, 'looks', () => routing.getRoutingState()],
    [isSharing ? 3 : 0, 'sits down or stands up', () => computer.sitDownOrStandUp()],
    [isSharing ? 1 : 0, 'leaves his desk set', () => routing.putOutOfService({ deviceId: DESK }, requestId())],
    [elsewhere, 'is away', () => weather.breakOff()],
    [elsewhere, 'hears nothing', () => weather.swallow()],
    [2 * elsewhere, 'has a bad line', () => Object.assign(weather, { faults: pick(0, 0.05, 0.2) })],
    [isSharing ? 0 : elsewhere, 'logs in or out', logInOrOut],
    [6 * onTrain, 'types a number', typeNumber],
    [2 * onTrain, 'chooses whether his mobile rings too', ringTogether],
    [2 * onTrain, 'has a slow line', () => Object.assign(weather, { slowness: pick(0, 0.5, 2, 4) })],
  ];
  if (isOnTrain) weather.slowness = 2;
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
  // The host has heard that the routes can't be read, and asks again.
  if (shown === undefined) routing.getRoutingState();
  await seconds(1200);

  const places = placesOf(company.routing.of('al').presentation);
  const isAtHome = /HOME|OTHER/.test(places);
  const isAtComputer = places.includes('PC');
  if (shown !== places) problems.push(`The host shows ${shown}, and the calls ring at ${places}`);
  const phoneChosen = [...phones.values()].at(-1);
  const isForwarded = company.routing.of('al').forward.destination.some(({ selected }) => selected);
  if (isOnTrain && phoneChosen && !places.includes(phoneChosen)) {
    problems.push(`He has chosen ${phoneChosen}, and the calls ring at ${places}`);
  }
  if (isOnTrain && isForwarded !== ([...forwards.values()].at(-1) ?? false)) {
    problems.push(`His calls are forwarded: ${isForwarded}`);
  }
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

testDays('day %i at changing phones ends well', KNOWN, (seed) => live(seed));
testDays('day %i at changing phones on a train ends well', KNOWN_ON_TRAINS, (seed) => live(seed, true));
