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

/** The types of a main device that can ring together with another one, and of that one. */
const MAIN_TYPES = ['DESKPHONE', 'SOFTPHONE'];
const OTHER_TYPES = [...MAIN_TYPES, 'MOBILE'];

const madeId = (event: string) => `eventHandler_jebEvents_${event}_${freshTime()}`;

/** Keeping the user's routing in step with the connection, the server, and his devices and numbers. */
export class RoutingChanges extends ManagerPart<CRoutingManager> {
  readonly #known: KnownRouting;
  #isComputerModeRead = false;
  /** The states that the server has told unasked. */
  readonly #pushes = new Undertaking();
  /** The user's numbers that his routing depends on, as they last were. */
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

  /** The server has refused a change after it had accepted it. */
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

  /** Asks the server for the state, and once more where a change has overtaken its answer. */
  askRoutingState(take: Answered<RoutingState>): void {
    const askAgain = () => this.askRoutingState(take);
    this.manager.library.zukProtocol.getRoutingState(this.#pushes.whileCurrent(take, askAgain));
  }

  /** Reads the user's routing again, for a change that the server doesn't tell of. The next connection does so anyway. */
  updateRoutingForUI(requestId: string | undefined): void {
    this.#known.settleDualRing();
    if (this.manager.root.connectManager.zukConnectionState !== 'loggedin') return;
    this.manager.getRoutingProfiles(requestId);
    this.manager.getRoutingState(requestId);
  }

  #load(isFirst: boolean): void {
    const { manager } = this;
    // Nobody waits for what is read now.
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

  /** The first two count: they may ring together. */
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
