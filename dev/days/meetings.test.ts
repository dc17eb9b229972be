import { vi } from 'vitest';
import type { CMeetingManager } from '../../web/src/services/meetingManager';
import type { CPresentationManager } from '../../web/src/services/presentationManager';
import type { CSharingManager } from '../../web/src/services/sharingManager';
import { Company } from '../server/company';
import type { Conversation } from '../server/conversations';
import { seconds } from '../testing/middleware';
import { type Colleague, followMessages, startColleague } from './colleague';
import { type Day, type Deed, type Dice, diary, dice, testDays } from './weather';

/**
 * A day in a meeting: three or four people, each with his own phone, come into one conference, talk, write, mute each other,
 * lead, present, share, leave and come back, and their connections break now and again. Whenever it is calm, each host has to
 * show what the server holds.
 *
 *     CHAOS=1-100 npx vitest run dev/days/meetings.test.ts
 */
/**
 * Days on which two come in at once, the owner comes back, whoever shares his screen hangs up, during a break too, somebody
 * begins a lecture who thinks better of talking, and people write while the others' pipes are broken.
 */
const KNOWN = [4, 14, 34, 216, 1440, 1897, 2989];

const PEOPLE = ['al', 'bo', 'cy', 'dee'];

async function live(seed: number): Promise<Day> {
  const decide = dice(seed);
  const { pick, upTo, happen, random } = decide;
  const company = new Company();
  const { note, story } = diary();
  const problems: string[] = [];
  const logins = PEOPLE.slice(0, pick(3, 4));
  for (const login of logins) company.people.hire(login);
  const [owner, ...invited] = logins.map((login) => company.people.userIdOf(login));
  const { id } = company.conferences.add({ owner, roster: invited.join(';') });
  const colleagues: Colleague[] = [];
  for (const login of logins) {
    colleagues.push(await startColleague({ company, login, seed, decide, note, problems }));
  }
  vi.spyOn(Math, 'random').mockImplementation(random);
  const wrongMessages = followMessages(company, colleagues);
  const parts = colleagues.map((colleague) => takePart(colleague, id, decide));

  for (let rounds = upTo(2, 8); rounds > 0 && !problems.length; rounds--) {
    for (let count = upTo(5, 20, 40); count > 0; count--) {
      happen(
        parts.flatMap((deeds) => deeds()),
        note,
      );
      await seconds(upTo(0, 0.01, 0.05, 0.3, 2, 5, 10));
    }
    note('all is calm');
    for (const { weather, phone } of colleagues) {
      weather.clear();
      phone.root.connectManager.checkNetworkConnection();
    }
    await seconds(60);
    // The conference's call may still ring at somebody who was sent away while he came in: he answers.
    for (const { calls, phone } of colleagues) {
      for (const { callId, sipSessionId } of calls.notices) phone.manager.answerCall(callId, sipSessionId);
    }
    await seconds(60);
    for (const colleague of colleagues) problems.push(...compare(colleague, id));
  }
  for (const { calls } of colleagues) problems.push(...calls.problems);
  return { problems: [...problems, ...wrongMessages()], story: story() };
}

