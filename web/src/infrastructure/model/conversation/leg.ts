import { withSettings } from '../../settings';

/** The names of operations on the call, and of those on the user's device, in the order in which `listed` puts them. */
const OF_CALL =
  `addParticipant startRecord stopRecord terminate overflowToVoiceMail intruded blindTransfer redirect pickedUp
  redirectToVoiceMail redirectToHUX reject transfer merge callBack`.split(/\s+/);
const OF_DEVICE = 'switchDevice hold drop retrieve sendDtmf'.split(' ');

/** One medium of one party in a call. What else the server says of it are members under the server's names. */
export class CCallLeg extends withSettings(Object, 'id', 'particId', 'type') {
  /** Audio, video, im, appshare, appshare_viewer, recording, hidden and others. */
  readonly type: string;
  readonly particId: string;
  readonly id: string;
  declare userid?: string;
  /** Who has set the leg up. */
  declare creator?: string;
  /** "click_in" for who has come by himself. */
  declare join_method?: string;
  declare displayname?: string;
  declare avatar?: string;
  /** Status words, and the number that goes with them. */
  declare statustype?: string;
  declare statuscode?: string;
  declare isleader?: boolean;
  /** The leg's user is speaking. */
  declare isactive?: boolean;
  /** Nobody is to see whose leg it is. */
  declare private?: boolean;
  declare 'jeb.anonymous'?: boolean;
  /** Why the leg has ended: "call_max" when there was no place left in the call. */
  declare statustext?: string;
  /** For a shared application: the session's id, the id of the request for this leg, and the server that carries the pictures. */
  declare fmtp?: string;
  declare requestid?: string;
  declare server?: string;
  declare collab_ip_address?: string;
  /** The device that carries the leg, as the session server and as the exchange name it, and the leg's state at the exchange. */
  declare device_id?: string;
  declare 'jeb.deviceId'?: string;
  declare 'jeb.state'?: string;
  /** The number that the leg reaches. */
  declare override_phone?: string;
  /** The kind of party: " SERVICE", with the blank, for a voice mail, an attendant or a bridge. */
  declare wuz_type?: string;
  /** The call's UUID, which the softphone's SIP session has, too. */
  declare wuz_callid?: string;
  /** The callRef of the leg's user, and that of the call which this one continues. */
  declare wuz_call_ref?: string;
  declare wuz_prev_call_ref?: string;
  /** How the call has come about, such as "TRANSFERRED". There may be blanks around the word. */
  declare wuz_cause?: string;
  /** Words such as "no_mute", with "," between them. */
  declare restrictions?: string;
  /** The operations that the server offers, with ";" between them, and which it has told: "call", "leg", or all as "call;leg". */
  declare wuz_capabilities?: string;
  declare wuz_sourcecapabilities?: string;
  /** The operations that are possible now, worked out of all that the server has said. */
  declare zuk_dynCapabilities?: string;
  declare callCapabilities?: string;
  declare deviceCapabilities?: string;
  declare sourceCapabilitiesAttributeIsPresent?: boolean;
  /** The server has been asked to end the leg, and hasn't told of the leg since. */
  isLeaving = false;
  /** Set on the legs that live through a break of the event pipe, until they are heard of again. */
  declare isTaggedAsLivingCaseOfDisconnection?: boolean;
  [pair: string]: unknown;

  constructor(particId: string, id: string, type: string) {
    super();
    this.particId = particId;
    this.id = id;
    this.type = type;
  }

  isMuted(): boolean {
    return this.#has('mute');
  }
  isOnHold(): boolean {
    return this.#has('hold');
  }
  isDisconnected(): boolean {
    return this.#has('dropped');
  }
  isAnswered(): boolean {
    return this.#has('answered');
  }
  isPending(): boolean {
    return this.#has('pending');
  }
  hasFailed(): boolean {
    return this.#has('error');
  }

  /** The operations of the telephone, which begin "wuz_", must be offered; any other must not be forbidden. */
  operationAllowed(op: string): boolean {
    if (op.startsWith('wuz_')) return !!this.zuk_dynCapabilities?.split(';').includes(op.slice('wuz_'.length));
    return !this.restrictions?.split(',').includes(`no_${op}`);
  }

  /**
   * Works out what the signed-in user can do now. The server tells all operations, or only those on the call, or only those on
   * the leg: the others then stay as they were. False when `wuz_sourcecapabilities` is none of these.
   */
  updateCapabilities(): boolean {
    const { wuz_sourcecapabilities: source } = this;
    // The server may write null.
    const named = this.wuz_capabilities ?? '';
    if (!source) {
      if (!this.sourceCapabilitiesAttributeIsPresent) this.zuk_dynCapabilities = named;
      return true;
    }
    if (source !== 'call;leg' && source !== 'call' && source !== 'leg') return false;
    this.sourceCapabilitiesAttributeIsPresent = true;
    if (source === 'call;leg') {
      this.callCapabilities = listed(OF_CALL, named);
      this.deviceCapabilities = listed(OF_DEVICE, named);
      this.zuk_dynCapabilities = named;
      return true;
    }
    this[source === 'call' ? 'callCapabilities' : 'deviceCapabilities'] = named;
    const { callCapabilities: ofCall = '', deviceCapabilities: ofDevice = '' } = this;
    const isOpen = ofCall && ofDevice && !ofCall.endsWith(';');
    this.zuk_dynCapabilities = `${ofCall}${isOpen ? ';' : ''}${ofDevice}`;
    return true;
  }

  #has(word: string): boolean {
    return String(this.statustype ?? '').includes(word);
  }
}

/** A name counts wherever it occurs: "redirectToVoiceMail" also brings "redirect". */
function listed(names: readonly string[], text: string): string {
  return names
    .filter((name) => text.includes(name))
    .map((name) => `${name};`)
    .join('');
}

/** What a leg's `statuscode` says. */
export const LegCode = {
  /** The leg is set up and rings. */
  alerting: 2,
  gone: 4,
  inProgress: 100,
  connected: 203,
} as const;

/** A dropped leg has gone, whatever its code. */
export function codeOf(leg: CCallLeg): number {
  return leg.isDisconnected() ? LegCode.gone : Number(leg.statuscode);
}

export function isGone(leg: CCallLeg): boolean {
  return codeOf(leg) === LegCode.gone;
}
