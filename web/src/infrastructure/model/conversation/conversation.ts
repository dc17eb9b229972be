import { keyedRecord } from '../../data';
import { CEventDispatcher, event } from '../../events';
import { joinList } from '../../formats/texts';
import { logger } from '../../logging';
import { continued, operation } from '../../operation';
import { type CQORServer, hear } from '../../server';
import { asHurried } from '../../unhurried';
import { CUser, CUserList } from '../contacts';
import { CDocumentList } from '../documents';
import { type CIM, CIMSession } from '../im';
import { CCall } from './call';
import type { HistoryEntry } from './historyList';
import type { CCallLeg } from './leg';
import { CConversationPrefs } from './prefs';
import { readTextHistory } from './textHistory';

const EVENTS = {
  onMemberAdd: event<[member: CUser]>(),
  onMemberDelete: event<[member: CUser]>(),
  onEndConversation: event<[conversation: CConversation]>(),
};

type Feature = 'im' | 'phone' | 'rec' | 'collab' | 'doc';

/** The feature that a leg of each type shows to be in use. */
const FEATURES: Partial<Record<string, Feature>> = {
  im: 'im',
  audio: 'phone',
  appshare: 'collab',
  appshare_viewer: 'collab',
};

/** Everything that happens around one call id of the server: its members, their call, messages and documents. */
export class CConversation extends CEventDispatcher<typeof EVENTS> {
  readonly id: string;
  /** The members are copies of the contacts: a name that somebody has in the conversation doesn't change the user's contact. */
  readonly members: CUserList;
  /** Members whom the user has added and who have no leg yet, by their unique id. */
  readonly pendingMembers = keyedRecord<CUser>();
  /** Members without a leg for messages. */
  readonly pendingIMMembers = keyedRecord<CUser>();
  /** The user ids of all who were ever members. */
  readonly membersHistory = keyedRecord<1>();
  readonly call: CCall;
  readonly IMs: CIMSession;
  readonly prefs: CConversationPrefs;
  readonly docs: CDocumentList;
  readonly documents: CDocumentList;
  /** The media that were seen. */
  readonly features: Partial<Record<Feature, 1>> = keyedRecord<1>();
  readonly start_utc = Date.now();
  /** An old conversation, of which only the text is read. */
  readonly isHistory: boolean;
  /** Set while the owner, who has left, is on his way back. */
  declare ownerWantsToBeBackWithIMMedia?: boolean;
  readonly #server: CQORServer;
  readonly #contacts: CUserList | undefined;
  #lastHistoryNumber = 0;

  /** An old conversation's id is its replay id. */
  constructor(server: CQORServer, id: string, contacts?: CUserList, isHistory = false) {
    super(EVENTS);
    this.#server = server;
    this.#contacts = contacts;
    this.id = id;
    this.isHistory = isHistory;
    this.members = new CUserList(server, { filter: () => false });
    this.call = new CCall(id, server);
    this.IMs = new CIMSession(id, server, this);
    this.prefs = new CConversationPrefs(server, id);
    this.docs = new CDocumentList(id, server, this.pendingIMMembers);
    this.documents = this.docs;
    if (isHistory) this.unsubscribeAll(true);
    else this.#follow();
  }

  get logCategory(): string {
    return logger.Category.conversation;
  }

  /** Takes somebody in, who is still to be called or written to. */
  addMember(user: CUser): void {
    if (this.members.getUser(user.userid)) return;
    const member = user.copy();
    this.pendingMembers[member.uniqueId] = member;
    this.pendingIMMembers[member.uniqueId] = member;
    this.#add(member);
    this.#welcome(member);
  }

  /** Somebody who is in the call leaves it only with `drop`, once the server has dropped his legs. False when nothing is done. */
  removeMember({ userid }: Pick<CUser, 'userid'>, drop?: boolean, lost?: () => void): boolean {
    const member = this.members.getUser(userid);
    if (this.isHistory || !member) return false;
    delete this.pendingIMMembers[member.uniqueId];
    if (this.pendingMembers[member.uniqueId]) {
      this.#remove(member);
      return true;
    }
    return !!drop && !!member.particId && this.call.removeMember([member.particId], lost);
  }

