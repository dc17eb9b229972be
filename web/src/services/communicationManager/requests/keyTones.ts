import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import { Backlog } from '../../backlog';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { softphoneOf } from '../softphone/sessionRecords';
import { hasSession, ownSession, softphoneSession } from '../softphone/sipLink';

/** Keys that the user presses during a call. */
export class KeyTones extends ManagerPart<CCommunicationManager> {
  /** Sent one after the other: requests may overtake each other on their way, and the keys may be a PIN. */
  readonly #toExchange = new Backlog<{ callRef: string; deviceId: string; digit: string }>(
    this.manager,
    ({ callRef, deviceId, digit }, done) => {
      if (this.#isConnected) this.manager.library.zukProtocol.sendDTMF(callRef, deviceId, digit, done);
      else this.#lose();
    },
  );

  override forgetUser(): void {
    this.#toExchange.clear();
  }

  /** Sends the first key. They may be a PIN: the name `dtmfInfo` keeps them out of the log. */
  @operation({ names: ['callId', 'dtmfInfo', 'sipSessionId', 'requestId'], called: true, logged: true })
  sendDTMF(callId: string | undefined, dtmfInfo: string, sipSessionId?: string, _requestId?: string): void {
    const { manager } = this;
    const digit = dtmfInfo.charAt(0);
    if (!digit) return;
    const session = this.#sessionFor(callId, sipSessionId);
    if (session) softphoneOf(manager)?.SendDTMF(session, digit);
    else if (callId && manager.audioOperationAllowed(callId, 'wuz_sendDtmf')) {
      const { wuz_call_ref: callRef, device_id: deviceId } = manager.myAudio(callId) ?? {};
      if (!this.#isConnected) this.#lose();
      else if (callRef && deviceId) this.#toExchange.add({ callRef, deviceId, digit });
    } else logger.warn(this.logCategory, `ask to send DTMF while there is no capability ${callId}`);
  }

  get #isConnected(): boolean {
    return this.manager.root.connectManager.zukConnectionState === 'loggedin';
  }

  /** What can't be sent now would be sent with the next session, when nobody expects it any more. */
  #lose(): void {
    logger.warn(this.logCategory, 'Keys are lost while there is no session with the web services');
    this.#toExchange.clear();
  }

  #sessionFor(callId: string | undefined, sipSessionId: string | undefined): string | undefined {
    const { manager } = this;
    const context = manager.getConversationContext(callId);
    if (!context || !hasSession(context)) return softphoneSession({ SIPSessionId: sipSessionId });
    return ownSession(context);
  }
}
