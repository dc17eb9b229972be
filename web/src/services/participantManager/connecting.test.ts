/*
 * Tests how what is known of people and devices follows connections, restarts and news from other
 * managers. Each test runs a signed-in middleware against a simulated company, changes something
 * on the server, the host or another manager, lets some seconds pass and then compares events or
 * participants. `start` replaces the shared `al` and `people`, and a restart is played by starting
 * again with the same company and folder. Reading the events also uses them up, so a bare
 * `heard()` discards whatever came before the step under test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { line } from '../../../../dev/server/sessionServer';
import {
  acceptServers,
  logIn,
  newFolder,
  type SignedIn,
  type StartOptions,
  seconds,
  startMiddleware,
  startSignedIn,
} from '../../../../dev/testing/middleware';

const BO = 'bo@example.com';

let al: SignedIn;
let people: SignedIn['root']['participantManager'];

async function start(options: StartOptions = {}): Promise<void> {
  al = await startSignedIn('participantManager', options);
  people = al.root.participantManager;
}
beforeEach(() => start());

/**
 * Shortens each event to its name, the participant's type and the request id without its closing
 * number, leaving out what is missing. `onParticipantMgr_localParticipantChange` with the id
 * `QOR_RefreshDevicesStateConnectSuccess_17` becomes "localParticipantChange
 * QOR_RefreshDevicesStateConnectSuccess", which can be compared although the number differs at
 * every run.
 */
const heard = () =>
  al.events().map(([name, data]) => {
    const { requestId = '', participant } = data as { requestId?: string; participant?: { type: string } };
    return [name.replace(/.*_/, ''), participant?.type, requestId.replace(/_\d+$/, '')].filter(Boolean).join(' ');
  });

test('the devices are told at every connection, and their states again after a break', async () => {
  const devices = 'localParticipantDevicesLoaded';
  const states = 'localParticipantChange QOR_RefreshDevicesStateConnectSuccess';
  const first = heard();
  // The first connection announces the devices but doesn't ask for their states again; only a
  // reconnection does both.
  expect([first.includes(devices), first.includes(states)]).toEqual([true, false]);
  al.company.reachable = false;
  await seconds(300);
  heard();
  al.company.reachable = true;
  await seconds(60);
  const again = heard();
  expect([again.includes(devices), again.includes(states)]).toEqual([true, true]);
});

test('late answers undo neither the state of a device that the server has pushed since, nor what a newer question has brought', async () => {
  const { company } = al;
  company.delayAnswers(5, ({ headers }) => headers['soapaction'] === 'getDevicesState');
  // Waits one second only, so that the delayed answer is still on its way when the test changes
  // the state. `state` then waits ten seconds, long enough for the answer to come in and do its
  // damage, if it could.
  const ask = async () => {
    people.library.zukProtocol.refreshDevicesState();
    await seconds(1);
  };
  const state = async () => {
    await seconds(10);
    return people.localParticipant.getDataOfThisDevice('desk1')?.state;
  };
  await ask();
  company.deviceStates.set('al', 'desk1', 'OUT_OF_SERVICE');
  expect(await state()).toBe('OUT_OF_SERVICE');
  await ask();
  // His pipe is away, so that only the next question tells him.
  company.session.pushEvent = () => {};
  company.deviceStates.set('al', 'desk1', 'IN_SERVICE');
  await ask();
  expect(await state()).toBe('IN_SERVICE');
});

test('whom nobody has needed leaves the store ten minutes after the start, and comes back when he is', async () => {
  for (const text of [BO, '0891234567']) people.party(text);
  await seconds(2);
  const bo = people.getInfoParticipant(BO);
  // Without `wasUsed` he counts as unneeded when the store is purged. Without `canonicalNumber` he
  // would be a candidate for the number conversion at the next connection, which must pass him
  // over.
  Object.assign(bo as object, { wasUsed: undefined, canonicalNumber: undefined });
  const stored = () =>
    new Promise((done) => {
      const table = people.getStorageTableNameOfNonFavourites() ?? '';
      people.library.localStorage.getAll(table, (rows) =>
        done(
          Object.keys(rows)
            .filter((id) => /^\d/.test(id))
            .sort(),
        ),
      );
    });
  expect(await stored()).toEqual(['0891234567', '5001']);
  await seconds(600);
  // The reconnection runs the number conversion again. If it didn't skip those who were removed,
  // it would update him and so bring him back into the store. In memory he has been all along.
  al.company.session.pipe?.cut();
  await seconds(30);
  expect([await stored(), people.getInfoParticipant(BO)]).toEqual([['0891234567'], bo]);
  people.updateParticipant({ userid: BO }, 'userid');
  expect(await stored()).toEqual(['0891234567', '5001']);
});

