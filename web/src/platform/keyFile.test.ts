/*
 * Tests key-file sealing in real temporary folders; each call builds a new sealing, so a folder's
 * key comes from its file and not from memory.
 */
import { mkdtempSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { keyFileSealing } from './keyFile';

const folder = () => mkdtempSync(join(tmpdir(), 'keys-'));
const wait = (start: (done: (text: string | undefined) => void) => void) =>
  new Promise<string | undefined>((resolve) => start(resolve));

test('a sealed text opens in the next run, for nobody who lacks the key file', async () => {
  const own = folder();
  const text = 'pässword "1"';
  const sealed = (await wait((done) => keyFileSealing(own).seal(text, done))) ?? '';
  const open = (from: string | undefined, what = sealed) => wait((done) => keyFileSealing(from).unseal(what, done));
  expect(Buffer.from(sealed, 'base64').toString('latin1')).not.toContain('ssword');
  expect(await open(own)).toBe(text);
  expect(statSync(join(own, 'key')).mode & 0o777).toBe(0o600);
  // 12 nonce, 16 tag and 13 text bytes make 41, so the Base64 ends in one "=": the swap keeps the
  // length and alters only the last bytes, which fails the tag check.
  const changed = `${sealed.slice(0, -5)}AAAA=`;
  expect([await open(folder()), await open(undefined), await open(own, changed), await open(own, 'x')]).toEqual(
    Array(4).fill(undefined),
  );
  // A process that was killed while it made the file leaves an empty one.
  writeFileSync(join(own, 'key'), '');
  // A key of the wrong length is replaced by a new one, which can't open the older text.
  expect(await open(own)).toBeUndefined();
  expect(await wait((done) => keyFileSealing(join(own, 'nowhere')).seal(text, done))).toBeUndefined();
});
