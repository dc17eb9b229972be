/*
 * Keeps, as lines of text, what a host can display from the events it has heard. Screen first
 * takes in the events that a phone has already sent and then follows new ones; a table at the end
 * finds a handler by event name, which writes, replaces or removes lines. The names of lines serve
 * as keys and as paths: the details of a meeting, a group or a communication start with its kind
 * and id, so that one call can take them away together. Lines are stored with the ids that the
 * events gave, and numbers give way to their owners when lines are compared or read.
 */
import type { SignedIn } from '../testing/middleware';

/** Somebody as events name him. */
interface Party {
  readonly userid?: string;
  readonly phoneNumber?: string;
  readonly canonicalNumber?: string;
  readonly isFavourite?: boolean;
  readonly presence?: string;
}
interface Member {
  readonly partyInfo?: { readonly participant?: Party };
  readonly participant?: Party;
  readonly right?: string;
  readonly role?: string;
  readonly roles?: string;
}
interface Group {
  readonly identifier: string;
  readonly members?: readonly Member[];
  readonly membersAdded?: readonly Member[];
  readonly membersModified?: readonly Member[];
  readonly membersRemoved?: readonly Member[];
}
interface Route {
  readonly destination: readonly { readonly type: string; readonly number?: string; readonly selected?: boolean }[];
}

interface Message {
  readonly senderParticipant?: Party;
  readonly message: string;
}

/** What events tell, as far as a screen shows it. */
interface Told {
  readonly callId: string;
  readonly id: string;
  readonly identifier: string;
  readonly messageId: string;
  readonly meeting: { callId: string; subject: string; listInvited: Party[]; timeInfo?: { end_utc: number } };
  readonly group: Group;
  readonly groups?: readonly Group[];
  readonly supervisionUsers: readonly { member?: Party; groupId: string; dynState: { telState: string } }[];
  readonly routingState: { presentationRoute?: Route[]; forwardRoute?: Route[]; overflowRoute?: Route[] };
  readonly filteringLevel: string;
  readonly isTyping: boolean;
  readonly imDatas: Message & { readonly id: string };
  readonly allImDatas: readonly Message[];
  readonly profiles: readonly { name: string }[];
  readonly participants: readonly Party[];
  readonly participant: Party;
  readonly from: string;
  readonly unRead: boolean;
  readonly isMissed?: boolean;
  readonly nbOfflineIMs: number;
  readonly document?: { readonly id: string; readonly status: string };
  readonly meetingCallId?: string;
  readonly meetingDoc: { readonly id: string; readonly curPageName?: string };
  readonly statusInformation?: Partial<Record<string, unknown>>;
  readonly sessionId: string;
  readonly subject?: string;
  readonly lecture_mode?: boolean;
  readonly meetingRecordingOnGoing?: boolean;
}

/** The servers know somebody outside by his number only, in any of its forms. */
const idOf = ({ userid = '', canonicalNumber, phoneNumber }: Party = {}) =>
  (userid.includes('@') ? userid : canonicalNumber || phoneNumber || userid) || 'nobody';
/** People are sorted by number, which stays when somebody's user id becomes known. */
const keyOf = ({ phoneNumber, userid }: Party) => String(phoneNumber || userid);
/**
 * Sorts a copy, because the list belongs to the event. The order in which an event lists people
 * thus makes no difference to the text.
 */
const namesOf = (parties: readonly Party[]) =>
  [...parties]
    .sort((one, other) => keyOf(one).localeCompare(keyOf(other)))
    .map(idOf)
    .join();
/**
 * Only an explicit false leaves a destination out; one without the flag counts as selected.
 * Without a number the text ends in a space, as in "VOICEMAIL ".
 */
const placesOf = (routes: readonly Route[] = []) =>
  routes.flatMap(({ destination }) =>
    destination.flatMap(({ type, number = '', selected }) => (selected === false ? [] : `${type} ${number}`)),
  );

/**
 * What a phone shows its user, beside his calls: each line under a name of its own, such as "meeting conf1". It only knows
 * what the host has heard, so whatever an event has kept from it is missing.
 */
