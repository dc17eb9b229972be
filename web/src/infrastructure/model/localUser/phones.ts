import { clear, keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { wholeNumber } from '../../formats/texts';
import { logger } from '../../logging';
import { type CQORServer, hear } from '../../server';
import { CPhoneNumber, CPhoneRules } from '../phoneRules';

const EVENTS = {
  onPhoneAdd: event<[CPhoneNumber]>(),
  /** A phone has changed, or the session server calls the user on it from then on. */
  onPhoneChange: event<[CPhoneNumber]>(),
  onPhoneDelete: event<[CPhoneNumber]>(),
  /** The user is at another location; undefined for one that the server hasn't told. */
  onLocationChange: event<[CPhoneNumber | undefined]>(),
};

/** A guest has one phone, which the server gives no id. */
const GUEST_PHONE = 'anonymous_phone_id';

/** The signed-in user's phones, locations and the devices there, with the rules by which he dials. */
export class CUserPhones extends CEventDispatcher<typeof EVENTS> {
  readonly rules: CPhoneRules;
  readonly phones = keyedRecord<CPhoneNumber>();
  /** The phone on which the session server calls the user. */
  regPhoneId: string | undefined;
  locationId: string | undefined;
  readonly #server: CQORServer;

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    this.rules = new CPhoneRules(server);
    hear(this, server, {
      AddPhoneNumber: (id, phone, label, locked, is_reg) => {
        this.#add(new CPhoneNumber(id, phone, label, 'QAD', wholeNumber(locked)), is_reg);
      },
      ModifyPhoneNumber: (id, phone, label, locked, is_reg) => {
        const changed = new CPhoneNumber(id, phone, label, 'QAD', wholeNumber(locked));
        this.#file(changed, is_reg);
        this.dispatch('onPhoneChange', [changed]);
      },
      DeletePhoneNumber: (id) => {
        const deleted = this.get(id);
        if (!deleted) return;
        if (this.isCurrent(deleted)) this.regPhoneId = undefined;
        delete this.phones[id];
        this.dispatch('onPhoneDelete', [deleted]);
      },
      SetPhoneNumber: (phone) => this.#onPhoneSet(phone),
      AddLocation: (id, label, _curDevice, ringDevice) => {
        this.#add(new CPhoneNumber(id, ringDevice, label, 'ZUK_location', true));
      },
      SetLocation: (id) => {
        this.locationId = id;
        this.dispatch('onLocationChange', [this.get(id)]);
      },
      AddLocationDevice: (id, type, label, is_reg) => {
        const device = new CPhoneNumber(id, id, label, 'ZUK_device', true);
        device.subtype = type;
        this.#add(device, is_reg);
      },
    });
    server.user.onReplaced(this, () => {
      clear(this.phones);
      this.regPhoneId = undefined;
      this.locationId = undefined;
    });
  }

  get logCategory(): string {
    return logger.Category.localUser;
  }

  get(id: string | undefined): CPhoneNumber | undefined {
    return id ? this.phones[id] : undefined;
  }

  getByNumber(number: string): CPhoneNumber | undefined {
    return Object.values(this.phones).find(({ phone }) => phone === number);
  }

  isCurrent({ id }: CPhoneNumber): boolean {
    return !!id && id === this.regPhoneId;
  }

  getCurrent(): CPhoneNumber | undefined {
    return this.get(this.regPhoneId);
  }

  /** Asks the server to change a phone, and it then tells what has changed. A phone without an id is new to the server. */
  modify(phone: CPhoneNumber, register = false): void {
    const request = register ? 'register' : phone.id ? 'modify' : 'add';
    this.#ask({ request, id: phone.id ?? '', phone: phone.phone ?? '', label: phone.label ?? '' });
  }

  add(phone: CPhoneNumber, register?: boolean): void {
    this.modify(phone, register);
  }

  register(phone: CPhoneNumber): void {
    this.modify(phone, true);
  }

  remove({ id = '' }: CPhoneNumber): void {
    this.#ask({ request: 'delete', id });
  }

  #ask(fields: Record<string, string>): void {
    this.#server.send(undefined, undefined, 'modify_phones', fields);
  }

  #add(phone: CPhoneNumber, is_reg?: string): void {
    this.#file(phone, is_reg);
    this.dispatch('onPhoneAdd', [phone]);
    if (wholeNumber(is_reg)) this.dispatch('onPhoneChange', [phone]);
  }

  #file(phone: CPhoneNumber, is_reg: string | undefined): void {
    const id = phone.id ?? '';
    this.phones[id] = phone;
    if (wholeNumber(is_reg)) this.regPhoneId = id;
  }

  /** Takes what the server has set: a guest's number, or else the id of the device on which the user is called. */
  #onPhoneSet(phone: string): void {
    if (!this.#server.settings.temporary_user) {
      const device = this.get(phone);
      if (device && device.type !== 'QAD') this.dispatch('onPhoneChange', [device]);
      return;
    }
    const wasKnown = !!this.get(GUEST_PHONE);
    const own = new CPhoneNumber(GUEST_PHONE, phone, '', 'QAD', false);
    this.#file(own, undefined);
    this.dispatch(wasKnown ? 'onPhoneChange' : 'onPhoneAdd', [own]);
    this.dispatch('onPhoneChange', [own]);
  }
}
