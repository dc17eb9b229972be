import { logger } from '../infrastructure/logging';
import { continued } from '../infrastructure/operation';
import type { ServiceError } from '../infrastructure/outcome';
import type { NumberAnswer } from './hostServices';
import type { AnyManager } from './managerParts';
import type { CNativeInterface } from './nativeInterface';

/** Takes the converted number, or "" when it has no such form. Without a number the conversion has failed, for this reason. */
export type Converted = (number?: string, error?: ServiceError) => void;

/** Asks for the form in which a number is dialled. The answer comes later, and only to the user who is signed in now. */
export function askDialable(manager: AnyManager, number: string, step: Converted): void {
  ask(manager, 'Dialable', number, step, (numbering, answer) => numbering.makeDialable(number, answer));
}

/** Asks for the canonical form, in which numbers are kept. `hasPrefix`: the number begins with that for an outside line. */
export function askCanonical(manager: AnyManager, number: string, hasPrefix: boolean, step: Converted): void {
  ask(manager, 'Canonical', number, step, (numbering, answer) => numbering.makeCanonical(number, hasPrefix, answer));
}

/** Whether both are one number, however its digits are grouped. */
export function isSameNumber(number: string, other: string | undefined): boolean {
  return !!other && number.replaceAll(' ', '') === other.replaceAll(' ', '');
}

function ask(
  manager: AnyManager,
  form: string,
  number: string,
  step: Converted,
  convert: (numbering: CNativeInterface, answer: NumberAnswer) => void,
): void {
  const answered = (result: string, converted?: string, error?: unknown) => {
    const isConverted = result === 'success' && !!converted;
    if (!isConverted) {
      const reason = error ? `: ${JSON.stringify(error)}` : ` while asking ${form} Number for ${number}`;
      logger.warn(manager.logCategory, `${form} Number error${reason}`);
    }
    step(result === 'success' ? (converted ?? '') : undefined, error as ServiceError | undefined);
  };
  const answer = manager.library.user.whileCurrent(continued(manager, answered));
  const numbering = manager.root.startedManager('nativeInterface');
  if (numbering) convert(numbering, answer);
  else setTimeout(answer, 0, 'error');
}
