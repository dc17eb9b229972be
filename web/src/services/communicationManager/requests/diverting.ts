import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { softphoneOf } from '../softphone/sessionRecords';
import { dropSession, softphoneSession } from '../softphone/sipLink';
import { blockOf } from './blockedDevices';
import { askCallable } from './callableNumbers';
import { needCallRef, unlessDone } from './commonSteps';

/** Calls that the user doesn't take where they ring. */
export class Diverting extends ManagerPart<CCommunicationManager> {
  @operation({ names: ['callId', 'sipSessionId', 'requestId'], called: true, logged: true })
  declineCall(callId: string, sipSessionId?: string, _requestId?: string): void {
    const { manager } = this;
    const named = softphoneSession({ SIPSessionId: sipSessionId });
    if (named) {
      softphoneOf(manager)?.RejectCall(named);
      return;
    }
    const context = manager.needConversationContext(callId);
    const session = softphoneSession(context);
    if (session) {
      // The softphone may tell of the session's end before `RejectCall` returns.
      dropSession(context);
      softphoneOf(manager)?.RejectCall(session);
    } else if (manager.root.connectManager.zukConnectionState !== 'loggedin') manager.releaseCall(callId);
    else {
      const answered = continued(this, (error?: ServiceError) => {
        if (error) manager.releaseCall(callId);
      });
      manager.library.zukProtocol.rejectCall(manager.getMyWuzAudioCallRef(callId) ?? '', answered);
    }
    manager.closeCallToastNotification(callId);
  }

  @operation({ names: ['callId', 'requestId'], called: true, logged: true })
  redirectToVoiceMail(callId: string, _requestId?: string): void {
    const { manager } = this;
    const answered = manager.answered({
      service: 'ZukTelephony',
      comment: 'Not able to send the call to the voice mail',
    });
    manager.library.zukProtocol.redirectToVoiceMail(
      needCallRef(manager, callId),
      unlessDone(manager, callId, answered),
    );
  }

  /** Sends the call to a number, or to a kind of device. */
  @operation({ names: ['callId', 'redirectTo', 'requestId'], called: true, logged: true })
  redirect(callId: string, redirectTo: string, _requestId?: string): void {
    const { manager } = this;
    const block = blockOf(manager, redirectTo, { except: callId, service: false });
    if (block) this.manager.refuse(block, `redirect() : a held call is in the way on the device ${redirectTo}`);
    if (!manager.myAudio(callId)) return;
    if (redirectTo.includes('MOBILE') || redirectTo.includes('NOMADIC')) this.#redirect(callId, redirectTo);
    else {
      const isHere = redirectTo === softphoneOf(manager)?.localDeviceNumber;
      askCallable(manager, redirectTo, (number) => {
        if (number) this.#redirect(callId, number, isHere);
      });
    }
  }

  /** A call that comes to this phone is answered as soon as it rings here. */
  #redirect(callId: string, destination: string, isHere = false): void {
    const { manager } = this;
    const callRef = manager.getMyWuzAudioCallRef(callId);
    if (!callRef) return;
    const expectHere = (isExpected: boolean) => {
      const context = manager.getConversationContext(callId);
      const isRinging = context?.audioFsm.current === 'IncomingRing';
      if (isHere && context) context.divertToLocalDeviceIsRequested_PleaseAutoAnswerCall = isExpected && isRinging;
    };
    expectHere(manager.root.connectManager.zukConnectionState === 'loggedin');
    const comment = 'Not able to redirect the call';
    const request = { service: 'ZukTelephony', comment, failed: () => expectHere(false) };
    manager.library.zukProtocol.redirect(callRef, destination, unlessDone(manager, callId, manager.answered(request)));
  }
}
