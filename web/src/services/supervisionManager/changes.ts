import type { JebEvents } from '../../infrastructure/jebEvents';
import type { Group, GroupChange } from '../../infrastructure/records/groups';
import { ManagerPart } from '../managerParts';
import type { CSupervisionManager } from '.';
import type { KnownGroup } from './knownGroup';
import { CSupervisionGroup, type CSupervisionGroupMember, CSupervisionUser, membersOf } from './records';
import { madeId } from './service';

const SUPERVISED = 'SUPERVISED';

type Pushed = 'onGroupCreated' | 'onGroupModified' | 'onGroupRemoved' | 'onSupervisedUpdated';

/** Following what the server tells of groups, and of what their members do at the phone. */
export class GroupChanges extends ManagerPart<CSupervisionManager> {
  override start(): void {
    const { manager } = this;
    const hear = <K extends Pushed>(event: K, step: (about: JebEvents[K][0]) => void) => {
      const text = `!!! CATCH ERROR in CSupervisionManager subscribe jebEvents_${event} : `;
      manager.hear(manager.library.jebEvents, event, step, { report: 'log', text });
    };
    const ofGroup =
      <G extends Group>(step: (group: G) => void) =>
      (group: G) => {
        if (group.groupType !== 'SUPERVISION') return;
        manager.news.add(group);
        step(group);
      };
    hear(
      'onGroupModified',
      ofGroup((change) => {
        const known = manager.myGroups[change.identifier];
        if (known) this.#treat(change, known);
      }),
    );
    hear(
      'onGroupCreated',
      ofGroup((group) => this.#create(group)),
    );
    hear(
      'onGroupRemoved',
      ofGroup(({ identifier }) => manager.removeGroup(identifier)),
    );
    hear('onSupervisedUpdated', (users) => {
      const supervisionUsers = users.map((record) => {
        const user = new CSupervisionUser(manager);
        user.setSupervisionUser(record);
        return user.serializeSupervisionUser();
      });
      manager.announce('onSupervisionMgr_supervisedUpdated', [{ supervisionUsers }]);
    });
  }

  /** Reads a new group first where nobody tells its mode, or where other groups have come or gone: it may have gone again. */
  #create(told: Group): void {
    const { manager } = this;
    const { identifier } = told;
    const takeTold = manager.news.whileCurrent(({ complete, isAbout }, mode?: Pick<Group, 'groupMode'>) => {
      this.#add({ ...mode, ...complete(told) }, isAbout(identifier));
    });
    const read = () =>
      manager.readGroup(identifier, (record) => {
        if (record) this.#add(record, true);
        else takeTold();
      });
    const take = manager.news.whileCurrent((_told, mode: Pick<Group, 'groupMode'>) => {
      if (mode.groupMode || told.groupMode) takeTold(mode);
      else read();
    }, read);
    manager.askMode(identifier, take);
  }

  #add(record: Group, hasChanged = false): void {
    const { manager } = this;
    const group = new CSupervisionGroup(manager);
    const { userRights, userRole } = group.setGroup(record);
    // The user may have left the group by now.
    if (hasChanged && !userRights) return;
    const known = manager.keepGroup(record);
    Object.assign(known, { name: record.name, myRights: userRights, myRole: userRole } satisfies Partial<KnownGroup>);
    manager.announce('onSupervisionMgr_groupMemberInserted', [group.serializeGroup(known.groupMode, userRights)]);
    // The group counts as supervised only once it has been loaded, which its next change brings about.
    const followed = userRole === 'NONE' ? [] : group.visibleMembers(known.groupMode, userRights);
    manager.setMembers(known, group.members, followed);
  }

  /** Takes a change in. Where it may change whom the user sees, the group is read again first, once. */
  #treat(change: GroupChange, known: KnownGroup, isReadAgain = false): void {
    const { manager } = this;
    const { identifier, name, type, groupMembersAdded, groupMembersModified, groupMembersRemoved } = change;
    const modified = membersOf(manager, groupMembersModified);
    if (!isReadAgain && modified.some((member) => changesView(member, known))) {
      if (!known.leaveToReading()) this.#readAgain(change, known);
      return;
    }
    const seesAll = known.groupMode !== 'REGULAR' || known.myRights !== SUPERVISED;
    const isVisible = (member: CSupervisionGroupMember) => seesAll || member.getMylogRoleOrRights() !== SUPERVISED;

    const membersModified = modified.flatMap((member) => {
      const isOwn = member.isLocalUser();
      const isShown = isOwn || isVisible(member);
      manager.setMember(known, member, isShown && known.supervised);
      if (!isShown) manager.unfollow(member.participant?.userid, known);
      if (isOwn) Object.assign(known, { myRights: member.getMylogRoleOrRights(), myRole: member.role });
      return isShown ? member.serializeGroupMember() : [];
    });
    const membersAdded = membersOf(manager, groupMembersAdded).flatMap((member) => {
      if (!isVisible(member)) return [];
      const requestId = madeId('onSupervisionGroupModified__subscribePresence');
      manager.setMember(known, member, known.supervised, requestId);
      return member.serializeGroupMember();
    });
    const membersRemoved = membersOf(manager, groupMembersRemoved).flatMap((member) => {
      const userid = member.participant?.userid;
      delete known.members[userid ?? ''];
      manager.unfollow(userid, known);
      return isVisible(member) ? member.serializeGroupMember() : [];
    });
    const changes = Object.entries({ membersAdded, membersRemoved, membersModified }).filter(([, list]) => list.length);
    if (changes.length) {
      const told = { identifier, name, type, ...Object.fromEntries(changes) };
      manager.announce('onSupervisionMgr_groupModified', [told]);
    }
    const requestId = madeId('onSupervisionGroupModifiedDataTreatment');
    if (known.myRole === 'NONE') manager._unloadThisGroup(identifier, requestId);
    else if (!known.supervised && !known.leaveToReading()) manager._loadThisGroup(identifier, requestId);
  }

  #readAgain(change: GroupChange, known: KnownGroup): void {
    const { manager } = this;
    const { identifier } = change;
    // What the server has told since may take the change back. The group that has been read knows both.
    const nothing = { identifier };
    const treat = manager.news.whileCurrent(
      ({ isAbout }) => this.#treat(isAbout(identifier) ? nothing : change, known, true),
      () => this.#treat(nothing, known, true),
    );
    const take = (record?: Group) => {
      if (!record) return;
      manager.keepGroup(record);
      const group = new CSupervisionGroup(manager);
      const { userRights, userRole } = group.setGroup(record);
      Object.assign(known, { myRights: userRights, myRole: userRole } satisfies Partial<KnownGroup>);
      const visible = group.serializeGroup(known.groupMode, userRights);
      manager.announce('onSupervisionMgr_getGroupResponse', [{ group: visible }]);
      const isFollowed = known.supervised && userRights;
      manager.setMembers(known, group.members, isFollowed ? group.visibleMembers(known.groupMode, userRights) : []);
      treat();
    };
    // The host hasn't asked for the group: its event bears no request id, and a break that cuts the answer off is no error.
    manager.fetchGroup(identifier, undefined, take, true);
  }
}

/** Whether somebody begins or ceases to be one of those who don't see each other. */
function changesView(member: CSupervisionGroupMember, { members }: KnownGroup): boolean {
  const before = members[member.participant?.userid ?? '']?.right;
  const now = member.getMylogRoleOrRights();
  return before !== now && (before === SUPERVISED || now === SUPERVISED);
}
