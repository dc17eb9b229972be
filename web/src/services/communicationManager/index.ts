import { frontEnd } from '../../infrastructure/frontEnds';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { withParts } from '../managerParts';
import type { CQOR } from '../qor';
import { AllowedOperations } from './allowedOperations';
import { Answering } from './answering';
import { AutomaticAnswer } from './automaticAnswer';
import { CallbackRequests } from './callbackRequests';
import { CallEvents } from './callEvents';
import { CellularCall } from './cellularCall';
import { ClientMessages } from './clientMessages';
import { Closing } from './closing';
import { ComputerModes } from './computerModes';
import { Conversations } from './conversations';
import { Diverting } from './diverting';
import { Documents } from './documents';
import { Escalation } from './escalation';
import { exchangeRequests } from './exchangeRequests';
import { holdingOperations } from './holding';
import { IMOpening } from './imOpening';
import { IMParticipants } from './imParticipants';
import { IMSessions } from './imSessions';
import { Joining } from './joining';
import { KeyTones } from './keyTones';
import { LegControl } from './legControl';
import { LookUps } from './lookUps';
import { meetingRecording } from './meetingRecording';
import { Merging } from './merging';
import { Messages } from './messages';
import { Notices } from './notices';
import { OfflineMessages } from './offlineMessages';
import { Overviews } from './overviews';
import { ParticipantEvents } from './participantEvents';
import { PickingUp } from './pickingUp';
import { Placing } from './placing';
import { Presentations } from './presentations';
import { PretendedMessages } from './pretendedMessages';
import { PyxCorrelation } from './pyxCorrelation';
import { Recovery } from './recovery';
import { Releasing } from './releasing';
import { Sending } from './sending';
import { ServerErrors } from './serverErrors';
import { SipCorrelation } from './sipCorrelation';
import { SoftphoneSessions } from './softphoneSessions';
import { CommunicationState } from './state';
import { Switching } from './switching';
import { Transferring } from './transferring';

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

/** People's calls, conferences and messages, whichever way they come. What it knows stands in `state.ts`. */
export class CCommunicationManager extends withParts(CommunicationState, parts) {
  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library);
    logger.info(this.logCategory, 'Starting of Communication Manager');
  }

  protected start(): void {
    const { dialsFromChosenDevice, loadsDialingRules } = frontEnd(this.root.applicationType);
    this.isDialFromActivated = dialsFromChosenDevice === true;
    if (!loadsDialingRules) return;
    this.library.localUser.phones.rules.load((rules) => {
      if (rules.isLoaded()) logger.info(this.logCategory, 'Phone rules have been successfully loaded for ui_web !');
    });
  }
}
