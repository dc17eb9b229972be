/*
 * Searches people and one outside entry over SOAP. A search computes all its matches at once and
 * stores them under the client's search id; `getNextResults` then takes one off at a time until
 * the search is used up, and `stopSearch` drops it early.
 */
import { find, text } from '../../../web/src/infrastructure/formats/xmlReader';
import { el } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Person } from '../people';
import { Refusal, type WebServices } from '../webServices';

/** Each value of an entry, with the attribute that it belongs to. */
type Entry = readonly (readonly [attribute: string, value: string])[];

/** Somebody who is no user of the company server. */
const BORIS: Entry = [
  ['GIVENNAME', 'Boris'],
  ['SN', 'Ekman'],
  ['TELEPHONENUMBER', '089123'],
  ['MAIL', 'boris@example.org'],
];

/**
 * The attribute names are those that `getAttributes` tells.
 */
const entryOf = ({ firstName, name, officePhone, email, companyMobile }: Person): Entry => [
  ['GIVENNAME', firstName],
  ['SN', name],
  ['TELEPHONENUMBER', officePhone],
  ['MAIL', email],
  ['ATTRIBUTE3', companyMobile],
];

const namesOf = (entry: Entry) =>
  entry.flatMap(([attribute, value]) => (['GIVENNAME', 'SN'].includes(attribute) ? value : []));

/** The directory search: one directory, "d1", which tells one entry a page. */
export function serveDirectory(services: WebServices, entries?: readonly Entry[]): void {
  /** What is still to be told of each open search. */
  const open = new Map<string, Entry[]>();
  // An id used again replaces the earlier search. Given `entries` stand in for both the people and
  // the outside entry.
  const search = (id: string, matches: (entry: Entry) => boolean) => {
    const all = entries ?? [...Array.from(services.people.values(), entryOf), BORIS];
    open.set(id, all.filter(matches));
    return {};
  };
  services.soap('ZukFep', 'getDirectories', [el('directories', { id: 'd1', type: 'INTERNAL' })]);
  services.soap(
    'ZukFep',
    'getAttributes',
    ['SN', 'GIVENNAME', 'TELEPHONENUMBER', 'MAIL', 'ATTRIBUTE3'].map((name) => el('attributes', name)),
  );
  services.soap('ZukFep', 'getAttributeProperties', [el('properties', { type: 'PHONENUMBER', label: 'GSM Mobile' })]);
  services.soap('ZukFep', 'searchByFullName', ({ body }) => {
    // Each word that was written begins his first or his last name.
    const words = text('fullName')(body).toLowerCase().split(' ');
    const begins = (word: string) => (value: string) => value.toLowerCase().startsWith(word);
    return search(text('searchId')(body), (entry) => words.every((word) => namesOf(entry).some(begins(word))));
  });
  services.soap('ZukFep', 'search', ({ body }) => {
    // The filters are nested in an element of the same name, and the first alone is used.
    const [filter] = find('filters', find('filters', body));
    const wanted = [text('attribute')(filter), text('value')(filter)].join();
    // Attribute and value must match exactly, case included: `SN,Ekman` is compared as one text.
    return search(text('searchId')(body), (entry) => entry.some((value) => value.join() === wanted));
  });
  services.soap('ZukFep', 'stopSearch', ({ body }) => {
    open.delete(text('searchId')(body));
    return {};
  });
  services.soap('ZukFep', 'getNextResults', ({ body }) => {
    const id = text('searchId')(body);
    const found = open.get(id);
    if (!found) return new Refusal('ERROR_BAD_SEARCH', `There is no search ${id}`);
    // With two matches the first page says OK, the second FINISH, and a third request is refused
    // because the search is gone. A search without matches gives one FINISH and no results.
    const [entry = [], ...others] = found;
    open.set(id, others);
    if (!others.length) open.delete(id);
    const values = entry.map(([attribute, value]) => el('values', [el('attribute', attribute), el('values', value)]));
    return [
      el('status', others.length ? 'OK' : 'FINISH'),
      values.length ? el('results', [el('directorySource', 'd1'), ...values]) : undefined,
    ];
  });
}
