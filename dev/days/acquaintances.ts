import { isSameId } from '../../web/src/infrastructure/ids';
import type { PhoneContact } from '../addressBook';
import type { People, Person } from '../server/people';
import type { Dice } from './weather';

/** Somebody whom the user has to do with. */
export interface Somebody {
  /** No other name holds it. */
  readonly name: string;
  /** A colleague's. */
  readonly login?: string;
  /** His own numbers outside the company, as an address book has them. */
  readonly numbers: string[];
}

const COLLEAGUES = ['Bo', 'Cy', 'Dee', 'Eve'];
const OTHERS = ['Ann', 'Max', 'Zoe'];
const DESKS = ['5001', '5002', '5003', '5004', '5005', '5006'];
/** The middleware reads no more of somebody's own numbers from an address book. */
const MOST_NUMBERS = 2;

/** A number as the exchange dials it, and as it names who calls. */
export const dialled = (number: string) => number.replace('+', '000');

/**
 * The truth about people: who has which number now. Nobody shares one. Colleagues move to other desks, and any number passes on
 * to others. The user's address book follows at once.
 */
export class Acquaintances {
  readonly everybody: readonly Somebody[];
  readonly colleagues: readonly Somebody[];
  /** The phone's address book. */
  readonly contacts: PhoneContact[] = [];
  /** Which numbers the user has written down of somebody. */
  readonly #known = new Map<Somebody, 'all' | 'work' | 'mobile'>();
  /** Numbers that have had another owner. The phone may know him by them, so the address book has them. */
  readonly #passed = new Set<string>();
  readonly #people: People;
  readonly #dice: Dice;
  #lastNumber = 1_000_000;

  constructor(people: People, dice: Dice) {
    this.#people = people;
    this.#dice = dice;
    this.everybody = [...COLLEAGUES, ...OTHERS].map((name) => ({
      name,
      login: COLLEAGUES.includes(name) ? name.toLowerCase() : undefined,
      numbers: dice.chance(0.5) ? [this.newNumber()] : [this.newNumber(), this.newNumber()],
    }));
    this.colleagues = this.everybody.filter(({ login }) => login);
    for (const [index, { name, login = '' }] of this.colleagues.entries()) {
      const companyMobile = dice.chance(0.6) ? this.newNumber() : '';
      people.hire(login, { firstName: name, name: `${name}sen`, officePhone: DESKS[index], companyMobile });
    }
  }

  newNumber(): string {
    return `+4989${++this.#lastNumber}`;
  }

  /** What the company knows of a colleague. */
  personOf({ login }: Somebody): Partial<Person> {
    return (login && this.#people.get(login)) || {};
  }

  /** The numbers outside the company from which somebody calls. */
  numbersOf(who: Somebody): string[] {
    const { companyMobile } = this.personOf(who);
    return companyMobile ? [...who.numbers, companyMobile] : who.numbers;
  }

  /** Whoever has this number, however it is written, or this user id. */
  ownerOf(text = ''): Somebody | undefined {
    return this.everybody.find((who) => {
      const { officePhone, email } = this.personOf(who);
      const isHis = (number: string) => text === number || text === dialled(number);
      return text === officePhone || isSameId(text, email) || this.numbersOf(who).some(isHis);
    });
  }

  /** A colleague gets a free desk, and mostly another one gets his. Gives those who have moved. */
  move(): Somebody[] {
    const { pick, chance } = this.#dice;
    const [who, next] = [pick(...this.colleagues), pick(...this.colleagues)];
    const { officePhone: former } = this.personOf(who);
    const give = ({ login = '' }: Somebody, officePhone = '') => this.#people.hire(login, { officePhone });
    give(who, pick(...DESKS.filter((number) => !this.ownerOf(number))));
    const isTaken = next !== who && chance(0.7);
    if (isTaken) give(next, former);
    this.#write();
    return isTaken ? [who, next] : [who];
  }

  /** A colleague gives up his company mobile, or gets another one. Gives the former number. */
  changeMobile(who: Somebody): string | undefined {
    const { companyMobile: former } = this.personOf(who);
    this.#people.hire(who.login ?? '', { companyMobile: this.#dice.chance(0.6) ? this.newNumber() : '' });
    return former;
  }

  /** Whether somebody can get one more number of his own. */
  hasRoom(): boolean {
    return this.everybody.some(({ numbers }) => numbers.length < MOST_NUMBERS);
  }

  /** A number of nobody's becomes somebody's own. Gives his name. */
  pass(number: string): string {
    const next = this.#dice.pick(...this.everybody.filter(({ numbers }) => numbers.length < MOST_NUMBERS));
    next.numbers.push(number);
    this.#passed.add(number);
    if (!this.#known.has(next)) this.#known.set(next, 'all');
    this.#write();
    return next.name;
  }

  /**
   * The user adds a contact, or writes down more of one. He takes nothing out that is still true: what the phone doesn't find any
   * more stays with the middleware as it was.
   */
  changeContact(who: Somebody): void {
    this.#known.set(who, this.#known.has(who) ? 'all' : this.#dice.pick('all', 'work', 'mobile'));
    this.#write();
  }

  contactIdOf(who: Somebody): string {
    return String(this.everybody.indexOf(who));
  }

  #write(): void {
    this.contacts.splice(0, this.contacts.length, ...Array.from(this.#known, ([who]) => this.#contactOf(who)));
  }

  #contactOf(who: Somebody): PhoneContact {
    const { name, numbers } = who;
    const { officePhone = '', email = '', companyMobile = '' } = this.personOf(who);
    const [mobile = '', home = ''] = numbers;
    const known = this.#known.get(who);
    const entries = [
      { type: 'work', value: officePhone, isKnown: known !== 'mobile' },
      { type: 'work', value: companyMobile, isKnown: known === 'all' },
      { type: 'mobile', value: mobile, isKnown: known !== 'work' },
      { type: 'home', value: home, isKnown: known === 'all' },
    ];
    return {
      rawId: this.contactIdOf(who),
      name: { givenName: name, familyName: `${name}sen`, formatted: `${name} ${name}sen` },
      phoneNumbers: entries.filter(({ value, isKnown }) => value && (isKnown || this.#passed.has(value))),
      emails: email && known !== 'mobile' ? [{ type: 'work', value: email }] : [],
    };
  }
}
