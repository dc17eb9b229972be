import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import type { ManagerAssistantRole } from './localParticipant';

/** Changing the signed-in user's profile and role. */
export class OwnProfile extends ManagerPart<CParticipantManager> {
  /** Takes what the user is now: a manager, an assistant or neither. */
  @operation('newManagerAssistantRole')
  updateManagerAssistantRoleForLocalParticipant(newManagerAssistantRole: ManagerAssistantRole): void {
    const { localParticipant } = this.manager;
    if (localParticipant.managerAssistantRole === newManagerAssistantRole) return;
    localParticipant.managerAssistantRole = newManagerAssistantRole;
    localParticipant.announce();
  }
}
