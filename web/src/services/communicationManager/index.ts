import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import { ClientMessages } from './clientMessages';
import { Closing } from './closing';
import { Conversations } from './conversations';
import { AllowedOperations } from './host/allowedOperations';
import { CallEvents } from './host/callEvents';
import { Notices } from './host/notices';
import { Overviews } from './host/overviews';
import { ParticipantEvents } from './host/participantEvents';
import { Presentations } from './host/presentations';
import { LookUps } from './lookUps';
import { IMOpening } from './messages/imOpening';
import { IMParticipants } from './messages/imParticipants';
import { IMSessions } from './messages/imSessions';
import { Messages } from './messages/messages';
import { OfflineMessages } from './messages/offlineMessages';
import { Sending } from './messages/sending';
import { PretendedMessages } from './pretendedMessages';
import { Recovery } from './recovery';
import { Answering } from './requests/answering';
import { AutomaticAnswer } from './requests/automaticAnswer';
import { CallbackRequests } from './requests/callbackRequests';
import { Diverting } from './requests/diverting';
import { Documents } from './requests/documents';
import { Escalation } from './requests/escalation';
import { exchangeRequests } from './requests/exchangeRequests';
import { holdingOperations } from './requests/holding';
import { Joining } from './requests/joining';
import { KeyTones } from './requests/keyTones';
import { LegControl } from './requests/legControl';
import { LostAnswers } from './requests/lostAnswers';
import { meetingRecording } from './requests/meetingRecording';
import { Merging } from './requests/merging';
import { PickingUp } from './requests/pickingUp';
import { Placing } from './requests/placing';
import { Releasing } from './requests/releasing';
import { Switching } from './requests/switching';
import { Transferring } from './requests/transferring';
import { ServerErrors } from './serverErrors';
import { CellularCall } from './softphone/cellularCall';
import { ComputerModes } from './softphone/computerModes';
import { PyxCorrelation } from './softphone/pyxCorrelation';
import { SipCorrelation } from './softphone/sipCorrelation';
import { SoftphoneSessions } from './softphone/softphoneSessions';
import { CommunicationState } from './state';

/*
 * Each server call has a context, `context.ts`, which says what the host has been told and how the user's audio stands; a
 * session of the phone's softphone and the cellular call have a record of their own, `records.ts`.
 *
 *   a call of the data model ──> context ──> callUpdate ──> audioUpdates ──> audioMachine ──> audioStates
 *                                   │            └─> participantStatus, dynamicCapabilities ──> allowedOperations
 *                                   └─> messages, serverErrors           conversations makes the contexts, and ends them
 *   the softphone ──> softphoneSessions ──> sipCorrelation, pyxCorrelation ──> context        cellularCall ──> context
 *   all of them ──> callEvents, participantEvents, messages, notices ──> the host
 *
 * A step on a context is a function that takes it; the context frames it. Whatever is called in between may have removed the
 * context: look it up again. Ask `isClosing` before telling of a communication that the user may have ended already, and
 * `reopen` it when he wants it after all. Read legs with `legs.ts`, who takes part with `parties.ts`, the link to a softphone
 * session with `softphone/sipLink.ts`, and the user's names with `manager.me`. Only `softphone/microphone.ts` mutes him.
 *
 * An operation that the user asks for first refuses what can't be done. It chooses its road only when the command goes out:
 * the softphone where `softphone/sipLink.ts` gives a session for the call, else the exchange, by the reference that its
 * services take (`requests/commonSteps.ts`).
 */
const parts = (manager: CCommunicationManager) =>
  [
    new LookUps(manager),
    new Closing(manager),
    new PretendedMessages(manager),
    new Conversations(manager),
    new Recovery(manager),
    new CallEvents(manager),
    new ParticipantEvents(manager),
    new Messages(manager),
    new Notices(manager),
    new AllowedOperations(manager),
    new SipCorrelation(manager),
    new PyxCorrelation(manager),
    new ComputerModes(manager),
    new SoftphoneSessions(manager),
    new CellularCall(manager),
    new OfflineMessages(manager),
    new Presentations(manager),
    new ServerErrors(manager),
    new ClientMessages(manager),
    new Placing(manager),
    new LostAnswers(manager),
    new AutomaticAnswer(manager),
    new Answering(manager),
    new Releasing(manager),
    new LegControl(manager),
    holdingOperations(manager),
    new Transferring(manager),
    new Merging(manager),
    new Diverting(manager),
    new Switching(manager),
    new PickingUp(manager),
    new KeyTones(manager),
    exchangeRequests(manager),
    new IMOpening(manager),
    new IMSessions(manager),
    new IMParticipants(manager),
    new Sending(manager),
    new Overviews(manager),
    new CallbackRequests(manager),
    new Escalation(manager),
    new Joining(manager),
    new Documents(manager),
    meetingRecording(manager),
  ] as const;

/** People's calls, conferences and messages, whichever way they come. What the manager knows stands in `state.ts`. */
export class CCommunicationManager extends withParts(CommunicationState, parts) {
  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library);
    logger.info(this.logCategory, 'Starting of Communication Manager');
  }

  protected start(): void {
    const { dialsFromChosenDevice, loadsDialingRules } = this.root.traits;
    this.isDialFromActivated = dialsFromChosenDevice === true;
    if (!loadsDialingRules) return;
    this.library.localUser.phones.rules.load((rules) => {
      if (rules.isLoaded()) logger.info(this.logCategory, 'Phone rules have been successfully loaded for ui_web !');
    });
  }
}
