/*
 * Brings people into the messages of a communication, takes them out again and makes them leaders.
 * A request checks what it can at once and stops in `manager.refuse`, which doesn't return, where
 * a condition fails. Both adding and promoting go through `bringIn`, but at different moments: an
 * owner is first called back, and a promotion waits until the person has had time to join. Removal
 * has several routes: the session server drops legs, somebody's own client is given an order, or
 * the exchange drops a number. Steps that run later look the state up again, since the
 * communication may have changed or ended meanwhile.
 */
import { isSameId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { CUser } from '../../../infrastructure/model/contacts';
import type { CConversation } from '../../../infrastructure/model/conversation';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { internalRequestId } from '../../../infrastructure/utils';
import { ManagerPart } from '../../managerParts';
import type { CParticipant } from '../../participantManager';
import type { CCommunicationManager } from '..';
import { readsAsUser } from '../host/allowedOperations';
import { hasLeg } from '../legs';
import { findMember } from '../parties';
import { tellLoss, whenKnown } from '../requests/commonSteps';
import { bringIn } from './sending';

/** Milliseconds until the clients of a communication's owner let its messages in again. */
const OWNER_BACK = 500;
/** Milliseconds until those who have been brought into the messages are there. */
const JOINING = 900;

/** With this text the exchange answers a drop that is no failure, where the user's computer holds the conference together. */
const DROPPED = 'Invalid status from KVS : 22/ERROR - IncorrectParameter';

/** Who takes part in a communication with messages. */
export class IMParticipants extends ManagerPart<CCommunicationManager> {
  /**
   * Brings somebody into the messages of a communication that exists. What the ids alone can tell
   * is checked at once. Whether messages reach the person is known only after the lookup, so
   * `#add` decides that, and its refusal may come later than the others.
   */
  @operation({ names: ['sessionId', 'participantUserId', 'requestId'], called: true, logged: true })
  addIMParticipant(sessionId: string, participantUserId: string, _requestId?: string): void {
    const { manager } = this;
    const { participantManager, systemManager } = manager.root;
    const conversation = manager.library.conversations.getConversation(sessionId);
    if (!conversation) {
      const comment =
        'addIMParticipant has been called but no associated conversation has been found for the provided sessionId !';
      // Called through `this.manager`, as TypeScript narrows `conversation` after a call that
      // never returns only if the names in that call have declared types. The destructured
      // `manager` has none.
      this.manager.refuse('ASSOCIATED_CONVERSATION_NOT_FOUND', comment);
    }
    if (this.isIMConversationStartedWithFederatedUser(conversation)) {
      const comment = 'addIMParticipant is forbidden in a conversation with a federated user !';
      manager.refuse('ACTION_FORBIDDEN_WITH_FEDERATED_USER', comment);
    }
    // The check before looks at those who are there already, this one at the newcomer. His domain
    // is enough for it, so nobody has to be looked up.
    if (systemManager.isThisUrlInFedaratedDomains(participantUserId)) {
      const comment = 'addIMParticipant is forbidden : Provided userid refers to a federated domain !';
      manager.refuse('ACTION_FORBIDDEN_WITH_FEDERATED_USER', comment);
    }
    whenKnown(
      manager,
      (answered) => participantManager.getParticipant({ userid: participantUserId }, undefined, answered),
      (participant) => {
        if (participant) this.#add(sessionId, participant);
        else logger.warn(this.logCategory, `Nobody is ${participantUserId} : he can't come into ${sessionId}`);
      },
    );
  }

  /** Takes somebody out of a communication. Only leaders can do so. */
  @operation({ names: ['sessionId', 'participantUserId', 'requestId'], called: true, logged: true })
  removeParticipant(sessionId: string, participantUserId: string, _requestId?: string): void {
    // The first case that fits decides: the owner, then somebody who shares or views an
    // application, then a conference on the bridge, then everybody else. Moving a case changes
    // what is dropped. For instance, a viewer who also has audio gets just the order to his
    // client.
    const { manager } = this;
    const conversation = manager.library.conversations.getConversation(sessionId);
    if (!conversation || !manager.amIaLeader(sessionId)) {
      const comment = 'CommunicationManager::removeParticipant() : Operation allowed only for a leader !';
      this.manager.refuse('REMOVE_PARTICIPANT_NOT_ALLOWED', comment);
    }
    const { call } = conversation;
    // An owner loses his audio and nothing else. If he has a leg for messages too, that one stays.
    if (isSameId(call.owner, participantUserId)) {
      manager.dropAudioParticipant({ userid: participantUserId }, sessionId, internalRequestId());
      return;
    }
    // Whoever shares or views an application has to end that himself: his client is told to.
    if (hasLeg(call, participantUserId, 'appshare', 'appshare_viewer')) {
      this.#order('dropParticipant', sessionId, participantUserId);
      return;
    }
    const member = findMember(manager, conversation, participantUserId);
    if (!member) {
      logger.info(this.logCategory, `${participantUserId} isn't in ${sessionId}`);
      return;
    }
    // A call for which this isn't known counts as not being on the bridge.
    const isBridge = call.bix_conference === true;
    const lost = tellLoss(manager, sessionId);
    // Somebody who has yet to come is only taken out of the members.
    conversation.removeMember(member, isBridge, lost);
    // On the bridge `removeMember` has already had the person's legs dropped together. Going on
    // would ask the exchange for the same again.
    if (isBridge) return;
    // A function and not a value, because `#dropAudio` asks once more when the exchange has
    // answered. If the context is gone by then, nobody is talking. The status is found through
    // `getParticipantStatusId`, since a number may belong to a known user.
    const isTalking = () => {
      const { participantsStatus = {} } = manager.getConversationContext(sessionId) ?? {};
      return !!participantsStatus[manager.getParticipantStatusId(participantUserId)]?.audioLeg;
    };
    if (isTalking()) this.#dropAudio(sessionId, member.userid, isTalking);
    // Audio and video legs are passed over, as the audio is ended through the exchange. Somebody
    // with audio and messages thus causes two requests: his number goes to the exchange, and the
    // id of his leg for messages to the session server. `Object.values` gives a copy of the list,
    // so a drop can't disturb the loop.
    for (const { id, type, userid } of Object.values(call.legs)) {
      const isCalled = type === 'audio' || type === 'video';
      if (!isCalled && isSameId(userid, member.userid)) call.modifyLeg('drop', [id], undefined, lost);
    }
  }

  /**
   * Makes somebody who is already a member a leader. Unknown ids and people who aren't members are
   * refused at once. Whether he can lead at all is judged after the wait, so that refusal comes
   * about 900 ms later, when he has already been brought into the messages.
   */
  @operation({ names: ['jsonObj', 'requestId'], called: true, logged: true })
  promoteToLeader(
    { sessionId, userIdToPromote }: { sessionId?: string; userIdToPromote?: string },
    _requestId?: string,
  ): void {
    const { manager } = this;
    const { library, root } = manager;
    if (!sessionId || !userIdToPromote) {
      const comment = 'promoteToLeader() API called without sessionId or userIdToPromote parameters !';
      this.manager.refuse('MISSING_SESSIONID_PARAMETER', comment);
    }
    const conversation = library.conversations.getConversation(sessionId);
    if (!conversation) {
      const comment = 'promoteToLeader() API called with a sessionId which is unknown ! ';
      this.manager.refuse('WRONG_CALLID_PARAMETER', comment);
    }
    const member = findMember(manager, conversation, userIdToPromote);
    if (!member) {
      const comment = 'promoteToLeader() API called but the participant to promote in not inside this conference ! ';
      this.manager.refuse('PROMOTE_TO_LEADER_FORBIDDEN', comment);
    }
    bringIn(manager, sessionId);
    const promote = continued(this, () => {
      // During the wait the communication may have ended, or another may have taken its id.
      // Comparing the objects finds out both, and the promotion is given up silently.
      if (library.conversations.getConversation(sessionId) !== conversation) return;
      const { userid } = member;
      // Either is enough: a leg for messages that exists, or messages being able to reach him
      // although the leg hasn't come yet. A caller known by his number alone may have neither and
      // is refused.
      if (hasLeg(conversation.call, userid, 'im') || root.participantManager.party(userid)?.imCapabilities.imQOR) {
        conversation.setPrivs(member, 'leader');
        return;
      }
      const comment = 'promoteToLeader() API called but this participant cannot be promoted !';
      manager.refuse('PROMOTE_TO_LEADER_FORBIDDEN', comment);
    });
    manager.later(JOINING, 'promoteToLeader', promote);
  }

  /** Whether the user writes with one other person, who is with another company. Nobody else can join them. */
  @operation({ names: ['conversation'], answer: false })
  isIMConversationStartedWithFederatedUser({ id, call, members }: CConversation): boolean {
    const { manager } = this;
    const context = manager.getConversationContext(id);
    const own = call.getMyLeg('im');
    const all = Object.values(members.users);
    // The user and one other person make two. A third member turns the answer to false, and then
    // more people can be brought in.
    if (!context || !own || all.length !== 2) return false;
    return all.some(({ userid }) => {
      const participant = isSameId(userid, own.userid) ? undefined : manager.root.participantManager.party(userid);
      // Somebody still being looked up doesn't count as being with another company, nor does one
      // for whom `readsAsUser` gives anything but a definite false.
      return !!participant && participant.type !== 'PENDING' && readsAsUser(context, participant) === false;
    });
  }

  /**
   * The newcomer becomes a member and gets his status before `bringIn` runs.
   */
  #add(sessionId: string, participant: CParticipant): void {
    const { manager } = this;
    const { userid = '', type, imCapabilities } = participant;
    // Both conditions are needed. A type other than USER is refused even if messages would reach
    // it, which includes an entry that is still PENDING.
    if (!imCapabilities.imQOR || type !== 'USER') {
      const comment = 'addIMParticipant() : A contact has been found, but there is no IM capabilities !';
      manager.refuse('PARTICIPANT_NO_IM_CAPABILITIES', comment);
    }
    // Looked up only now, because the search for the participant may have taken a while. If the
    // communication has ended since, nothing is done and nothing is told.
    const context = manager.getConversationContext(sessionId);
    const conversation = context?.conversation;
    if (!conversation) return;
    const nickname = manager.root.participantManager.getNickname(participant);
    conversation.addMember(new CUser(userid, nickname, 'contact'));
    const status = context.addNewParticipantStatus(participant);
    if (status) status.imAddressUsed = userid;
    const goOn = () => bringIn(manager, sessionId);
    // The owner's client has to be told first: messages sent before it lets them in again wouldn't
    // reach him. Everybody else is brought in without a wait.
    if (isSameId(conversation.call.owner, userid)) {
      this.#order('ownerIsRequestedToBeBack', sessionId, userid);
      manager.later(OWNER_BACK, 'addIMParticipant', goOn);
    } else goOn();
  }

  /** Tells somebody's own client what to do. */
  #order(action: 'dropParticipant' | 'ownerIsRequestedToBeBack', callId: string, userid: string): void {
    // Nothing here learns whether the client has obeyed, which is why `#add` waits for a fixed
    // time after calling an owner back.
    const data = { header: 'INTERNAL_MDW', action, callId };
    this.manager.library.clientMessage.send({ data, recips: [userid] });
  }

  /** The exchange knows the parties of its calls by their numbers. */
  #dropAudio(sessionId: string, member = '', isTalking: () => boolean): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    const isUser = member.includes('@') && !member.startsWith('sip:');
    const number = isUser
      ? participantManager.party(member)?.phoneNumber
      : participantManager.getPhoneNumberFromSipUri(member);
    // The reference belongs to the user's own audio leg. If he isn't in the audio himself there is
    // none, and the request ends with a warning in the log.
    const callRef = manager.getMyWuzAudioCallRef(sessionId);
    if (!number || !callRef) {
      logger.warn(this.logCategory, `The exchange can't drop ${member} from its call ${callRef}`);
      return;
    }
    const comment = 'removeParticipant request failed due to ZUK Web Service error';
    const answered = manager.answered({ service: 'ZukTelephony', operation: 'dropParticipant', comment });
    manager.library.zukProtocol.dropParticipant(callRef, number, (error?: ServiceError) => {
      // The known text counts as success only in this mode; elsewhere it is an error like others.
      // Without an error `isDone` is false too, and `answered` gets undefined if the leg is still
      // there.
      const isDone = error?.comment === DROPPED && manager.isQUIBEL_ModeCurrentlyUsed(sessionId);
      // The exchange refuses to drop somebody who has gone.
      if (!isDone && isTalking()) answered(error);
    });
  }
}
