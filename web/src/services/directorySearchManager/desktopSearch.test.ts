/*
 * Runs the two client searches against an address book that is registered as a host object, with
 * one favourite who is also a contact. The favourite has to be linked to his contact before the
 * search, because that link is what keeps him from being listed twice. At the end the book is
 * taken away to see how the lookups behave without it.
 */
import { expect, test } from 'vitest';
import { seconds, startSignedIn } from '../../../../dev/testing/middleware';
import { RecordingHost } from '../../../../dev/testing/platform';
import type { CDirectorySearchManager } from '.';

/**
 * Contacts 2 and 3 have the same business number, 089, which is what makes them shared. Contact 1
 * has a number of his own.
 */
const CONTACTS = [
  { contactId: '1', firstName: 'Bo', lastName: 'Ek', businessPhone: '5001', mails: ['bo@example.com'] },
  { contactId: '2', firstName: 'Boris', businessPhone: '089', personalMobile: '0170', imAddress: 'boris@icq' },
  { contactId: '3', firstName: 'Bosse', businessPhone: '089', companyName: 'ACME' },
];

/** The mail client's contacts. */
const BOOK = {
  // Compares beginnings, so "Bo" finds all three contacts.
  get: (name: string) => CONTACTS.filter(({ firstName }) => firstName.startsWith(name)),
  getByContactId: (id: string) => CONTACTS.filter(({ contactId }) => contactId === id),
  getByPhoneNumber: (number: string) => CONTACTS.filter(({ businessPhone }) => businessPhone === number),
  getByEmail: (address: string) => CONTACTS.filter(({ mails }) => mails?.includes(address)),
};

test("the desktop's user finds his favourites, and behind them who else is among his contacts", async () => {
  const host = new RecordingHost();
  host.register('g_outlookContacts', BOOK);
  const frontEnd = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface'] };
  const { root, events } = await startSignedIn('directorySearchManager', { host, frontEnd });
  const { participantManager } = root;
  participantManager.library.buddies.addUsers([{ userid: 'bo@example.com', alias: '', type: 'user' }]);
  await seconds(1);
  const [bo] = participantManager.getOutlookUsersByName('Bo');
  // Links the favourite to his contact. `searchOnLocal` then removes contact 1 from the contacts
  // and shows the favourite, of type USER, in his place.
  if (bo) participantManager.nativeUsersByParticipantId['bo@example.com'] = bo;
  events();
  const manager = root.directorySearchManager as CDirectorySearchManager;
  manager.searchOnLocal({ searchCriteria: { name: 'Bo' } }, 'r1');
  const person = (firstName: string, type = 'NOT_PARTICIPANT') => ({ firstName, type });
  const shared = { isShared: true, sharedNameList: [{ firstName: 'Boris' }, { firstName: 'Bosse' }] };
  expect(events()).toMatchObject([
    [
      'onDirectorySearchMgr_SearchOnNativeResult',
      {
        participants: [person('Bo'), person('Boris'), { ...person('Bosse'), ...shared }],
        nativeUsers: [{ nativeId: '1' }, { nativeId: '2', phoneNumberList: [{ number: '089', isShared: true }] }, {}],
        requestId: 'r1',
      },
    ],
    [
      'onDirectorySearchMgr_SearchOnLocalResult',
      { participants: [person('Bo', 'USER'), person('Boris'), person('Bosse')], requestId: 'r1' },
    ],
  ]);
  expect(manager.searchOnNative({ searchCriteria: { email: 'BO@example.com' } }, 'r2')).toBe(true);
  // Criteria without name and address are refused, and the operation then returns its set answer,
  // false.
  expect(manager.searchOnNative({ searchCriteria: {} })).toBe(false);
  expect(events()).toMatchObject([
    ['onDirectorySearchMgr_SearchOnNativeResult', { participants: [person('Bo')], requestId: 'r2' }],
    ['onDirectorySearchMgr_ErrorOccurred', { labelKey: 'SEARCH_UNKNOWN_PARAMETER' }],
  ]);
  // A number of several contacts gives a list of users who have the number as their participant
  // id; a number of one contact gives that user alone.
  const sharing = participantManager.getOutlookUserByPhoneNumber('089');
  expect(sharing).toMatchObject(['2', '3'].map((nativeId) => ({ nativeId, participantId: '089' })));
  expect(participantManager.getOutlookUserByPhoneNumber('5001')).toMatchObject({ nativeId: '1' });
  host.objects.delete('g_outlookContacts');
  expect([participantManager.getOutlookUserByNativeId('1'), participantManager.getOutlookUsersByName('Bo')]).toEqual([
    undefined,
    [],
  ]);
});
