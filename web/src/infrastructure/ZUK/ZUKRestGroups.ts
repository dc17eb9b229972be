import { each, type JsonReader, member } from '../formats/jsonReader';
import { nothing } from '../formats/reader';
import { operations } from '../operation';
import { type Answered, type Failed, failureOnly, resultFirst } from '../outcome';
import { type Group, jsonGroups, type MemberRole, ROLE_FLAGS, type SupervisionCapabilities } from '../records/groups';
import { address, RestClient, shown } from './restClient';
import { XAB } from './XAB';

/** A member whose role is to change. Without a role he is logged off. */
export interface RoleChange {
  readonly participant: {
    readonly login?: string;
    readonly phoneNumber?: string;
    readonly email?: string;
    readonly collaborationId?: string;
  };
  readonly role?: MemberRole;
}

/** Groups of every kind, on the servers that offer them over REST. Of what has changed the server tells by its events. */
@operations
export class ZUKRestGroups extends RestClient {
  getCapabilities(callback?: Answered<SupervisionCapabilities>): void {
    XAB.log(`getCapabilities By Rest of user ${this.#user}`);
    const comment = 'not implemented in Rest Groups interface';
    callback?.({}, { resultCode: 'ERROR_INVALID_OPERATION', comment });
  }

  getGroup(groupId: string | undefined, callback?: Answered<Group>): void {
    const path = groupId ? address`/${groupId}` : '';
    this.call('GET', path, readGroup, resultFirst(callback), {
      body: { loginName: this.#user },
      log: shown('onGroup', `getGroup By Rest of user ${this.#user} of group ${groupId}`),
    });
  }

  /** Gives nothing where the answer holds no list: that doesn't say that there are no groups. */
  getMyGroups(callback?: Answered<Group[]>): void {
    this.call('GET', '', readGroups, resultFirst(callback), {
      body: { loginName: this.#user },
      log: shown('onGetMyGroups', `getMyGroups by Rest of user ${this.#user}`),
    });
  }

  changeRoleForGroup(groupId: string, memberRoles: readonly RoleChange[], callback?: Failed): void {
    const last = memberRoles.at(-1);
    if (!last) throw new Error('No member is given');
    const role = typeof last.role === 'object' ? JSON.stringify(last.role) : last.role;
    const line = `changeRoleForGroup of user ${this.#user} to: ${role}`;
    this.call('POST', address`/${groupId}/changeRole`, nothing, failureOnly(callback), {
      body: { newMemberRoles: memberRoles.map(changeToSend) },
      log: shown('onChangeRole', line, `${line} from:${groupId}`),
    });
  }

  /** Has the server push the states of all supervised members again. */
  refreshGroups(callback?: Failed): void {
    const log = shown('onRefreshGroups', `refreshGroups By Rest of user ${this.#user}`);
    this.call('POST', '/refresh', nothing, failureOnly(callback), { log });
  }

  /** Gives nothing: over REST the mode comes with the group. */
  getGroupMode(callback?: Answered<string>): void {
    callback?.();
  }

  get #user(): string | undefined {
    return this.core?.getUser();
  }
}

const readGroup: JsonReader<Group | undefined> = (data) => {
  const group = jsonGroups.group(data);
  if (data && !group) XAB.log('!!! CATCH Error : ZUKRestGroups::unserializeSupGroup() : The group has no properties');
  return group;
};

const readGroups: JsonReader<Group[] | undefined> = (data) =>
  Array.isArray(member('groups')(data)) ? each('groups', readGroup)(data) : undefined;

function changeToSend({ participant, role }: RoleChange) {
  return {
    memberId: {
      loginName: participant.login || undefined,
      phoneNumber: participant.phoneNumber || undefined,
      companyEmail: participant.email || undefined,
      instantMessagingId: participant.collaborationId || undefined,
    },
    roles: role ? rolesToSend(role) : undefined,
  };
}

function rolesToSend(role: MemberRole): string[] {
  if (role === 'BOTH') return ['SUPERVISOR', 'SUPERVISED'];
  if (typeof role === 'string') return [role];
  const sum = role[0]?.l_role ?? 0;
  return Object.entries(ROLE_FLAGS).flatMap(([name, flag]) => (sum & flag ? name : []));
}
