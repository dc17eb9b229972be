/*
 * Merges what a contact of the address book has into the serialized form of a participant.
 * `serializeParticipantWithNativeUser` takes the JSON of the participant and passes it through one
 * merging step after another, each of which changes it in place. The order matters: the message
 * addresses must be merged before the kept record is brought up to date from them, and the
 * treatment of shared numbers comes last because it overwrites names merged earlier. Besides the
 * JSON, the `imCapabilities` of the kept record change, so serializing somebody has a lasting
 * effect.
 */
import { keyedRecord } from '../../../infrastructure/data';
import { isSameId } from '../../../infrastructure/ids';
import { logger } from '../../../infrastructure/logging';
import { fill } from '../../../infrastructure/model/fill';
import { operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CNativeUser, IMAddrType, NativeNumber } from '../../nativeUser';
import { isSameNumber } from '../../numbers';
import type { CParticipantManager } from '..';
import type { CParticipant, NumberEntry, ParticipantJson } from '../participant';

/** What only the address book knows. */
const FURTHER = ['faxNumberList', 'postalAddressList', 'webSiteList', 'twitterAccountList'] as const;

/** Showing people with what the device's address book has of them. */
export class ContactDetails extends ManagerPart<CParticipantManager> {
  /** A party as events name it. Of colleagues the server knows best, and of everybody else the address book. */
  @operation('participant', 'nativeUser')
  serializeParticipantWithNativeUser(
    participant: CParticipant | undefined,
    nativeUser?: CNativeUser,
  ): ParticipantJson | undefined {
    if (!participant) {
      logger.error(this.logCategory, "Can't serialize participant with nativeUser info without participant");
      return undefined;
    }
    const json = participant.serializeParticipant();
    const contact = nativeUser ?? this.manager.getNativeUserOfParticipant(participant);
    // Without a contact the kept record stays untouched, too. A mere note that the address book
    // has nothing counts as no contact when it is looked up here.
    if (!contact) return json;
    // Must come before `showShared`, which leaves the names of a 'NOT_PARTICIPANT' alone.
    json.type ||= 'NOT_PARTICIPANT';
    this.#mergeNames(json, contact);
    mergeNumbers(json, participant, contact);
    this.#mergeEmails(json, participant.userid, contact);
    mergeImAddresses(json, contact);
    this.#updateKept(json, participant);
    // Empty lists are left out, so they replace nothing. The lists are the contact's own arrays,
    // not copies: changing them in the JSON would change the contact.
    for (const name of FURTHER) if (contact[name].length) Object.assign(json, { [name]: contact[name] });
    showShared(json, contact);
    return json;
  }

  #mergeNames(json: ParticipantJson, contact: CNativeUser): void {
    const { photo, lastName, firstName, displayName: nickname, companyName, jobTitle } = contact;
    const imgSrc = this.manager.getAbsoluteUrlPhoto(photo);
    // With 'missing' a colleague's values stay and only gaps are filled; with 'filled' whatever
    // the contact has replaces them. The first name 'Ann' meeting 'Anne' stays 'Ann' for a USER
    // and becomes 'Anne' for a SPEED_DIAL.
    const rule = json.type === 'USER' ? 'missing' : 'filled';
    fill(
      json,
      { imgSrc, lastName, firstName, nickname, companyName, jobTitle },
      { [rule]: ['imgSrc', 'lastName', 'firstName', 'nickname', 'companyName', 'jobTitle'] },
    );
  }

  /** An address that is the user id gets no second entry. */
  #mergeEmails(json: ParticipantJson, userid: string | undefined, { emailList }: CNativeUser): void {
    const emails = json.emailList ?? [];
    const isUserId = ({ email }: { email: string }) => isSameId(email, userid);
    for (const { type, email } of emailList) {
      const isMain = isUserId({ email });
      const main = isMain && emails.find(isUserId);
      // Only the type and the mark are taken over, so the entry keeps its spelling.
      if (main) Object.assign(main, { type, main: true });
      else if (isMain) {
        const text = `The userid ${userid} has not been found in the participantSerialized.emailList `;
        logger.warn(this.logCategory, () => text + JSON.stringify(emails));
        // Added in the spelling of the user id. A further match in the contact's list then finds
        // this entry instead of adding another.
        emails.push({ type, email: userid as string, main: true });
      } else emails.push({ type, email });
    }
    if (emails.length) json.emailList = emails;
  }

  /** Brings the record that everybody shares up to date with the addresses listed, and marks the one to write to first. */
  #updateKept(json: ParticipantJson, { userid, phoneNumber }: CParticipant): void {
    const { manager } = this;
    // The user id goes first, and the number is tried only if that finds nobody. For somebody who
    // isn't kept, the entries get no main mark.
    const kept =
      (userid && manager.getInfoParticipant(userid, 'userid')) ||
      (phoneNumber && manager.getInfoParticipant(phoneNumber, 'phoneNumber'));
    if (!kept) return;
    const entries = json.imAddressList ?? [];
    const capabilities = kept.imCapabilities;
    const usable = entries.filter(({ type }) => type !== 'NOT_USEABLE_IN_KV');
    // Built anew, so that addresses no longer listed disappear from the record.
    capabilities.imAddresses = keyedRecord();
    for (const { email, type } of entries) capabilities.imAddresses[email] = type as IMAddrType;
    capabilities.imQOR = usable.length > 0;
    // The last 'KV' address wins. If there is none, the former main address stays for now.
    capabilities.imMain = usable.filter(({ type }) => type === 'KV').at(-1)?.email ?? capabilities.imMain;
    const ownType = kept.type === 'USER' ? 'KV' : kept.type === 'FEDERATED_USER' ? 'XMPP' : undefined;
    // For these two types the user id outranks whatever was chosen above. If the list lacks it or
    // gives it another type, the record is corrected, but the JSON gets no additional entry.
    if (ownType && kept.userid) {
      capabilities.imMain = kept.userid;
      capabilities.imQOR = true;
      if (capabilities.imAddresses[kept.userid] !== ownType) {
        logger.warn(this.logCategory, `The IM address ${kept.userid} is inconsistent : ${JSON.stringify(entries)}`);
        capabilities.imAddresses[kept.userid] = ownType;
      }
    }
    // Reached without a main address only if there was no former one, no 'KV' address and no user
    // id of a fitting type. Unusable addresses are passed over, and with no usable one it stays
    // undefined.
    capabilities.imMain ??= usable[0]?.email;
    // The entries are the JSON's own objects, so the mark shows up there. Undefined instead of
    // false keeps the property out of the JSON text and removes an earlier mark.
    for (const entry of entries) entry.main = entry.email === capabilities.imMain || undefined;
  }
}

