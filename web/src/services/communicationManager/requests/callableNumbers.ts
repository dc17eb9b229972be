import { continued } from '../../../infrastructure/operation';
import { askDialable, type Converted } from '../../numbers';
import type { CCommunicationManager } from '..';

/* From a number as it is written to one that can be called. */

/** Milliseconds after which nobody wants any more that a number is called. */
const LONGEST_CONVERSION = 20_000;

/** Gives the number as it is dialled: one inside the company as it is and at once, any other once it has been converted. */
export function askCallable(manager: CCommunicationManager, number: string, step: Converted): void {
  if (manager.root.participantManager.isKVPhoneNumber(number)) {
    step(number);
    return;
  }
  let isOver = false;
  const end = continued(manager, (converted?: string) => {
    if (isOver) return;
    isOver = true;
    clearTimeout(timer);
    step(converted);
  });
  const timer = manager.later(LONGEST_CONVERSION, 'askCallable', () => end());
  askDialable(manager, number, end);
}

/** A speed dial's number, without what people write between its digits. */
export function cleanSpeedDial(number: string): string {
  return number.replace(/[^\d+()*#]/g, '');
}

/** Marks a number that the session server calls as it is. */
const READY = 'AAAC';

/**
 * Gives the number as the session server wants it to be called from the user's site. If the server's rules don't take the
 * number, the running operation is refused with this comment.
 */
export function askByRules(
  manager: CCommunicationManager,
  number: string,
  comment: string,
  step: (number: string) => void,
  takesReady = true,
): void {
  const loaded = continued(manager, () => {
    const ruled = takesReady && number.includes(READY) ? number : rules.apply(number);
    if (!ruled) manager.refuse('QAD_PHONES_RULES_RETURN_NULL', comment);
    step(ruled);
  });
  const { rules } = manager.library.localUser.phones;
  rules.load(manager.library.user.whileCurrent(loaded));
}
