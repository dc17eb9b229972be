import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { SupervisionCapabilities } from '../../infrastructure/records/groups';
import { ManagerPart } from '../managerParts';
import type { CSupervisionManager } from '.';
import { SERVICE } from './service';

interface GroupReference {
  groupId?: string;
}

const ROLES: readonly (string | undefined)[] = ['SUPERVISOR', 'SUPERVISED', 'BOTH'];

/** For the host: logging in to groups and out, and asking what their members do at the phone. */
export class HostRequests extends ManagerPart<CSupervisionManager> {
  @operation({ names: ['requestId'], called: true, logged: true })
  getCapabilities(requestId?: string): void {
    const { manager } = this;
    const answered = manager.answeredValueFirst(SERVICE, ({ get, log, mask }: SupervisionCapabilities) => {
      const capabilities = { getRight: get || undefined, logRight: log || undefined, maskRight: mask || undefined };
      manager.announce('onSupervisionMgr_capabilitiesResponse', [{ capabilities, requestId }]);
    });
    manager.library.zukProtocol.getSupervisionCapabilities(answered);
  }

  /** The server's event tells the outcome. */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  loginGroup(jsonObj: (GroupReference & { role?: string }) | undefined, _requestId?: string): void {
    const { manager } = this;
    const { groupId, role } = jsonObj ?? {};
    if (!groupId || !role) {
      const comment = 'loginGroup() called without groupId or role!';
      this.manager.refuse('MISSING_GROUP_ID_OR_ROLE_PARAMETER', comment);
    }
    if (!ROLES.includes(role)) {
      const comment = 'loginGroup() role values accepted are SUPERVISOR SUPERVISED or BOTH!';
      manager.refuse('BAD_VALUE_FOR_ROLE_PARAMETER', comment);
    }
    const { participant = {} } = manager.root.participantManager.localParticipant;
    manager.library.zukProtocol.loginGroup(groupId, role, manager.answered(SERVICE), participant);
  }

  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  logoutGroup(jsonObj: GroupReference | undefined, _requestId?: string): void {
    const { manager } = this;
    const groupId = this.#groupIdOf(jsonObj, 'logoutGroup() called without groupId!');
    const answered = manager.answered({ service: SERVICE, operation: 'logoffGroup', calledApi: 'logoffGroup' });
    const { participant = {} } = manager.root.participantManager.localParticipant;
    manager.library.zukProtocol.logoffGroup(groupId, answered, participant);
  }

  /** Has the server tell again what the supervised members do at the phone. */
  @operation({ names: ['jsonObj', 'requestId'], called: 'refreshSupervised', logged: true })
  getStateOfSupervisedMembers(jsonObj: GroupReference | undefined, _requestId?: string): void {
    const { manager } = this;
    const groupId = this.#groupIdOf(jsonObj, 'getStateOfSupervisedMembers() called without groupId!');
    const answered = manager.answered({ service: SERVICE, operation: 'refreshSupervised' });
    manager.library.zukProtocol.refreshSupervised(groupId, answered);
  }

  refreshSupervised(jsonObj: GroupReference | undefined, requestId?: string): void {
    this.getStateOfSupervisedMembers(jsonObj, requestId);
  }

  /** Retired: groups are loaded by themselves when the user logs in to them. */
  @operation('jsonObj', 'requestId')
  loadThisGroup(jsonObj: unknown, requestId?: string): void {
    this.#info(` SupervisionManager_API::loadThisGroup - groupId: ${JSON.stringify(jsonObj)}, requestId=${requestId}`);
  }

  @operation('jsonObj', 'requestId')
  unloadThisGroup(jsonObj: unknown, requestId?: string): void {
    this.#info(` SupervisionManager_API::unloadThisGroup: ${JSON.stringify(jsonObj)}, requestId=${requestId}`);
  }

  /** Writes into the log what is known of the groups. */
  @operation()
  _dumpGroupsDatas(): void {
    const { manager } = this;
    const dump = (text: string) => this.#info(`SupervisionMgr::_dumpGroupsDatas${text}`);
    const isOffered = !!manager.library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8_1();
    dump(` subscribe to presence in this Api Version: ${isOffered}`);
    if (!isOffered) logger.warn(this.logCategory, ' no subscription to presence survey for this version');
    const groups = Object.values(manager.myGroups);
    const described = groups.map(
      ({ identifier, name, groupMode, myRights, myRole, supervised }) =>
        `${identifier}: name: ${name} groupmode: ${groupMode} myRights: ${myRights} myRole: ${myRole} supervised: ${supervised}`,
    );
    dump(groups.length ? ` known groups: ${described.join()}` : ' No known groups for the moment');
    for (const { identifier, members } of groups) {
      dump(`group: ${identifier} users: `);
      for (const { userid, right } of Object.values(members)) dump(` id: ${userid} right: ${right}`);
    }
    const users = Object.entries(manager.supervisedUsers);
    if (!users.length) dump(' No user Loaded for the moment');
    for (const [userid, names] of users) {
      dump(`userid: ${userid}`);
      dump(
        ` grouplist: ${Object.entries(names)
          .map(([identifier, name]) => ` ${identifier}: ${name}`)
          .join('')}`,
      );
    }
  }

  #groupIdOf(jsonObj: GroupReference | undefined, comment: string): string {
    return jsonObj?.groupId || this.manager.refuse('MISSING_GROUP_ID_PARAMETER', comment);
  }

  #info(text: string): void {
    logger.info(this.logCategory, text);
  }
}
