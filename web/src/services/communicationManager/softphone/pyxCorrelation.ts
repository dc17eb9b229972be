import { freshTime, VIRTUAL_SIP_SESSION } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import type { CCall } from '../../../infrastructure/model/conversation';
import { operation } from '../../../infrastructure/operation';
import { hear } from '../../../infrastructure/server';
import type { SipInfos } from '../../localSipManager';
import { ManagerPart } from '../../managerParts';
import type { CParticipant } from '../../participantManager';
import { pyxSoftphone } from '../../softphoneDevices';
import type { CCommunicationManager } from '..';
import type { CConversationContext } from '../context';
import { mainDeviceState } from '../devices';
import { audioLegs } from '../legs';
import type { CLocalSIPConversationContext } from '../records';
import { IN_CALL, isAnswered, linkedCall, partyOf } from './sessionRecords';
import { bindSession, hasSession, isHungUp, linkBothWays, livingSessions, relink, sessionOf } from './sipLink';

/** Milliseconds until a call is looked at again that may find its session now. */
const SECOND_LOOK = 10;

/** A session in one of these states may carry what the server shows on the desk phone. */
const CARRIES_CALL: readonly string[] = ['SIP_ringing', 'SIP_incoming', 'SIP_Connected'];

/** The user's main device has a call in one of these states, unless it rings there. */
const HAS_CALL: readonly string[] = ['ACTIVE', 'HELD', 'RINGING_OUTGOING'];

type Session = CLocalSIPConversationContext;

/** A call that may take a session: it has none, and the user hasn't hung up in it. */
interface OpenCall {
  readonly context: CConversationContext;
  readonly call: CCall;
}

/** Who is at the other end of a session. Only a bridge, or the user's own number, calls him into a conference. */
interface Party {
  readonly participant: CParticipant | undefined;
  readonly isBridge: boolean;
}

/**
 * Finding out which session of the softphone carries which server call, for users of a PYX call server: nothing there bears
 * the SIP call's id (`sipCorrelation.ts` goes by it for all others), so the state of the user's main device in the call
 * tells. With a desk phone as the main device the softphone carries what the server shows there: the call gets a made-up
 * session id, and keeps the softphone's own beside it. Or the softphone is the main device itself.
 */
export class PyxCorrelation extends ManagerPart<CCommunicationManager> {
  /** Sessions in which he had answered when the server last told of all calls anew: what it tells of them isn't late any more. */
  readonly #answeredBeforePipe = new WeakSet<Session>();

  override start(): void {
    const { manager } = this;
    const { participantManager } = manager.root;
    // A new event pipe begins with this message.
    hear(this, manager.library.server, {
      Initialize: () => {
        for (const session of livingSessions(manager).filter(isAnswered)) this.#answeredBeforePipe.add(session);
      },
    });
    manager.hear(participantManager, 'onParticipantMgr_participantUpdate', ({ participant }) => {
      if (manager.me.isPyx && participant?.phoneNumber) this.#findWaiting(participant.phoneNumber);
    });
  }

