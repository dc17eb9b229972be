import { isRecord } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { continued, operation } from '../../infrastructure/operation';
import { isUnhurried } from '../../infrastructure/unhurried';
import { type NumberAnswer, type Numbering, neededNativeApplication } from '../hostServices';
import { ManagerPart } from '../managerParts';
import type { CNativeInterface } from '.';

/** In milliseconds. */
const KNOWN_ANSWER_DELAY = 10;
const ANSWER_DELAY = 5;
const LONGEST_HOST_ANSWER = 10_000;

/** The host's numbering plug-in. */
const HOST_NUMBERING: Numbering = {
  makeDialable: (number, cb) => neededNativeApplication().makeDialable(number, cb),
  makeCanonical: (number, prefix, cb) => neededNativeApplication().makeCanonical(number, prefix, cb),
};

/** A question that is on its way, and all who wait for its answer. */
interface Question {
  readonly waiting: NumberAnswer[];
  readonly isUnhurried: boolean;
}

/** The numbers of one form: those known, and the questions under way, by the text that was given. */
class NumberForms {
  readonly known = new Map<string, string>();
  readonly asked = new Map<string, Question>();
}

/** The numbers that were converted for one user. */
class KnownNumbers {
  readonly dialable = new NumberForms();
  readonly canonical = new NumberForms();
  readonly canonicalWithPrefix = new NumberForms();
}

/**
 * Turning numbers into the form that is dialled, or into the one that is kept. Every question is answered exactly once,
 * and never before it has returned.
 */
export class NumberConversion extends ManagerPart<CNativeInterface> {
  #known = new KnownNumbers();

  /** From now on the host converts in place of the server. */
  @operation({ report: 'record', called: true })
  switchToNativeNumbering(): void {
    logger.info(this.logCategory, 'The host converts numbers from now on');
    this.manager.numberingInterface = HOST_NUMBERING;
  }

  @operation({ names: ['number', 'cb'], report: 'record', called: true })
  makeDialable(number: string, cb: NumberAnswer): void {
    this.#convert(number, this.#known.dialable, cb, (source, answer) => source.makeDialable(number, answer));
  }

  @operation({ names: ['number', 'prefix', 'cb'], report: 'record', called: true })
  makeCanonical(number: string, prefix: boolean, cb: NumberAnswer): void {
    const known = prefix ? this.#known.canonicalWithPrefix : this.#known.canonical;
    this.#convert(number, known, cb, (source, answer) => source.makeCanonical(number, prefix, answer));
  }

  override forgetUser(): void {
    // A new record, so that late answers to the former user's questions end up in the old one.
    this.#known = new KnownNumbers();
  }

  #convert(
    number: string,
    { known, asked }: NumberForms,
    cb: NumberAnswer,
    ask: (source: Numbering, answer: NumberAnswer) => unknown,
  ): void {
    const tell = continued(this, cb);
    const found = known.get(number);
    if (found) {
      logger.info(this.logCategory, `${number} is known as ${found}`);
      setTimeout(() => tell('success', found), KNOWN_ANSWER_DELAY);
      return;
    }
    const earlier = asked.get(number);
    // Somebody who waits doesn't join an unhurried question, whose answer may take long.
    if (earlier && (isUnhurried() || !earlier.isUnhurried)) {
      earlier.waiting.push(tell);
      return;
    }
    const question = { waiting: [tell], isUnhurried: isUnhurried() };
    asked.set(number, question);
    const { numberingInterface } = this.manager;
    logger.info(this.logCategory, `${number} goes to the ${numberingInterface ? 'native interface' : 'web services'}`);
    let isAsking = true;
    let isAnswered = false;
    const answer: NumberAnswer = (...given) => {
      const [result, converted] = given;
      if (result === 'success' && converted) known.set(number, converted);
      if (isAnswered) return;
      isAnswered = true;
      clearTimeout(watchdog);
      const tellAll = () => {
        if (asked.get(number) === question) asked.delete(number);
        for (const step of question.waiting) step(...given);
      };
      if (isAsking) setTimeout(tellAll, ANSWER_DELAY);
      else tellAll();
    };
    // Only the host needs a watchdog: requests to the server have a time-out of their own.
    const watchdog = numberingInterface && setTimeout(() => answer('error', ''), LONGEST_HOST_ANSWER);
    try {
      const returned = ask(numberingInterface ?? this.manager.library.zukProtocol, answer);
      if (isRecord(returned) && returned['result']) {
        answer(returned['result'] as string, returned['number'] as string, returned['error']);
      }
    } catch (error) {
      answer('error', '');
      throw error;
    } finally {
      isAsking = false;
    }
  }
}