test.each([
  ['a caller', 1],
  ['somebody who is being looked for', 0],
])('%s turns out to be a conference bridge', async (_name, delay) => {
  people.party('0891234567');
  await seconds(delay);
  heard();
  const { systemManager } = al.root;
  const bridge = { phone: '0891234567', format: 'PHONE', name: 'Paris', language: 'fr' } as const;
  // Nobody is known under the second number. It must be passed over without an event, so exactly
  // one update is expected.
  Object.assign(systemManager.systemParameters, { invitationPhones: [bridge, { ...bridge, phone: '4711' }] });
  const told = { parameters: systemManager.systemParameters };
  systemManager.dispatch('onSystemMgr_systemParametersChange', [told]);
  expect(heard()).toEqual(['participantUpdate SERVICE']);
  // Gives a search that was still running time to answer. Its result must not turn the bridge back
  // into an ordinary caller.
  await seconds(1);
  expect(people.party('0891234567')?.type).toBe('SERVICE');
});

test('a contact that changes in the phone is looked up again at once', async () => {
  const rename = (givenName: string) => {
    al.host.contacts = [{ rawId: '1', name: { givenName }, phoneNumbers: [{ type: 'home', value: '0891234567' }] }];
  };
  rename('Zoe');
  people.party('0891234567');
  await seconds(1);
  rename('Zora');
  const { nativeInterface } = al.root;
  if (!('getMacAddress' in nativeInterface)) throw new Error('There is no native interface');
  // No participant has contact "2", so that change must do no harm. The other id comes as the
  // number 1 although the contact has the string "1": the two match only because the id is made a
  // string before the comparison.
  for (const contactId of ['2', 1]) nativeInterface.dispatch('onNativeInterface_nativeContactChange', [{ contactId }]);
  heard();
  await seconds(1);
  expect(heard()).toContain('participantUpdate UNKNOWN');
  expect(people.serializeParticipant(people.party('0891234567'))).toMatchObject({ firstName: 'Zora' });
});

test('somebody of another company can be written to after a restart, and the host hears only of whom it knows', async () => {
  const { company } = al;
  const options = { company, folder: newFolder() };
  await start(options);
  for (const address of ['ann@x.org', 'ben@x.org']) people.party(address);
  await seconds(1);

  await start(options);
  // Only Ann is shown to the host in this run. Ben is known from the store as well, but the host
  // hasn't heard of him.
  people.serializeParticipant(people.party('ann@x.org'));
  heard();
  company.session.pushTo('al', 'SetFederatedServer', 'server_name=s', 'domain_name=x.org');
  await seconds(1);
  const news = al.events().filter(([name]) => name === 'onParticipantMgr_participantUpdate');
  // `toMatchObject` also compares the length of the list, so an update about Ben would fail here.
  expect(news).toMatchObject([
    [expect.anything(), { participant: { userid: 'ann@x.org', imCapabilities: { imQOR: true } } }],
  ]);

  // Now the domain is named during the sign-in itself. Ben can be written to without having been
  // shown, and no event mentions either of the two.
  company.session.welcome(() => [line('SetFederatedServer', 'server_name=s', 'domain_name=x.org')]);
  await start(options);
  expect(people.getInfoParticipant('ben@x.org')?.imCapabilities).toMatchObject({ imQOR: true, imMain: 'ben@x.org' });
  expect(JSON.stringify(al.events())).not.toContain('@x.org');
});

test('a start looks at whom it knows from before a few times, however many other companies there are', async () => {
  const folder = newFolder();
  const { company, root } = await startSignedIn({ folder });
  root.participantManager.party('ann@x.org');
  await seconds(1);
  company.session.welcome(() =>
    Array.from({ length: 20 }, (_, index) => line('SetFederatedServer', 'server_name=s', `domain_name=y${index}.org`)),
  );
  const phone = await startMiddleware({ company, folder });
  acceptServers(phone.root);
  // The spy has to be in place before the sign-in, which is why this start is done in separate
  // steps instead of with `startSignedIn`.
  const asked = vi.spyOn(phone.root.systemManager, 'isThisUrlInFedaratedDomains');
  await logIn(phone.root);
  // Makes sure that Ann has come back from the store. Otherwise nobody would ask about her, and
  // the limit below would hold for no reason.
  expect(phone.root.participantManager.getInfoParticipant('ann@x.org')).toBeDefined();
  expect(asked.mock.calls.filter(([address]) => address === 'ann@x.org').length).toBeLessThan(10);
});
