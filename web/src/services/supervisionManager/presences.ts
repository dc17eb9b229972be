import { clear, keyedRecord } from '../../infrastructure/data';
import { guard, operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CParticipant } from '../participantManager';
import type { CSupervisionManager } from '.';
import type { KnownGroup } from './knownGroup';
import type { CSupervisionGroupMember } from './records';
import { madeId } from './service';

const managerName = 'supervisionManager';

/** Keeping the members of groups, and following the presences of those whom the user supervises. */
export class SupervisedPresences extends ManagerPart<CSupervisionManager> {
  /** Takes a group's members anew, and follows only the presences of `followed`. Whoever stays is followed without a break. */
  @operation({ called: 'addPresenceSupervisionForGroup' })
  setMembers(
    group: KnownGroup,
    members: readonly CSupervisionGroupMember[],
    followed: readonly CSupervisionGroupMember[] = [],
  ): void {
    group.begin();
    clear(group.members);
    this.#leave(group);
    const isFollowed = new Set(followed);
    for (const member of members) this.setMember(group, member, isFollowed.has(member));
    this.#unsubscribePresences();
  }

  /** Keeps what a member counts as, once it is known who he is, and may begin to follow him. */
  setMember(group: KnownGroup, member: CSupervisionGroupMember, isFollowed: boolean, requestId?: string): void {
    const right = member.getMylogRoleOrRights();
    this.#whenKnown(
      member.participant,
      group.whileCurrent(({ userid }: CParticipant) => {
        if (!userid) return;
        group.members[userid] = { userid, right };
        if (isFollowed) this.#follow(userid, group, requestId);
      }),
    );
  }

  unfollow(userid: string | undefined, { identifier }: KnownGroup): void {
    delete this.manager.supervisedUsers[userid ?? '']?.[identifier];
    this.#unsubscribePresences();
  }

  /** Follows nobody for this group any more. */
  endSupervision(group: KnownGroup): void {
    group.supervised = false;
    group.begin();
    this.#leave(group);
    this.#unsubscribePresences();
  }

  #leave({ identifier }: KnownGroup): void {
    for (const groups of Object.values(this.manager.supervisedUsers)) delete groups[identifier];
  }

  #follow(userid: string, { identifier, name }: KnownGroup, requestId = madeId('subscribePresence')): void {
    const { supervisedUsers, root } = this.manager;
    let groups = supervisedUsers[userid];
    if (!groups) {
      groups = keyedRecord();
      supervisedUsers[userid] = groups;
      root.participantManager._subscribePresence({ userid, managerName }, requestId);
    }
    groups[identifier] = name;
  }

  /** Lets those go whom no group needs any more. */
  #unsubscribePresences(): void {
    const { supervisedUsers, root } = this.manager;
    for (const [userid, groups] of Object.entries(supervisedUsers)) {
      if (Object.keys(groups).length) continue;
      delete supervisedUsers[userid];
      root.participantManager._unSubscribePresence({ userid, managerName }, madeId('unsubscribePresence'));
    }
  }

  /** Runs the step at once, or when the servers have said who the participant is. */
  #whenKnown(participant: CParticipant | undefined, step: (known: CParticipant) => void): void {
    if (!participant) return;
    if (participant.type !== 'PENDING') {
      step(participant);
      return;
    }
    const take = (found: CParticipant | undefined) => {
      if (found && found.type !== 'PENDING') step(found);
    };
    const { userid, phoneNumber } = participant;
    const { participantManager } = this.manager.root;
    const answered = guard(this, 'whenKnown', take);
    take(participantManager.getParticipant({ userid, phoneNumber }, madeId('getParticipant'), answered));
  }
}
