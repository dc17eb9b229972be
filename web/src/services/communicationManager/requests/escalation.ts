import { logger } from '../../../infrastructure/logging';
import type { CConversation } from '../../../infrastructure/model/conversation';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CallEntry, CParticipant, NumberToCall } from '../../participantManager';
import type { CCommunicationManager } from '..';
import { forgetCall } from '../audio/audioEnd';
import { placeOfUser } from '../devices';
import { softphoneOf } from '../softphone/sessionRecords';
import { blockOf } from './blockedDevices';
import { askByRules } from './callableNumbers';
import { failDialing, tellNoCall, whenKnown } from './commonSteps';
import { ownParty, partyAt, recipient } from './recipients';

/** Where the session server is to call somebody. */
interface CalledAt {
  readonly callId?: string;
  readonly numberToCall?: string;
  /** The browser in which the user talks is in the company's network. */
  readonly LANisUsed?: boolean;
}

/** The host's windows. */
interface Windows {
  readonly localVideoHandle?: unknown;
  readonly remoteVideoHandle?: unknown;
}

interface AddedMedia extends CalledAt, Windows {
  readonly videoRequested?: 'requested';
}

/** How many others there can be in messages that become a call. */
const MOST_OTHERS = 1;

/** Makes messages a call, adds video to one, and calls somebody at a number. The session server does it, or the softphone. */
export class Escalation extends ManagerPart<CCommunicationManager> {
  @operation({ names: ['params', 'requestId'], called: true })
  addAudioMedia({ callId, numberToCall, LANisUsed }: CalledAt, requestId?: string): void {
    this._addMedia({ callId, numberToCall, LANisUsed }, requestId);
  }

  /** The video follows as soon as he speaks. */
  @operation({ names: ['params', 'requestId'], called: true })
  addAudioVideoMedia(params: CalledAt & Windows, requestId?: string): void {
    this._addMedia({ ...params, videoRequested: 'requested' }, requestId);
  }

  /** The server calls him at a number, or him and the one with whom he writes. */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  _addMedia(params: AddedMedia, _requestId?: string): void {
    const { manager } = this;
    const { callId, numberToCall, videoRequested } = params;
    const conversation = this.#needConversation(callId, '_addMedia');
    if (!numberToCall && manager.isIMConversationStartedWithFederatedUser(conversation)) {
      const comment = 'addAudio (or AudioVideo) Media is forbidden in a conversation with a federated user !';
      manager.refuse('ACTION_FORBIDDEN_WITH_FEDERATED_USER', comment);
    }
    if (conversation.call.getMyLeg('audio')) {
      logger.warn(this.logCategory, `The user has audio in ${callId} already`);
    } else if (numberToCall) {
      const media = videoRequested ? ['audio', 'video'] : ['audio'];
      this.#callUserAt(numberToCall, params, conversation, media, NO_SUCH_NUMBER);
    } else this.#callBoth(conversation, params);
  }

  /** Adds video in a session of the phone's own softphone. */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  videoEscalation(
    { callId, sipSessionId, localVideoHandle, remoteVideoHandle }: Windows & { callId?: string; sipSessionId?: string },
    requestId?: string,
  ): void {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    if (context) context.requestId = requestId;
    const call = context ?? manager.sipContextsStorage[sipSessionId ?? ''];
    if (!call) return;
    call.videoRequested = 'inprogress';
    const session = sipSessionId || call.SIPSessionId;
    softphoneOf(manager)?.AddVideoToCall(session as string, localVideoHandle, remoteVideoHandle);
  }

  /** Adds video for a user who talks in his browser. */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  videoEscalationForWebRTC(params: CalledAt, _requestId?: string): void {
    const { manager } = this;
    const { callId, numberToCall } = params;
    const impossible = 'Impossible to perform video escalation !';
    const unknown = `videoEscalationForWebRTC is requested ; but no conversation is found ! ${impossible}`;
    const conversation = this.#needConversation(callId, 'videoEscalationForWebRTC', unknown);
    const called = 'videoEscalationForWebRTC is called but there is no';
    if (!numberToCall) {
      this.manager.refuse('GLOBAL_PARAMETER_ERROR', `${called} numberToCall in parameters ! ${impossible}`);
    }
    if (!conversation.call.getMyLeg('audio')) {
      manager.refuse('GLOBAL_PARAMETER_ERROR', `${called} audio established on this communication ! ${impossible}`);
    }
    const refused = `videoEscalationForWebRTC : Numbering QAD returns null value for numberToCall. ${impossible}`;
    this.#callUserAt(numberToCall, params, conversation, ['video'], refused);
  }

