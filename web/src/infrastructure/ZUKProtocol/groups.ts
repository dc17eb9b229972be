/*
 * Sends group operations to the REST service from product version 11 on, and to the SOAP service
 * before that; the choice is made at each call. Where the services take different arguments, the
 * REST road adapts the common list: `getGroupMode` and `refreshSupervised` ignore the group's id.
 * Logging in and out are the same REST call, and logging out is a change without a role. No row
 * has a `refused` option, so refusals are only logged.
 */
import type { Answered, Finished } from '../outcome';
import type { MemberRole } from '../records/groups';
import type { ZUKCore } from '../ZUK/ZUKCore';
import type { RoleChange } from '../ZUK/ZUKRestGroups';
import type { ZUKSupervision } from '../ZUK/ZUKSupervision';
import { client, gated, type Road, sinceApi8_02, sinceProduct11 } from './members';

/**
 * Taken from `RoleChange`, so that it follows the REST client's own type.
 */
type Participant = RoleChange['participant'];

const rest = client((core) => core.getGroupsRest());
/**
 * `getGroupMode` has a third case here: before 8.02 the SOAP service isn't asked, and the callback
 * runs at once without an answer.
 */
const soap = client((core) => core.getSupervision());

/** Supervision and hunting groups. */
export const groups = {
  getSupervisionCapabilities: gated(sinceProduct11(rest.getCapabilities, soap.getCapabilities)),
  getGroup: gated(sinceProduct11(rest.getGroup as Road<Parameters<ZUKSupervision['getGroup']>>, soap.getGroup), {
    step: 'getSupervisionGroup_callback',
  }),
  getMyGroups: gated(sinceProduct11(rest.getMyGroups, soap.getMyGroups), {
    step: 'getSupervisionGroups_callback',
  }),
  getGroupMode: gated(
    sinceProduct11(
      (core, _groupId: string, callback?: Answered<string>) => core.getGroupsRest().getGroupMode(callback),
      sinceApi8_02(soap.getGroupMode, (_core, _groupId, callback?) => callback?.()),
    ),
    { step: 'getSupervisionGroupMode_callback' },
  ),
  // Only newer servers' service has the last argument, which names the user.
  loginGroup: gated(
    sinceProduct11(
      (
        core: ZUKCore,
        groupId: string,
        role: MemberRole | undefined,
        callback: Finished | undefined,
        participant: Participant,
      ) => core.getGroupsRest().changeRoleForGroup(groupId, [{ participant, role }], callback),
      soap.loginGroup,
    ),
  ),
  logoffGroup: gated(
    sinceProduct11(
      (core: ZUKCore, groupId: string, callback: Finished | undefined, participant: Participant) =>
        core.getGroupsRest().changeRoleForGroup(groupId, [{ participant }], callback),
      soap.logoffGroup,
    ),
  ),
  refreshSupervised: gated(
    sinceProduct11(
      (core: ZUKCore, _groupId: string, callback?: Finished) => core.getGroupsRest().refreshGroups(callback),
      soap.refreshSupervised,
    ),
  ),
};
