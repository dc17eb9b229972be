/*
 * Signs a user in against a simulated company, pushes server events at him and checks two things:
 * which events the host gets, and what the local participant then holds. Reading the events also
 * empties their list, so each expectation covers only what has happened since the last reading.
 * The setup reads once for that reason, after giving the sign-in a second to settle.
 */
import { beforeEach, expect, test } from 'vitest';
import { type SignedIn, seconds, startSignedIn } from '../../../../../dev/testing/middleware';
import { el, serialize } from '../../../infrastructure/formats/xmlWriter';
import type { CLocalParticipant } from './localParticipant';

let al: SignedIn;
let user: CLocalParticipant;

beforeEach(async () => {
  al = await startSignedIn('participantManager', 'systemManager');
  user = al.root.participantManager.localParticipant;
  await seconds(1);
  al.events();
});

/**
 * The greedy pattern cuts up to the last underscore, so "onParticipantMgr_localParticipantChange"
 * becomes "localParticipantChange".
 */
const names = () => al.events().map(([name]) => name.replace(/.*_/, ''));

/** The web services push the user's account. */
async function push(details: Readonly<Record<string, string>>, ...devices: string[]): Promise<string[]> {
  // Details given by a test replace the defaults of the same name. Without device ids the account
  // has no devices at all.
  const content = [
    ...Object.entries({ loginName: 'al', firstName: 'Al', name: 'Bundy', ...details }).map(([name, text]) =>
      el(name, text),
    ),
    ...devices.map((id) => el('devices', [el('type', 'DESKPHONE'), el('id', id), el('label', ''), el('subType', '')])),
  ];
  const event = el('jebEvent', [el('framework', [el('onFrameworkAccountInfoChanged', content)])]);
  al.company.session.pushTo('al', 'JebEvent', '', serialize(event));
  await seconds(1);
  return names();
}

test('a changed account is told once, and a device that stays keeps what was known of it', async () => {
  await push({}, 'desk1', 'desk9');
  // The pushed devices carry no state, so this one can survive the next push only if it is taken
  // over from the old record.
  Object.assign(user.getDataOfThisDevice('desk1') ?? {}, { state: 'OUT_OF_SERVICE' });
  expect(await push({ language: 'fr' }, 'desk1', 'desk9')).toEqual(['localParticipantChange']);
  expect(await push({ language: 'fr' }, 'desk1', 'desk9')).toEqual([]);
  expect(user).toMatchObject({ language: 'fr', devices: [{ id: 'desk1', state: 'OUT_OF_SERVICE' }, { id: 'desk9' }] });
  // Identity matters here, not just equal content: both sides must hold the same array.
  expect(user.devices).toBe(al.root.participantManager.library.zukProtocol.getUserDevices());
  // The push is awaited before the devices are read, so both values are from after it.
  expect([await push({ userType: 'PYX_FLEXOFFICE' }), user.devices]).toEqual([['localParticipantChange'], []]);
  // The session server knows him as a PYX user only.
  al.company.session.pushTo('al', 'UpdateBuddyData', 'al@example.com', 'wuz', 'userType=PYX', 'firstName=Albert');
  await seconds(1);
  expect(names()).toEqual(['localParticipantChange']);
  expect(user).toMatchObject({ userType: 'PYX_FLEXOFFICE', participant: { firstName: 'Albert' } });
});

test('what he may do comes with his preferences', async () => {
  const { systemManager } = al.root;
  const prefer = async (...pairs: string[]) => {
    al.company.session.pushTo('al', 'SetUserPreferences', 'screen_name=Big Al', ...pairs);
    al.company.session.pushTo('al', 'UpdateBuddy', 'al@example.com', '1|busy', '', '');
    await seconds(1);
    return [systemManager.presentationsTypesAllowed['ppt'], systemManager.maximumConferenceDuration.scheduled];
  };
  // The conferencing interface has a limit of its own.
  expect(await prefer('presentations_allowed=false', 'max_sched_conf_duration=x')).toEqual([false, 7200]);
  expect(await prefer('presentations_allowed=1', 'max_sched_conf_duration=3600')).toEqual([true, 3600]);
  // An empty flag counts as no, and a limit of 0 as none, so the 3600 set before gives way to 7200
  // again.
  expect(await prefer('presentations_allowed=', 'max_sched_conf_duration=0')).toEqual([false, 7200]);
  expect(await prefer('presentations_allowed=maybe')).toEqual([false, 7200]);
});
