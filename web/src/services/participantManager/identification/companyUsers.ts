import { logger } from '../../../infrastructure/logging';
import { fill } from '../../../infrastructure/model/fill';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import type { ContactProfile } from '../../../infrastructure/ZUK/ZUKContactProfile';
import { loginText } from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import {
  answerPresence,
  type CompletionRequest,
  type FavouriteRequest,
  PRESENCEWITHCOMPLETEUSER_REQUESTNAME,
} from '../awaitedAnswers';
import { CParticipant, type ParticipantInfo } from '../participant';
import { applyProfile, isCompanyUser, nextProbe, type Probe } from './contactProfiles';

/** Whatever waits for the directory's word on somebody. */
type Search = FavouriteRequest<'createFavourite'> | CompletionRequest;

/** Milliseconds, for all questions to the directory. */
const LONGEST_SEARCH = 5000;

/** Finding out whether somebody from elsewhere is with the company. */
export class CompanyUsers extends ManagerPart<CParticipantManager> {
  /**
   * Looks for the colleague who is described, among those who are known and then in the directory. An event tells the end. A
   * presence query, which has looked among those who are known, joins a search that is under way.
   */
  @operation({ names: ['participantInfo', 'requestId'], called: true, makesRequestId: 'completingUser' })
  completingParticipantWithKVuser(participantInfo: ParticipantInfo | undefined, requestId = ''): void {
    const { manager } = this;
    const isForPresence = requestId.startsWith(PRESENCEWITHCOMPLETEUSER_REQUESTNAME);
    if (!isForPresence) {
      manager.logCall();
      manager.needSessionServer();
    }
    if (!participantInfo) {
      this.manager.refuse('MISSING_PARTICIPANT_PARAMETER', 'completingParticipantWithKVuser called without user');
    }
    // Only the servers tell of presences.
    if (!(participantInfo instanceof CParticipant)) participantInfo.presence = undefined;
    const apiName = 'completingParticipantWithKVuser';
    const apiParams = { participantInfo };
    const pending = manager.pendingApiRequests.findEqual(apiName, apiParams);
    if (pending) {
      if (!isForPresence) manager.refuse('COMPLETING_USER_IN_PROGRESS', `${apiName} already in progress`);
      pending.addInfos.joined.push(requestId);
      return;
    }
    const request: CompletionRequest = { requestId, apiName, apiParams, addInfos: { joined: [] } };
    manager.pendingApiRequests.file(request, LONGEST_SEARCH);
    const known = isForPresence ? undefined : this.getParticipantUserFromWall(participantInfo);
    if (known) this.#end(request, this.completingParticipantFromWall(known, participantInfo));
    else {
      this.searchDirectory(request, (profile) => {
        this.#end(request, profile && this.#colleagueOf(participantInfo, profile));
      });
    }
  }

  /** The known colleague who has one of the described party's numbers or addresses. */
  @operation('participantInfo', 'requestId')
  getParticipantUserFromWall(participantInfo: ParticipantInfo, _requestId?: string): CParticipant | undefined {
    const { userid, phoneNumber, login, companyMobile } = participantInfo;
    const { phoneNumberList, mobileNumberList, emailList, imAddressList } = participantInfo;
    const numbers = [phoneNumberList, mobileNumberList].flatMap((list) => list ?? []).map((entry) => entry?.number);
    const addresses = [emailList, imAddressList].flatMap((list) => list ?? []).map((entry) => entry?.email);
    for (const text of new Set([userid, phoneNumber, loginText(login), companyMobile, ...numbers, ...addresses])) {
      const known = text ? this.manager.getInfoParticipant(text) : undefined;
      if (known?.type === 'USER') return known;
    }
    return undefined;
  }

  /** Adds to a known colleague's record what only the description says. It is kept in memory. */
  completingParticipantFromWall(colleague: CParticipant, participantInfo: ParticipantInfo): CParticipant {
    if (colleague.isLoggedUser()) return colleague;
    const changed = fill(colleague, participantInfo, {
      missing: ['imgSrc', 'lastName', 'firstName', 'companyName', 'jobTitle', 'companyMobile'],
    });
    if (changed.includes('companyMobile')) this.manager.findableByMobile(colleague);
    return colleague;
  }

