/*
 * Answers questions about numbers, addresses and parties by handing them to the functions of the
 * identity module, together with what the manager knows: the local dialing rule, the logged-in
 * party and the participants by number. The only state kept here is the set of company domains. It
 * is loaded at the first SIP address that needs it or by initKvDomainList, and emptied when the
 * user is forgotten.
 */
import { logger } from '../../../infrastructure/logging';
import { operation } from '../../../infrastructure/operation';
import * as identity from '../../identity';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import { CParticipant, type ParticipantInfo } from '../participant';

/** Telling who somebody is by his numbers and addresses alone: the tests of `../../identity.ts`, with what they need to know. */
export class Identities extends ManagerPart<CParticipantManager> {
  /** The company's own domains. */
  #domains = new Set<string>();

  override forgetUser(): void {
    // The next SIP address finds the set empty and loads the domains anew, so those of the former
    // user's servers don't count for the next one.
    this.#domains.clear();
  }

  @operation({ names: ['text'], answer: false })
  isPhoneNumber(text: string | undefined): boolean {
    return identity.isPhoneNumber(text);
  }

  /** Whether the number is one inside the company. */
  @operation({ names: ['number'], answer: false })
  isKVPhoneNumber(number: string | undefined): boolean {
    // The dialing rule is read at each call, so a changed one counts at once.
    return identity.isKVPhoneNumber(number, this.manager.localParticipant.dialingRule);
  }

  @operation('number')
  getKVPhoneNumberWithoutWhitespaces(number: string): string {
    return identity.getKVPhoneNumberWithoutWhitespaces(number, this.manager.localParticipant.dialingRule);
  }

  @operation({ names: ['participant'], answer: false })
  isAnonymousParticipant(participant: ParticipantInfo | undefined): boolean {
    return identity.isAnonymousParticipant(participant);
  }

  @operation({ names: ['participant'], answer: false })
  isLoggedUser(participant: ParticipantInfo | undefined): boolean {
    return identity.isSameParty(participant, this.manager.localParticipant.participant);
  }

  @operation('participant')
  getNickname(participant: ParticipantInfo): string | undefined {
    return identity.getNickname(participant);
  }

  @operation({ names: ['participantInfo'], called: true })
  updatePhoneNumberWithUseridNumberIfNoPhone(participantInfo: ParticipantInfo): ParticipantInfo {
    const { participantsInfoByPhoneNumber } = this.manager;
    return identity.updatePhoneNumberWithUseridNumberIfNoPhone(participantInfo, participantsInfoByPhoneNumber);
  }

  /** The company's number in a SIP address; any other address comes back as it is. */
  @operation('sipUri', 'requestId')
  getPhoneNumberFromSipUri(sipUri: string, _requestId?: string): string {
    const { systemManager, localSipManager } = this.manager.root;
    // A bridge number keeps its full address, even where its domain is the company's own.
    if (systemManager.isNumberToCallIsABridgeNumber(sipUri)) return sipUri;
    // This has to come before the user's own domain is added: the set would no longer be empty
    // then, and the servers' domains would not be loaded.
    if (!this.#domains.size) this.initKvDomainList();
    // Not every kind of SIP manager has a sipConfig, and the user in it may be absent.
    const domain = 'sipConfig' in localSipManager && localSipManager.sipConfig?.sipUser?.user_domain;
    // Added at each call, since initKvDomainList replaces the whole set; a domain that is there
    // already changes nothing.
    if (domain) this.#domains.add(domain);
    return identity.getPhoneNumberFromSipUri(sipUri, this.#domains);
  }

  /** Learns the company's domains from its servers, at each connection. */
  @operation()
  initKvDomainList(): void {
    const { connectManager } = this.manager.root;
    // Without any answer both names are undefined, and the domains have to come from the URLs.
    const { main, standBy } = this.manager.library.zukProtocol.getPyxInfo() ?? {};
    const sides = ['private', 'public'];
    const webServices = sides.map((type) => connectManager.getZukUrl(type));
    const sessionServers = sides.map((type) => connectManager.getQadUrl(type));
    // A new set instead of additions: domains of an earlier connection don't linger.
    this.#domains = identity.kvDomains([main, standBy], [...webServices, ...sessionServers]);
    logger.debug(this.logCategory, `KV domains = ${JSON.stringify([...this.#domains])}`);
  }

  /** A record for somebody who isn't kept here. */
  @operation('id', 'participantInfo')
  newParticipant(id: string, participantInfo?: ParticipantInfo): CParticipant {
    const participant = new CParticipant(id);
    // Without a description the record has only what the constructor makes of the id, and its IM
    // capabilities are not updated.
    if (participantInfo) {
      participant.setParticipant(participantInfo);
      this.manager.updateIMCapabilities(participant);
    }
    return participant;
  }
}
