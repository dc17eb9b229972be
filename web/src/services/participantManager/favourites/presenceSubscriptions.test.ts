/*
 * Checks for whom the session server is asked, when, and for how many seconds. Each test signs a
 * user in to a simulated company and lets simulated time pass. `news` then gives the events and
 * the presence questions since the last look and forgets them, so an empty list proves that
 * nothing was sent in between. The times in the tests follow from a lease of 900 seconds that is
 * renewed after 810.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Company } from '../../../../../dev/server/company';
import { Refusal } from '../../../../../dev/server/webServices';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import type { CCoreLibrary } from '../../../infrastructure/library';

const BO = 'bo@example.com';
const CY = 'cy@example.com';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

const start = async (company?: Company) => {
  al = await startSignedIn('participantManager', { company });
  people = al.root.participantManager;
  await seconds(1);
  news();
};
// Wrapped in a function, because vitest hands its test context to the hook, and `start` would take
// that for a company.
beforeEach(() => start());

/** What the host has heard since the last look, and whose presence the server was asked for, for how long. */
function news() {
  const { commands } = al.company.session;
  // `splice(0)` empties the server's own list, so commands of other kinds are forgotten at each
  // look too.
  const asked = commands.splice(0).filter(({ action }) => action === 'get_buddy_presence');
  return {
    events: al.events().map(([name, data]) => {
      const { from, labelKey } = data as { from?: string; labelKey?: string };
      // An event goes by its origin if it names one, else by its error label, else by its own
      // name. The update after the last follower has left therefore shows up as
      // "_unSubscribePresence".
      return from ?? labelKey ?? name.replace('onParticipantMgr_', '');
    }),
    asked: asked.map(({ fields }) => `${fields['buddyid']} ${fields['expires']}`),
  };
}

test('a presence is followed until nobody wants it any more', async () => {
  people.subscribePresence({ userid: 'Bo@Example.com' }, 'r');
  // Nothing is asked yet: the directory must first tell who this is. The question follows within
  // the next second, with the id in lower case.
  expect(news()).toMatchObject({ events: ['participantAdd', 'participantGet'], asked: [] });
  await seconds(1);
  expect(news().asked).toEqual([`${BO} 900`]);
  people._subscribePresence({ userid: BO, managerName: 'supervisionManager' });
  // Together with the second before, 809 seconds have passed, one less than the renewal needs. Two
  // more bring the next question. The second follower caused none, since Bo was followed already.
  await seconds(808);
  expect([news().asked, people.isPresenceSubscribed('BO@example.com')]).toEqual([[], true]);
  await seconds(2);
  expect(news().asked).toEqual([`${BO} 900`]);

  people.unSubscribePresence({ userid: BO });
  // The host has left already, so this second call finds nothing to remove. It mustn't end what
  // the other manager still follows.
  people.unSubscribePresence({ userid: BO });
  await seconds(1);
  expect(news()).toEqual({ events: [], asked: [] });
  const bo = people.getInfoParticipant(BO);
  // Set by hand, so that it shows below that the last follower's leaving clears the presence.
  // After that one question with 0 seconds goes out, which asks without a lease, and no renewal is
  // left.
  Object.assign(bo ?? {}, { basicPresence: '1|busy', presence: 'busy' });
  people._unSubscribePresence({ userid: BO, managerName: 'supervisionManager' });
  await seconds(1);
  expect(news()).toMatchObject({ events: ['_unSubscribePresence'], asked: [`${BO} 0`] });
  expect([bo?.presence, people.isPresenceSubscribed(BO)]).toEqual([undefined, false]);
  await seconds(900);
  expect(news().asked).toEqual([]);
});

test('a phone that wakes asks again for the presences that are overdue, and for no others', async () => {
  people.subscribePresence({ userid: BO });
  await seconds(1);
  news();
  const wakeAfter = async (minutes: number) => {
    // Moves the clock without running timers, as on a phone that sleeps.
    vi.setSystemTime(Date.now() + minutes * 60_000);
    al.root.connectManager.checkNetworkConnection();
    await seconds(10);
    return news().asked;
  };
  // After 10 minutes, 600 seconds, the renewal isn't due. After 20, 1200 seconds, it is overdue
  // and made up for. That sets a new due time, so the third waking asks nothing.
  expect([await wakeAfter(10), await wakeAfter(10), await wakeAfter(0)]).toEqual([[], [`${BO} 900`], []]);
});

