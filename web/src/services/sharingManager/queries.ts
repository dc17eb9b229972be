import { isSameId } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { type CCallLeg, codeOf, isGone, LegCode } from '../../infrastructure/model/conversation';
import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CSharingManager } from '.';
import type { CSharingSession } from './session';

interface InCall {
  readonly callId: string;
}

/** What other managers ask when the other media of a communication change. */
export class SharingQueries extends ManagerPart<CSharingManager> {
  @operation({ names: ['jsonObj'], logged: true })
  stopSharingIfIAmIAPublisherInThisCommunication({ callId }: InCall): void {
    const { manager } = this;
    for (const { sharingSessionId } of this.#sessionsIn(callId, 'own')) {
      logger.info(
        this.logCategory,
        'CSharingManager::stopSharingIfIAmIAPublisherInThisCommunication() : I am the publisher of sharing session in this communication : we must stop this sharing session !',
      );
      manager.stopSharing(callId, sharingSessionId);
    }
  }

  /** Returns the id of the viewer's leg that ends, or -1 when this device views nothing there. */
  @operation({ names: ['jsonObj'], answer: -1, logged: true })
  stopViewingIfIAmIAViewerInThisCommunication({ callId }: InCall): string | -1 {
    const { manager } = this;
    for (const session of this.#sessionsIn(callId, 'others')) {
      const leg = this.#viewerLeg(session);
      if (!leg) continue;
      logger.info(
        this.logCategory,
        `CSharingManager::stopViewingIfIAmIAViewerInThisCommunication() : I am a viewer of sharing session in this communication : we must stop the MCU canal for legId=${leg.id}`,
      );
      manager.root.startedManager('nativeInterface')?.stopViewing({ callId, sessionId: session.sharingSessionId });
      return leg.id;
    }
    return -1;
  }

  /** Whether this device views the sharing to which the user's leg belongs. */
  @operation({ names: ['myViewerLeg'], answer: false, logged: true })
  checkIfViewerLegActiveOnLocalDevice(myViewerLeg: CCallLeg): boolean {
    const session = this.#foreign(myViewerLeg.fmtp);
    return !!session && !!this.#viewerLeg(session);
  }

  /** Whether the user's leg belongs to this device, and not to another one of his. */
  @operation({ names: ['jsonObj'], answer: false, logged: true })
  isLocalDeviceOwnerOfThisViewerLeg(jsonObj: { readonly sharingSessionId?: string; readonly legId?: string }): boolean {
    const { sharingSessionId, legId } = jsonObj;
    return !!legId && this.#foreign(sharingSessionId)?.legId === legId;
  }

  /** Tells the host again what somebody else shares in the communication. */
  @operation({ names: ['callId'], logged: true })
  isThereAPublishingIntoThisCommunication(callId: string): void {
    const { manager } = this;
    const legs = Object.values(manager.library.conversations.getCall(callId)?.legs ?? {});
    const shared = legs.filter((leg) => leg.type === 'appshare' && codeOf(leg) === LegCode.connected);
    // A session may still be listed of somebody who shares something else by now.
    const isReady = ({ sharingSessionId, publisher }: CSharingSession) =>
      shared.some(({ fmtp, userid }) => fmtp === sharingSessionId && isSameId(userid, publisher));
    const session = this.#sessionsIn(callId, 'others').find(isReady);
    if (session) manager.offer(callId, session);
  }

  #sessionsIn(callId: string, whose: 'own' | 'others'): CSharingSession[] {
    return this.manager.sessionsOf(whose).filter((session) => session.callId === callId);
  }

  #foreign(sessionId: string | undefined): CSharingSession | undefined {
    const session = this.manager.sessionsMap.get(sessionId ?? '');
    return session && !this.manager.isOwn(session) ? session : undefined;
  }

  /** This device's leg as a viewer; undefined once it has gone. */
  #viewerLeg({ callId, legId }: CSharingSession): CCallLeg | undefined {
    const leg = this.manager.library.conversations.getCall(callId)?.legs[legId ?? ''];
    return leg?.type === 'appshare_viewer' && !isGone(leg) ? leg : undefined;
  }
}
