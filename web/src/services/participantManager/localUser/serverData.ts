/*
 * Keeps the signed-in user's record in step with the web services and with a row in the local
 * store. Answers from the services are written into localParticipant and then announced or stored;
 * if the dialing rule can't be had, the stored row stands in for it. Access to the store takes its
 * table from #place, and reading goes through #read, which does nothing without a login. After a
 * profile update the profile is read anew, so the record shows what the server holds and not what
 * was sent.
 */
import { logger } from '../../../infrastructure/logging';
import { fill } from '../../../infrastructure/model/fill';
import { continued, operation } from '../../../infrastructure/operation';
import type { ServiceError } from '../../../infrastructure/outcome';
import type { DialingRule } from '../../../infrastructure/records/dialingRule';
import type { OnStorageError, StoredRow } from '../../../infrastructure/storage';
import { bool } from '../../../infrastructure/utils';
import { CCOMMONError, CStartUpError } from '../../errorsHandler';
import { ManagerPart } from '../../managerParts';
import type { CParticipantManager } from '..';
import { CParticipant } from '../participant';
import type { LocalParticipantJson, ParticipantRights } from './localParticipant';

/** What the store keeps of the signed-in user. */
interface StoredLocalParticipant extends Partial<LocalParticipantJson> {
  dialingRule?: Partial<DialingRule>;
  /** Only some rows have these. */
  mainDevice?: string;
  private_photo_url?: string;
  public_photo_url?: string;
}

/**
 * From the server's names to the record's fields. A name that isn't here is logged and changes
 * nothing.
 */
const RIGHTS: Readonly<Record<string, keyof ParticipantRights>> = {
  BUSINESS_COMMUNICATIONS: 'businesscommunications',
  CONFERENCING: 'conferencing',
  DESKTOP: 'desktop',
  NOMADIC: 'nomadic',
  OFF_SITE_MOBILITY: 'off_site_mobility',
  TABLET: 'tablet',
  VOICE_MAIL: 'voice_mail',
};

/**
 * Names the service in the error reports for rights as well as for the profile.
 */
const PROFILES = 'ZukUserProfile';

/** Milliseconds until the server has taken a change of the profile over. */
const PROFILE_DELAY = 2000;

/** What the web services tell of the signed-in user, and what the store keeps of it for a start without them. */
export class ServerData extends ManagerPart<CParticipantManager> {
  // The store

