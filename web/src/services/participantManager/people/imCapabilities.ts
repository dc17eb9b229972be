import { operation } from '../../../infrastructure/operation';
import { userIdKey } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import { type CParticipant, noImCapabilities } from '../participant';

/** Where people can be written to. */
export class InstantMessaging extends ManagerPart<CParticipantManager> {
  /** Works out anew where messages reach a party, and lets him be found by those addresses. */
  @operation('participant')
  updateIMCapabilities(participant: CParticipant | undefined): void {
    if (!participant) return;
    const { type, userid, email, collaborationId } = participant;
    const { systemManager } = this.manager.root;
    const isFederated = (address: string | undefined) => systemManager.isThisUrlInFedaratedDomains(address);
    const capabilities = noImCapabilities();
    const { imAddresses } = capabilities;
    participant.imCapabilities = capabilities;
    const isReachable = type === 'USER' || type === 'FEDERATED_USER' || isFederated(userid);
    if (userid && isReachable) {
      imAddresses[userid] = type === 'USER' ? 'KV' : 'XMPP';
      capabilities.imQOR = true;
      capabilities.imMain = userid;
    }
    /** The party is found by a further address only when he has a user id, to which it leads. */
    const addFurther = (address: string, kind: 'XMPP' | 'KV' | 'NOT_USEABLE_IN_KV') => {
      imAddresses[address] = kind;
      if (kind === 'NOT_USEABLE_IN_KV') return;
      capabilities.imMain ??= address;
      capabilities.imQOR = true;
      if (userid) this.manager.additionalFederatedIM[userIdKey(address)] = userid;
    };
    if (email && email !== userid && isFederated(email)) addFurther(email, 'XMPP');
    if (collaborationId && collaborationId !== userid) {
      addFurther(collaborationId, 'NOT_USEABLE_IN_KV');
      capabilities.imMain ??= collaborationId;
    }
    if (participant.isLoggedUser()) return;
    const contact = this.manager.getNativeUserOfParticipant(participant);
    for (const [address, kind] of Object.entries(contact?.imAddrListWithType ?? {})) {
      if (!imAddresses[address]) addFurther(address, kind);
    }
  }
}
