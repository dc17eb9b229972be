import { equals } from '../../infrastructure/data';
import { freshTime } from '../../infrastructure/ids';
import type { JebEvents } from '../../infrastructure/jebEvents';
import { guard } from '../../infrastructure/operation';
import type { Answered } from '../../infrastructure/outcome';
import type { RoutingState } from '../../infrastructure/records/routing';
import { Undertaking } from '../../infrastructure/undertaking';
import { ManagerPart } from '../managerParts';
import type { LocalDevice, LocalParticipantJson } from '../participantManager';
import type { CRoutingManager } from '.';
import { routingRequest } from './failures';
import type { KnownRouting } from './knownRouting';
import { ROUTING_MGR_REQUESTNAME_ON_FIRST_CONNECTION, ROUTING_MGR_REQUESTNAME_ON_RECONNECTION } from './requestIds';

/** The types of main device that can ring together with another device, and the types that this other device can have. */
const MAIN_TYPES = ['DESKPHONE', 'SOFTPHONE'];
const OTHER_TYPES = [...MAIN_TYPES, 'MOBILE'];

const madeId = (event: string) => `eventHandler_jebEvents_${event}_${freshTime()}`;

/** Keeping the user's routing in step with the connection, the server, and his devices and numbers. */
export class RoutingChanges extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;
  #isComputerModeRead = false;
  /** Begins anew with each state that the server pushes: an answer that was asked for before is older. */
  readonly #pushes = new Undertaking();
  /** The numbers of the user's that the host is shown as places, as they were when the routing was last read. */
  #numbers: readonly (string | undefined)[] = [];

  constructor(manager: CRoutingManager, known: KnownRouting) {
    super(manager);
    this.#known = known;
  }

  override forgetUser(): void {
    this.#isComputerModeRead = false;
    this.#numbers = [];
  }

  override start(): void {
    const { manager } = this;
    manager.followConnection((_event, isFirst) => this.#load(isFirst), undefined, { report: 'event' });
    const { participantManager } = manager.root;
    manager.hear(participantManager, 'onParticipantMgr_localParticipantChange', ({ localParticipant }) =>
      this.#followUser(localParticipant),
    );
    const { jebEvents } = manager.library;
    manager.hear(jebEvents, 'onRoutingStateChanged', (requestId, state) => {
      this.#pushes.begin();
      manager.announceRoutingState(state, requestId || madeId('onRoutingStateChanged'));
    });
    manager.hear(jebEvents, 'onRoutingProfilesChanged', (profiles) =>
      manager.announceRoutingProfiles(profiles, madeId('onRoutingProfilesChanged')),
    );
    manager.hear(jebEvents, 'onRoutingManagementFailed', (...failure) => this.#tellFailure(...failure));
  }

  /** Hears that the server has refused a change which it had accepted first. */
  readonly #tellFailure = guard(
    this,
    'tellFailure',
    (...[given, resultCode, cause, destinationType, comment]: JebEvents['onRoutingManagementFailed']): void => {
      const { manager } = this;
      const failure = { resultCode, cause, destinationType, comment };
      const requestId = given || madeId('onRoutingManagementFailed');
      this.#known.coming.delete(requestId);
      manager.stopIdleMiniUA(requestId);
      const event = 'onRoutingMgr_RoutingManagementFailed';
      const line = `dispatch ${event} requestId ${requestId} - Error: ${Object.values(failure).join(' / ')}`;
      manager.announce(event, [requestId, failure], line);
      manager.reportService(failure, { ...routingRequest(event, event), requestId });
    },
    { names: ['requestId', 'resultCode', 'cause', 'destinationType', 'comment'], called: true, report: 'event' },
  );

  /** Asks the server for the state. When it pushes a newer one before it has answered, it is asked again. */
  askRoutingState(take: Answered<RoutingState>): void {
    const askAgain = () => this.askRoutingState(take);
    this.manager.library.zukProtocol.getRoutingState(this.#pushes.whileCurrent(take, askAgain));
  }

  /** Reads the user's routing again after a change that the server doesn't push. Without a connection the next one reads it. */
  updateRoutingForUI(requestId: string | undefined): void {
    this.#known.settleDualRing();
    if (this.manager.root.connectManager.zukConnectionState !== 'loggedin') return;
    this.manager.getRoutingProfiles(requestId);
    this.manager.getRoutingState(requestId);
  }

  #load(isFirst: boolean): void {
    const { manager } = this;
    // The host may use the manager already: it hears of the routing as soon as it has been read.
    manager.root.systemManager.areMandatoriesManagersCreated('routingManager', ['nativeInterface']);
    manager.reportReady(true);
    const occasion = isFirst ? ROUTING_MGR_REQUESTNAME_ON_FIRST_CONNECTION : ROUTING_MGR_REQUESTNAME_ON_RECONNECTION;
    const requestId = occasion + freshTime();
    const read = () => {
      manager.getRoutingProfiles(`${requestId}_Profiles`);
      manager.getRoutingState(`${requestId}_State`);
    };
    if (manager.isPyxUser) manager.restorePyxParticipantDatas(read, requestId);
    else read();
  }

  #followUser(told: LocalParticipantJson | undefined): void {
    const { manager } = this;
    const { participantManager, traits } = manager.root;
    const { localParticipant } = participantManager;
    if (!told || !manager.isPyxUser) return;
    const requestId = `QOR_MDW_RoutingManager_localParticipantChange_${freshTime()}`;
    if (!this.#isComputerModeRead && traits.asksComputerMode) this.#readComputerMode(requestId);
    if (!told.devices?.length) return;
    this.#takeDevices(told.devices, localParticipant.mainDevice);
    const hasSettled = this.#known.settleDualRing();
    if (hasSettled) manager.storePyxParticipantDatas(requestId);
    const { colleague_number, participant } = told;
    const numbers = [colleague_number, participant.companyMobile, localParticipant.private_mobile_number].map(
      (number) => number || undefined,
    );
    const hasNewNumbers = !equals(numbers, this.#numbers);
    this.#numbers = numbers;
    if (hasSettled || hasNewNumbers) this.updateRoutingForUI(requestId);
  }

  /** Works out from the user's first two devices whether they can ring together. */
  #takeDevices([first, second]: readonly LocalDevice[], mainDevice: string): void {
    const [main, other] = first?.id === mainDevice ? [first, second] : [second, first];
    const isPossible = !!main && !!other && MAIN_TYPES.includes(main.type) && OTHER_TYPES.includes(other.type);
    this.#known.isDualRingPossible = isPossible;
    this.#known.isDualRingManageable = isPossible && other.type === 'MOBILE' && other.subType === 'Remote_Extension';
  }

  #readComputerMode(requestId: string): void {
    const request = { ...routingRequest('getPersonalComputerMode'), requestId };
    const take = this.manager.answeredValueFirst(request, (mode?: string) => {
      this.#isComputerModeRead = true;
      if (mode) this.#known.personalComputerMode = mode;
      this.manager.gotoBackToBusinessProfile();
    });
    this.manager.library.zukProtocol.getPersonalComputerMode(take);
  }
}