test('only colleagues are asked for who are no favourites, and all of them again after a break', async () => {
  const { buddies } = al.root.getProtectedObject('core') as CCoreLibrary;
  buddies.addUsers([{ userid: BO, type: 'user' }]);
  people.party(CY);
  await seconds(1);
  news();
  for (const userid of [BO, 'zoe@x.temp', 'who@else.org']) people.subscribePresence({ userid });
  await seconds(1);
  expect(news().asked).toEqual([]);
  people.subscribePresence({ userid: CY });
  await seconds(1);
  expect(news().asked).toEqual([`${CY} 900`]);
  al.company.reachable = false;
  // The renewal falls into the break and must pass without a question. Once the server is back, Cy
  // is asked for exactly once, and the three who were never asked for stay out.
  await seconds(900);
  expect(news().asked).toEqual([]);
  al.company.reachable = true;
  await seconds(60);
  expect(news().asked).toEqual([`${CY} 900`]);
});

test('many are followed with one question for each, and whoever could not be found is looked for again', async () => {
  const { people: staff, web } = al.company;
  const logins = ['dee', 'eva', 'fay'];
  const userids = logins.map((login) => staff.hire(login).email);
  for (const userid of userids) people.subscribePresence({ userid });
  await seconds(1);
  expect(news().asked).toEqual(userids.map((userid) => `${userid} 900`));
  // While the directory refuses, nobody knows whether Bo is a colleague, so he is followed but not
  // asked for. The renewal looks for him again and then asks for him along with the others.
  web.soap('ZukContactProfile', 'getContactProfile', new Refusal('ERROR_SERVICE_UNAVAILABLE', 'later'));
  people.subscribePresence({ userid: BO });
  await seconds(1);
  expect(news().asked).toEqual([]);
  web.soap('ZukContactProfile', 'getContactProfile', { loginName: 'bo', officePhone: '5001', email: BO });
  await seconds(811);
  expect(news().asked).toEqual([...userids, BO].map((userid) => `${userid} 900`));
  // What the user wants of the server goes first.
  people.requestPresenceFromQad();
  people.setUserNote('In a call');
  await seconds(1);
  // Position 1 means that a single question went ahead of the user's command. The other three had
  // to wait.
  expect(al.company.session.commands.map(({ action }) => action).indexOf('set_presence')).toBe(1);
});

test('a followed presence stays current, whoever else asks for it', async () => {
  const bo = await startSignedIn({ company: al.company, login: 'bo' });
  const change = async (presence: string) => {
    const { server } = bo.root.participantManager.library;
    server.send(undefined, undefined, 'set_presence', { presence: [`_user:any:${presence}`] });
    await seconds(1);
    return people.getInfoParticipant(BO)?.presence;
  };
  people.party(BO);
  await seconds(1);
  // That "robert" is Bo's login, too, only the directory knows.
  al.company.web.soap('ZukContactProfile', 'getContactProfile', { loginName: 'bo', officePhone: '5001', email: BO });
  // The first login is known already, the second has to be looked up, so the extra request takes
  // both ways to the server. Neither may shorten the lease, or Bo's next change wouldn't arrive.
  for (const [presence, login] of [
    ['busy', 'bo'],
    ['away', 'robert'],
  ] as const) {
    people.subscribePresence({ userid: BO });
    people.getCollaborationPresence({ login }, 'p');
    await seconds(1);
    expect(await change(presence)).toBe(presence);
    people.unSubscribePresence({ userid: BO });
    await seconds(1);
  }
  people.subscribePresence({ userid: BO });
  await seconds(1);
  news();
  bo.root.participantManager.createFavourite({ type: 'USER', userid: 'al@example.com' });
  await seconds(1);
  // The question with 0 seconds is the data model's own and replaces the lease. The one with 900
  // must come after it to restore the following.
  expect(news().asked).toEqual([`${BO} 0`, `${BO} 900`]);
  expect(await change('busy')).toBe('busy');
});

test('nobody is followed without a name, or where the server is too old for it', async () => {
  people.subscribePresence(undefined);
  people.unSubscribePresence({});
  people._subscribePresence({ userid: BO });
  const [missing, version] = ['MISSING_USER_ID_PARAMETER', 'SUBSCRIBE_PRES_UNUSABLE_FEATURE_FOR_THIS_VERSION'];
  expect(news().events).toEqual([missing, missing, 'MISSING_MANAGER_NAME_PARAMETER']);
  // With the older server the version is checked before the parameters, so the empty object gets
  // the version error too. The call meant for managers does nothing and reports nothing, hence two
  // events for three calls.
  await start(new Company({ api: '8.0' }));
  people.subscribePresence({ userid: BO });
  people.unSubscribePresence({});
  people._subscribePresence({ userid: BO, managerName: 'supervisionManager' });
  expect([news().events, people.isPresenceSubscribed(BO)]).toEqual([[version, version], false]);
});