  /** A guest calls somebody into the conference. */
  @operation({ names: ['params', 'requestId'], called: true, logged: true })
  addParticipantAudioFromAnonymousUser({ callId, numberToCall }: CalledAt, _requestId?: string): void {
    const { manager } = this;
    const { call } = this.#needConversation(callId, 'addParticipantAudioFromAnonymousUser()');
    if (!numberToCall) {
      const comment = 'No number to call provided for addParticipantAudioFromAnonymousUser API!';
      this.manager.refuse('MISSING_NUMBER_PARAMETER', comment);
    }
    const add = (number: string) => call.makeCall([{ ...recipient(partyAt(number), number), leader: false }]);
    askByRules(manager, numberToCall, NO_SUCH_NUMBER, add, false);
  }

  /** Calls somebody whom a search has found into a conversation. */
  @operation({ names: ['conversation', 'dirEntry', 'image', 'mediaType'], called: true })
  _openMediaIn3PCC(conversation: CConversation, dirEntry: CallEntry, _image: unknown, mediaType: string): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    whenKnown<CParticipant | NumberToCall>(
      manager,
      (answered) => participantManager.getParticipantToPassA_Call(dirEntry, answered),
      (party) => {
        const { phoneNumber, ...known } = party ?? {};
        const userid = 'type' in known && known.type === 'USER' ? known.userid : undefined;
        if (!userid && !phoneNumber) logger.warn(this.logCategory, `Nobody can be called into ${conversation.id}`);
        else if (mediaType === 'mt_video') {
          logger.info(this.logCategory, '3PCC Request MakeVideoCall: Not implemented!');
        } else manager._makeCall(conversation, userid ? [userid] : [], userid || !phoneNumber ? [] : [phoneNumber]);
      },
    );
  }

  /** Whether the session server would call a number, as far as its rules are known. */
  @operation({ names: ['params', 'requestId'], called: true, answer: false })
  checkNumberWithQADRules({ numberToCheck }: { numberToCheck?: string }, _requestId?: string): boolean {
    const { manager } = this;
    if (!numberToCheck) {
      manager.refuse('MISSING_NUMBER_PARAMETER', 'checkNumberWithQADRules() called without number to check !');
    }
    const isAccepted = !!manager.library.localUser.phones.rules.apply(numberToCheck);
    if (!isAccepted) logger.info(this.logCategory, `${numberToCheck} has a wrong format`);
    return isAccepted;
  }

  #needConversation(
    callId: string | undefined,
    name: string,
    unknown = 'No conversation found ! Impossible to addMedia !',
  ): CConversation {
    const { manager } = this;
    if (!callId) manager.refuse('MISSING_CALLID_PARAMETER', `${name} called without callId !`);
    const conversation = manager.library.conversations.getConversation(callId);
    return conversation ?? manager.refuse('WRONG_CALLID_PARAMETER', unknown);
  }

  #callUserAt(
    numberToCall: string,
    { LANisUsed }: CalledAt,
    { id, call }: CConversation,
    type: readonly string[],
    refused: string,
  ): void {
    const { manager } = this;
    askByRules(manager, numberToCall, refused, (number) => {
      manager.reopen(id);
      // A call that he has given up in this conversation counts again: he takes that one or the new one, whichever comes first.
      manager.needConversationContext(id).callGivenUp = undefined;
      const own = recipient(ownParty(manager), number);
      call.makeCall([{ ...own, type, leader: false, enable_webrtc_compatibility: LANisUsed }]);
    });
  }

  /** Calls the user and the one with whom he writes. Only whoever has begun the messages can do so. */
  #callBoth(conversation: CConversation, params: AddedMedia): void {
    const { manager } = this;
    const { id, call } = conversation;
    const { videoRequested, localVideoHandle, remoteVideoHandle } = params;
    if (!manager.me.ownsCall(call)) failDialing(manager, 'ONLY_IM_SESSION_CREATOR_CAN_ADD_AUDIOVIDEO_MEDIA');
    const { phone, isElsewhere } = placeOfUser(manager, !!videoRequested);
    const block = blockOf(manager, phone, { except: id });
    if (block) failDialing(manager, block);
    manager.reopen(id);
    const context = manager.needConversationContext(id);
    const { audioFsm, participantsStatus } = context;
    Object.assign(context, { videoRequested, localVideoHandle, remoteVideoHandle });
    const own = recipient(ownParty(manager), phone);
    audioFsm.ev_makeCall([own], isElsewhere);
    const others = conversation
      .getOtherMembers()
      .filter(({ userid = '' }) => !participantsStatus[manager.getParticipantStatusId(userid)]?.audioLeg);
    if (others.length > MOST_OTHERS) {
      tellNoCall(manager, 'NOT_ALLOWED_TO_ESCALADE_AUDIO_FROM_IM_FOR_MORE_THAN_2_PERSONS');
      audioFsm.ev_dropped(true);
      return;
    }
    context.addAudioRequested = true;
    forgetCall(call);
    call.makeCall([own, ...others.map((member) => recipient(member))]);
  }
}

const NO_SUCH_NUMBER = 'Numbering QAD return null value for numberToCall. Cancelling of request!';
