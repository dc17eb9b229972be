import { logger } from '../../../infrastructure/logging';
import { continued } from '../../../infrastructure/operation';
import { isCutShort, type ServiceError } from '../../../infrastructure/outcome';
import { mainKeyOf } from '../../identity';
import type { CCommunicationManager } from '..';
import { isNamedByReference } from '../devices';
import { isDialledAs } from '../legs';
import { expectCallBack, expectNoCallBack } from './automaticAnswer';
import { failDialing, tellNoCall } from './commonSteps';
import type { PlacedCall } from './placing';
import { partyAt, recipient } from './recipients';

/* Calls that the exchange places from another device of the user's, and parties that it brings into a running call. */

/** Desk phones and tablets that carry one conversation at a time. */
const ONE_CALL = new Set(['QOR_TABLET', 'KDX4410', 'KDX4470']);
/** The exchange may still be busy with a call that the user has given up: milliseconds until it is told to end it again. */
const AGAIN = [100, 250, 400, 800, 1500];
/** Milliseconds until the exchange knows a call that it has just taken on. */
const FIRST_POLL = 1500;
/** The form in which the session server calls a number into a conference. */
const CONFERENCE_PATTERN = '+Caxxxxxxx';

/** What the exchange calls a call that it places. Either may be empty. */
interface Names {
  readonly ZUKRequestId: string;
  readonly callRef: string;
}

export function placeByServer(manager: CCommunicationManager, callee: string, call: PlacedCall): void {
  const { callId, mediaType } = call;
  if (mediaType === 'mt_video') {
    logger.warn(manager.logCategory, `The exchange places no video calls : ${callee} isn't called`);
  } else if (callId && manager.library.conversations.getConversation(callId)) addParty(manager, callee, callId, call);
  else placeFromDevice(manager, callee, call.requestId);
}

// A new call

function placeFromDevice(manager: CCommunicationManager, callee: string, requestId: string | undefined): void {
  const { library, me, root } = manager;
  const { dialFrom: deviceId } = me.local;
  if (!deviceId) failDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
  if (isBusy(manager, deviceId)) failDialing(manager, 'DEVICE_USED_ALREADY_IN_CONVERSATION');
  const isRemote = deviceId.includes('MOBILE') || deviceId.includes('NOMADIC');
  const isAnswered = !isRemote && root.traits.answersOwnCalls === true;
  const settle = manager.unlessCalled(callee, undefined, (error) => refused(manager, error));
  const answered = continued(manager, (answer: Partial<Names> & { error?: ServiceError }) => {
    const { error, callRef = '', ZUKRequestId = '' } = answer;
    // When only the exchange's answer has got lost, it may still call the user.
    if (error && !isCutShort(error)) expectNoCallBack(manager, deviceId);
    settle(error);
    if (callRef || ZUKRequestId) placed(manager, { callRef, ZUKRequestId }, deviceId, requestId);
  });
  library.zukProtocol.createCall(deviceId, callee, answered, isAnswered);
  if (!isRemote) expectCallBack(manager, deviceId);
}

function isBusy(manager: CCommunicationManager, deviceId: string): boolean {
  const { conversationContexts, library, me } = manager;
  if (me.isPyx || !ONE_CALL.has(me.local.getDataOfThisDevice(deviceId)?.subType ?? '')) return false;
  const tellsDevice = library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8_1();
  return Object.values(conversationContexts).some(({ id, mapOfDevicesStates }) =>
    tellsDevice ? manager.myAudio(id)?.device_id === deviceId : mapOfDevicesStates[deviceId] === 'ACTIVE',
  );
}

