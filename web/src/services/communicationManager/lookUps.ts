import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import type { CUser } from '../../infrastructure/model/contacts';
import type { CCallLeg } from '../../infrastructure/model/conversation';
import { operation } from '../../infrastructure/operation';
import type { Value } from '../../infrastructure/server';
import type { CErrorLabels } from '../labels';
import { ManagerPart } from '../managerParts';
import type { CParticipant } from '../participantManager';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import type { CLocalSIPConversationContext } from './records';
import { CallError } from './serverErrors';
import { SIP_NOT_YET_DEFINED } from './softphone/sipLink';

type Manager = CCommunicationManager;

/** Finding communications, and those who take part in them. */
export class LookUps extends ManagerPart<CCommunicationManager> {
  getConversationContext(convId: string | undefined): CConversationContext | undefined {
    return this.manager.conversationContexts[convId ?? ''];
  }

  /** Gives a communication's context. Where there is none, the step that needs it fails. */
  needConversationContext(convId: string): CConversationContext {
    const context = this.getConversationContext(convId);
    if (!context) throw new Error(`The communication ${convId} is unknown`);
    return context;
  }

  getPreConversationContext(requestId: string | undefined): Manager['preConversationContexts'][string] | undefined {
    return this.manager.preConversationContexts[requestId ?? ''];
  }

  getPostConversationContext(callId: string | undefined): Manager['postConversationContexts'][string] | undefined {
    return this.manager.postConversationContexts[callId ?? ''];
  }

  /** The record of a session of the softphone. */
  getSipContext(SIPSessionId: string | undefined): CLocalSIPConversationContext | undefined {
    return SIPSessionId === SIP_NOT_YET_DEFINED ? undefined : this.manager.sipContextsStorage[SIPSessionId ?? ''];
  }

  /** The sessions of the softphone: each takes a line. */
  getNumberOfBusyLinesForLocalSIPDevice(): number {
    return Object.keys(this.manager.sipContextsStorage).length;
  }

  /** The user's audio in a call: its `device_id` is the device that he is on. */
  myAudio(callId: string | undefined): CCallLeg | undefined {
    return this.manager.library.conversations.getCall(callId)?.getMyLeg('audio');
  }

  /** What the web services call the user's part of a call. */
  @operation('callId')
  getMyWuzAudioCallRef(callId: string | undefined): string | undefined {
    return this.myAudio(callId)?.wuz_call_ref;
  }

  /** Whether the user leads a communication. */
  @operation({ names: ['sessionId'], answer: false })
  amIaLeader(sessionId: string | undefined): boolean {
    return !!this.manager.library.conversations.getConversation(sessionId)?.amILeader();
  }

  /** Whether somebody leads a call. He may be known by his number only. */
  @operation({ names: ['callId', 'participantToCheck'], called: true, answer: false })
  isParticipantALeader(callId: string, { userid, phoneNumber }: { userid?: string; phoneNumber?: string }): boolean {
    const { library, root } = this.manager;
    const call = library.conversations.getCall(callId);
    const known = phoneNumber ? root.participantManager.getInfoParticipant(phoneNumber, 'phoneNumber') : undefined;
    const participant = userid ? { userid } : known;
    if (!call || !participant) return false;
    if (!call.owner || isSameId(call.owner, participant.userid)) return true;
    return !!Object.values(call.legs).find((leg) => isSameId(leg.userid, participant.userid))?.isleader;
  }

  /** The participant who is meant by an id met in a communication: a user id, a number or a SIP address. */
  @operation('userid', 'convId')
  getUserCompleteInfo(userid: string | undefined, _convId?: string): CParticipant | undefined {
    if (!userid) {
      logger.warn(this.logCategory, 'getUserCompleteInfo: no userid in arguments');
      return undefined;
    }
    const participant = this.manager.root.participantManager.party(userid);
    if (!participant) {
      logger.debug(this.logCategory, `getUserCompleteInfo: No participant info for userid ${userid}`);
    }
    return participant;
  }

  /** The key of somebody's status in a communication. */
  @operation('userIdent')
  getParticipantStatusId(userIdent: string): string {
    const userid = this.manager.root.participantManager.getInfoParticipant(userIdent, 'userid')?.userid;
    if (userid) return userid;
    logger.warn(this.logCategory, `getParticipantStatusId: No participant found for userIdent ${userIdent}`);
    return userIdent;
  }

  /** Takes a member's picture over. */
  @operation('cUser', 'convId')
  updateAvatar(cUser: CUser, convId: string): void {
    const participant = this.manager.root.participantManager.updatePhoto(cUser);
    if (participant) this.manager.sendOnUpdateCommunicationParticipantInfo(convId, participant);
  }

  /** Says why a call has failed, by the server's code. */
  @operation('errorsLabels', 'id')
  getLabelError(errorsLabels: CErrorLabels, id: Value | undefined): void {
    if (!id) logger.info(this.logCategory, 'No label can be chosen without an id');
    else errorsLabels[Number(id) === CallError.tooManyLegs ? 'MAX_LEG_NUMBER_REACHED' : 'GLOBAL_QAD_ERROR']();
  }
}
