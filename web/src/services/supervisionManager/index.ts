import { clear, type KeyedRecord, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { ConnectSuccess } from '../connectionEvents';
import type { ErrorPayload } from '../errorsHandler';
import { GroupNews } from '../groupNews';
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
  /** Answers `getCapabilities`: whether the user may look at groups, log in, and be there without being seen. */
  onSupervisionMgr_capabilitiesResponse:
    event<[{ capabilities: { getRight?: boolean; logRight?: boolean; maskRight?: boolean }; requestId?: string }]>(),
  /**
   * A group with all members whom the user may see, in place of what the host knows of it: after a break, once he has logged
   * in to the group, when a change shows him other members, and as the answer to `getGroup`.
   */
  onSupervisionMgr_getGroupResponse: event<[{ group?: GroupJson; requestId?: string }]>(),
  /** All groups of the user: after a sign-in, and as the answer to `getMyGroups`. Missing where he has none. */
  onSupervisionMgr_getMyGroupsResponse: event<[{ groups?: GroupJson[]; requestId?: string }]>(),
  /** Members have joined or left a group, or have changed. */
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
  /** The user has a new group. In spite of its name the event tells of no single member. */
  onSupervisionMgr_groupMemberInserted: event<[GroupJson]>(),
  /** A whole group has gone. */
  onSupervisionMgr_groupMemberRemoved: event<[{ identifier: string }]>(),
  /** What supervised members do at the phone: at each change, and for all after `getStateOfSupervisedMembers`. */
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
  readonly news = new GroupNews();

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

  /** Nobody is unsubscribed here: the participants manager has forgotten whom it follows. */
  protected override forgetUser(): void {
    for (const group of Object.values(this.myGroups)) group.begin();
    clear(this.myGroups);
    clear(this.supervisedUsers);
  }
}
