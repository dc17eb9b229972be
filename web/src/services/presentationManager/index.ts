import { clear, keyedRecord } from '../../infrastructure/data';
import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { MeetingDocumentJson } from '../meetingDocument';
import type { ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import type { Drawing } from './drawings';
import { LaserPointers, laserCommands, type Pointer } from './laser';
import { Presentations } from './presentations';
import { presentationRequests } from './requests';

/** What a presentation shows. */
export interface PresentationInfo {
  readonly callId: string;
  readonly meetingDoc: MeetingDocumentJson;
  /** The id of the set of documents that `meetingDoc` belongs to. */
  readonly docId: string;
  readonly currentPageUrl?: string;
  readonly pagesUrls: readonly string[];
  /** The member who has turned to this page. */
  readonly activeReader?: ParticipantJson;
}

interface OnPage {
  callId: string;
  docId: string;
  pageNumber: number;
  draw: Drawing;
}

const EVENTS = {
  /** Another page is shown, or another document. The first page comes with `…_presentationStarted`. */
  onPresentationMgr_onPageChanged: event<[PresentationInfo]>(),
  onPresentationMgr_presentationStarted: event<[PresentationInfo]>(),
  onPresentationMgr_presentationStopped: event<[callId: string]>(),
  /** Who controls the presentation now. `presenter` is empty until the server has named somebody. */
  onPresentationMgr_presenterChanged: event<[{ callId: string; amIPresenter: boolean; presenter: string }]>(),
  /** Among the drawings has come a record of the type "init". Unlike the next events this one names no page. */
  onPresentationMgr_annotationInit: event<[Drawing]>(),
  onPresentationMgr_annotationAdded: event<[OnPage]>(),
  onPresentationMgr_annotationRemoved: event<[OnPage]>(),
  onPresentationMgr_annotationsCleared: event<[{ callId: string; docId: string; page: number }]>(),
  onPresentationMgr_annotationUpdated: event<[OnPage]>(),
  onPresentationMgr_ErrorOccurred: event<[ErrorPayload]>(),
  /** Another member has taken the pointer: nobody else can point now. */
  onPresentationMgr_laserTake: event<[Pointer]>(),
  /** The pointer is free. */
  onPresentationMgr_laserRelease: event<[Pointer]>(),
  /** Another member has taken the pointer while the user held it: he has lost it. */
  onPresentationMgr_laserCancel: event<[Pointer]>(),
  /** Another member points at something. `data` is what his host has given. */
  onPresentationMgr_laserShow: event<[Pointer & { data?: unknown }]>(),
  /** Another member doesn't point at anything any more, but keeps the pointer. */
  onPresentationMgr_laserHide: event<[Pointer]>(),
};

const parts = (manager: CPresentationManager) =>
  [
    new Presentations(manager),
    presentationRequests(manager),
    new LaserPointers(manager),
    laserCommands(manager),
  ] as const;

/** Documents that are shown in a communication, page by page, with what the members draw and point at. */
export class CPresentationManager extends withParts(CManager<typeof EVENTS>, parts) {
  /** The communications whose messages are being opened for a presentation, by call id. */
  readonly presentationContexts = keyedRecord<true>();

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'presentationManager', EVENTS);
    logger.info(this.logCategory, 'Starting of Presentation Manager');
  }

  protected start(): void {
    const connected = () => {
      this.root.systemManager.areMandatoriesManagersCreated('presentationManager', ['communicationManager']);
      this.reportReady(true);
    };
    this.followConnection(connected, undefined, { report: 'event' });
  }

  protected override forgetUser(): void {
    clear(this.presentationContexts);
  }
}
