import { logger } from '../../../infrastructure/logging';
import type { CConversation } from '../../../infrastructure/model/conversation';
import { type Failure, operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { chosenDevice } from '../devices';
import { softphoneOf } from '../softphone/sessionRecords';
import { livingSessions } from '../softphone/sipLink';
import { blockOf } from './blockedDevices';
import { failDialing, refuseDialing, tellNoCall } from './commonSteps';
import { isRunning, needSameCall, placeByServer } from './placingByServer';
import { type Callee, findCallee, type RemoteParty } from './placingParties';
import { ownParty, partyAt, recipient } from './recipients';

type MediaType = 'mt_audio' | 'mt_video';

/** What goes with a call until it is placed. */
export interface PlacedCall {
  readonly mediaType: MediaType;
  /** The call into which the party is to come. */
  readonly callId?: string;
  /** The user had audio in the call `callId` when he asked. */
  readonly hasAudio?: boolean;
  readonly requestId?: string;
  /** The host's windows. */
  readonly localVideoHandle?: unknown;
  readonly remoteVideoHandle?: unknown;
}

const NAMES = ['remoteParty', 'mediaType', 'callId', 'requestId', 'localVideoHandle', 'remoteVideoHandle'];

/** Calling somebody, from the phone itself or from another device of the user's. */
export class Placing extends ManagerPart<CCommunicationManager> {
  /** Whoever waits for the softphone's call hears that none comes. */
  override operationFailed(failure: Failure): void {
    const { name, args } = failure.call;
    const asked = args[1] === 'mt_video' ? 'createVideoCall' : 'createAudioCall';
    this.manager.operationFailed(failure, { calledApi: name === 'createCallUsingSipURI' ? asked : undefined });
    if (name !== '_createAudioMediaIn1PCC' && name !== '_createVideoMediaIn1PCC') return;
    tellNoCall(this.manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
  }

  /** Calls are placed from the device that the user has chosen for it, or from the phone itself. */
  @operation({ names: ['activated', 'requestId'], logged: true })
  setDialFromMode(activated: boolean, _requestId?: string): void {
    this.manager.isDialFromActivated = activated;
  }

  /** The user answers calls on his desk phone from here. */
  @operation({ names: ['activated', 'requestId'], logged: true })
  setRemoteCallControlMode(activated: boolean, _requestId?: string): void {
    this.manager.isRCCActivated = activated;
  }

  @operation({ names: ['remoteParty', 'requestId'], called: true, logged: true })
  createAudioCall(remoteParty: RemoteParty, requestId?: string): void {
    this.#needFreeDevice(chosenDevice(this.manager));
    this.createCall(remoteParty, 'mt_audio', undefined, requestId);
  }

  /** The phone itself always places video calls. */
  @operation({
    names: ['remoteParty', 'requestId', 'localVideoHandle', 'remoteVideoHandle'],
    called: true,
    logged: true,
  })
  createVideoCall(remoteParty: RemoteParty, requestId?: string, localHandle?: unknown, remoteHandle?: unknown): void {
    this.#needFreeDevice();
    this.createCall(remoteParty, 'mt_video', undefined, requestId, localHandle, remoteHandle);
  }

  /** Brings somebody into a call. */
  @operation({ names: ['remoteParty', 'callId', 'requestId'], called: true, logged: true })
  addOneAudioParticipantMore(remoteParty: RemoteParty, callId: string, requestId?: string): void {
    const { manager } = this;
    this.#needCall(callId, 'addOneAudioParticipantMore');
    if (manager.root.systemManager.isNumberToCallIsABridgeNumber(remoteParty.numberToCall ?? '')) {
      const comment = 'addOneAudioParticipantMore requested with value of bridge number !';
      refuseDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL', comment);
    }
    this.createCall(remoteParty, 'mt_audio', callId, requestId);
  }

  /** In spite of the name the party comes with audio only. A conference bridge can be brought in, too. */
  @operation({ names: ['remoteParty', 'callId', 'requestId'], called: true, logged: true })
  addOneVideoParticipantMore(remoteParty: RemoteParty, callId: string, requestId?: string): void {
    this.#needCall(callId, 'addOneVideoParticipantMore');
    this.createCall(remoteParty, 'mt_audio', callId, requestId);
  }

  @operation({ names: NAMES, called: 'CreateCall', logged: true })
  createCall(
    remoteParty: RemoteParty,
    mediaType: MediaType,
    callId?: string,
    requestId?: string,
    localVideoHandle?: unknown,
    remoteVideoHandle?: unknown,
  ): void {
    const { manager } = this;
    const { target, numberToCall } = remoteParty;
    if (!target) failDialing(manager, 'CALLEE_CANNOT_BE_DETERMINED');
    if (requestId) freeRequestId(manager, requestId);
    if (mediaType === 'mt_video' && requestId) {
      manager.preConversationContexts[requestId] = { videoRequested: 'askedByUI' };
    }
    const sipURI = numberToCall?.replaceAll(' ', '');
    if (target === 'NUMBER_TO_CALL' && sipURI?.includes('sip:')) {
      this.createCallUsingSipURI({ sipURI }, mediaType, requestId);
      return;
    }
    const hasAudio = isRunning(manager, callId);
    const call = { mediaType, callId, hasAudio, requestId, localVideoHandle, remoteVideoHandle };
    findCallee(manager, remoteParty, (callee) => this.#place(callee, call));
  }

  @operation({ names: ['userToCall', 'mediaType', 'requestId'], called: true })
  createCallUsingSipURI({ sipURI }: { sipURI: string }, mediaType: MediaType, requestId?: string): void {
    this.#placeOnPhone(sipURI.slice('sip:'.length), { mediaType, requestId });
  }

  @operation({ names: ['phoneNumber', 'requestId'], called: true })
  _createAudioMediaIn1PCC(phoneNumber: string, requestId?: string): void {
    this.#needSoftphone().MakeAudioCall(addressOf(phoneNumber), requestId);
  }

  @operation({ names: ['phoneNumber', 'requestId', 'localVideoHandle', 'remoteVideoHandle'], called: true })
  _createVideoMediaIn1PCC(
    phoneNumber: string,
    requestId?: string,
    localHandle?: unknown,
    remoteHandle?: unknown,
  ): void {
    this.#needSoftphone().MakeVideoCall(addressOf(phoneNumber), requestId, localHandle, remoteHandle);
  }

  /** Has the session server call people and numbers into a conversation, and the user himself where he isn't there. */
  @operation({ names: ['conversation', 'userIds', 'officePhones'], called: true })
  _makeCall({ id, call }: CConversation, userIds: readonly string[], officePhones: readonly string[]): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    const people = userIds.flatMap((userid) => participantManager.party(userid) ?? []);
    const called = [
      ...people.map((participant) => recipient(participant)),
      ...officePhones.map((number) => recipient(partyAt(number), number)),
    ];
    if (!called.length) return;
    if (manager.root.isApplicationWithStackSip() && !call.getMyLeg('audio')) {
      called.unshift(recipient(ownParty(manager), softphoneOf(manager)?.localDeviceNumber));
    }
    manager.needConversationContext(id).audioFsm.ev_makeCall(called);
    call.makeCall(called);
  }

  /** A call with a service can't be put aside for another one. */
  #needFreeDevice(deviceId = softphoneOf(this.manager)?.localDeviceNumber): void {
    const block = blockOf(this.manager, deviceId, { held: false });
    if (block) failDialing(this.manager, block);
  }

  #needCall(callId: string | undefined, name: string): void {
    const { manager } = this;
    if (!callId || callId === '(null)') {
      refuseDialing(manager, 'MISSING_CALLID_PARAMETER', `${name} requested with an empty value of callId !`);
    }
    if (manager.getConversationContext(callId)) return;
    refuseDialing(manager, 'WRONG_CALLID_PARAMETER', `${name} requested with a bad value of callId !`);
  }

  #needSoftphone() {
    const softphone = softphoneOf(this.manager);
    if (!softphone?.sipConfig?.sipUser) return failDialing(this.manager, 'SIP_CONFIGURATION_NOT_LOADED');
    if (softphone.getSIPRegistrationStatus() === 'connect') return softphone;
    return failDialing(this.manager, 'SIP_NOT_REGISTERED_COULD_BE_A_LINK_ISSUE');
  }

  /** Chooses only now between the phone and another device: finding the number may have taken a while. */
  #place(callee: Callee | undefined, call: PlacedCall): void {
    const { manager } = this;
    // The user has hung up meanwhile.
    if (manager.endClosing(call.requestId)) return;
    const { phoneNumber, type } = callee ?? {};
    if (!callee || (!phoneNumber && type === 'PENDING')) failDialing(manager, 'CALLEE_CANNOT_BE_DETERMINED');
    if (!phoneNumber) failDialing(manager, 'CALLEE_NUMBER_NOT_DEFINED');
    needSameCall(manager, call);
    const isElsewhere = call.mediaType !== 'mt_video' && !!chosenDevice(manager);
    if (isRunning(manager, call.callId) || isElsewhere) placeByServer(manager, phoneNumber, call);
    else this.#placeOnPhone(phoneNumber, call);
  }

  #placeOnPhone(number: string, { mediaType, requestId, localVideoHandle, remoteVideoHandle }: PlacedCall): void {
    if (mediaType === 'mt_audio') this._createAudioMediaIn1PCC(number, requestId);
    else if (mediaType === 'mt_video') {
      this._createVideoMediaIn1PCC(number, requestId, localVideoHandle, remoteVideoHandle);
    } else logger.warn(this.logCategory, `Nobody can be called with the media ${mediaType}`);
  }
}

/** A host may use a request id again. From now on it names the new call alone: whoever gives that up keeps the others. */
function freeRequestId(manager: CCommunicationManager, requestId: string): void {
  const sessions = livingSessions(manager).filter(({ createdBy }) => createdBy === requestId);
  for (const session of sessions) session.createdBy = undefined;
  const { placedCall } = manager;
  if (placedCall?.requestId === requestId) manager.placedCall = { ...placedCall, requestId: undefined };
  manager.expectCall(requestId);
}

function addressOf(phoneNumber: string): string {
  return `sip:${phoneNumber.replaceAll(' ', '')}`;
}
