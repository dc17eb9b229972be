/*
 * Reduces a profile edit to what is new and sends that to the server. An update is first compared
 * with the known profile and the user's last choices, then its phone numbers are converted, and
 * #send passes the rest through goOut to the local participant; the answer ends in the manager's
 * profileUpdated. Several updates can be under way at once, and they share #changes and #choices.
 * An update must therefore register with begin() before it waits for anything, so that the order
 * of the calls counts and not that of the answers.
 */
import { Changes, type GoOut, OVERTAKEN } from '../../../infrastructure/changes';
import { logger } from '../../../infrastructure/logging';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { CBADParameterError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import { askCanonical } from '../../numbers';
import type { CParticipantManager } from '..';
import { LastChoices } from './lastChoices';
import type { CLocalParticipant, ManagerAssistantRole } from './localParticipant';

type Profile = Record<string, string>;

/** Where the attributes that can be compared stand in the signed-in user. */
const OWN: Readonly<Record<string, (user: CLocalParticipant) => string | undefined>> = {
  colleague_number: (user) => user.colleague_number,
  fax_number: (user) => user.fax_number,
  home_number: (user) => user.home_number,
  private_mobile_number: (user) => user.private_mobile_number,
  // Company mobile and nickname stand in the participant record, which may be missing; #isKnown
  // then treats them as empty.
  companyMobile: (user) => user.participant?.companyMobile,
  gui_language: (user) => user.language,
  nickname: (user) => user.participant?.nickname,
  clir_mode: (user) => user.clirMode,
};

/** The language of the voice menus, which the profile doesn't tell. */
const VOICE_MENU = 'tui_language';

/**
 * These are compared in their canonical form, after a conversion. The other attributes are
 * compared as they are given.
 */
const NUMBERS = ['colleague_number', 'fax_number', 'home_number', 'private_mobile_number', 'companyMobile'];

/** A number as he gives it, and what he has chosen before it. */
interface ChosenNumber {
  readonly name: string;
  readonly number: string;
  /**
   * Kept from the time of the call, because the comparison waits for the conversion and later
   * updates may have chosen something else by then.
   */
  readonly before: string | undefined;
}

/** Changing the signed-in user's profile, and telling of him what others have changed. */
export class OwnProfile extends ManagerPart<CParticipantManager> {
  readonly #changes = new Changes();
  readonly #choices = new LastChoices();

  override forgetUser(): void {
    // What one user has chosen must not decide what is sent for the next.
    this.#changes.clear();
    this.#choices.clear();
  }

  /** Sends what differs from the profile that is known. The server keeps numbers in their canonical form. */
  @operation({ names: ['profileForLocalParticipant', 'requestId'], called: true })
  updateProfileForLocalParticipant(profileForLocalParticipant: Readonly<Profile>, requestId?: string): void {
    // A null or undefined value from the host becomes an empty text, which stands for a removal.
    const given = Object.entries(profileForLocalParticipant).map(([name, value]) => [name, value ?? '']);
    const changes: Profile = Object.fromEntries(given);
    const goOut = this.#changes.begin();
    const numbers: ChosenNumber[] = [];
    for (const [name, value] of Object.entries(changes)) {
      // Records the new choice and gives the one before it, so it has to run for each attribute,
      // including those that are dropped below.
      const before = this.#choices.choose(name, value);
      if (!Object.hasOwn(OWN, name) && name !== VOICE_MENU) {
        logger.warn(this.logCategory, `The profile's attribute ${name} can't be changed : the server may ignore it`);
      }
      // The order of these cases matters: a filled number can't be compared before its conversion,
      // and emptying a company mobile that is known to be empty already is dropped instead of
      // refused.
      if (value && NUMBERS.includes(name)) numbers.push({ name, number: value, before });
      else if (this.#isKnown(name, value, before)) delete changes[name];
      else if (!value && name === 'companyMobile') this.#refuse(NO_REMOVAL);
    }
    // Without numbers the update goes out within this call; otherwise the last conversion's answer
    // sends it.
    if (numbers.length) this.#convert(changes, numbers, goOut, requestId);
    else this.#send(changes, goOut, requestId);
  }

  @operation('newManagerAssistantRole')
  updateManagerAssistantRoleForLocalParticipant(newManagerAssistantRole: ManagerAssistantRole): void {
    const { localParticipant } = this.manager;
    if (newManagerAssistantRole === localParticipant.managerAssistantRole) return;
    localParticipant.managerAssistantRole = newManagerAssistantRole;
    localParticipant.announce();
  }

  /** For a manager that has changed something which the host shows of the signed-in user. */
  @operation('requestId')
  forceSendEventLocalParticipantChange(requestId?: string): void {
    this.manager.localParticipant.announce(requestId);
  }

  /** A number that has no canonical form cancels the whole update. */
  #convert(changes: Profile, numbers: readonly ChosenNumber[], goOut: GoOut, requestId: string | undefined): void {
    // Holds an entry for each answered number, with undefined for a failed one, so that its size
    // tells how many answers have come.
    const converted = new Map<string, string | undefined>();
    for (const { name: profileAttributeName, number: profileAttributeValue } of numbers) {
      askCanonical(this.manager, profileAttributeValue, false, (number, error) => {
        converted.set(profileAttributeName, number || undefined);
        if (!number) {
          const makeCanonicalError = { profileAttributeName, profileAttributeValue };
          const report = { makeCanonicalError, resultCode: error?.resultCode ?? 'error', comment: error?.comment };
          const comment = `Error processing makeCanonical : ${profileAttributeName} = ${profileAttributeValue}`;
          this.manager.report(Object.assign(CBADParameterError.getNewInstance(), report), { comment });
        }
        // The answers may come in any order, and whichever is last does the rest for all numbers.
        if (converted.size < numbers.length) return;
        for (const { name, number: given, before } of numbers) {
          const canonical = converted.get(name);
          // After '0891' the choice reads '+0891', so that giving either form again is recognised
          // as the same number.
          if (canonical) this.#choices.replace(name, given, canonical);
          // What he had chosen before may be the same number, not yet converted.
          const isKnown = !canonical || this.#isKnown(name, canonical, before === given ? canonical : before);
          // A failed number is taken out as well, so that what remains in the changes is new and
          // can be sent.
          if (isKnown) delete changes[name];
          else changes[name] = canonical;
        }
        // Cancels only if something else would have been sent. With '0891' and a bad fax number
        // the update is canceled here; with the bad number alone #send reports that nothing is
        // new.
        const isFailed = [...converted.values()].includes(undefined);
        if (isFailed && Object.keys(changes).length) {
          this.#refuse('Error occured during makecanonical, update canceled');
        }
        this.#send(changes, goOut, requestId);
      });
    }
  }

  #send(changes: Profile, goOut: GoOut, requestId: string | undefined): void {
    if (!Object.keys(changes).length) this.#refuse('Error no new attribute to change');
    const { manager } = this;
    const answered = continued(this, (error?: ServiceError) => {
      // A value that failed must not pass for the last choice. Otherwise choosing 'Al' again after
      // its refusal would look known, and nothing would be sent.
      if (error) for (const [name, value] of Object.entries(changes)) this.#choices.replace(name, value);
      manager.profileUpdated(error, requestId);
    });
    // Leaves out what a later update has already sent. If nothing is left, the request ends with
    // OVERTAKEN and doesn't reach the server.
    const left = goOut(changes) as Profile | undefined;
    if (left) manager.localParticipant.updateProfileLocalParticipant(left, answered, { requestId });
    else answered(OVERTAKEN);
  }

  /** Whether the server has this value already, and he has chosen nothing else meanwhile. */
  #isKnown(name: string, value: string, before: string | undefined): boolean {
    // Attributes without an entry, such as the voice menus' language, are never known and so are
    // sent each time.
    const own = Object.hasOwn(OWN, name) ? OWN[name] : undefined;
    // A missing value equals an empty one. The last choice has to agree too: if the profile has no
    // home number but '01' is still under way, choosing '' is news and must be sent.
    return !!own && (own(this.manager.localParticipant) || '') === value && value === before;
  }

  #refuse(comment: string): never {
    return this.manager.refuse(CBADParameterError.getNewInstance(), comment);
  }
}

const NO_REMOVAL =
  'Error trying to reset the companyMobile phone number. It is forbidden by server to remove the existing companyMobile. It can only be changed.';