  /** The stored dialing rule stays until the server has told one. */
  @operation('requestId')
  storeLocalParticipant(requestId?: string): void {
    const { login, table } = this.#place();
    const text = `Failed to load Dialing Rule info in ${table} : `;
    // The row is written as a whole, so its old rule has to be read first or it would be lost. The
    // current rule is looked up when the row has come, so one told in the meantime wins.
    this.#read(login, text, requestId, ({ dialingRule }) =>
      this.#store(this.manager.localParticipant.dialingRule ?? dialingRule, requestId),
    );
  }

  /**
   * Writes the rule exactly as given, even undefined. A caller that wants to keep the stored one
   * has to read it first.
   */
  #store(dialingRule: Partial<DialingRule> | undefined, requestId: string | undefined): void {
    const { root, library, localParticipant } = this.manager;
    const { login, table } = this.#place();
    // Nothing is written in survivability mode, where the traits forbid it, or without a login.
    const isStored = !root.traits.storesNobody && !root.connectManager.isSurvivabilityMode;
    if (!isStored || !login) return;
    const json = localParticipant.serializeLocalParticipant();
    // With nothing to serialize the existing row is left as it is.
    if (!json) {
      this.manager.report(CCOMMONError.getNewInstance(undefined, 'localParticipantInfoToStore is undefined '));
      return;
    }
    // The login is the row's key; the user's id and number are stored beside it as search values,
    // both undefined while there is no participant.
    const { userid: search1, phoneNumber: search2 } = localParticipant.participant ?? {};
    const data: StoredLocalParticipant = { ...json, dialingRule };
    const failed = this.#failed(`Sql Add on ${table} failed: `, requestId);
    library.localStorage.add(table, [{ id: login, search1, search2, data }], failed);
  }

  /** Takes back what was stored: the dialing rule, and the user himself unless a server has told of him already. */
  @operation('requestId')
  restoreLocalParticipant(requestId?: string): void {
    const { login, table } = this.#place();
    this.#read(login, `Failed to load localParticipant info in ${table} : `, requestId, (data) => {
      const { localParticipant, root } = this.manager;
      // The rule is taken even if the user is known already, since this is also the fallback when
      // the server gives none.
      if (data.dialingRule) {
        localParticipant.dialingRule = data.dialingRule;
        root.systemManager.setDialingRule(data.dialingRule);
      }
      // A participant that is already there is newer than the row and must not be overwritten by
      // it.
      if (localParticipant.participant || !data.participant) return;
      this.#restore(data, data.participant);
      localParticipant.announceNews();
    });
  }

  /** The rule is needed before the servers have told it. */
  @operation('username', 'requestId')
  restoreLocalStorageDialingRule(username: string | undefined, requestId: string): void {
    // Takes the table from #place but the row's key from the caller. Without a username nothing is
    // read.
    const text = `Failed to load Dialing Rule info in ${this.#place().table} : `;
    this.#read(username, text, requestId, ({ dialingRule }) => {
      // The rule goes to the system manager but not into localParticipant, so
      // storeLocalParticipant still looks for it in the row.
      if (dialingRule) this.manager.root.systemManager.setDialingRule(dialingRule);
    });
  }

  @operation('username')
  purgeLocalParticipant(username: string | undefined): void {
    // The name is the row's key, so without it there is nothing to remove.
    if (!username) {
      logger.error(this.logCategory, 'No Purge of local participant storage without username');
      return;
    }
    const { table } = this.#place();
    this.manager.library.localStorage.remove(table, [username], (failure, error) => {
      const text = `Failed to purge Local Participant in ${table} : ${JSON.stringify(error ?? failure)}`;
      logger.warn(this.logCategory, text);
    });
  }

  #restore(data: StoredLocalParticipant, stored: LocalParticipantJson['participant']): void {
    const { localParticipant } = this.manager;
    // The record is completed before it is attached, so nobody finds a half-filled participant in
    // localParticipant.
    const participant = new CParticipant(stored.userid);
    participant.setParticipant(stored);
    this.manager.updateIMCapabilities(participant);
    localParticipant.participant = participant;
    // The dialing rule is left to the caller. Language, clirMode and rights are not taken from the
    // row either; they come from the services.
    fill(localParticipant, data, {
      filled: [
        'mainDevice',
        'voiceMail',
        'userType',
        'timezone',
        'devices',
        'dialFrom',
        'colleague_number',
        'fax_number',
        'home_number',
        'private_mobile_number',
        'private_photo_url',
        'public_photo_url',
      ],
    });
    const { avatars } = data;
    // Replaces the contents and keeps the array, so that whoever holds it sees the new pictures. A
    // row without pictures leaves the present ones.
    if (avatars?.length) localParticipant.avatars.splice(0, Number.POSITIVE_INFINITY, ...avatars);
  }

  /** One table for each server, and a row for each login. A guest has none. */
  #place(): { login: string | undefined; table: string } {
    const { manager } = this;
    // Without a table for non-favourites this gives a falsy login, which the callers test before
    // they touch the store.
    const login = manager.getStorageTableNameOfNonFavourites() && manager.root.connectManager.getStoredLogin();
    return { login, table: manager.getStorageTableNameOfLocalParticipant() };
  }

  /** Gives an empty record where nothing is stored. */
  #read(
    login: string | undefined,
    text: string,
    requestId: string | undefined,
    take: (data: StoredLocalParticipant) => void,
  ): void {
    // Neither take nor the error handler is called in this case, so a caller can't count on an
    // answer.
    if (!login) return;
    const { localStorage, user } = this.manager.library;
    const onRow = continued(this, (row: StoredRow | undefined) => take((row?.data ?? {}) as StoredLocalParticipant));
    // The row comes later, when somebody else may have signed in, hence whileCurrent around the
    // callback.
    localStorage.getItem(this.#place().table, login, user.whileCurrent(onRow), this.#failed(text, requestId));
  }

  #failed(text: string, requestId: string | undefined): OnStorageError {
    return (failure, error) => {
      const comment = text + JSON.stringify(error ?? failure);
      this.manager.report(CCOMMONError.getNewInstance(undefined, comment), { requestId });
    };
  }

  // The web services

  @operation({ names: ['requestId'], called: 'library.zukProtocol.getDialingRule' })
  askDialingRule(requestId: string): void {
    const answered = continued(this, (rule?: DialingRule, error?: ServiceError) => {
      // Stays false after a service error and also when #takeDialingRule throws, so that finally
      // restores the stored rule in both cases. An exception still goes on to the caller
      // afterwards.
      let isTaken = false;
      try {
        if (error) {
          const comment = `ZUKNumbering error : ${JSON.stringify(error)}`;
          const request = { service: 'ZukNumbering', operation: 'getDialingRule', isRepeated: true };
          this.manager.reportService(error, { ...request, comment });
        } else {
          this.#takeDialingRule(rule, requestId);
          isTaken = true;
        }
      } finally {
        if (!isTaken) this.restoreLocalParticipant(requestId);
      }
    });
    this.manager.library.zukProtocol.getDialingRule(answered, requestId);
  }

  #takeDialingRule(rule: DialingRule | undefined, requestId: string): void {
    const { localParticipant, library, root } = this.manager;
    const internationalPrefix = library.localUser.phones.rules.dialPrefix.intl;
    // A configured prefix is of no use without a rule to put it in. Throwing leads to the stored
    // rule, by way of askDialingRule's finally.
    if (!rule && internationalPrefix) throw new Error('The server has given no dialing rule');
    // The configured prefix replaces the server's: with '00' configured, internationalPrefix is
    // '00' whatever the rule said. Without one the server's rule stays unchanged.
    localParticipant.dialingRule = rule && { ...rule, ...(internationalPrefix && { internationalPrefix }) };
    if (localParticipant.dialingRule) root.systemManager.setDialingRule(localParticipant.dialingRule);
    // Stores without reading the row first, because the server has now told its rule.
    this.#store(localParticipant.dialingRule, requestId);
  }

  /** Asks anew what the user may do, where the server keeps his rights. */
  @operation()
  getRights(): void {
    const { zukProtocol } = this.manager.library;
    // Where the server keeps no rights, the record's rights stay as they are and nothing is
    // reported.
    if (!zukProtocol.isAvailableFeatureRightProfile()) return;
    const answered = continued(this, (rights?: Readonly<Record<string, string>>, error?: ServiceError) => {
      const { localParticipant } = this.manager;
      if (error) {
        const comment = `ZUKUserProfile error : ${JSON.stringify(error)}`;
        this.manager.reportService(error, { service: PROFILES, comment });
        // A failure is told twice: as an error of the service and as one of the start.
        this.#reportRights(`: ${comment}`);
        return;
      }
      for (const [name, value] of Object.entries(rights ?? {})) {
        // The check for an own key keeps inherited names such as "constructor" from passing for a
        // right.
        const right = Object.hasOwn(RIGHTS, name) && RIGHTS[name];
        if (right) localParticipant.participantRights[right] = bool.parseBool(value);
        else logger.info(this.logCategory, `unknown right : ${name}`);
      }
      // A falsy result from announceNews counts as a failure too, reported without a reason.
      if (!localParticipant.announceNews()) this.#reportRights('');
    });
    zukProtocol.getRightsForLocalParticipant(answered);
  }

  #reportRights(reason: string): void {
    const comment = `Can't get rights of Local Participant${reason}`;
    this.manager.report(CStartUpError.getNewInstance(), { comment });
  }

  /** Asks for the numbers, names and languages that the user has set himself. */
  @operation()
  askProfile(): void {
    const request = { service: PROFILES, operation: 'getProfile', comment: 'Error from the ZUK WebService.' };
    const answered = this.manager.answeredValueFirst(request, (profile: Readonly<Record<string, string>>) => {
      const { localParticipant } = this.manager;
      const { participant } = localParticipant;
      // An attribute missing from the answer clears its field here, so removals on the server
      // show. The mode below is the exception and keeps its old value.
      localParticipant.colleague_number = profile['COLLEAGUE_NUMBER'];
      localParticipant.fax_number = profile['FAX_NUMBER'];
      localParticipant.home_number = profile['HOME_NUMBER'];
      localParticipant.private_mobile_number = profile['PRIVATE_MOBILE_NUMBER'];
      localParticipant.language = profile['GUI_LANGUAGE'];
      localParticipant.private_photo_url = profile['PRIVATE_PHOTO_URL'];
      localParticipant.public_photo_url = profile['PUBLIC_PHOTO_URL'];
      localParticipant.clirMode = profile['CLIR_MODE'] ?? localParticipant.clirMode;
      // Without a participant these two have nowhere to go and are dropped.
      if (participant) {
        participant.companyMobile = profile['PROFESSIONAL_MOBILE_NUMBER'];
        participant.nickname = profile['NICKNAME'];
      }
      localParticipant.announceNews();
    });
    this.manager.library.zukProtocol.getProfileForLocalParticipant(answered);
  }

  /** The end of a profile's update: what the server has made of it is read again. */
  profileUpdated(error: ServiceError | undefined, requestId: string | undefined): void {
    // A failed update is neither read again nor followed by a success event.
    if (error) {
      const comment = 'Error from the ZUK WebService.';
      this.manager.reportService(error, { service: PROFILES, operation: 'updateProfile', comment, requestId });
      return;
    }
    // Asking comes first, but its answer arrives later, so the host hears of the success before
    // the changed user. Without a request id the event's data is an empty object.
    const readAgain = continued(this, () => {
      this.askProfile();
      this.manager.announce('onParticipantMgr_RequestSuccess', [requestId ? { requestId } : {}]);
    });
    // Until this has run, the record still shows the old values, which is why OwnProfile also
    // compares with the user's last choices.
    setTimeout(this.manager.library.user.whileCurrent(readAgain), PROFILE_DELAY);
  }
}
