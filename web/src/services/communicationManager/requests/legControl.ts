import { logger } from '../../../infrastructure/logging';
import type { CCallLeg } from '../../../infrastructure/model/conversation';
import { continued, operation } from '../../../infrastructure/operation';
import type { TelephonicCall } from '../../../infrastructure/records/telephonicState';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { audioLegs } from '../legs';
import { audioLegsOf, findMember } from '../parties';
import { callIn, muteIn } from '../softphone/microphone';
import { ownSession } from '../softphone/sipLink';
import { tellLoss } from './commonSteps';

/** Milliseconds between two looks at a call that is being set up. */
const NEXT_LOOK = 3000;

/** Somebody in a call. His user id or his number is enough. */
interface Named {
  readonly userid?: string;
  readonly phoneNumber?: string;
}

/** Muting people in a call, and dropping them. */
export class LegControl extends ManagerPart<CCommunicationManager> {
  /**
   * Mutes the user's own microphone on the phone, or opens it. With a call id the softphone's session of that call counts,
   * whatever session is given. A session without a call id stands for the call that it carries.
   */
  @operation({ names: ['callId', 'mute', 'sipSessionId', 'requestId'], called: true, logged: true })
  muteCall(callId: string | undefined, mute: boolean, sipSessionId?: string, _requestId?: string): void {
    const { manager } = this;
    const context = callId ? manager.getConversationContext(callId) : callIn(manager, sipSessionId);
    const session = context ? ownSession(context) : !callId && sipSessionId;
    if (!session) {
      logger.warn(this.logCategory, `The phone has no session to mute for the call ${callId}`);
      return;
    }
    muteIn(manager, session, mute, context);
  }

  @operation({ names: ['participant', 'callId', 'requestId'], called: true, logged: true })
  muteParticipant(participant: Named, callId: string, _requestId?: string): void {
    this.#modify(callId, 'mute', this.#audioOf(participant, callId));
  }

  @operation({ names: ['participant', 'callId', 'requestId'], called: true, logged: true })
  unMuteParticipant(participant: Named, callId: string, _requestId?: string): void {
    const leg = this.#audioOf(participant, callId);
    if (leg?.isMuted()) this.#modify(callId, 'resume', leg);
  }

  @operation({ names: ['participant', 'callId', 'requestId'], called: true, logged: true })
  dropAudioParticipant(participant: Named, callId: string, _requestId?: string): void {
    this.#modify(callId, 'drop', this.#legOf(callId, this.#userIdOf(participant)));
  }

  /** Lets only the leaders speak. */
  @operation({ names: ['callId'], called: true, logged: true })
  muteAllParticipants(callId: string): void {
    this.#lecture(callId, true);
  }

  @operation({ names: ['callId', 'requestId'], called: true, logged: true })
  unmuteAllParticipants(callId: string, _requestId?: string): void {
    this.#lecture(callId, false);
  }

  /** Mutes everybody but the user, leaders too. */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  muteAll({ callId }: { callId: string }, _requestId?: string): void {
    const { manager } = this;
    const call =
      manager.library.conversations.getCall(callId) ??
      manager.refuse('GLOBAL_PARAMETER_ERROR', `muteAll() : bad callId : ${callId} !`, { callId });
    this.#modify(callId, 'mute', ...audioLegs(call).filter((leg) => !manager.me.owns(leg) && !leg.isMuted()));
  }

  /**
   * Follows a call that the exchange places, by its reference: once somebody talks, or the call is over, the host stops
   * showing that it is dialled.
   */
  @operation({ names: ['callRefToSupervise'], called: true })
  callPoolingForQOREntry(callRefToSupervise: string): void {
    const { manager } = this;
    const lookAgain = () => {
      manager.later(NEXT_LOOK, 'callPoolingForQOREntry', () => this.callPoolingForQOREntry(callRefToSupervise));
    };
    const look = continued(this, (calls?: readonly TelephonicCall[]) => {
      const call = calls?.find(({ callRef }) => callRef === callRefToSupervise);
      const isTalking = call?.legs.some(({ media, state }) => media === 'AUDIO' && state === 'ACTIVE');
      // Without an answer nobody knows whether the call goes on.
      if (!calls || (call && !isTalking)) lookAgain();
      else manager.announce('onComMg_closeCommunication', [{ callId: callRefToSupervise, nbParticipantsLess: 0 }]);
    });
    if (manager.root.connectManager.zukConnectionState === 'loggedin') {
      manager.library.zukProtocol.getTelephonicState(look);
    } else lookAgain();
  }

  #lecture(callId: string, isToBegin: boolean): void {
    const { manager } = this;
    const call = manager.library.conversations.getCall(callId);
    if (!call) return;
    const lost = tellLoss(manager, callId);
    for (const leg of audioLegs(call)) {
      if (leg.isleader || leg.isMuted() === isToBegin) continue;
      call.modifyLeg(isToBegin ? 'mute' : 'resume', [leg.id], undefined, lost);
    }
    call.modifyLeg(isToBegin ? 'lecture_mode_on' : 'lecture_mode_off', undefined, undefined, lost);
  }

  /** The audio of somebody whom the call may have under another id. */
  #audioOf(participant: Named, callId: string): CCallLeg | undefined {
    const { manager } = this;
    const conversation = manager.library.conversations.getConversation(callId);
    const userid = this.#userIdOf(participant);
    const member = conversation && userid ? findMember(manager, conversation, userid, true) : undefined;
    if (!member) logger.warn(this.logCategory, `Nobody in the call ${callId} is ${JSON.stringify(participant)}`);
    return this.#legOf(callId, member?.userid);
  }

  #userIdOf({ userid, phoneNumber }: Named): string | undefined {
    return userid || this.manager.root.participantManager.getInfoParticipant(phoneNumber, 'phoneNumber')?.userid;
  }

  #legOf(callId: string, userid: string | undefined): CCallLeg | undefined {
    const call = this.manager.library.conversations.getCall(callId);
    return call && audioLegsOf(call, { userid })[0];
  }

  /** Without a leg nothing is sent. */
  #modify(callId: string, operation: 'mute' | 'resume' | 'drop', ...legs: readonly (CCallLeg | undefined)[]): void {
    const { manager } = this;
    const ids = legs.flatMap((leg) => leg?.id ?? []);
    manager.library.conversations.getCall(callId)?.modifyLeg(operation, ids, undefined, tellLoss(manager, callId));
  }
}