  /** A session is told by its caller's number, a call by his user id: they may belong together once he is known. */
  #findWaiting(phoneNumber: string): void {
    const { type = 'PENDING' } = this.manager.root.participantManager.getInfoParticipant(phoneNumber) ?? {};
    // Whoever can't be found now would be looked for again, and again.
    if (type === 'PENDING') return;
    for (const { context, call } of this.#openCalls()) {
      if (context.audioFsm.current.startsWith('IncomingRing')) lookSoon(context, call);
    }
  }

  @operation('sipInfos')
  getAssociatedConvContextUsingSipInfoJustReceived_PYX_specific(sipInfos: SipInfos): CConversationContext | undefined {
    const { manager } = this;
    if (!manager.me.isPyx) {
      logger.warn(this.logCategory, 'The user has no PYX call server : the call UUID tells');
      return manager.getAssociatedConvContextByCallUUID(sipInfos);
    }
    const session = manager.getSipContext(sipInfos.sessionId);
    if (!session) return undefined;
    const linked = linkedCall(manager, session);
    if (linked) return linked;
    switch (this.#mainDevice()) {
      case 'desk phone':
        return this.#callOfDeskPhone(session, sipInfos);
      case 'softphone':
        return this.#callOfSoftphone(session, sipInfos);
      default:
        return undefined;
    }
  }

  @operation('callId')
  associateConvContextWithSipContext_PYX_specific(callId: string): string | undefined {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    if (!manager.root.isApplicationWithStackSip() || !context?.conversation?.call.getMyLeg('audio')) return undefined;
    const open = openCall(context);
    if (open) this.#linkSession(open);
    return sessionOf(context);
  }

  #linkSession(open: OpenCall): void {
    const { context } = open;
    const mainDevice = this.#mainDevice();
    if (!mainDevice) return;
    this.manager.makeAuditOfMapOfSipContexts();
    if (mainDevice === 'desk phone' && this.#joinConference(context)) return;
    const state = mainDeviceState(context);
    if (!state) {
      const text = 'mainDevice is not used by this communication for the moment ; no association !';
      logger.debug(this.logCategory, `${context.id} : ${text}`);
    } else if (mainDevice === 'desk phone') this.#hideSession(context);
    else {
      const session = this.#sessionOfSoftphone(open, state);
      if (session) linkBothWays(context, session);
    }
  }

  #mainDevice(): 'desk phone' | 'softphone' | undefined {
    const { local } = this.manager.me;
    if (local.getDataOfThisDevice(local.mainDevice)?.type === 'DESKPHONE') return 'desk phone';
    return pyxSoftphone(local) && 'softphone';
  }

  #openCalls(): OpenCall[] {
    return Object.values(this.manager.conversationContexts).flatMap((context) => openCall(context) ?? []);
  }

  #partyOf(number: string): Party {
    const { me, root } = this.manager;
    const participant = root.participantManager.party(number);
    const isOwn = !!participant?.phoneNumber && participant.phoneNumber === me.phoneNumber;
    return { participant, isBridge: isOwn || root.systemManager.isNumberToCallIsABridgeNumber(number) };
  }

  // The desk phone

  /** Gives only a conference that the user joins with video. Any other call is linked when it is looked at again. */
  #callOfDeskPhone(session: Session, sipInfos: SipInfos): CConversationContext | undefined {
    const { signal_data: signal, qadCallId } = sipInfos;
    if (signal !== 'incoming' && signal !== 'ringing' && signal !== 'connected') return undefined;
    const isIncoming = signal === 'incoming';
    const calls = this.#openCalls();
    const ownCalls = calls.filter(({ call }) => call.getMyLeg('audio'));
    if (isIncoming) {
      const joined =
        (qadCallId && joinedWithVideo(calls, qadCallId)) ||
        (this.#partyOf(partyOf(this.manager, sipInfos)).isBridge && joinedWithVideo(ownCalls));
      if (joined) {
        carryVideo(joined, session);
        this.manager.send_onComMg_sipCallIdLinkage(joined.id);
        return joined;
      }
    }
    for (const { context, call } of ownCalls) this.#lookAgain(context, call, session, isIncoming);
    return undefined;
  }

  #lookAgain(context: CConversationContext, call: CCall, session: Session, isIncoming: boolean): void {
    const { manager, mapOfDevicesStates } = context;
    const { mainDevice } = manager.me.local;
    const { 'jeb.callData.state': state, 'jeb.callData.initialCalled': called } = call;
    // The server hasn't told yet that the desk phone rings.
    if (isIncoming && state === 'RINGING_INCOMING' && called === mainDevice) mapOfDevicesStates[mainDevice] ||= state;
    if (!mainDeviceState(context)) return;
    lookSoon(context, call);
    if (isIncoming && context.audioFsm.current === 'IncomingRing')
      session.pyx_correlation.doNotOpenToastInSipOnly = true;
  }

  /** A conference that the user joins with video calls him on the phone. */
  #joinConference(context: CConversationContext): boolean {
    const { id, manager, audioFsm, audioFsmPreviousState, joinConfWithVideoCapabilityForPyxUser } = context;
    const isPlaced =
      audioFsm.current === 'WaitMakeCallRinging' ||
      (audioFsm.current === 'WaitOutgoingRing' && audioFsmPreviousState === 'WaitMakeCallRinging');
    if (!joinConfWithVideoCapabilityForPyxUser || !isPlaced) return false;
    const session = livingSessions(manager).find(
      ({ state, sipRemotePartyNumber: number }) => state === 'SIP_incoming' && number && this.#partyOf(number).isBridge,
    );
    if (!session) return false;
    carryVideo(context, session);
    bindSession(session, id);
    return true;
  }

  /** The host knows the call under the made-up id, and doesn't see the softphone's session. */
  #hideSession(context: CConversationContext): void {
    const session = livingSessions(this.manager).find(
      ({ usedForCT_UserVideoFeatures, state }) => !usedForCT_UserVideoFeatures && CARRIES_CALL.includes(state),
    );
    if (!session) return;
    relink(context, `${VIRTUAL_SIP_SESSION}${freshTime()}`);
    context.pyxCorrelation.realSIPSessionId = session.SIPSessionId;
  }

  // The softphone

  #callOfSoftphone(session: Session, sipInfos: SipInfos): CConversationContext | undefined {
    const { manager } = this;
    const { excludeList } = session.pyx_correlation;
    const calls = this.#openCalls().map((open) => ({ ...open, state: mainDeviceState(open.context) }));
    switch (sipInfos.signal_data) {
      case 'ringing': {
        // Of two that he has dialled, the one that the server tells of first is that of the session before.
        const dialled = this.#freeSessions().find(({ isDialled }) => isDialled);
        const isBehind = !!dialled && dialled !== session;
        return calls.find(({ context: { id }, state }) => {
          if (state === 'RINGING_INCOMING') excludeList[id] = true;
          return !isBehind && (state === 'RINGING_OUTGOING' || state === 'DIALING');
        })?.context;
      }
      case 'incoming': {
        const joined = sipInfos.qadCallId && joinedWithVideo(calls, sipInfos.qadCallId);
        if (joined) {
          linkBothWays(joined, session);
          manager.send_onComMg_sipCallIdLinkage(joined.id);
          return joined;
        }
        const caller = this.#partyOf(partyOf(this.manager, sipInfos));
        return calls.find((open) => open.state === 'RINGING_INCOMING' && isExpected(open, caller))?.context;
      }
      case 'connected': {
        const moved = session.switchOperation ? this.#callElsewhere() : undefined;
        if (moved) return moved;
        const free = this.#freeSessions().filter((other) => !other.beeingReplacedSoonByAnotherSipSession);
        if (free.length === 1) {
          return calls.find(({ context, state }) => state === 'ACTIVE' && !excludeList[context.id])?.context;
        }
        // Sessions that only ring are for other calls. The call finds the connected one when it is looked at again.
        if (free.filter(({ state }) => state === 'SIP_Connected').length === 1) offerSession(manager);
        const text =
          'sip context is connected ; but more than one localSip Context not yet associated : no association, it could be too much hasardous !';
        logger.debug(this.logCategory, text);
        return undefined;
      }
      default:
        return undefined;
    }
  }

  /** The one call that the user has on another device, while the server can't tell that it moves to the phone. */
  #callElsewhere(): CConversationContext | undefined {
    if (this.manager.root.connectManager.isQadConnected()) return undefined;
    const [call, another] = this.#openCalls().filter(({ context }) => IN_CALL.includes(context.audioFsm.current));
    return another ? undefined : call?.context;
  }

  #sessionOfSoftphone(open: OpenCall, deviceState: string): Session | undefined {
    const { id } = open.context;
    const free = this.#freeSessions();
    switch (deviceState) {
      case 'RINGING_OUTGOING': {
        const dialled = free.filter(
          (session) =>
            session.state === 'SIP_ringing' || session.state === 'SIP_dialingInProgress' || isAnsweredAhead(session),
        );
        // The session of another call may still live, one that the server never tells of, or that is busy.
        return dialled.find((session) => this.#isPartyIn(open, session)) ?? dialled[0];
      }
      case 'RINGING_INCOMING':
        return free.find((session) => {
          const { state, pyx_correlation, sipRemotePartyNumber: number } = session;
          if (state === 'SIP_ringing') pyx_correlation.excludeList[id] = true;
          // He may have answered, and the server tells late that it rings.
          if (!this.#answeredBeforePipe.has(session) && this.#isShownAhead(open, session)) return true;
          return state === 'SIP_incoming' && number && isExpected(open, this.#partyOf(number));
        });
      case 'ACTIVE':
      case 'HELD': {
        const able = free.filter(
          ({ beeingReplacedSoonByAnotherSipSession, pyx_correlation }) =>
            !beeingReplacedSoonByAnotherSipSession && !pyx_correlation.excludeList[id],
        );
        const expected = deviceState === 'HELD' ? 'SIP_held' : 'SIP_Connected';
        return (
          able.find((session) => this.#isShownAhead(open, session)) ?? able.find(({ state }) => state === expected)
        );
      }
      default:
        return undefined;
    }
  }

  /**
   * The host shows the session as a communication of its own, since the server tells late of the call. Meanwhile the user may
   * have put it on hold, and talk to somebody else: only the other party tells whose session it is.
   */
  #isShownAhead(open: OpenCall, session: Session): boolean {
    return session.SipOnlyMode && isAnswered(session) && this.#isPartyIn(open, session);
  }

  /** Whether the other party of the session is in the call. A bridge, or the user himself, tells nothing. */
  #isPartyIn(open: OpenCall, { sipRemotePartyNumber: number }: Session): boolean {
    if (!number) return false;
    const party = this.#partyOf(number);
    return !party.isBridge && isExpected(open, party);
  }

  #freeSessions(): Session[] {
    return livingSessions(this.manager).filter(({ QadSessionId }) => QadSessionId === -1);
  }
}