export class Screen {
  /**
   * Names and texts as they were heard, with numbers not yet replaced, so that an owner learnt
   * later still applies to older lines.
   */
  readonly #lines = new Map<string, string>();
  /** User ids by number, for lines that were shown before it was known whose number it is. */
  readonly #owners = new Map<string, string>();

  constructor(phone: SignedIn) {
    // Events without a handler are ignored. The cast checks nothing: no event fills all fields of
    // Told, and a handler may rely only on those that its own event carries.
    const hear = (name: string, data: unknown) => EVENTS[name]?.(this, data as Told);
    for (const [name, data] of phone.events()) hear(name, data);
    phone.onEvent(({ name, data }) => hear(name, data[0]));
  }

  get lines(): Map<string, string> {
    return new Map(Array.from(this.#lines, ([name, text]) => [this.#named(name), this.#named(text)]));
  }

  /**
   * Takes a run of four or more digits as a whole, so the owner of 5001 is not put into 50012. The
   * form has to match as well: a number with a plus and the same one without it are different
   * keys. Numbers without a known owner stay.
   */
  #named(text: string): string {
    return text.replace(/\+?\d{4,}/g, (number) => this.#owners.get(number) ?? number);
  }

  /**
   * Without a user id that contains an @, the owner is the canonical number if there is one, so
   * even then a short number gets a common form. Somebody without a phone number teaches nothing.
   */
  learn(party: Party = {}): void {
    if (party.phoneNumber) this.#owners.set(party.phoneNumber, idOf(party));
  }

  /** The line may be there already under another form of somebody's number. */
  show(name: string, text: string | undefined): void {
    // Undefined removes the line, while an empty text keeps it, as for a favourite without a
    // presence. Names are compared with their owners filled in, but the new one is stored as it
    // came.
    const current = this.#named(name);
    for (const known of this.#lines.keys()) if (this.#named(known) === current) this.#lines.delete(known);
    if (text !== undefined) this.#lines.set(name, text);
  }

  /** Takes all lines away whose names begin so. */
  clear(start: string): void {
    // Compares the names as stored. End the start with a space where an id comes last: "in c1"
    // would also take the lines of c10.
    for (const name of this.#lines.keys()) if (name.startsWith(start)) this.#lines.delete(name);
  }
}

/**
 * Applies a change and leaves members alone that it doesn't mention. Removals come last, so
 * somebody both added and removed is gone in the end. A member without any right or role still
 * gets a line, with an empty text.
 */
function showMembers(screen: Screen, kind: string, { identifier, ...changes }: Group): void {
  const { members = [], membersAdded = [], membersModified = [], membersRemoved = [] } = changes;
  const nameOf = (member: Member) =>
    `${kind} ${identifier} ${idOf(member.partyInfo?.participant ?? member.participant)}`;
  for (const member of [...members, ...membersAdded, ...membersModified]) {
    const { right, role, roles } = member;
    screen.show(nameOf(member), [right, role, roles].filter(Boolean).join(' '));
  }
  for (const member of membersRemoved) screen.show(nameOf(member), undefined);
}

/**
 * Takes the group as complete: its old lines go first, or members missing from the new list would
 * stay. Use showMembers for an event that brings changes only.
 */
function showGroup(screen: Screen, kind: string, group: Group | undefined): void {
  if (!group) return;
  screen.clear(`${kind} ${group.identifier} `);
  showMembers(screen, kind, group);
}

const saidIn = ({ senderParticipant, message }: Message) => `"${message}" of ${idOf(senderParticipant)}`;
const showItem = (screen: Screen, { id, participants, isMissed }: Told) =>
  screen.show(`history ${id}`, `${namesOf(participants)}${isMissed ? ' missed' : ''}`);
const showVoiceMessage = (screen: Screen, { id, unRead }: Told) =>
  screen.show(`voice message ${id}`, unRead ? 'new' : 'heard');
const showPage = (screen: Screen, { callId, meetingDoc }: Told) =>
  screen.show(`in ${callId} page`, `${meetingDoc.id} ${meetingDoc.curPageName}`);
/**
 * Learning comes first, so that a line kept under the number is recognised and replaced by the one
 * under the user id. An event that neither marks a favourite nor comes from a deletion leaves the
 * favourites as they are.
 */
const showParticipant = (screen: Screen, { participant, from }: Told) => {
  screen.learn(participant);
  const { isFavourite, presence = '' } = participant ?? {};
  if (isFavourite) screen.show(`favourite ${idOf(participant)}`, presence);
  else if (from === 'deletedFavourite') screen.show(`favourite ${idOf(participant)}`, undefined);
};

/**
 * Handlers for events that bring a full state clear before they show; the others touch just the
 * lines they name. The table is filled after the class is defined, so no Screen can be made before
 * this module has been loaded.
 */
const EVENTS: Readonly<Record<string, (screen: Screen, told: Told) => void>> = {
  onMeetingMgr_meetingUpdated: (screen, { meeting: { callId, subject, listInvited } }) =>
    screen.show(`meeting ${callId}`, `${subject} with ${namesOf(listInvited)}`),
  onMeetingMgr_documentUpdated: (screen, { meetingCallId, document }) => {
    if (document) screen.show(`meeting ${meetingCallId} document ${document.id}`, document.status);
  },
  onMeetingMgr_documentDeleted: (screen, { meetingCallId, document }) =>
    screen.show(`meeting ${meetingCallId} document ${document?.id}`, undefined),
  // The meeting's own line has no space after the id, and its documents do, so both steps are
  // needed. The space keeps conf10 when conf1 is deleted.
  onMeetingMgr_meetingDeleted: (screen, { meeting }) => {
    screen.show(`meeting ${meeting.callId}`, undefined);
    screen.clear(`meeting ${meeting.callId} `);
  },
  // The answer replaces all groups, and one without a list leaves none.
  onSupervisionMgr_getMyGroupsResponse: (screen, { groups = [] }) => {
    screen.clear('group ');
    for (const group of groups) showGroup(screen, 'group', group);
  },
  onSupervisionMgr_getGroupResponse: (screen, { group }) => showGroup(screen, 'group', group),
  onSupervisionMgr_groupMemberInserted: (screen, group) => showGroup(screen, 'group', group),
  onSupervisionMgr_groupMemberRemoved: (screen, { identifier }) => screen.clear(`group ${identifier} `),
  onSupervisionMgr_groupModified: (screen, change) => showMembers(screen, 'group', change),
  // There is one line for each person, whatever the group, so the latest state counts for somebody
  // who is in several groups.
  onSupervisionMgr_supervisedUpdated: (screen, { supervisionUsers }) => {
    for (const { member, dynState } of supervisionUsers) screen.show(`phone of ${idOf(member)}`, dynState.telState);
  },
  // The group may be wrapped in the event or be the event itself.
  onHuntingGroupMgr_groupCreated: (screen, told) => showGroup(screen, 'agents', told.group ?? told),
  onHuntingGroupMgr_groupRemoved: (screen, { identifier }) => screen.clear(`agents ${identifier} `),
  onHuntingGroupMgr_groupModified: (screen, change) => showMembers(screen, 'agents', change),
  // A kind of route that the event lacks is shown as an empty text, which replaces what was there
  // before.
  onRoutingMgr_StateChanged: (screen, { routingState: { presentationRoute, forwardRoute, overflowRoute } }) => {
    screen.show('calls ring at', placesOf(presentationRoute).join());
    screen.show('calls go on to', placesOf(forwardRoute).join());
    screen.show('calls overflow to', placesOf(overflowRoute).join());
  },
  onManagerAssistantMgr_filteringLevelUpdated: (screen, { filteringLevel }) =>
    screen.show('calls are filtered', filteringLevel),
  onRoutingMgr_ProfilesChanged: (screen, { profiles }) =>
    screen.show('profiles', profiles.map(({ name }) => name).join()),
  onHistoryMgr_newItem: showItem,
  onHistoryMgr_updateItem: showItem,
  onHistoryMgr_deleteItem: (screen, { id }) => screen.show(`history ${id}`, undefined),
  onMessagingMgr_newMessage: showVoiceMessage,
  onMessagingMgr_updateMessage: showVoiceMessage,
  // The value of messageId has to be the id under which the message was shown, or its line stays.
  onMessagingMgr_deleteMessage: (screen, { messageId }) => screen.show(`voice message ${messageId}`, undefined),
  onComMg_offlineImCount: (screen, { nbOfflineIMs }) => screen.show('waiting messages', String(nbOfflineIMs)),
  onComMg_offlineImAdded: (screen, { imDatas }) => screen.show(`waiting message ${imDatas.id}`, 'new'),
  onComMg_offlineImUpdated: (screen, { imDatas }) => screen.show(`waiting message ${imDatas.id}`, 'read'),
  onComMg_offlineImDeleted: (screen, { imDatas }) => screen.show(`waiting message ${imDatas.id}`, undefined),
  // Somebody without any medium disappears, even if he is muted or leads. With audioLeg,
  // audioMuted and leader he reads "talks muted leads"; with leader alone his line is removed.
  onComMg_participantStatus: (screen, { callId, participant, statusInformation = {} }) => {
    const { imLeg, audioLeg, appshareLeg, audioMuted, leader } = statusInformation;
    const media = [imLeg && 'writes', audioLeg && 'talks', appshareLeg && 'shares'].filter(Boolean);
    const parts = [...media, ...(audioMuted ? ['muted'] : []), ...(leader ? ['leads'] : [])];
    screen.show(`in ${callId} ${idOf(participant)}`, media.length ? parts.join(' ') : undefined);
  },
  // Counts equal messages of one sender, so that a repeated delivery can be seen. The first gives
  // "1 times"; parseInt reads the 1 at the start of that text, and the next gives "2 times".
  onComMg_IM: (screen, { callId, imDatas }) => {
    const name = `in ${callId} ${saidIn(imDatas)}`;
    screen.show(name, `${parseInt(screen.lines.get(name) ?? '0', 10) + 1} times`);
  },
  // One line holds the whole list in the order of the event, and messages without text are left
  // out.
  onComMg_AllIMs: (screen, { callId, allImDatas }) =>
    screen.show(`in ${callId} all messages`, allImDatas.flatMap((im) => (im.message ? saidIn(im) : [])).join()),
  onComMg_onUserTypingIM: (screen, { callId, participant, isTyping }) =>
    screen.show(`in ${callId} at the keys ${idOf(participant)}`, isTyping ? 'types' : undefined),
  // The text is made from this event alone, so a subject or flag that it lacks vanishes. If
  // nothing is left, the empty text becomes undefined and the line goes.
  onComMg_communicationInformations: (screen, { callId, subject, lecture_mode, meetingRecordingOnGoing }) => {
    const told = [subject, lecture_mode && 'as a lecture', meetingRecordingOnGoing && 'recorded'].filter(Boolean);
    screen.show(`in ${callId} about`, told.join(' ') || undefined);
  },
  // The participants, messages, documents, page and shared screens of the communication all start
  // with this prefix and go together.
  onComMg_closeCommunication: (screen, { callId }) => screen.clear(`in ${callId} `),
  onComMg_documentUpdated: (screen, { callId, document }) =>
    screen.show(`in ${callId} document ${document?.id}`, document?.status),
  onComMg_documentDeleted: (screen, { callId, document }) =>
    screen.show(`in ${callId} document ${document?.id}`, undefined),
  onPresentationMgr_presentationStarted: showPage,
  onPresentationMgr_onPageChanged: showPage,
  // This event brings the bare id of the communication instead of an object with fields.
  onPresentationMgr_presentationStopped: (screen, callId: unknown) =>
    screen.show(`in ${String(callId)} page`, undefined),
  // Each session has a line of its own, so several shared screens can stand side by side until
  // they are closed.
  onSharingMgr_viewerSessionAvailable: (screen, { callId, sessionId }) =>
    screen.show(`in ${callId} screen ${sessionId}`, 'shown'),
  onSharingMgr_sessionClosed: (screen, { callId, sessionId }) =>
    screen.show(`in ${callId} screen ${sessionId}`, undefined),
  onParticipantMgr_participantAdd: showParticipant,
  onParticipantMgr_participantUpdate: showParticipant,
};
