import type { CCallLeg } from '../infrastructure/conversation';
import { type CEventDispatcher, event } from '../infrastructure/events';

/** Stand-ins for managers that aren't built yet. Each offers what is asked of it so far, and goes when the real one comes. */

/** What a presentation shows. */
export interface PresentationInfo {
  readonly callId?: string;
  readonly meetingDoc?: object;
  readonly docId?: string;
  readonly currentPageUrl?: string;
  readonly pagesUrls?: readonly string[];
  readonly activeReader?: object;
}

const PRESENTATION_EVENTS = {
  onPresentationMgr_presentationStarted: event<[PresentationInfo]>(),
  onPresentationMgr_presentationStopped: event<[callId: string]>(),
  onPresentationMgr_onPageChanged: event<[PresentationInfo]>(),
};

export interface PresentationManager extends CEventDispatcher<typeof PRESENTATION_EVENTS> {
  init(): void;
  /** Tells the host again of a presentation that has begun. */
  sendEventPresentation(info: object): void;
  stopPresentation(params: { callId: string }, requestId?: string): void;
}

/** Sharing applications in a communication. A viewer has a leg for what he views. */
export interface SharingManager {
  init(): void;
  /** Tells the host of an application that somebody else shares there. */
  isThereAPublishingIntoThisCommunication(callId: string): void;
  stopSharingIfIAmIAPublisherInThisCommunication(params: { callId: string }): void;
  /** Gives the id of the leg that goes, or -1. */
  stopViewingIfIAmIAViewerInThisCommunication(params: { callId: string }): string | -1;
  checkIfViewerLegActiveOnLocalDevice(viewerLeg: CCallLeg): boolean;
  isLocalDeviceOwnerOfThisViewerLeg(leg: { legId: string; sharingSessionId: string }): boolean;
}
