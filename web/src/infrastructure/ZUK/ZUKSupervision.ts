/*
 * Sends the SOAP requests about supervision groups and gives what they answer to callbacks. Each
 * request passes through one private method that logs it, writes the group and role, and reads the
 * answer from inside its response element. Logging in and off take a further step before that,
 * which marks them as changes to the group. No groups are kept here.
 */
import { nothing } from '../formats/reader';
import { list, text, within, type XmlReader } from '../formats/xmlReader';
import { el, given } from '../formats/xmlWriter';
import { type Answered, errorFirst, type Finished, resultFirst } from '../outcome';
import {
  type Group,
  type MemberRole,
  type SupervisionCapabilities,
  soapCapabilities,
  soapGroup,
} from '../records/groups';
import { type ActionOptions, SoapClient, type SoapDone, unlessOvertaken } from './soapClient';
import { XAB } from './XAB';

interface GroupRole {
  readonly groupId: string;
  readonly role?: string;
}

/** Groups whose members see each other's telephony state, on the servers that offer them over SOAP. */
export class ZUKSupervision extends SoapClient {
  constructor() {
    super({
      name: 'ZukSupervision',
      namespace: '/ruv/ns/2012/01/01/zuk/supervisionServiceSchema',
      errorTexts: ['cause'],
    });
  }

  getCapabilities(callback?: Answered<SupervisionCapabilities>): void {
    this.#ask('getCapabilities', undefined, soapCapabilities, resultFirst(callback));
  }

  getGroup(groupId: string, callback?: Answered<Group>): void {
    this.#ask('getGroup', { groupId }, within('group', soapGroup), resultFirst(callback));
  }

  getMyGroups(callback?: Answered<Group[]>): void {
    this.#ask('getMyGroups', undefined, list('group', soapGroup), resultFirst(callback));
  }

  loginGroup(groupId: string, role: MemberRole | undefined, callback?: Finished): void {
    if (role && typeof role !== 'string') {
      // Without its roles the server would take the request for something else.
      const comment = 'role lists are not implemented in Supervision interface';
      // The refusal comes at once, before this method returns, and nothing is sent.
      callback?.({ resultCode: 'ERROR_INVALID_OPERATION', comment });
      return;
    }
    this.#join('loginGroup', { groupId, role }, callback);
  }

  logoffGroup(groupId: string, callback?: Finished): void {
    this.#join('logoffGroup', { groupId }, callback);
  }

  /** Has the server push the states of the supervised members again. */
  refreshSupervised(groupId: string, callback?: Finished): void {
    this.#ask('refreshSupervised', { groupId }, nothing, errorFirst(callback));
  }

  /** "COLLABORATION" or "REGULAR". */
  getGroupMode(groupId: string, callback?: Answered<string>): void {
    this.#ask('getGroupMode', { groupId }, text('groupMode'), resultFirst(callback));
  }

  /**
   * Logging in to and off from one group give the same key, such as 'group 7', so the two count as
   * changing the same thing, while requests for another group don't.
   */
  #join(action: string, group: GroupRole, callback?: Finished): void {
    this.#ask(action, group, nothing, unlessOvertaken(errorFirst(callback)), { changes: `group ${group.groupId}` });
  }

  #ask<T>(
    action: string,
    group: GroupRole | undefined,
    read: XmlReader<T>,
    done: SoapDone<T>,
    options?: ActionOptions,
  ): void {
    XAB.log(`${action} of user ${this.core?.getUser()}${group ? ` of group ${group.groupId}` : ''}`);
    // Without a group there is no content at all; a missing role is left out by `given`.
    const content = group && [el('groupId', group.groupId), given('role', group.role)];
    // getMyGroups, for one, is read from inside getMyGroupsResponse, so the readers passed in
    // start below that element.
    this.call(action, content, within(`${action}Response`, read), done, options);
  }
}
