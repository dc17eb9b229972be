/*
 * Drives the contact list manager through a signed-in middleware and compares the events that
 * reach the host. Each step goes through `heard`, which runs it, waits a second for the server's
 * answers and pushes, and takes the events. The first test is one long sequence: whether a list
 * counts as new depends on what the earlier steps made the server tell, so its steps can't be
 * reordered. The second sends five faulty requests in one step and tells their errors apart by
 * request id.
 */
import { expect, test } from 'vitest';
import { logIn, type SignedIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CContactListManager } from '.';

const start = async () => {
  const frontEnd = { zukAccess: 'ui_desktop', managersToStart: ['contactListManager'] };
  const middleware: SignedIn = await startSignedIn('contactListManager', { frontEnd });
  const manager = middleware.root.contactListManager as CContactListManager;
  /** What the host hears after the step, without the manager's name in front. */
  const heard = async (step: () => void) => {
    step();
    await seconds(1);
    // Reading the events uses them up, so each call returns only what has come since the last
    // reading. `onContactListMgr_whiteListCreated` becomes `whiteListCreated`.
    return middleware.events().map(([name, ...data]) => [name.replace('onContactListMgr_', ''), ...data]);
  };
  return { ...middleware, manager, heard };
};

test('lists are read, replaced and removed, and the host hears of his own user only', async () => {
  const { manager, heard, root, company } = await start();
  const set = ['operationSuccess', { operation: 'setContactList' }];
  const removed = ['operationSuccess', { operation: 'removeContactList' }];
  const white = { phoneNumbers: ['5002'], name: 'WhiteList' };
  const team = { phoneNumbers: ['5001', '5002'], name: 'Team' };
  // The id "r1" appears in neither expected event: a pushed change carries no request id, and the
  // success event names only the operation.
  const setTeam = () => manager.setContactList({ contactListName: 'Team', phoneNumbers: team.phoneNumbers }, 'r1');

  // An answer to a reading isn't noted in `myContactLists`, so the first change below still counts
  // as new.
  expect(await heard(() => manager.getWhiteList('r2'))).toEqual([
    ['whiteListUpdated', { phoneNumbers: ['5001', '5002'], name: 'WhiteList', requestId: 'r2' }],
  ]);
  // Whatever the server pushes first of a list, the host hears that the list is new.
  expect(await heard(() => manager.setWhiteList({ phoneNumbers: ['5002'] }))).toEqual([
    ['whiteListCreated', white],
    set,
  ]);
  // The numbers are the same as before, but "private" is now noted, so the same push is told as an
  // update.
  expect(await heard(() => manager.setWhiteList({ phoneNumbers: ['5002'] }))).toEqual([
    ['whiteListUpdated', white],
    set,
  ]);
  expect(await heard(setTeam)).toEqual([['contactListCreated', team], set]);
  expect(await heard(setTeam)).toEqual([['contactListUpdated', team], set]);
  expect(await heard(() => manager.getContactList({ contactListName: 'Team' }, 'r3'))).toEqual([
    ['contactListUpdated', { ...team, requestId: 'r3' }],
  ]);
  // The names come straight from the server here, hence "private" where the other events say
  // "WhiteList".
  expect(await heard(() => manager.getContactLists('r4'))).toEqual([
    ['contactListsUpdated', { contactList: [{ ...white, name: 'private' }, team], requestId: 'r4' }],
  ]);
  expect(await heard(() => manager.removeContactList({ contactListName: 'Team' }))).toEqual([
    ['contactListDeleted', { name: 'Team' }],
    removed,
  ]);
  // The removal has deleted the note of "Team", so the same call creates it again.
  expect(await heard(setTeam)).toEqual([['contactListCreated', team], set]);
  expect(await heard(() => manager.removeWhiteList())).toEqual([['whiteListDeleted', { name: 'WhiteList' }], removed]);

  // The event is pushed to al but names bo as the list's owner, so it must be dropped before it
  // touches the notes or the host.
  const change = '<loginName>bo</loginName><contactListName>private</contactListName>';
  const hisColleagues = `<jebEvent><contactList><onContactListRemoved>${change}</onContactListRemoved></contactList></jebEvent>`;
  expect(await heard(() => company.session.pushTo('al', 'JebEvent', '', hisColleagues))).toEqual([]);
  // Notes "private" for al before he logs out. Without this step the last expectation would hold
  // even if the notes outlived the change of user.
  await heard(() => manager.setWhiteList({ phoneNumbers: ['5002'] }));
  root.connectManager.logout();
  await seconds(1);
  await logIn(root, 'bo');
  expect(await heard(() => manager.setWhiteList({ phoneNumbers: ['5002'] }))).toEqual([
    ['whiteListCreated', white],
    set,
  ]);
});

test('a request that says too little, or that the server refuses, is told with its request id', async () => {
  const { manager, heard } = await start();
  // A refusal ends only its own call, so the later calls of the step still run.
  const errors = await heard(() => {
    manager.setWhiteList({ phoneNumbers: [] }, 'r1');
    manager.setContactList({ phoneNumbers: ['1'] }, 'r2');
    manager.setContactList({ contactListName: 'Team' }, 'r3');
    manager.getContactList(undefined, 'r4');
    // The server knows the white list by another name.
    manager.getContactList({ contactListName: 'WhiteList' }, 'r5');
  });
  const calledApiParameters = { jsonObj: { contactListName: 'WhiteList' }, requestId: 'r5' };
  // "r1" and "r3" both lack numbers but get different labels, because `setWhiteList` checks them
  // itself before it calls `setContactList`.
  expect(errors).toMatchObject([
    ['ErrorOccurred', { requestId: 'r1', labelKey: 'MISSING_CONTACTLISTNUMBERS_IN_CONTACTLIST' }],
    ['ErrorOccurred', { requestId: 'r2', labelKey: 'MISSING_CONTACTLISTNAME_IN_CONTACTLIST' }],
    ['ErrorOccurred', { requestId: 'r3', labelKey: 'MISSING_PHONENUMBERS_IN_CONTACTLIST' }],
    ['ErrorOccurred', { requestId: 'r4', labelKey: 'MISSING_CONTACTLISTNAME_IN_CONTACTLIST' }],
    [
      'ErrorOccurred',
      {
        requestId: 'r5',
        resultCode: 'ERROR_UNKNOWN_LIST',
        webService: 'ZUKContactList',
        webServiceOperation: 'getContactList',
        calledApi: 'getContactList',
        calledApiParameters,
        middleWareInfo: { comment: 'getContactList callback : error on onGetContactListResponse' },
      },
    ],
  ]);
});
