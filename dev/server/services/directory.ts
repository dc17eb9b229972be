import { find, text } from '../../../web/src/infrastructure/xmlReader';
import { el } from '../../../web/src/infrastructure/xmlWriter';
import { Refusal, type WebServices } from '../webServices';

/** Each value of a person, with the attribute that it belongs to. */
type Person = readonly (readonly [attribute: string, value: string])[];

const PEOPLE: Person[] = [
  [
    ['GIVENNAME', 'Bo'],
    ['SN', 'Ek'],
    ['TELEPHONENUMBER', '5001'],
    ['MAIL', 'bo@example.com'],
    ['ATTRIBUTE3', '+491701'],
  ],
  [
    ['GIVENNAME', 'Boris'],
    ['SN', 'Ekman'],
    ['TELEPHONENUMBER', '5002'],
    ['MAIL', 'boris@example.com'],
  ],
];

/** The directory search: one directory, "d1", which tells one person a page. */
export function serveDirectory(services: WebServices, people = PEOPLE): void {
  /** What is still to be told of each open search. */
  const open = new Map<string, Person[]>();
  const search = (id: string, matches: (attribute: string, value: string) => boolean) => {
    open.set(
      id,
      people.filter((person) => person.some(([attribute, value]) => matches(attribute, value))),
    );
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
    const name = text('fullName')(body);
    return search(text('searchId')(body), (attribute, value) => attribute === 'GIVENNAME' && value.startsWith(name));
  });
  services.soap('ZukFep', 'search', ({ body }) => {
    const [filter] = find('filters', find('filters', body));
    const wanted = [text('attribute')(filter), text('value')(filter)].join();
    return search(text('searchId')(body), (...value) => value.join() === wanted);
  });
  services.soap('ZukFep', 'stopSearch', ({ body }) => {
    open.delete(text('searchId')(body));
    return {};
  });
  services.soap('ZukFep', 'getNextResults', ({ body }) => {
    const id = text('searchId')(body);
    const found = open.get(id);
    if (!found) return new Refusal('ERROR_BAD_SEARCH', `There is no search ${id}`);
    const [person = [], ...others] = found;
    open.set(id, others);
    if (!others.length) open.delete(id);
    const values = person.map(([attribute, value]) => el('values', [el('attribute', attribute), el('values', value)]));
    return [
      el('status', others.length ? 'OK' : 'FINISH'),
      values.length ? el('results', [el('directorySource', 'd1'), ...values]) : undefined,
    ];
  });
}
