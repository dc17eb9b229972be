import { fill } from '../../infrastructure/model/fill';
import { operation } from '../../infrastructure/operation';
import type {
  Group,
  GroupMember,
  PartyInfo,
  SupervisedCall,
  SupervisedUser,
} from '../../infrastructure/records/groups';
import { loginText } from '../identity';
import { ManagerPart } from '../managerParts';
import type { CParticipant, ParticipantJson } from '../participantManager';
import type { CSupervisionManager } from '.';

/*
 * The server's records of supervision with their people resolved. They are made for one answer or event, written out for
 * the host and dropped. What fails in them is reported as in any part of the manager.
 */

interface PartyJson {
  participant?: ParticipantJson;
  tagValuePairs?: PartyInfo['tags'];
}

export interface MemberJson {
  partyInfo?: PartyJson;
  /** "SUPERVISOR", "SUPERVISED" or "BOTH". */
  right: string;
  /** What the member is logged in as, or "NONE". */
  role: string;
  membermasked?: boolean;
}

export interface GroupJson {
  identifier: string;
  name?: string;
  type?: string;
  groupMode?: string;
  members: MemberJson[];
}

interface CallJson {
  callRef: string;
  caller?: PartyJson;
  initialCallee?: PartyJson;
}

interface DynStateJson {
  /** "FREE", "BUSY", "RINGING", "BUSYANDRINGING", "OUTOFSERVICE" or "UNKNOWN". */
  telState: string;
  calls?: CallJson[];
  fwdType?: string;
}

export interface SupervisedUserJson {
  member?: ParticipantJson;
  groupId?: string;
  dynState: DynStateJson;
}

/** Somebody as a record names him. */
class CSupervisionGroupPartyInfo extends ManagerPart<CSupervisionManager> {
  /** Nobody where the server tells neither address nor number. */
  participant: CParticipant | undefined;
  tagValuePairs: PartyInfo['tags'];

  @operation('partyInfo')
  setGroupPartyInfo({ anonymous, email, phones, tags, ...info }: PartyInfo): void {
    const { participantManager } = this.manager.root;
    this.participant = anonymous
      ? participantManager.party('anonymous')
      : participantManager.party(email, phones?.number);
    if (this.participant?.type === 'PENDING') {
      const { firstName, lastName, displayName: nickname, photoUrl: imgSrc } = info;
      const rules = { missing: ['firstName', 'lastName', 'nickname', 'imgSrc'] } as const;
      fill(this.participant, { firstName, lastName, nickname, imgSrc }, rules);
    }
    this.tagValuePairs = tags;
  }

  @operation()
  serializeGroupPartyInfo(): PartyJson {
    const { participant, tagValuePairs } = this;
    return {
      participant: participant && this.manager.root.participantManager.serializeParticipant(participant),
      tagValuePairs: tagValuePairs?.length ? tagValuePairs : undefined,
    };
  }
}

function partyOf(manager: CSupervisionManager, identity: PartyInfo): CSupervisionGroupPartyInfo {
  const party = new CSupervisionGroupPartyInfo(manager);
  party.setGroupPartyInfo(identity);
  return party;
}

export class CSupervisionGroupMember extends ManagerPart<CSupervisionManager> {
  partyInfo: CSupervisionGroupPartyInfo | undefined;
  right = 'BOTH';
  role = 'NONE';
  masked: boolean | undefined;

  @operation('member')
  setGroupMember({ identity, right, logRole, masked }: GroupMember): void {
    this.partyInfo = identity && partyOf(this.manager, identity);
    this.right = right || 'BOTH';
    this.role = logRole || 'NONE';
    this.masked = masked;
  }

  get participant(): CParticipant | undefined {
    return this.partyInfo?.participant;
  }

  /** What the member counts as now. Whoever is both is a supervisor. */
  getMylogRoleOrRights(): string {
    const counted = this.role === 'NONE' ? this.right : this.role;
    return counted === 'BOTH' ? 'SUPERVISOR' : counted;
  }

  isLocalUser(): boolean {
    return !!this.participant?.isLoggedUser();
  }

  @operation()
  serializeGroupMember(): MemberJson {
    const { partyInfo, right, role, masked } = this;
    return { partyInfo: partyInfo?.serializeGroupPartyInfo(), right, role, membermasked: masked };
  }
}

