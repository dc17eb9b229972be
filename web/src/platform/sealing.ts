import type { Sealing } from './types';

const DATABASE = 'QORKeys';
const KEYS = 'keys';
const NAME = 'store';
const ALGORITHM = 'AES-GCM';
const NONCE_LENGTH = 12;

/**
 * Encrypts texts with a key that the engine keeps for the page and gives to nobody. A page that came over plain http
 * gets none, and neither does one without a database.
 */
export function webSealing(): Sealing {
  let known: Promise<CryptoKey> | undefined;
  const key = () => {
    known ??= findKey().catch((error) => {
      // The database may be there the next time: the key is looked for again then.
      known = undefined;
      throw error;
    });
    return known;
  };
  return {
    seal: (text, done) =>
      answer(done, async () => {
        const nonce = crypto.getRandomValues(new Uint8Array(NONCE_LENGTH));
        const bytes = new TextEncoder().encode(text);
        const sealed = await crypto.subtle.encrypt({ name: ALGORITHM, iv: nonce }, await key(), bytes);
        return btoa([...nonce, ...new Uint8Array(sealed)].map((byte) => String.fromCharCode(byte)).join(''));
      }),
    unseal: (sealed, done) =>
      answer(done, async () => {
        const bytes = Uint8Array.from(atob(sealed), (character) => character.charCodeAt(0));
        const [nonce, data] = [bytes.slice(0, NONCE_LENGTH), bytes.slice(NONCE_LENGTH)];
        return new TextDecoder().decode(await crypto.subtle.decrypt({ name: ALGORITHM, iv: nonce }, await key(), data));
      }),
  };
}

export function sign(text: string, key: string, done: (signature: string | undefined) => void): void {
  const bytes = (value: string) => new TextEncoder().encode(value);
  const algorithm = { name: 'HMAC', hash: 'SHA-1' };
  answer(done, async () => {
    const imported = await crypto.subtle.importKey('raw', bytes(key), algorithm, false, ['sign']);
    return btoa(String.fromCharCode(...new Uint8Array(await crypto.subtle.sign('HMAC', imported, bytes(text)))));
  });
}

/** The caller's step runs outside the promise. */
function answer(done: (text: string | undefined) => void, work: () => Promise<string>): void {
  work().then(
    (text) => queueMicrotask(() => done(text)),
    () => queueMicrotask(() => done(undefined)),
  );
}

async function findKey(): Promise<CryptoKey> {
  const opening = indexedDB.open(DATABASE, 1);
  opening.onupgradeneeded = () => opening.result.createObjectStore(KEYS);
  const database = await outcome(opening);
  try {
    // The key is made before the transaction, which would end while it waits. Of two pages the first one's key counts.
    const fresh = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, ['encrypt', 'decrypt']);
    const keys = database.transaction(KEYS, 'readwrite').objectStore(KEYS);
    const kept = (await outcome(keys.get(NAME))) as CryptoKey | undefined;
    if (!kept) await outcome(keys.put(fresh, NAME));
    return kept ?? fresh;
  } finally {
    database.close();
  }
}

function outcome<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });
}