/** Gives what somebody can do in the meeting now: his host offers most to those who are in it, and some to leaders only. */
function takePart({ login, phone, weather, screen }: Colleague, callId: string, { pick, upTo }: Dice): () => Deed[] {
  const { root, manager, company } = phone;
  const meetings = root.meetingManager as CMeetingManager;
  const presentations = root.presentationManager as CPresentationManager;
  const sharing = root.sharingManager as CSharingManager;
  const own = company.people.userIdOf(login);
  let last = 0;
  const requestId = () => `${login}${++last}`;
  const conversation = () => manager.library.conversations.getConversation(callId);
  const documentId = () => pick(...Object.keys(conversation()?.documents.docs ?? {})) ?? '';
  const somebody = () => ({ userid: pick(...Object.keys(conversation()?.members.users ?? {})) ?? '' });
  const share = () => {
    sharing.openSession({ callId }, requestId());
    setTimeout(() => sharing.publish({ callId, appName: 'DESKTOP' }, requestId()), upTo(100, 2000));
  };
  const endSharing = () =>
    company.conversations.change(() => {
      const leg = company.conversations.all.get(callId)?.legOf(own, 'appshare');
      if (leg) leg.state = 'GONE';
    });
  const anybody: Deed[] = [
    [6, 'comes into the messages', () => meetings.joinMeeting({ callId }, requestId())],
    [8, 'comes in', () => manager.joinMeetingWithAudio(callId, requestId())],
    [3, 'loses the pipe', () => weather.breakPipes()],
    [3, 'is away', () => weather.breakOff(upTo(1, 10, 40))],
  ];
  const member: Deed[] = [
    [6, 'hangs up', () => manager.releaseCall(callId, undefined, requestId())],
    [4, 'leaves the messages', () => manager.closeIMSession(callId, requestId())],
    [6, 'writes', () => manager.sendIM({ sessionId: callId, message: requestId() }, requestId())],
    [1, 'shares no more', endSharing],
  ];
  const leader: Deed[] = [
    [2, 'mutes somebody', () => manager.muteParticipant(somebody(), callId, requestId())],
    [2, 'lets somebody speak', () => manager.unMuteParticipant(somebody(), callId, requestId())],
    [1, 'mutes all', () => manager.muteAll({ callId }, requestId())],
    [1, 'begins a lecture', () => manager.muteAllParticipants(callId)],
    [1, 'ends the lecture', () => manager.unmuteAllParticipants(callId, requestId())],
    [1, 'records', () => manager.startMeetingRecording({ callId }, requestId())],
    [1, 'records no more', () => manager.stopMeetingRecording({ callId }, requestId())],
    [
      2,
      'lets somebody lead',
      () => manager.promoteToLeader({ sessionId: callId, userIdToPromote: somebody().userid }, requestId()),
    ],
    [1, 'hangs up for somebody', () => manager.dropAudioParticipant(somebody(), callId, requestId())],
    [1, 'sends somebody away', () => manager.removeParticipant(callId, somebody().userid, requestId())],
    [1, 'adds a document', () => manager.addDocument({ callId, listFiles: [new File(['x'], 'Plan.ppt')] })],
    [2, 'presents', () => presentations.startPresentation({ callId, documentId: documentId() }, requestId())],
    [1, 'turns the page', () => presentations.gotoPage({ callId, documentId: documentId(), page: 2 }, requestId())],
    [1, 'ends the presentation', () => presentations.stopPresentation({ callId }, requestId())],
    [2, 'shares', share],
  ];
  return () => {
    const isIn = screen.lines.has(`in ${callId} ${own}`);
    const deeds = [...anybody, ...(isIn ? member : []), ...(isIn && manager.amIaLeader(callId) ? leader : [])];
    return deeds.map(([weight, name, act]) => [weight, `${login} ${name}`, act]);
  };
}

/** What the server holds of the meeting for somebody who is in it, as his screen shows it. */
function heldFor(userid: string, { id, legs, pairs, presentation }: Conversation): Map<string, string> {
  const lines = new Map<string, string>();
  const show = (name: string, ...parts: (string | false | undefined)[]) =>
    lines.set(`in ${id} ${name}`, parts.filter(Boolean).join(' '));
  for (const member of new Set(legs.map((leg) => leg.userid))) {
    const own = legs.filter((leg) => leg.userid === member);
    const has = (type: string) => own.some((leg) => leg.type === type);
    const media = [has('im') && 'writes', has('audio') && 'talks', has('appshare') && 'shares'];
    const isMuted = own.some((leg) => leg.isMuted);
    const isLeader = own.some((leg) => leg.isLeader);
    if (!has('recording')) show(member, ...media, isMuted && 'muted', isLeader && 'leads');
  }
  const isRecorded = legs.some(({ type }) => type === 'recording');
  show('about', pairs['subject'], pairs['lecture_mode'] === 'true' && 'as a lecture', isRecorded && 'recorded');
  const [, , , document, , page] = presentation?.told ?? [];
  if (page) show('page', `${document} ${page}`);
  for (const leg of legs) {
    const isOffered = leg.type === 'appshare' && leg.state === 'ACTIVE' && leg.userid !== userid;
    if (isOffered) show(`screen ${leg.pairs?.['fmtp']}`, 'shown');
  }
  return lines;
}

/** What a host shows of the meeting otherwise than the server holds it. */
function compare({ login, phone, screen, calls }: Colleague, callId: string): string[] {
  const { conversations, people } = phone.company;
  const userid = people.userIdOf(login);
  const meeting = conversations.all.get(callId);
  const own = meeting?.legs.filter((leg) => leg.userid === userid) ?? [];
  const held = meeting && own.length ? heldFor(userid, meeting) : new Map<string, string>();
  const start = `in ${callId} `;
  // The owner may also be shown his meeting while he isn't in it.
  const isShown = screen.lines.has(start + userid);
  const isHeld = (name: string) => name.startsWith(start) && !/ document | "/.test(name);
  const shown = [...screen.lines].filter(([name]) => isShown && isHeld(name));
  const all = new Map([...held, ...shown]);
  const differences = [...all.keys()].flatMap((name) => {
    const [seen, known] = [new Map(shown).get(name), held.get(name)];
    return seen === known ? [] : `${login} sees ${name}: ${seen}, and the server has ${known}`;
  });
  if (own.some(({ state }) => state === 'RINGING_INCOMING')) differences.push(`${login}'s phone rings in vain`);
  return [...differences, ...calls.compare()];
}

testDays('day %i of meetings ends well', KNOWN, live);
