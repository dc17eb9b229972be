import { clear, type KeyedRecord, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { Undertaking } from '../../infrastructure/undertaking';
import type { ConnectSuccess } from '../connectionEvents';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import { GroupChanges } from './changes';
import { GroupLoading } from './groups';
import type { KnownGroup } from './knownGroup';
import { SupervisedPresences } from './presences';
import type { GroupJson, MemberJson, SupervisedUserJson } from './records';
import { HostRequests } from './requests';

const EVENTS = {
  /** What the user may do: look at groups, log in, and be there without being seen. */
  onSupervisionMgr_capabilitiesResponse:
    event<[{ capabilities: { getRight?: boolean; logRight?: boolean; maskRight?: boolean }; requestId?: string }]>(),
  onSupervisionMgr_getGroupResponse: event<[{ group?: GroupJson; requestId?: string }]>(),
  onSupervisionMgr_getMyGroupsResponse: event<[{ groups?: GroupJson[]; requestId?: string }]>(),
  onSupervisionMgr_groupModified:
    event<
      [
        {
          identifier: string;
          name?: string;
          type?: string;
          membersAdded?: MemberJson[];
          membersRemoved?: MemberJson[];
          membersModified?: MemberJson[];
        },
      ]
    >(),
  /** A new group, and no member. */
  onSupervisionMgr_groupMemberInserted: event<[GroupJson]>(),
  /** A group that has gone. */
  onSupervisionMgr_groupMemberRemoved: event<[{ identifier: string }]>(),
  onSupervisionMgr_supervisedUpdated: event<[{ supervisionUsers: SupervisedUserJson[] }]>(),
  onSupervisionMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

const PYX_USER =
  'SupervisionManager::(Subscribe of onConnectionMgr_ConnectSuccess) : localParticipant type is PYX ! Supervision service is not implemented for PYX users !';

const parts = (manager: CSupervisionManager) =>
  [
    new HostRequests(manager),
    new GroupLoading(manager),
    new SupervisedPresences(manager),
    new GroupChanges(manager),
  ] as const;

/** Groups whose members see each other's presences and telephony states. */
export class CSupervisionManager extends withParts(CManager<typeof EVENTS>, parts) {
  readonly myGroups = keyedRecord<KnownGroup>();
  /** Whose presences are followed, by user id, and for which groups: their names by identifier. */
  readonly supervisedUsers = keyedRecord<KeyedRecord<string | undefined>>();
  /** Begins anew with whatever the server tells of groups. Answers that may not know it yet are asked for again. */
  readonly news = new Undertaking();

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'supervisionManager', EVENTS);
  }

  protected start(): void {
    const load = ({ isReconnect }: ConnectSuccess) => {
      this.reportReady(true);
      if (!this.root.participantManager.localParticipant.isPyxUser()) this.loadGroups(isReconnect);
      else logger.info(this.logCategory, PYX_USER);
    };
    this.followConnection(load, undefined, { report: 'event' });
  }

  /** The participants manager no longer follows anybody. */
  protected override forgetUser(): void {
    for (const group of Object.values(this.myGroups)) group.begin();
    clear(this.myGroups);
    clear(this.supervisedUsers);
  }
}
