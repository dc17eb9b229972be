import type { CCoreLibrary } from '../../infrastructure/library';

/** What a login says of its user: his login name, or his Kerberos name where he signs on with a session. */
export interface Who {
  readonly server?: string;
  readonly username?: string;
  readonly kerberosName?: string;
}

/**
 * Who logged in last. A login that may bring somebody else gives notice of it, so that nothing of the former user is left:
 * in doubt it does, since that costs no more than a reload.
 */
export class LastLogin {
  readonly #library: CCoreLibrary;
  /** Nobody has been here since the start, so that nothing is left of anybody. */
  #isNobody = true;
  #server = '';
  /** The login names that he is known by, and his Kerberos names. A guest has neither. */
  readonly #names = new Set<string>();
  readonly #kerberosNames = new Set<string>();

  constructor(library: CCoreLibrary) {
    this.#library = library;
  }

  is({ server = '', username = '', kerberosName = '' }: Who): boolean {
    if (!this.#library.zukProtocol.isSameServer(server, this.#server)) return false;
    return username ? this.#names.has(lower(username)) : this.#kerberosNames.has(lower(kerberosName));
  }

  /** To be called once a login has been accepted, before anything is asked for it. True when it may bring somebody else. */
  take(who: Who): boolean {
    const { server = '', username, kerberosName } = who;
    const isSame = this.#isNobody || this.is(who);
    this.#isNobody = false;
    if (!isSame) {
      this.#names.clear();
      this.#kerberosNames.clear();
      this.#library.user.replace();
    }
    this.#server = server;
    this.learnKerberos(kerberosName);
    this.learn(username);
    return !isSame;
  }

  /** The login name is his too, as the store or a server has told. */
  learn(username: string | undefined): void {
    if (username) this.#names.add(lower(username));
  }

  learnKerberos(kerberosName: string | undefined): void {
    if (kerberosName) this.#kerberosNames.add(lower(kerberosName));
  }
}

function lower(name: string): string {
  return name.toLowerCase();
}