function refused(manager: CCommunicationManager, error: ServiceError): void {
  manager.reportService(error, {
    service: 'ZukTelephony',
    operation: 'makeCall',
    calledApi: 'createAudioCall',
    comment: 'A 3pcc make call has failed due to a ZUK Web Service error',
    failed: () => tellNoCall(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL'),
  });
}

function placed(manager: CCommunicationManager, names: Names, dialingDevice: string, requestId?: string): void {
  const { callRef, ZUKRequestId } = names;
  if (callRef) {
    if (manager.endClosing(requestId)) {
      giveUp(manager, callRef);
      return;
    }
    manager.placedCall = { requestId, callRef };
    const isByReference = isNamedByReference(manager);
    if (isByReference) showAsPlaced(manager, callRef);
    const told = isByReference ? undefined : callOf(manager, callRef);
    const callId = successorOf(manager, callRef) ?? told ?? callRef;
    manager.announce('onComMg_3PccDialingInProgress', [{ requestId, dialingDevice, callId }]);
  }
  // Whichever comes second, the answer or the call itself, tells that it is dialled.
  const dialled = Object.values(manager.conversationContexts).find((context) =>
    isDialledAs(context, callRef, ZUKRequestId),
  );
  if (dialled) manager.sendOnUpdateCommunication(dialled.id, 'DialingDone');
  manager.ZUKMakeCall_RequestId = dialled ? undefined : callRef || ZUKRequestId;
}

/** The user has hung up a call that the server hasn't told of yet. */
export function giveUp(manager: CCommunicationManager, callRef: string): void {
  const { zukProtocol } = manager.library;
  zukProtocol.dropMe(callRef);
  const dropAgain = () => {
    zukProtocol.dropMe(callRef);
    const successor = successorOf(manager, callRef);
    if (successor) zukProtocol.dropMe(successor);
  };
  for (const delay of AGAIN) manager.later(delay, 'releaseCall', dropAgain);
}

/** The exchange goes on with some calls under another reference. */
function successorOf({ conversationContexts }: CCommunicationManager, callRef: string): string | undefined {
  return Object.values(conversationContexts).find(({ previousCallId }) => previousCallId === callRef)?.id;
}

function callOf(manager: CCommunicationManager, callRef: string): string | undefined {
  return Object.keys(manager.conversationContexts).find((id) => manager.getMyWuzAudioCallRef(id) === callRef);
}

/** The host knows the call by its reference, until the other party answers. */
function showAsPlaced(manager: CCommunicationManager, callId: string): void {
  const mediasStatus = { audio: true, video: false, im: false, presentation: false };
  manager.announce('onComMg_newCommunication', [{ callId }]);
  manager.announce('onComMg_updateMedia', [{ callId, mediasStatus, localSipUsed: false }]);
  manager.later(FIRST_POLL, 'callPoolingForQOREntry', () => manager.callPoolingForQOREntry(callId));
}

// A party more

/** Whether the user has audio in the call, or is about to. */
export function isRunning(manager: CCommunicationManager, callId: string | undefined): boolean {
  return (manager.getConversationContext(callId)?.audioFsm.current ?? 'Idle') !== 'Idle';
}

/** Nobody is called into a call that has ended while his number was looked up. */
export function needSameCall(manager: CCommunicationManager, { callId, hasAudio }: PlacedCall): void {
  const hasEnded = !isRunning(manager, callId) || manager.myAudio(callId)?.isLeaving;
  if (hasAudio && hasEnded) failDialing(manager, 'ADD_PARTICIPANT_FAILURE', callId);
}

function addParty(manager: CCommunicationManager, callee: string, callId: string, placed: PlacedCall): void {
  if (manager.library.conversations.getCall(callId)?.bix_conference) {
    callIntoConference(manager, callee, callId, placed);
    return;
  }
  const callRef = manager.getMyWuzAudioCallRef(callId);
  if (!callRef) failDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
  const answered = manager.unlessCalled(callee, callId, (error) => {
    manager.reportService(error, {
      service: 'ZukTelephony',
      operation: 'addParticipant',
      calledApi: 'addOneAudioParticipantMore',
      comment: 'A 3pcc addParticipant has failed due to a ZUK Web Service error',
    });
    failDialing(manager, 'ADD_PARTICIPANT_FAILURE', callId);
  });
  manager.library.zukProtocol.addParticipant(callRef, callee, answered);
}

/** The session server calls the party, under the canonical form of his number. */
function callIntoConference(manager: CCommunicationManager, callee: string, callId: string, placed: PlacedCall): void {
  const { library, root } = manager;
  const { participantManager } = root;
  const call = (result: string, number?: string) => {
    if (manager.endClosing(placed.requestId)) return;
    needSameCall(manager, placed);
    if (result !== 'success' || !number) failDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
    const known = mainKeyOf(participantManager.party(callee) ?? {}, number);
    if (known && known !== number) participantManager.additionalNumbers[number] = known;
    library.conversations.getCall(callId)?.makeCall([{ ...recipient(partyAt(number), number), leader: false }]);
  };
  if (participantManager.isKVPhoneNumber(callee)) call('success', callee);
  else library.zukProtocol.makeCanonicalWithPattern(callee, true, CONFERENCE_PATTERN, continued(manager, call));
}