  /** Brings a colleague's record up to date with the directory. */
  @operation('participant', 'requestId')
  completingKorvaneParticipantFromZukContactProfile(participant: CParticipant, _requestId?: string): void {
    const { manager } = this;
    const { type, userid } = participant;
    if (type !== 'USER' || !userid) return;
    const answered = (profile?: ContactProfile) => {
      if (!isCompanyUser(profile)) return;
      const changed = fill(
        participant,
        { ...profile, imgSrc: profile.photoUrl },
        { filled: ['imgSrc', 'lastName', 'firstName'], given: ['companyMobile'] },
      );
      if (!changed.length) return;
      if (participant.isFavourite) manager.storeFavourite(participant);
      else {
        manager.storeLocalInformation(participant);
        manager.sendEventOfUpdatedParticipant(participant);
      }
      if (changed.includes('companyMobile')) manager.findableByMobile(participant);
    };
    manager.library.zukProtocol.asyncRetrieveContactProfile(userid, 'EMAIL', continued(this, answered));
  }

  /**
   * Asks the directory one question after the other, as long as the request is pending. The step gets the profile of the
   * colleague whom it finds, else the reason why some question had no answer.
   */
  searchDirectory(
    request: Search,
    found: (profile?: ContactProfile, failure?: ServiceError) => void,
    after?: Probe,
    failure?: ServiceError,
  ): void {
    const { pendingApiRequests, library } = this.manager;
    const { requestId } = request;
    const probe = this.nextProbeFor(request, after);
    if (!probe) {
      found(undefined, failure);
      return;
    }
    const answered = (profile?: ContactProfile, error?: ServiceError) => {
      if (pendingApiRequests.get(requestId) !== request) {
        logger.error(this.logCategory, `${request.apiName} ${requestId} has ended before the directory's answer`);
      } else if (isCompanyUser(profile)) found(profile);
      else this.searchDirectory(request, found, probe, profile ? failure : error);
    };
    library.zukProtocol.asyncRetrieveContactProfile(probe.value, probe.profileType, continued(this, answered));
  }

  nextProbeFor({ apiName, apiParams }: Search, after?: Probe): Probe | undefined {
    const isInternal = (number: string) => this.manager.isKVPhoneNumber(number);
    return nextProbe(apiParams.participantInfo, { isInternal, isForFavourite: apiName === 'createFavourite' }, after);
  }

  #colleagueOf(participantInfo: ParticipantInfo, profile: ContactProfile): CParticipant {
    const { manager } = this;
    const colleague = new CParticipant();
    colleague.setParticipant({ ...participantInfo, isFavourite: false });
    applyProfile(colleague, profile, 'described');
    manager.updateIMCapabilities(colleague);
    return manager.storeLocalInformation(colleague);
  }

  /** Tells the host, after the presence queries that have waited to learn who it is. */
  #end({ requestId, addInfos }: CompletionRequest, colleague?: CParticipant): void {
    const { manager } = this;
    manager.pendingApiRequests.complete(requestId);
    this.#endQueries([requestId, ...addInfos.joined], colleague);
    const participant = colleague && manager.serializeParticipant(colleague);
    const told = { requestId, isCompleted: !!colleague, ...(participant && { participant }) };
    manager.announce('onParticipantMgr_participantCompletingWithKVuser', [told]);
  }

  #endQueries(requestIds: readonly string[], colleague: CParticipant | undefined): void {
    const { manager } = this;
    for (const requestId of requestIds) {
      if (!requestId.startsWith(PRESENCEWITHCOMPLETEUSER_REQUESTNAME)) continue;
      const query = manager.pendingApiRequests.get(requestId.slice(PRESENCEWITHCOMPLETEUSER_REQUESTNAME.length));
      if (query?.apiName !== 'getCollaborationPresence') continue;
      if (colleague?.userid && !colleague.isFavourite) {
        // The session server is asked once, and answers this query alone.
        const { userid, phoneNumber } = colleague;
        query.addInfos.participant = { userid, phoneNumber };
        manager.askForPresence(userid);
        return;
      }
      manager.pendingApiRequests.complete(query.requestId);
      // A favourite's presence is known.
      const answer = colleague?.isFavourite
        ? { participant: manager.serializeParticipant(colleague), presence: colleague.decodeSimplePresence() }
        : { participant: query.apiParams.participantInfo, presence: 'notdefined' };
      answerPresence(manager, query, answer);
    }
  }
}
