import type { Recipient } from '../../../infrastructure/model/conversation';
import type { CCommunicationManager } from '..';
import type { CalledParty } from '../audio/audioMachine';

/*
 * Whom the session server is asked to bring into a call: `call.makeCall` and the audio's `ev_makeCall` take them.
 *
 *   call.makeCall([recipient(ownParty(manager), deviceId), recipient(member)])
 *   call.makeCall([{ ...recipient(partyAt(number), number), leader: false }])
 */

type Called = CalledParty & Recipient;

/** What the servers know somebody by. */
interface Named {
  readonly userid?: string;
  readonly alias?: string;
  readonly phoneNumber?: string;
}

/** Somebody who leads, with his voice, at his own number or at another one. */
export function recipient({ userid, alias, phoneNumber }: Named, phone?: string): Called {
  return { user: { userid, alias, phoneNumber }, type: ['audio'], leader: true, phone };
}

/** The user himself. */
export function ownParty({ me }: CCommunicationManager): Named {
  return { userid: me.userId, alias: me.local.participant?.nickname, phoneNumber: me.phoneNumber };
}

/** Whoever has this number. */
export function partyAt(number: string): Named {
  return { userid: number, alias: '', phoneNumber: number };
}
