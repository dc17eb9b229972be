import { clear } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import { type Answered, isCutShort, type ServiceError } from '../../infrastructure/outcome';
import type { Group } from '../../infrastructure/records/groups';
import { unhurried } from '../../infrastructure/unhurried';
import { ManagerPart } from '../managerParts';
import type { CSupervisionManager } from '.';
import { KnownGroup } from './knownGroup';
import { CSupervisionGroup, type GroupJson } from './records';
import { isForSupervision, isOwnRequest, madeId, SERVICE } from './service';

/** Reading the user's groups from the server. */
export class GroupLoading extends ManagerPart<CSupervisionManager> {
  /** Whether all groups have been read once: from then on each is read by itself. */
  #areKnown = false;

  override forgetUser(): void {
    this.#areKnown = false;
  }

  /** Brings the groups up to date after a connection. */
  loadGroups(isReconnect: boolean): void {
    const { myGroups, news } = this.manager;
    news.add();
    // A question for which there was no session is never answered.
    for (const known of Object.values(myGroups)) known.reading = undefined;
    const requestId = madeId();
    if (!isReconnect || !this.#areKnown || !Object.keys(myGroups).length) {
      this.getMyGroups(requestId);
      return;
    }
    this.fetchGroups(requestId, (records) => {
      if (!records) return;
      const left = new Set(records.map((record) => this.keepGroup(record)));
      const groups = this.#takeAll(records);
      for (const known of Object.values(myGroups)) if (!left.has(known)) this.removeGroup(known.identifier);
      for (const group of groups) if (group.members.length) this.#respond(group, requestId);
    });
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  getGroup(jsonObj: { groupId?: string } | undefined, requestId?: string): void {
    const groupId = jsonObj?.groupId;
    if (!groupId) this.manager.refuse('MISSING_GROUP_ID_PARAMETER', 'getGroup() called without groupId!');
    this.fetchGroup(groupId, requestId, (record) => this.#respond(record && this.takeGroup(record), requestId));
  }

  @operation({ names: ['requestId'], called: true, logged: true })
  getMyGroups(requestId?: string): void {
    this.fetchGroups(requestId, (records = []) => {
      const groups = this.#takeAll(records);
      this.#areKnown = true;
      const found = groups.length ? groups : undefined;
      this.manager.announce('onSupervisionMgr_getMyGroupsResponse', [{ groups: found, requestId }]);
    });
  }

  /** Begins to supervise a group in which the user has logged in. */
  @operation({ names: ['groupId', 'requestId'], called: 'loadThisGroup' })
  _loadThisGroup(groupId: string, requestId?: string): void {
    logger.info(
      this.logCategory,
      ` SupervisionManager_API::loadThisGroup - groupId: ${groupId}, requestId=${requestId}`,
    );
    this.fetchGroup(groupId, requestId, (record) => {
      if (record) this.takeGroup(record, (group) => this.#respond(group, requestId));
    });
  }

  @operation({ names: ['groupId', 'requestId'], called: 'unloadThisGroup' })
  _unloadThisGroup(groupId: string, requestId?: string): void {
    logger.info(this.logCategory, ` SupervisionManager_API::unloadThisGroup: ${groupId}, requestId=${requestId}`);
    const known = this.manager.myGroups[groupId];
    if (known?.supervised) this.manager.endSupervision(known);
  }

  // For the other parts

  /** Asks for all groups of the user and their modes. The step gets nothing where the answer holds no list. */
  @operation({ names: ['requestId'], called: true, name: 'getMyGroups' })
  fetchGroups(requestId: string | undefined, step: (groups?: Group[]) => void): void {
    const { news, library } = this.manager;
    const request = { service: SERVICE, isRepeated: isOwnRequest(requestId) };
    const end = news.whileCurrent(
      ({ complete }, groups?: Group[]) => step(groups?.map(complete)),
      () => this.fetchGroups(requestId, step),
    );
    const answered = (groups?: Group[]) => {
      const records = groups?.filter(isForSupervision);
      if (!records?.length) {
        end(records);
        return;
      }
      const complete: Group[] = [];
      for (const record of records) {
        this.askMode(record.identifier, (mode) => {
          if (complete.push({ ...mode, ...record }) === records.length) end(complete);
        });
      }
    };
    library.zukProtocol.getMyGroups(this.manager.answeredValueFirst(request, answered));
  }

  /** Asks for a group and its mode. The step gets nothing for a group of another kind. */
  @operation({ names: ['groupId', 'requestId'], called: true, name: 'getGroup' })
  fetchGroup(
    groupId: string,
    requestId: string | undefined,
    step: (group?: Group) => void,
    isRepeated = isOwnRequest(requestId),
  ): void {
    const reading = { hasMore: false };
    const failed = (error: ServiceError) => {
      const known = this.manager.myGroups[groupId];
      if (!known) return;
      // After a break the group is read again.
      if (!isCutShort(error)) this.manager.endSupervision(known);
      if (reading.hasMore) this.fetchGroup(groupId, requestId, step, isRepeated);
    };
    const take = (record?: Group) => {
      if (record) step(isForSupervision(record) ? record : undefined);
    };
    const answered = this.manager.answeredValueFirst({ service: SERVICE, isRepeated, failed }, take);
    const changed = isRepeated ? this.manager.myGroups[groupId] : undefined;
    if (changed) changed.reading = reading;
    this.readGroup(groupId, (record, error) => {
      if (changed?.reading === reading) changed.reading = undefined;
      answered(record, error);
    });
  }

  /** Asks for a group and its mode, and reports no failure: the step then gets no group. */
  readGroup(groupId: string, step: Answered<Group>): void {
    const { news, library } = this.manager;
    this.askMode(groupId, (mode) => {
      const answered = news.whileCurrent(
        ({ complete }, record?: Group, error?: ServiceError) =>
          step(record?.identifier ? complete({ ...mode, ...record }) : undefined, error),
        () => this.readGroup(groupId, step),
      );
      library.zukProtocol.getGroup(groupId, continued(this, answered));
    });
  }

  /** Some servers tell a group's mode apart from the group. */
  askMode(groupId: string, step: (mode: Pick<Group, 'groupMode'>) => void): void {
    const answered = (groupMode?: string) => step(groupMode ? { groupMode } : {});
    this.manager.library.zukProtocol.getGroupMode(groupId, continued(this, answered));
  }

  keepGroup(record: Group): KnownGroup {
    const { myGroups } = this.manager;
    const known = myGroups[record.identifier] ?? new KnownGroup(record);
    myGroups[record.identifier] = known;
    known.groupMode = record.groupMode ?? known.groupMode;
    return known;
  }

  /** Tells that a group has gone, and follows nobody for it any more. */
  removeGroup(identifier: string): void {
    const { manager } = this;
    manager.announce('onSupervisionMgr_groupMemberRemoved', [{ identifier }]);
    const known = manager.myGroups[identifier];
    if (known) manager.endSupervision(known);
    delete manager.myGroups[identifier];
  }

  /**
   * Takes a group as the server has it now, and gives it as the user may see it. The members' presences are followed while he
   * is logged in to the group, and wherever `loaded` is given, which gets the group before that.
   */
  @operation({ report: 'log', text: '!!! CATCH ERROR in CSupervisionManager buildjsonGroup : ' })
  takeGroup(record: Group, loaded?: (group: GroupJson) => void): GroupJson | undefined {
    const { manager } = this;
    const known = this.keepGroup(record);
    const group = new CSupervisionGroup(manager);
    const { userRights, userRole } = group.setGroup(record);
    if (!userRights) {
      manager.endSupervision(known);
      clear(known.members);
      group.members = [];
      return group.serializeGroup(known.groupMode, userRights);
    }
    const isFollowed = !!loaded || userRole !== 'NONE';
    Object.assign(known, {
      myRights: userRights,
      myRole: userRole,
      supervised: isFollowed,
    } satisfies Partial<KnownGroup>);
    if (loaded) known.name = record.name;
    const visible = group.serializeGroup(known.groupMode, userRights);
    loaded?.(visible);
    manager.setMembers(known, group.members, isFollowed ? group.visibleMembers(known.groupMode, userRights) : []);
    return visible;
  }

  /** The groups tell their members' names. What the directory adds may come later. */
  #takeAll(records: readonly Group[]): GroupJson[] {
    return unhurried(() => records.flatMap((record) => this.takeGroup(record) ?? []));
  }

  #respond(group: GroupJson | undefined, requestId: string | undefined): void {
    this.manager.announce('onSupervisionMgr_getGroupResponse', [{ group, requestId }]);
  }
}
