import { logger } from '../../../infrastructure/logging';
import { type Failure, guard } from '../../../infrastructure/operation';
import type { SipInfos } from '../../localSipManager';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { sessionConnected } from './connectedSessions';
import { serviceFailed } from './dialingFailures';
import { sessionEnded, sessionHeld } from './heldAndEndedSessions';
import { sessionRings } from './incomingSessions';
import { callIn, matchMicrophone } from './microphone';
import { sessionDials, sessionReplaced, sessionRingsThere } from './outgoingSessions';
import type { SessionEvent } from './sessionRecords';
import { sessionMuted } from './sessionVideo';

/** What the softphone's events lead to, by `signal_data`. Those that aren't here have no consequence. */
const STEPS = new Map<string, (manager: CCommunicationManager, event: SessionEvent) => void>([
  ['inprogress', sessionDials],
  ['incoming', sessionRings],
  ['session_changed', sessionReplaced],
  ['ringing', sessionRingsThere],
  ['connected', sessionConnected],
  ['HELD', sessionHeld],
  ['legModified', sessionMuted],
  ['disconnected', sessionEnded],
  ['information_service', serviceFailed],
]);

/** The sessions of the phone's own softphone, from the first sign of one to its end. */
export class SoftphoneSessions extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { traits, localSipManager } = manager.root;
    if (!traits.showsSoftphoneCalls) return;
    const name = 'onLocalSipMgr_SIPAudioVideo';
    const take = guard(this, name, (event: SipInfos) => this.#take(event), { names: ['event'], report: 'event' });
    localSipManager.subscribe(manager, name, manager.handler(name, take));
  }

  #take(event: SipInfos): void {
    const { sessionId = '', signal_data } = event;
    logger.info(
      this.logCategory,
      `ComMgr will handle this Sip Event : SIP_SessionId=${sessionId} signal_data=${signal_data}`,
    );
    STEPS.get(signal_data)?.(this.manager, { ...event, sessionId });
    const call = callIn(this.manager, sessionId);
    if (call) matchMicrophone(call);
  }

  /** The error's text also names the event. */
  override operationFailed({ message, call }: Failure): void {
    const { signal_data } = call.args[0] as SipInfos;
    super.operationFailed({ message: `${message} : event ${signal_data} `, call });
  }
}