/** The user has dialled, and the other party has answered, before the server has told of the call. */
function isAnsweredAhead(session: Session): boolean {
  return session.isDialled && session.SipOnlyMode && isAnswered(session);
}

/** Whether the user has the call on his softphone, as his main device, and its session isn't known. */
export function lacksSession(context: CConversationContext): boolean {
  const { isPyx, local } = context.manager.me;
  const hasCall = HAS_CALL.includes(mainDeviceState(context) ?? '');
  return isPyx && !!pyxSoftphone(local) && hasCall && !!openCall(context);
}

/**
 * A session is free: each call that lacks one is looked at again. Who was transferred talks on in the same session, and one that
 * rings may be that of another call from the same caller.
 */
export function offerSession({ conversationContexts }: CCommunicationManager): void {
  for (const context of Object.values(conversationContexts)) {
    const open = openCall(context);
    const isRinging = context.audioFsm.current.startsWith('IncomingRing');
    if (open && (isRinging || lacksSession(context))) lookSoon(context, open.call);
  }
}

function openCall(context: CConversationContext): OpenCall | undefined {
  const call = hasSession(context) || isHungUp(context) ? undefined : context.conversation?.call;
  return call && { context, call };
}

/** Lets the user's audio follow the call once more in a moment: the call may find its session. */
function lookSoon(context: CConversationContext, call: CCall): void {
  const { id, manager } = context;
  manager.later(SECOND_LOOK, 'generateEventForAudioFSM', () => {
    if (manager.getConversationContext(id) === context) context.generateEventForAudioFSM(call, audioLegs(call));
  });
}

/** The conference among these calls that the user joins with video: the one of that id, or the first. */
function joinedWithVideo(calls: readonly OpenCall[], id?: string): CConversationContext | undefined {
  return calls
    .map(({ context }) => context)
    .find((context) => context.joinConfWithVideoCapabilityForPyxUser && (!id || context.id === id));
}

/** Whether the party at the other end of a session may be the one who calls the user in this call. */
function isExpected({ context, call }: OpenCall, { participant, isBridge }: Party): boolean {
  const { joinConferenceRequested, participantsStatus } = context;
  if (isBridge && call.bix_conference && joinConferenceRequested) return true;
  return !!participant?.userid && !!participantsStatus[participant.userid];
}

/** The softphone's session carries a conference's video, and the host doesn't see it as a communication of its own. */
function carryVideo(context: CConversationContext, session: Session): void {
  context.pyxCorrelation.realSIPSessionId = session.SIPSessionId;
  relink(context, session.SIPSessionId);
  session.physicalSessionHiddenToUI = true;
}
