import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Sealing } from './types';

const CIPHER = 'aes-256-gcm';
const KEY_LENGTH = 32;
const NONCE_LENGTH = 12;
const TAG_LENGTH = 16;

/** Encrypts texts with a key in a file of the folder, which its owner alone can read; without a folder, for this run only. */
export function keyFileSealing(folder: string | undefined): Sealing {
  let known: Buffer | undefined;
  const key = () => {
    known ??= folder ? findKey(join(folder, 'key')) : randomBytes(KEY_LENGTH);
    return known;
  };
  return {
    seal: (text, done) =>
      answer(done, () => {
        const nonce = randomBytes(NONCE_LENGTH);
        const cipher = createCipheriv(CIPHER, key(), nonce);
        const data = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
        return Buffer.concat([nonce, cipher.getAuthTag(), data]).toString('base64');
      }),
    unseal: (sealed, done) =>
      answer(done, () => {
        const bytes = Buffer.from(sealed, 'base64');
        const head = NONCE_LENGTH + TAG_LENGTH;
        const decipher = createDecipheriv(CIPHER, key(), bytes.subarray(0, NONCE_LENGTH), {
          authTagLength: TAG_LENGTH,
        });
        decipher.setAuthTag(bytes.subarray(NONCE_LENGTH, head));
        return decipher.update(bytes.subarray(head), undefined, 'utf8') + decipher.final('utf8');
      }),
  };
}

function answer(done: (text: string | undefined) => void, work: () => string): void {
  let text: string | undefined;
  try {
    text = work();
  } catch {
    // There is no key, or the text was encrypted with another one.
  }
  queueMicrotask(() => done(text));
}

function findKey(file: string): Buffer {
  const read = () => readFileSync(file);
  try {
    const kept = read();
    if (kept.length === KEY_LENGTH) return kept;
  } catch {
    // In the first run there is no file yet.
  }
  // The file is there whole or not at all. Of two processes that make one the later counts.
  writeFileSync(`${file}.new`, randomBytes(KEY_LENGTH), { mode: 0o600 });
  renameSync(`${file}.new`, file);
  return read();
}
