import { clear, type KeyedRecord, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { JebEvents } from '../../infrastructure/jebEvents';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import { type Group, type GroupChange, type GroupMember, ROLE_FLAGS } from '../../infrastructure/records/groups';
import { unhurried } from '../../infrastructure/unhurried';
import type { ErrorPayload } from '../errorsHandler';
import { GroupNews, type ToldSince } from '../groupNews';
import { CManager } from '../manager';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';

const HUNTING_GROUP = 'HUNTING_GROUP';

interface CHuntingGroup {
  readonly identifier: string;
  readonly name: string | undefined;
  /** The members by phone number, or by mail address without a number. A member who has neither isn't kept. */
  readonly members: KeyedRecord<GroupMember>;
}

interface MemberJson {
  participant: ParticipantJson;
  /** "AGENT" while the member is logged in to take the group's calls. */
  roles: 'AGENT' | '';
}

interface GroupJson {
  identifier: string;
  name?: string;
  groupType: typeof HUNTING_GROUP;
  members: MemberJson[];
}

const EVENTS = {
  /** Answers `getHuntingGroup`. `group` is missing when there is no such hunting group. */
  onHuntingGroupMgr_getGroupResponse: event<[{ group?: GroupJson; requestId?: string }]>(),
  /**
   * A group to show. After each connection and `getHuntingGroups` every group comes so, as the event's argument itself. A group
   * that the server has just created is the argument's member `group`.
   */
  onHuntingGroupMgr_groupCreated: event<[GroupJson | { group: GroupJson }]>(),
  /** Members have come or gone, or have logged in or out: only the changes are told. */
  onHuntingGroupMgr_groupModified:
    event<
      [
        {
          identifier: string;
          name?: string;
          type: string;
          membersModified?: MemberJson[];
          membersAdded?: MemberJson[];
          membersRemoved?: MemberJson[];
        },
      ]
    >(),
  /** A group has gone. Before all groups are told anew, this event comes for each that the host knows. */
  onHuntingGroupMgr_groupRemoved: event<[{ identifier: string; name?: string }]>(),
  onHuntingGroupMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

/** The groups whose members share the calls to one number: who is in them, and who is logged in as an agent. */
export class CHuntingGroupManager extends CManager<typeof EVENTS> {
  readonly #groups = keyedRecord<CHuntingGroup>();
  readonly #news = new GroupNews();

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'huntingGroupManager', EVENTS);
  }

  protected start(): void {
    const load = () => {
      this.reportReady(true);
      this.#news.add();
      if (!this.root.participantManager.localParticipant.isPyxUser()) this.getHuntingGroups();
      else logger.info(this.logCategory, 'The hunting-group service is not available for PYX users');
    };
    this.followConnection(load, undefined, { report: 'event' });
    const hear = <K extends `onGroup${string}` & keyof JebEvents>(event: K, step: (group: JebEvents[K][0]) => void) => {
      const isOwn = ({ groupType, loginName }: JebEvents[K][0]) =>
        groupType === HUNTING_GROUP && loginName === this.#login;
      const take = (group: JebEvents[K][0]) => {
        if (!isOwn(group)) return;
        this.#news.add(group);
        step(group);
      };
      this.hear(this.library.jebEvents, event, take, { report: 'record' });
    };
    hear('onGroupCreated', (group) => this.#create(group));
    hear('onGroupModified', (change) => this.#modify(change));
    hear('onGroupRemoved', ({ identifier, name }) => {
      delete this.#groups[identifier];
      this.announce('onHuntingGroupMgr_groupRemoved', [{ identifier, name }]);
    });
  }

  protected override forgetUser(): void {
    clear(this.#groups);
  }

  /** Loads the groups anew. The host hears that the old ones have gone, then of each as it is now. */
  @operation({ called: true })
  getHuntingGroups(): void {
    const request = { service: 'ZUKRestGroups', isRepeated: true };
    const take = ({ complete }: ToldSince, groups?: Group[]) => {
      // An answer without a list doesn't mean that there are no groups.
      if (!groups) return;
      for (const { identifier, name } of Object.values(this.#groups)) {
        this.announce('onHuntingGroupMgr_groupRemoved', [{ identifier, name }]);
      }
      clear(this.#groups);
      for (const group of groups) if (group.groupType === HUNTING_GROUP) this.#keep(complete(group));
      // Telling of the groups asks the directory for each member who isn't known yet.
      unhurried(() => {
        for (const group of Object.values(this.#groups)) {
          this.announce('onHuntingGroupMgr_groupCreated', [this.#serializeGroup(group)]);
        }
      });
    };
    const answered = this.#news.whileCurrent(take, () => this.getHuntingGroups());
    this.library.zukProtocol.getMyGroups(this.answeredValueFirst(request, answered));
  }

  @operation({ names: ['jsonObj', 'requestId'], called: 'getHuntinGroup' })
  getHuntingGroup(jsonObj: { groupId?: string } | undefined, requestId?: string): void {
    const groupId = this.#groupIdOf(jsonObj, 'getHuntinGroup() called without groupId!');
    const request = { service: 'ZUKRestGroups', operation: 'getRestGroup', calledApi: 'getRestGroup', requestId: '' };
    const take = ({ complete }: ToldSince, found?: Group) => {
      const isHunting = found?.groupType === HUNTING_GROUP;
      const group = isHunting ? this.#serializeGroup(this.#keep(complete(found))) : undefined;
      this.announce('onHuntingGroupMgr_getGroupResponse', [{ group, requestId }]);
    };
    const answered = this.#news.whileCurrent(take, () => this.getHuntingGroup(jsonObj, requestId));
    this.library.zukProtocol.getGroup(groupId, this.answeredValueFirst(request, answered));
  }

  /** Lets the user take the group's calls. The server's event tells the outcome. */
  @operation({ names: ['jsonObj', 'requestId'], called: true })
  loginGroup(jsonObj: { groupId?: string } | undefined, _requestId?: string): void {
    const groupId = this.#groupIdOf(jsonObj, 'loginGroup() called without groupId !');
    this.#changeRole(groupId, 'loginGroup', ROLE_FLAGS.AGENT);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true })
  logoutGroup(jsonObj: { groupId?: string } | undefined, _requestId?: string): void {
    const groupId = this.#groupIdOf(jsonObj, 'logoutGroup() called without groupId!');
    this.#changeRole(groupId, 'logoffGroup', 0);
  }

  #groupIdOf(jsonObj: { groupId?: string } | undefined, comment: string): string {
    return jsonObj?.groupId || this.refuse('MISSING_GROUP_ID_PARAMETER', comment);
  }

  #changeRole(groupId: string, operation: string, l_role: number): void {
    const { participant = {} } = this.root.participantManager.localParticipant;
    const answered = this.answered({ service: 'ZUKRestGroup', operation });
    this.library.zukProtocol.loginGroup(groupId, [{ l_role }], answered, participant);
  }

  #create(group: Group): void {
    const created = this.#serializeGroup(this.#keep(group));
    this.announce('onHuntingGroupMgr_groupCreated', [{ group: created }]);
  }

  #modify(change: GroupChange): void {
    const { identifier, name, groupMembersAdded, groupMembersModified, groupMembersRemoved } = change;
    const known = this.#groups[identifier];
    if (!known) {
      this.#create({ ...change, members: [...(groupMembersAdded ?? []), ...(groupMembersModified ?? [])] });
      return;
    }
    storeMembers(known, groupMembersAdded);
    storeMembers(known, groupMembersModified);
    for (const member of groupMembersRemoved ?? []) delete known.members[keyOf(member)];
    const told = (members: GroupMember[] | undefined) => members && this.#serializeMembers(members);
    this.announce('onHuntingGroupMgr_groupModified', [
      {
        identifier,
        name,
        type: HUNTING_GROUP,
        membersModified: told(groupMembersModified),
        membersAdded: told(groupMembersAdded),
        membersRemoved: told(groupMembersRemoved),
      },
    ]);
  }

  #keep({ identifier, name, members }: Group): CHuntingGroup {
    const group: CHuntingGroup = { identifier, name, members: keyedRecord() };
    storeMembers(group, members);
    this.#groups[identifier] = group;
    return group;
  }

  #serializeGroup({ identifier, name, members }: CHuntingGroup): GroupJson {
    return { identifier, name, groupType: HUNTING_GROUP, members: this.#serializeMembers(Object.values(members)) };
  }

  #serializeMembers(members: readonly GroupMember[]): MemberJson[] {
    const { participantManager } = this.root;
    return members.flatMap(({ identity, l_role = 0 }) => {
      const party = participantManager.party(identity?.email, identity?.phones?.number);
      const participant = party && participantManager.serializeParticipant(party);
      return participant ? { participant, roles: l_role & ROLE_FLAGS.AGENT ? 'AGENT' : '' } : [];
    });
  }

  get #login(): string | undefined {
    return this.root.participantManager.localParticipant.participant?.login;
  }
}

function storeMembers({ members }: CHuntingGroup, added: readonly GroupMember[] = []): void {
  for (const member of added) if (keyOf(member)) members[keyOf(member)] = member;
}

function keyOf({ identity }: GroupMember): string {
  return identity?.phones?.number || identity?.email || '';
}
