import { fill } from '../../../infrastructure/model/fill';
import { loginText } from '../../identity';
import type { ParticipantJson } from '../../participantManager';
import type { CCommunicationManager } from '..';
import { askCallable, cleanSpeedDial } from './callableNumbers';
import { failDialing, whenKnown } from './commonSteps';

/* From the party that the host names to the number that is dialled. */

/** Whom the user wants to call, as the host names him. */
export interface RemoteParty {
  /**
   * What is called: "NUMBER_TO_CALL" the `numberToCall`, "PART_MAIN_PHONE" the phone that the `participant` has now, and
   * "PART_COMPANY_MOBILE" his company mobile.
   */
  readonly target?: 'NUMBER_TO_CALL' | 'PART_MAIN_PHONE' | 'PART_COMPANY_MOBILE' | (string & {});
  /** A number, however it is written, or a SIP address. */
  readonly numberToCall?: string;
  readonly participant?: ParticipantJson;
  /** What the host calls him itself: it goes before what the participant says. */
  readonly additionalInfo?: Description;
}

/** Whoever is called: all that counts is his number. */
export interface Callee {
  readonly phoneNumber?: string;
  readonly type?: string;
}

type Found = (callee?: Callee) => void;
type Description = { -readonly [K in (typeof DESCRIBED.missing)[number]]?: string };

const DESCRIBED = { missing: ['lastName', 'firstName', 'nickname', 'imgSrc', 'email'] } as const;

/** Milliseconds that the servers get to say whose number is called, and to find somebody's number. */
const TO_NAME = 2000;
export const TO_FIND = 20_000;

/** The step gets nothing when nobody can be called. The running operation ends when there is no number to begin with. */
export function findCallee(manager: CCommunicationManager, party: RemoteParty, found: Found): void {
  switch (party.target) {
    case 'NUMBER_TO_CALL':
      findByNumber(manager, party, found);
      break;
    case 'PART_MAIN_PHONE':
      findParticipant(manager, party, found);
      break;
    case 'PART_COMPANY_MOBILE':
      found({ phoneNumber: mobileOf(manager, party) });
  }
}

function findByNumber(manager: CCommunicationManager, party: RemoteParty, found: Found): void {
  if (!party.numberToCall) failDialing(manager, 'CALLEE_NUMBER_NOT_DEFINED');
  askCallable(manager, party.numberToCall.replaceAll(' ', ''), (number) => {
    if (number === undefined) failDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
    if (!number) failDialing(manager, 'EMPTY_DIALABLE_ERROR_NO_WAY_TO_PASS_A_CALL');
    lookUp(manager, party, { phoneNumber: number }, found, found);
  });
}

function findParticipant(manager: CCommunicationManager, party: RemoteParty, found: Found): void {
  let { userid, login, phoneNumber } = party.participant ?? {};
  if (party.participant?.type === 'NOT_PARTICIPANT') {
    const known = knownParty(manager, party);
    if (login && (known?.type === 'PENDING' || !known?.phoneNumber)) {
      // A search gives numbers as people have written them.
      userid = undefined;
      phoneNumber = undefined;
    } else {
      if (!known) failDialing(manager, 'CALLEE_CANNOT_BE_DETERMINED');
      userid = known.userid || userid;
      login = known.login || login;
      phoneNumber = known.phoneNumber || phoneNumber;
    }
  }
  if (!userid && !login && !phoneNumber) failDialing(manager, 'CALLEE_CANNOT_BE_DETERMINED');
  const take: Found = (callee) => {
    const { type, phoneNumber: number } = callee ?? {};
    if (type !== 'SPEED_DIAL' && type !== 'FEDERATED_USER') found(callee);
    else if (!number) failDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
    else {
      askCallable(manager, cleanSpeedDial(number), (dialable) => {
        if (dialable === undefined) failDialing(manager, 'GLOBAL_ERROR_NO_WAY_TO_PASS_A_CALL');
        found({ phoneNumber: dialable });
      });
    }
  };
  lookUp(manager, party, { userid, login, phoneNumber }, take, found);
}

function mobileOf(manager: CCommunicationManager, party: RemoteParty): string {
  const { companyMobile, dialableCompanyMobile } = knownParty(manager, party) ?? {};
  if (companyMobile && dialableCompanyMobile) return dialableCompanyMobile;
  return failDialing(manager, 'CALLEE_CANNOT_BE_DETERMINED');
}

function knownParty({ root }: CCommunicationManager, { participant }: RemoteParty) {
  const { userid, login, phoneNumber } = participant ?? {};
  const names = [userid, loginText(login), phoneNumber].filter((name) => name);
  return names.map((name) => root.participantManager.getInfoParticipant(name)).find((known) => known);
}

/** `later` goes on when the servers had to be asked. */
function lookUp(
  manager: CCommunicationManager,
  party: RemoteParty,
  { userid, login, phoneNumber }: Pick<ParticipantJson, 'userid' | 'login' | 'phoneNumber'>,
  found: Found,
  later: Found,
): void {
  const entry = { ...describe(party), userid, login, phoneNumbers: phoneNumber ? [phoneNumber] : undefined };
  const ask = (answered: Found) => manager.root.participantManager.getParticipantToPassA_Call(entry, answered);
  whenKnown<Callee>(manager, ask, found, { later, limit: phoneNumber ? TO_NAME : TO_FIND });
}

/** Hosts write null for what they don't know. */
function describe({ additionalInfo, participant }: RemoteParty): Description {
  const described: Description = {};
  fill(described, additionalInfo ?? {}, DESCRIBED);
  fill(described, participant ?? {}, DESCRIBED);
  const address = (sought: string) => participant?.imAddressList?.find(({ type }) => type === sought)?.email;
  described.email ||= address('KV') || address('XMPP');
  return described;
}
