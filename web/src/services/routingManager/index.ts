import { Changes } from '../../infrastructure/changes';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import { PendingRequests } from '../pendingRequests';
import type { CQOR } from '../qor';
import { Announcing } from './announcing';
import { RoutingChanges } from './changes';
import { DeskSharing, type PreparationRequest } from './deskSharing';
import { EVENTS } from './events';
import { KnownRouting } from './knownRouting';
import { type NomadicRequest, NomadicSip } from './nomadicSip';
import { OutOfService, type PutOutRequest } from './outOfService';
import { Preparing } from './preparing';
import { PyxAdaptation } from './pyxAdaptation';
import { PyxChoices } from './pyxChoices';
import { Queries } from './queries';
import { routingRequests } from './requests';
import { SettingRoutes } from './settingRoutes';

export type PendingRouting = NomadicRequest | PreparationRequest | PutOutRequest;

const parts = (manager: CRoutingManager) => {
  const known = new KnownRouting();
  return [
    new Queries(manager, known),
    new Announcing(manager),
    new Preparing(manager),
    new PyxAdaptation(manager, known),
    new PyxChoices(manager, known),
    routingRequests(manager),
    new SettingRoutes(manager, known),
    new NomadicSip(manager, known),
    new DeskSharing(manager, known),
    new OutOfService(manager),
    new RoutingChanges(manager, known),
  ] as const;
};

/** Keeps where the user's calls ring and where they go next. */
export class CRoutingManager extends withParts(CManager<typeof EVENTS>, parts) {
  readonly pendingApiRequests = new PendingRequests<PendingRouting>(this);
  /** What the user changes in his routes and profiles, so that a change which is held up can't undo a newer one. */
  readonly changes = new Changes();

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'routingManager', EVENTS);
    logger.info(this.logCategory, 'Starting of Routing Manager');
  }

  /** The signed-in user's phone is on a PYX call server. */
  get isPyxUser(): boolean {
    return this.root.participantManager.localParticipant.isPyxUser();
  }

  /** Both servers are connected, without which no route can be changed. */
  get isConnected(): boolean {
    const { zukConnectionState, qadConnectionState } = this.root.connectManager;
    return zukConnectionState === 'loggedin' && qadConnectionState === 'loggedin';
  }

  protected start(): void {}

  protected override forgetUser(): void {
    this.pendingApiRequests.forget();
    this.changes.clear();
  }
}
