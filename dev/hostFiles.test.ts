/*
 * Checks the configuration files that are delivered with the program: area codes, dialing rules,
 * and the parameters, logging setup, sounds and version files of the SIP stack and the web part.
 * The tests read the real files and compare counts, forms and some known entries, so an intended
 * change to a file may need a new number here.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { asWritten } from '../web/src/infrastructure/formats/xmlReader';
import { parseXml } from '../web/src/platform/node';

/**
 * Drops what follows the last line break. Of `a\nb\n` the lines `a` and `b` remain; a file that
 * didn't end with a break would lose its last line.
 */
const lines = (path: string) => readFileSync(path, 'latin1').split('\n').slice(0, -1);

test.each([
  [31, 160, { 0: '10', 159: '91' }],
  [32, 61, { 0: '53' }],
  [43, 14, { 0: '1', 13: '699' }],
  [44, 637, { 0: '113', 636: '29' }],
  [49, 5295, { 0: '10', 4950: '38485' }],
  [54, 309, { 0: '11', 308: '820' }],
  [61, 4, { 0: '2', 3: '8' }],
])('the area codes of +%s are numbered without a gap', (country, count, known) => {
  // Cuts comments that begin with a semicolon, and then drops the lines that are left empty, so
  // that neither disturbs the numbering.
  const content = lines(`numberingConfig/w7312cnp_${country}_default.properties`)
    .map((line) => line.replace(/\s*;.*/, ''))
    .filter(Boolean);
  const [local, translate, area, ...codes] = content;
  expect([local, translate, area]).toEqual(['[LocalNumber]', 'Translate=1', '[AreaCode]']);
  // The prefix is removed only if it bears the expected number: the code at index 12 must begin
  // with `AC_0012=`. After a gap the prefix stays, and the check for digits below finds it.
  const values = codes.map((line, index) => line.replace(`AC_${String(index).padStart(4, '0')}=`, ''));
  expect(values).toHaveLength(count);
  expect(values.filter((value) => !/^\d{1,7}$/.test(value))).toEqual([]);
  // A set drops duplicates, so its size falls short if a code occurs twice.
  expect(new Set(values).size).toBe(count);
  for (const [index, code] of Object.entries(known)) expect(values[Number(index)]).toBe(code);
});

test('each country has its dialing rules, with a blank where there is none', () => {
  const rules = lines('numberingConfig/dialingrules_default.properties').filter((line) => !line.startsWith('#'));
  expect(rules).toHaveLength(221);
  // A missing prefix is written as one blank between the colons, as in `EFG: :G`; an empty field
  // doesn't match.
  const form = /^[A-Z]{2}=\d+:\d+:EFG:(?: |\d*I?F?G):\d?I?F?G:[^:]+:[PS]$/;
  expect(rules.filter((line) => !form.test(line))).toEqual([]);
  for (const rule of [
    'US=1:011:EFG:1FG:FG:United States:P',
    'FR=33:00:EFG:0IG:0IG:France:P',
    'AS=684:1:EFG: :G:American Samoa:P',
    "CI=225:00:EFG: :G:C\u00f4te d'Ivoire:P",
    'MY=60:00:EFG:0FG:G:Malaysia:P',
    'IS=354:00:EFG: :G:Iceland:P',
  ]) {
    expect(rules).toContain(rule);
  }
  expect(rules.at(-1)).toBe('ZZ=800:00:EFG: :G:International Freephone:P');
  expect(rules.filter((line) => line.endsWith(':S'))).toHaveLength(21);
});

test("the SIP stack's files are whole", () => {
  const parameters = lines('tamsa/ua.cnf').filter((line) => line && !line.startsWith('#'));
  expect(parameters).toHaveLength(35);
  expect(parameters).toContain('AudioCryptoSuites\tAES_CM_128_HMAC_SHA1_80');
  const { document, error } = parseXml(readFileSync('tamsa/log4cxx.xml', 'utf8'));
  expect([error, ...['appender', 'logger'].map((name) => asWritten.find(name, document).length)]).toEqual([
    undefined,
    3,
    5,
  ]);
  const sounds = ['CLASSIC3', 'amusic', 'bip', 'ring'].map((name) => `tamsa/${name}.wav`);
  const versions = ['branch', 'build-date', 'changesetid', 'shortversion', 'version'];
  const files = [...sounds, ...versions.map((name) => `web/QORMdwAndroid-${name}.txt`)];
  expect(files.filter((file) => !existsSync(file))).toEqual([]);
});
