/*
 * Answers who can be reached, in two ways. The web services are asked for telephony and chat
 * availability of one or several people, and the result goes to the host as an event, also when
 * nobody is found. The other way gives the presence kept by the session server: from a participant
 * who is known already, or else by a question whose request is filed as pending until the answer
 * arrives. Equal requests made meanwhile join the pending one if they bring a callback, so the
 * server is asked once.
 */
import type { KeyedRecord } from '../../../infrastructure/data';
import { continued, messageOf, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import type { Presence } from '../../../infrastructure/ZUK/ZUKPresence';
import { CBADParameterError, CZUKError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import {
  answerPresence,
  PRESENCEWITHCOMPLETEUSER_REQUESTNAME,
  type PresenceCallback,
  type PresenceRequest,
} from '../awaitedAnswers';
import type { PresenceError, Presences, PresenceTold } from '../events';
import { CParticipant, type ParticipantInfo } from '../participant';

/** Asking for somebody's presence: at the web services, or at the session server. */
export class PresenceQueries extends ManagerPart<CParticipantManager> {
  /** Asks the web services whether somebody can be called and written to. */
  @operation({ names: ['participantInfos', 'requestId'], called: true })
  getParticipantPresence(participantInfos: ParticipantInfo, requestId?: string): void {
    const tell = (told: PresenceTold) => this.manager.announce('onParticipantMgr_participantPresence', [told]);
    const onPresences = (presences: KeyedRecord<Presence>, { resultCode }: Partial<ServiceError>) => {
      // An error of the service counts like an answer without this person: the host reads
      // NO_PRESENCE_FOUND in both cases, not the service's own code.
      const presencesInfo = resultCode ? undefined : presencesOf(participantInfos, presences);
      if (presencesInfo) {
        tell({ participantRequested: participantInfos, presencesInfo, requestId });
        return;
      }
      const error = { resultCode: NONE_FOUND, comment: `${NONE_FOUND_TEXT} : ${JSON.stringify(participantInfos)}` };
      tell({ error });
      const comment = `ERROR in CParticipantManager::${ONE_ANSWERED}() : WebService error`;
      this.manager.report(CZUKError.getNewInstance(NONE_FOUND, error.comment, SERVICE, ACTION), { comment });
    };
    // Whatever fails while the answer is handled still gives the host an event for its requestId.
    // The failure is thrown on afterwards, so that it isn't swallowed here.
    const answered = continued(this, (...answer: Parameters<typeof onPresences>) => {
      try {
        onPresences(...answer);
      } catch (failure) {
        tell({ error: internalError(ONE_ANSWERED, failure), requestId });
        throw failure;
      }
    });
    // An empty answer without a result code takes the same path as an answer in which the person
    // is missing, so both give the same event and the same reported error.
    const { userid, phoneNumber } = participantInfos;
    // The service doesn't answer where nobody is named.
    if (!userid && !phoneNumber) answered({}, {});
    else this.manager.library.zukProtocol.getTelephonicAvailabilityForParticipant(userid, phoneNumber, answered);
  }

  /** Asks the web services whether several people can be called and written to. One event answers for all. */
  @operation({ names: ['participantsInfosArray', 'requestId'], called: true })
  getParticipantsPresence(participantsInfosArray: ParticipantInfo[] | undefined, requestId?: string): void {
    const { manager } = this;
    if (!participantsInfosArray) {
      // The lines below rely on `refuse` not returning. It is called through `this.manager`
      // because TypeScript narrows after such a call only if the called name has an explicit type,
      // which the destructured `manager` lacks.
      this.manager.refuse(CBADParameterError.getNewInstance(), 'participantsInfosArray parameter is undefined ! ');
    }
    // Makes the entry for one person. Failures are caught here, for each person, so that a broken
    // entry such as null costs its own place only and the others keep their presences.
    const told = (participantRequested: ParticipantInfo, presences: KeyedRecord<Presence>): PresenceTold => {
      try {
        const presencesInfo = presencesOf(participantRequested, presences);
        if (presencesInfo) return { participantRequested, presencesInfo };
        return { participantRequested, error: { resultCode: NONE_FOUND, comment: NONE_FOUND_TEXT } };
      } catch (failure) {
        const error = internalError('ZukCallBackForGetRichPresenceForParticipants', failure);
        return { participantsRequested: participantsInfosArray, error, requestId };
      }
    };
    const request = { service: SERVICE, operation: ACTION, comment: 'ZUK WebService error ! ' };
    const answered = manager.answered(request, (presences: KeyedRecord<Presence>) => {
      // Goes through the unfiltered array, so that entries and questions have the same positions:
      // for [a, null, b] the service is asked for two people, but the event carries three entries,
      // the second with an internal error.
      const participantsInfo = participantsInfosArray.map((info) => told(info, presences));
      manager.announce('onParticipantMgr_participantsPresence', [{ participantsInfo, requestId }]);
    });
    manager.library.zukProtocol.getTelephonicAvailabilityForParticipants(
      participantsInfosArray.filter((info) => info),
      (presences, error) => answered(error.resultCode ? (error as ServiceError) : undefined, presences),
    );
  }

  /**
   * Gives the presence that the session server keeps for a party: at once where it is known already. The callback gets it, else
   * the host does by event. A request that is refused gives false.
   */
  @operation({
    names: ['participantInfos', 'requestId', 'callbackWithCollaborationPresence'],
    makesRequestId: true,
    answer: false,
  })
  getCollaborationPresence(
    participantInfos: CParticipant | ParticipantInfo | undefined,
    requestId = '',
    callback?: PresenceCallback,
  ): void {
    const { manager } = this;
    // A missing argument becomes an empty object and so ends in the refusal for missing
    // identifiers further down.
    const participantInfo: ParticipantInfo = participantInfos ?? {};
    // A search result is looked for by its login, its mobile, and its lists of numbers and addresses.
    if (participantInfo.type === 'NOT_PARTICIPANT') {
      delete participantInfo.userid;
      delete participantInfo.phoneNumber;
    }
    if (!requestId.startsWith(MEMBER_ADDED)) manager.needSessionServer();
    // A presence that the host sends along says nothing about whom it means. Left in, it would
    // keep {login: 'cy', presence: 'busy'} from being recognised as the pending request for
    // {login: 'cy'}. A real participant keeps his, since it may be the answer.
    if (!(participantInfo instanceof CParticipant)) delete participantInfo.presence;
    if (!IDENTIFIERS.some((name) => participantInfo[name])) {
      const comment = 'getCollaborationPresence called with a participant without known attributes';
      manager.refuse('MISSING_IDENTIFIER_PARAMETER', comment);
    }
    // `joined` collects the callbacks of equal requests that come while this one is pending, by
    // their requestId.
    const request: PresenceRequest = {
      requestId,
      apiName: 'getCollaborationPresence',
      apiParams: { participantInfo },
      addInfos: { callback, joined: new Map() },
    };
    const known = manager.getParticipantUserFromWall(participantInfo);
    const participant = known && manager.completingParticipantFromWall(known, participantInfo);
    const presence = participant?.decodeSimplePresence() || participant?.presence;
    // A favourite is answered even if no presence is known for him, since his is told without
    // asking. For others an empty presence means that the server has to be asked.
    if (participant && (participant.isFavourite || presence)) {
      answerPresence(manager, request, { participant: manager.serializeParticipant(participant), presence });
      return;
    }
    // Only the name and the parameters are compared. The requestId and the callback may differ,
    // which is what lets a second caller join.
    const pending = manager.pendingApiRequests.findEqual(request.apiName, request.apiParams);
    if (pending) {
      if (!callback) {
        // Called through `this.manager` for the same reason as above: after it, `callback` counts
        // as defined.
        this.manager.refuse('COLLABORATION_PRESENCE_IN_PROGRESS', 'getCollaborationPresence already in progress');
      }
      pending.addInfos.joined.set(requestId, callback);
      return;
    }
    // Filed before anything is asked, so that the request can be found from the first moment on,
    // by an equal request as well as by an answer.
    manager.pendingApiRequests.file(request);
    const { userid, phoneNumber } = participant ?? {};
    if (userid) {
      request.addInfos.participant = { userid, phoneNumber };
      manager.askForPresence(userid);
    } else {
      // Without a userid the server can't be asked yet, so the user is completed first. The
      // requestId at the end of the request name ties that search to the request filed above.
      manager.completingParticipantWithKVuser(participantInfo, PRESENCEWITHCOMPLETEUSER_REQUESTNAME + requestId);
    }
  }
}

const SERVICE = 'ZukPresence';
const ACTION = 'getRichPresence';
const ONE_ANSWERED = 'ZukCallBackForGetRichPresenceForParticipant';
const NONE_FOUND = 'NO_PRESENCE_FOUND';
const NONE_FOUND_TEXT = 'No Presence found for the given informations. (userid or phoneNumber)';

/** The communication manager asks for whoever joins a conversation, and may do so during a break. */
const MEMBER_ADDED = 'QOR_ComMgr_onMemberAdd_';

/**
 * One filled field is enough, and null or an empty string doesn't count. `satisfies` turns a name
 * that `ParticipantInfo` lacks into a compile error.
 */
const IDENTIFIERS = [
  'userid',
  'phoneNumber',
  'login',
  'companyMobile',
  'phoneNumberList',
  'mobileNumberList',
  'emailList',
  'imAddressList',
] as const satisfies (keyof ParticipantInfo)[];

function presencesOf(
  { userid, phoneNumber }: ParticipantInfo,
  presences: KeyedRecord<Presence>,
): Presences | undefined {
  // The userid goes before the phone number: for somebody named by both, the number counts only if
  // the answer has no entry for the userid. Undefined means that neither was found, and the
  // callers turn it into NO_PRESENCE_FOUND.
  const found = presences[userid ?? ''] ?? presences[phoneNumber ?? ''];
  return found && { presence: { telephony: found.telPres, im: found.imPres } };
}

function internalError(handler: string, failure: unknown): PresenceError {
  const comment = `CParticipantManager::${handler}() : ${messageOf(failure)}`;
  return { resultCode: 'INTERNAL_MIDDLEWARE_ERROR', comment };
}
