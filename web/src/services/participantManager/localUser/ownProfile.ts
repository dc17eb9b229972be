import { logger } from '../../../infrastructure/logging';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import { CBADParameterError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import { askCanonical } from '../../numbers';
import type { CParticipantManager } from '..';
import type { CLocalParticipant, ManagerAssistantRole } from './localParticipant';

type Profile = Record<string, string>;

/** Where the attributes that can be compared stand in the signed-in user. */
const OWN: Readonly<Record<string, (user: CLocalParticipant) => string | undefined>> = {
  colleague_number: (user) => user.colleague_number,
  fax_number: (user) => user.fax_number,
  home_number: (user) => user.home_number,
  private_mobile_number: (user) => user.private_mobile_number,
  companyMobile: (user) => user.participant?.companyMobile,
  gui_language: (user) => user.language,
  nickname: (user) => user.participant?.nickname,
  clir_mode: (user) => user.clirMode,
};

/** The language of the voice menus, which the profile doesn't tell. */
const VOICE_MENU = 'tui_language';

const NUMBERS = ['colleague_number', 'fax_number', 'home_number', 'private_mobile_number', 'companyMobile'];

/** Changing the signed-in user's profile, and telling of him what others have changed. */
export class OwnProfile extends ManagerPart<CParticipantManager> {
  /** Sends what differs from the profile that is known. The server keeps numbers in their canonical form. */
  @operation({ names: ['profileForLocalParticipant', 'requestId'], called: true })
  updateProfileForLocalParticipant(profileForLocalParticipant: Readonly<Profile>, requestId?: string): void {
    const changes = { ...profileForLocalParticipant };
    const numbers: [name: string, number: string][] = [];
    for (const [name, value] of Object.entries(changes)) {
      if (!Object.hasOwn(OWN, name) && name !== VOICE_MENU) {
        logger.warn(this.logCategory, `The profile's attribute ${name} can't be changed : the server may ignore it`);
      }
      if (value && NUMBERS.includes(name)) numbers.push([name, value]);
      else if (this.#isKnown(name, value)) delete changes[name];
      else if (!value && name === 'companyMobile') this.#refuse(NO_REMOVAL);
    }
    if (numbers.length) this.#convert(changes, numbers, requestId);
    else this.#send(changes, requestId);
  }

  @operation('newManagerAssistantRole')
  updateManagerAssistantRoleForLocalParticipant(newManagerAssistantRole: ManagerAssistantRole): void {
    const { localParticipant } = this.manager;
    if (newManagerAssistantRole === localParticipant.managerAssistantRole) return;
    localParticipant.managerAssistantRole = newManagerAssistantRole;
    localParticipant.announce();
  }

  /** For whoever has changed something that the signed-in user shows. */
  @operation('requestId')
  forceSendEventLocalParticipantChange(requestId?: string): void {
    this.manager.localParticipant.announce(requestId);
  }

  /** A number that has no canonical form cancels the whole update. */
  #convert(changes: Profile, numbers: readonly [name: string, number: string][], requestId: string | undefined): void {
    const converted = new Map<string, string | undefined>();
    for (const [profileAttributeName, profileAttributeValue] of numbers) {
      askCanonical(this.manager, profileAttributeValue, false, (number, error) => {
        converted.set(profileAttributeName, number || undefined);
        if (!number) {
          const makeCanonicalError = { profileAttributeName, profileAttributeValue };
          const report = { makeCanonicalError, resultCode: error?.resultCode ?? 'error', comment: error?.comment };
          const comment = `Error processing makeCanonical : ${profileAttributeName} = ${profileAttributeValue}`;
          this.manager.report(Object.assign(CBADParameterError.getNewInstance(), report), { comment });
        }
        if (converted.size < numbers.length) return;
        for (const [name, canonical] of converted) {
          if (canonical && !this.#isKnown(name, canonical)) changes[name] = canonical;
          else delete changes[name];
        }
        const isFailed = [...converted.values()].includes(undefined);
        if (isFailed && Object.keys(changes).length) {
          this.#refuse('Error occured during makecanonical, update canceled');
        }
        this.#send(changes, requestId);
      });
    }
  }

  #send(changes: Profile, requestId: string | undefined): void {
    if (!Object.keys(changes).length) this.#refuse('Error no new attribute to change');
    const { manager } = this;
    const answered = continued(this, (error?: ServiceError) => manager.profileUpdated(error, requestId));
    manager.localParticipant.updateProfileLocalParticipant(changes, answered, { requestId });
  }

  #isKnown(name: string, value: string): boolean {
    const own = Object.hasOwn(OWN, name) ? OWN[name] : undefined;
    return !!own && (own(this.manager.localParticipant) || '') === (value || '');
  }

  #refuse(comment: string): never {
    return this.manager.refuse(CBADParameterError.getNewInstance(), comment);
  }
}

const NO_REMOVAL =
  'Error trying to reset the companyMobile phone number. It is forbidden by server to remove the existing companyMobile. It can only be changed.';
