import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import type { ClientMessage } from '../../infrastructure/model/clientMessage';
import type { CDocumentList } from '../../infrastructure/model/documents';
import { operationsOf } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { ParticipantJson } from '../participantManager';
import type { CPresentationManager } from '.';
import { forLeaders } from './requests';

/*
 * In a presentation one member at a time holds the pointer. The members' clients agree on it among themselves: whoever
 * takes it or gives it back tells all others, and each remembers the holder, in the `laserOwner` of the documents.
 */

/** Who points, or has pointed. `docId` is the document's id as that member's host gives it. */
export interface Pointer {
  owner?: ParticipantJson;
  callId: string;
  docId?: unknown;
}

const HEADER = 'LaserPoints';

/** The user's own commands for the pointer. */
export function laserCommands(manager: CPresentationManager) {
  const { settings } = manager.library.server;
  const isMine = ({ laserOwner }: CDocumentList): boolean => settings.isOwnUser(laserOwner);
  /** If `does` returns true the other members are sent the command, with all that the host has given. */
  const row = (type: 'TAKE' | 'RELEASE' | 'SHOW' | 'HIDE', does: (documents: CDocumentList) => boolean) =>
    forLeaders(
      manager,
      'ANNOTATE_PAGE_NOT_ALLOWED',
      (conversation, params: Pointer & { data?: unknown }, requestId) => {
        if (!does(conversation.documents)) return;
        const recips = conversation.getOtherMembers().flatMap(({ userid }) => userid ?? []);
        manager.library.clientMessage.send({ data: { ...params, type, header: HEADER }, recips }, requestId ?? '');
      },
    );
  return operationsOf(manager, {
    takeLaser: row('TAKE', (documents): boolean => {
      if (documents.laserOwner && !isMine(documents)) {
        manager.refuse('GLOBAL_PARAMETER_ERROR', 'takeLaser() : Laser already taken !');
      }
      documents.laserOwner = settings.username;
      return true;
    }),
    releaseLaser: row('RELEASE', (documents): boolean => {
      if (!isMine(documents)) return false;
      documents.laserOwner = undefined;
      return true;
    }),
    showLaser: row('SHOW', isMine),
    hideLaser: row('HIDE', isMine),
  });
}

/** Follows what the other members do with the pointer. */
export class LaserPointers extends ManagerPart<CPresentationManager> {
  override start(): void {
    const { manager } = this;
    const { clientMessage, conversations, server } = manager.library;
    clientMessage.follow(HEADER, (message) => this.#take(message));
    const communications = manager.wanted('communicationManager');
    manager.hear(communications, 'onComMg_removeParticipant', ({ callId, removedParticipant }) => {
      const documents = conversations.getConversation(callId)?.documents;
      const { participantManager } = manager.root;
      const holder = participantManager.party(documents?.laserOwner);
      if (!documents || !holder || !isSameId(holder.userid, removedParticipant.userid)) return;
      documents.laserOwner = undefined;
      const owner = participantManager.serializeParticipant(holder);
      manager.announce('onPresentationMgr_laserRelease', [{ owner, callId, docId: documents.currentDocId }]);
    });
    // While he is away he doesn't hear that the pointer is free. Whoever holds it when he comes back tells him.
    manager.hear(communications, 'onComMg_closeCommunication', ({ callId }) => {
      const documents = conversations.getConversation(callId)?.documents;
      if (documents) documents.laserOwner = undefined;
    });
    manager.hear(communications, 'onComMg_addParticipant', ({ callId = '' }) => {
      const documents = conversations.getConversation(callId)?.documents;
      // The new member doesn't know yet that the user holds the pointer.
      if (documents && server.settings.isOwnUser(documents.laserOwner)) {
        manager.takeLaser({ callId, docId: documents.currentDocId });
      }
    });
  }

  #take({ sender, data }: ClientMessage): void {
    const { manager } = this;
    const { conversations, server } = manager.library;
    const { participantManager } = manager.root;
    const { type, callId, docId } = data;
    const conversation = typeof callId === 'string' ? conversations.getConversation(callId) : undefined;
    if (!conversation?.members.getUser(sender)) {
      logger.warn(this.logCategory, `${sender} can't point at anything in ${callId}`);
      return;
    }
    const participant = participantManager.party(sender);
    if (server.settings.isOwnUser(participant?.userid)) return;
    const pointer = { owner: participantManager.serializeParticipant(participant), callId: conversation.id, docId };
    const { documents } = conversation;
    if (type === 'SHOW') manager.announce('onPresentationMgr_laserShow', [{ ...pointer, data: data['data'] }]);
    else if (type === 'HIDE') manager.announce('onPresentationMgr_laserHide', [pointer]);
    else if (type === 'TAKE') {
      if (!documents.laserOwner) {
        documents.laserOwner = sender;
        manager.announce('onPresentationMgr_laserTake', [pointer]);
      } else if (server.settings.isOwnUser(documents.laserOwner)) {
        manager.announce('onPresentationMgr_laserCancel', [pointer]);
        manager.releaseLaser(pointer);
      }
    } else if (type === 'RELEASE' && isSameId(documents.laserOwner, sender)) {
      documents.laserOwner = undefined;
      manager.announce('onPresentationMgr_laserRelease', [pointer]);
    }
  }
}
