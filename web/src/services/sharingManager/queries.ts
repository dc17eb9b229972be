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

/** What is asked of the sharing in a communication when its other media change. */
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

  /** Gives the id of the leg that goes, or -1. */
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

  /** Whether this device views what a leg of the user's views. */
  @operation({ names: ['myViewerLeg'], answer: false, logged: true })
  checkIfViewerLegActiveOnLocalDevice(myViewerLeg: CCallLeg): boolean {
    const session = this.#foreign(myViewerLeg.fmtp);
    return !!session && !!this.#viewerLeg(session);
  }

  /** Whether a leg of the user's is this device's. */
  @operation({ names: ['jsonObj'], answer: false, logged: true })
  isLocalDeviceOwnerOfThisViewerLeg(jsonObj: { readonly sharingSessionId?: string; readonly legId?: string }): boolean {
    const { sharingSessionId, legId } = jsonObj;
    return !!legId && this.#foreign(sharingSessionId)?.legId === legId;
  }

  /** Tells the host again of something that somebody else shares there. */
  @operation({ names: ['callId'], logged: true })
  isThereAPublishingIntoThisCommunication(callId: string): void {
    const { manager } = this;
    const legs = Object.values(manager.library.conversations.getCall(callId)?.legs ?? {});
    const shared = legs.filter((leg) => leg.type === 'appshare' && codeOf(leg) === LegCode.connected);
    // Whoever shares may have shared something else before.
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

  /** This device's leg, as long as it is there. */
  #viewerLeg({ callId, legId }: CSharingSession): CCallLeg | undefined {
    const leg = this.manager.library.conversations.getCall(callId)?.legs[legId ?? ''];
    return leg?.type === 'appshare_viewer' && !isGone(leg) ? leg : undefined;
  }
}