export class CSupervisionGroup extends ManagerPart<CSupervisionManager> {
  identifier = '';
  name: string | undefined;
  type: string | undefined;
  /** Without those whom the server names by neither address nor number. */
  members: CSupervisionGroupMember[] = [];

  /** Gives what the user counts as and is logged in as; nothing where he is no member. */
  @operation({ names: ['group'], answer: {} })
  setGroup({ identifier, name, type, members = [] }: Group): { userRights?: string; userRole?: string } {
    Object.assign(this, { identifier, name, type });
    this.members = membersOf(this.manager, members);
    const own = this.members.filter((member) => member.isLocalUser()).at(-1);
    return { userRights: own?.getMylogRoleOrRights(), userRole: own?.role };
  }

  /** Whom the user may see. In a regular group those who are only supervised don't see each other. */
  visibleMembers(groupMode: string | undefined, userRights: string | undefined): CSupervisionGroupMember[] {
    if (groupMode !== 'REGULAR' || userRights !== 'SUPERVISED') return this.members;
    return this.members.filter((member) => member.right !== 'SUPERVISED' || member.isLocalUser());
  }

  @operation({ report: 'log', text: '!!! CATCH ERROR in CSupervisionGroup::serializeGroup() : ' })
  serializeGroup(groupMode: string | undefined, userRights: string | undefined): GroupJson {
    const { identifier, name, type } = this;
    const members = this.visibleMembers(groupMode, userRights).map((member) => member.serializeGroupMember());
    return { identifier, name, type, groupMode, members };
  }
}

/** The members of a list, without those whom the server names by neither address nor number. */
export function membersOf(
  manager: CSupervisionManager,
  records: readonly GroupMember[] = [],
): CSupervisionGroupMember[] {
  return records.flatMap((record) => {
    const member = new CSupervisionGroupMember(manager);
    member.setGroupMember(record);
    return member.participant ? member : [];
  });
}

class CSupervisonCall extends ManagerPart<CSupervisionManager> {
  callRef = '';
  caller: CSupervisionGroupPartyInfo | undefined;
  initialCallee: CSupervisionGroupPartyInfo | undefined;

  @operation('call')
  setCall({ callRef, caller, initialCallee }: SupervisedCall): void {
    this.callRef = callRef;
    this.caller = caller && partyOf(this.manager, caller);
    this.initialCallee = initialCallee && partyOf(this.manager, initialCallee);
  }

  serializeCall(): CallJson {
    const { callRef, caller, initialCallee } = this;
    return {
      callRef,
      caller: caller?.serializeGroupPartyInfo(),
      initialCallee: initialCallee?.serializeGroupPartyInfo(),
    };
  }
}

class CSupervisionDynState extends ManagerPart<CSupervisionManager> {
  telState = '';
  calls: CSupervisonCall[] = [];
  fwType: string | undefined;

  @operation('dynState')
  setSupervisionDynState({ telState, calls = [], fwdType }: SupervisedUser['dynState']): void {
    this.telState = telState;
    this.calls = calls.map((record) => {
      const call = new CSupervisonCall(this.manager);
      call.setCall(record);
      return call;
    });
    this.fwType = fwdType;
  }

  serializeDynState(): DynStateJson {
    const calls = this.calls.map((call) => call.serializeCall());
    return { telState: this.telState, calls: calls.length ? calls : undefined, fwdType: this.fwType };
  }
}

/** Somebody whose phone is watched. */
export class CSupervisionUser extends ManagerPart<CSupervisionManager> {
  member: CParticipant | undefined;
  groupId: string | undefined;
  readonly dynamicState = new CSupervisionDynState(this.manager);

  @operation('user')
  setSupervisionUser({ login, groupId, dynState }: SupervisedUser): void {
    this.member = this.manager.root.participantManager.party(loginText(login));
    this.groupId = groupId;
    this.dynamicState.setSupervisionDynState(dynState);
  }

  serializeSupervisionUser(): SupervisedUserJson {
    const { member, groupId, dynamicState } = this;
    const participant = member && this.manager.root.participantManager.serializeParticipant(member);
    return { member: participant, groupId, dynState: dynamicState.serializeDynState() };
  }
}