/**
 * The main number and the company mobile keep the server's spelling. The main number stands among the phones or the mobiles, as
 * the contact has it.
 */
function mergeNumbers(json: ParticipantJson, participant: CParticipant, contact: CNativeUser): void {
  const { phoneNumber, canonicalNumber, companyMobile } = participant;
  // The defaults are new arrays that the JSON doesn't hold yet, which is why both lists are
  // assigned at the end, if they have entries.
  const { phoneNumberList: phones = [], mobileNumberList: mobiles = [] } = json;
  const isMain = ({ number }: { number: string }) => isSameNumber(number, canonicalNumber);
  const isCompanyMobile = ({ number }: { number: string }) => isSameNumber(number, companyMobile);
  for (const native of contact.phoneNumberList) {
    // The short form of the main number, which is listed already.
    if (canonicalNumber && native.number === phoneNumber && phoneNumber !== canonicalNumber) continue;
    const main = isMain(native) && phones.find(isMain);
    // `marksOf` carries no number, so '+49 5001' in the contact leaves the listed '+495001' as it
    // is.
    if (main) Object.assign(main, marksOf(native), { main: true });
    else phones.push({ number: native.number, ...marksOf(native) });
  }
  for (const native of contact.mobileNumberList) {
    // The contact calls the main number a mobile: it is marked or added among the mobiles and then
    // taken out of the phones, so that it is listed once.
    if (isMain(native)) {
      const main = mobiles.find(isMain);
      if (main) Object.assign(main, { type: native.type, main: true });
      else mobiles.push({ number: canonicalNumber as string, ...marksOf(native), main: true });
      const place = phones.findIndex(isMain);
      // The check is needed, since `splice(-1, 1)` would remove the last phone.
      if (place >= 0) phones.splice(place, 1);
    }
    // Relies on the company mobile being among the mobiles already, as `Object.assign` throws on
    // an undefined target. A main number has been dealt with above and mustn't be added again.
    if (isCompanyMobile(native)) Object.assign(mobiles.find(isCompanyMobile) as NumberEntry, marksOf(native));
    else if (!isMain(native)) mobiles.push({ number: native.number, ...marksOf(native) });
  }
  if (phones.length) json.phoneNumberList = phones;
  if (mobiles.length) json.mobileNumberList = mobiles;
}

/**
 * `isShared` is left out unless it is set, so that assigning the marks doesn't put an undefined
 * value over an existing one.
 */
function marksOf({ type, isShared }: NativeNumber): Pick<NumberEntry, 'type' | 'isShared'> {
  return isShared ? { type, isShared } : { type };
}

function mergeImAddresses(json: ParticipantJson, { imAddrListWithType }: CNativeUser): void {
  const addresses = json.imAddressList ?? [];
  for (const [email, type] of Object.entries(imAddrListWithType)) {
    // An address listed already keeps its type, whatever the contact says.
    if (addresses.some((known) => known.email === email)) continue;
    addresses.push({ email, type });
    // The flag is only ever raised here: an unusable address leaves it as it was.
    if (json.imCapabilities && type !== 'NOT_USEABLE_IN_KV') json.imCapabilities.imQOR = true;
  }
  if (addresses.length) json.imAddressList = addresses;
}

/** Several people have the number: it shows what they have in common, and nobody's name. */
function showShared(json: ParticipantJson, contact: CNativeUser): void {
  const { sharedNameList, sharedCompanyName, sharedPostalAddressList } = contact;
  if (!sharedNameList?.length) return;
  json.isShared = true;
  json.sharedNameList = sharedNameList;
  // Such a party, a search result for instance, keeps the names and the company merged before, and
  // is merely marked as shared.
  if (json.type === 'NOT_PARTICIPANT') return;
  if (sharedCompanyName) json.companyName = sharedCompanyName;
  if (sharedPostalAddressList?.length) json.postalAddressList = sharedPostalAddressList;
  // Empty texts rather than undefined replace what the earlier steps and the participant himself
  // have put there: a job title 'Boss' becomes ''.
  Object.assign(json, { imgSrc: '', nickname: '', lastName: '', firstName: '', jobTitle: '' });
}