  /** Changes people's privileges. Only a leader can do so: for anybody else this returns false. */
  setPrivs(users: Pick<CUser, 'userid'> | readonly Pick<CUser, 'userid'>[], privs: string): boolean {
    if (this.isHistory || !this.call.getMyLeg()?.isleader) return false;
    const buddyid = joinList([users].flat().map(({ userid }) => userid));
    this.#server.send(undefined, undefined, 'conversation_set_privs', { callid: this.id, buddyid, privs });
    return true;
  }

  @operation()
  amILeader(): boolean {
    const { call } = this;
    const leg = call.getMyLeg();
    if (!call.owner || this.#isOwn(call.owner) || !leg || leg.type === 'appshare') return true;
    return !!(leg.type === 'appshare_viewer' ? call.getMyLeg('im') : leg)?.isleader;
  }

  /** The members without the signed-in user. */
  getOtherMembers(): CUser[] {
    return Object.values(this.members.users).filter(({ userid }) => !this.#isOwn(userid));
  }

  getNumberOfMembersExceptMe(): number {
    return this.getOtherMembers().length;
  }

  getNumberOfMembers(): number {
    return this.getNumberOfMembersExceptMe() + 1;
  }

  /** Ends a conversation in which nobody is any more. */
  closePendingConversation(): void {
    if (!this.isHistory && !this.call.legCount) this.dispatch('onEndConversation', [this]);
  }

  /** Reads the text the server keeps. The callback gets all messages, or undefined without a text; a part may have failed. */
  @operation()
  loadHistory(callback: (messages: CIM[] | undefined, failed: boolean) => void, nonIMDetails?: boolean): void {
    const read = new Set<string>();
    const ask = (callid: string) => {
      read.add(callid);
      this.#server.send(undefined, take, 'display', { display: 'history', output: 'text', callid });
    };
    const step = (text: string, success: boolean) => {
      const { messages, nextReplayId } = readTextHistory(text, this.#historyHearer, nonIMDetails);
      this.IMs.merge(messages);
      // A text names the next one, which may have been read already.
      if (nextReplayId && !read.has(nextReplayId)) ask(nextReplayId);
      else {
        const isPage = text.startsWith('<');
        callback(text || read.size > 1 ? this.IMs.IMs : undefined, !success || isPage);
      }
    };
    const take = asHurried(continued(this, step));
    ask(this.id);
  }

  /** The history's entry for the conversation, if it ends now. */
  historyEntry(replayId: string): HistoryEntry {
    return {
      no_server_ref: true,
      id: `0.${this.id}`,
      replayId,
      callid: this.id,
      startUtc: this.start_utc / 1000,
      endUtc: Date.now() / 1000,
      subject: this.call.subject,
      participants: joinList(Object.keys(this.membersHistory)),
      features: joinList(Object.keys(this.features)),
    };
  }

  readonly #historyHearer: Parameters<typeof readTextHistory>[1] = {
    isOwnUser: (userid) => this.#isOwn(userid),
    nextNumber: () => ++this.#lastHistoryNumber,
    onBegin: (continuousChat, rssId) => {
      if (this.isHistory) Object.assign(this.prefs, { continuous_chat: continuousChat, rss_id: rssId });
    },
    onDocument: (document) => {
      this.docs.docs[document.id] = document;
    },
  };

  #follow(): void {
    const { call, prefs, docs, id } = this;
    hear(this, this.#server, { ConversationEnded: () => this.dispatch('onEndConversation', [this]) }, { about: id });
    // Members come before the others hear of an update, and go after that: whoever hears of a leg finds its member.
    const onUpdate = (step: (legs: readonly CCallLeg[]) => void, priority: number) => {
      const hearUpdate = (_call: CCall, legs: readonly CCallLeg[]) => {
        step(legs.filter(({ type }) => type !== 'hidden'));
        return true;
      };
      call.subscribe(this, 'onCallUpdate', hearUpdate, undefined, priority);
    };
    onUpdate((legs) => legs.forEach((leg) => void this.#trackLeg(leg)), 1);
    onUpdate((legs) => {
      const told = legs.flatMap(({ userid }) => this.members.getUser(userid) ?? []);
      for (const member of new Set([...told, ...Object.values(this.members.users)])) this.#forgetLegs(member);
      docs.updatePresenter(this.#controlsPresentation());
    }, 9);
    prefs.subscribe(this, 'onSettingsChange', () => {
      if (prefs.settingsChanged('presentation_controller')) {
        docs.updatePresenter(this.#controlsPresentation(), prefs.presentation_controller ?? '');
      }
      return true;
    });
  }

  #trackLeg(leg: CCallLeg): void {
    const isLive = !leg.isDisconnected();
    if (leg.type === 'recording') {
      this.features.rec = 1;
      // Another recording may have begun while the connection was broken.
      this.call.confRecordingOnGoing = Object.values(this.call.legs).some(({ type }) => type === 'recording');
      return;
    }
    if (isLive) this.#trackMember(leg);
    const feature = FEATURES[leg.type];
    if (feature) this.features[feature] = 1;
  }

  #trackMember(leg: CCallLeg): void {
    const { userid, displayname, avatar } = leg;
    const known = this.members.getUser(userid);
    const member = known ?? this.#contacts?.getUser(userid)?.copy() ?? new CUser(userid);
    delete this.pendingMembers[member.uniqueId];
    member.legTypes[leg.type] = leg.id;
    if (member.legTypes['im']) delete this.pendingIMMembers[member.uniqueId];
    else this.pendingIMMembers[member.uniqueId] = member;
    member.particId = leg.particId;
    if (!known) this.#add(member);
    // Of a new member everything is news, even if it was told before, in an update that a break has cut off.
    const isNews = (name: string) => (known ? leg.settingsChanged(name) : !!leg[name]);
    if (isNews('displayname') && displayname !== userid) {
      member.alias = displayname;
      this.members.updateDisplayName(member);
    }
    if (isNews('avatar')) member.avatar = avatar ?? '';
    if (!known) this.#welcome(member);
  }

  /** Forgets the legs of a member that have ended or gone over to somebody else. With his last leg the member leaves. */
  #forgetLegs(member: CUser): void {
    const { legs } = this.call;
    const isHis = (type: string, leg: CCallLeg | undefined) =>
      leg?.type === type && this.members.getUser(leg.userid) === member;
    const gone = Object.entries(member.legTypes).filter(([type, id]) => !isHis(type, legs[id]));
    for (const [type] of gone) {
      // Whoever came back after a break has a new leg already when the old one goes.
      const successor = Object.values(legs)
        .filter((leg) => isHis(type, leg))
        .at(-1);
      if (successor) {
        member.legTypes[type] = successor.id;
        member.particId = successor.particId;
      } else delete member.legTypes[type];
    }
    if (gone.length && !Object.keys(member.legTypes).length) this.#remove(member);
  }

  #add(member: CUser): void {
    this.members.addUserLocal(member);
  }

  #welcome(member: CUser): void {
    this.dispatch('onMemberAdd', [member]);
    this.membersHistory[member.userid ?? ''] = 1;
  }

  #remove(member: CUser): void {
    this.members.deleteUserLocal(member);
    this.dispatch('onMemberDelete', [member]);
    delete this.pendingMembers[member.uniqueId];
    delete this.pendingIMMembers[member.uniqueId];
  }

  #controlsPresentation(): boolean {
    const { owner } = this.call;
    const controller = this.prefs.presentation_controller;
    if (!owner || this.#isOwn(owner)) return true;
    return controller ? this.#isOwn(controller) : this.amILeader();
  }

  #isOwn(userid: string | undefined): boolean {
    return this.#server.settings.isOwnUser(userid);
  }
}
