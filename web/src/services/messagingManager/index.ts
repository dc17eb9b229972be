import { event } from '../../infrastructure/events';
import { freshTime } from '../../infrastructure/ids';
import type { CCoreLibrary } from '../../infrastructure/library';
import { continued, guard } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import { runningOperation } from '../../infrastructure/runningOperations';
import type { MediaSession, MessagingCapabilities } from '../../infrastructure/ZUK/ZUKMessaging';
import { CZUKError, type ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import { withParts } from '../managerParts';
import type { LocalParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';
import { LIST_REQUEST, type VoiceMessageJson, VoiceMessages } from './messages';
import { voicemailRequests } from './requests';

/** What the user's voicemail is, and what it can do for him. */
interface SystemInformation {
  requestId: string;
  /** Where he calls his voicemail. */
  number?: string;
  type?: string;
  capabilities: {
    /** The voicemail can list its messages. */
    loadMessages: boolean;
    /** The voicemail tells of each message that comes, changes or goes. */
    notification: boolean;
  };
}

/** Whether the user may use voicemail. */
interface Rights {
  /** Missing while a server that keeps the users' rights hasn't told this one. */
  authorized?: boolean;
  /** The number of his voicemail, where the server keeps no rights. */
  voicemail?: string;
  /** The number of his voicemail, where the server keeps rights. */
  voiceMail?: string;
  error?: ServiceError;
}

/** How many messages there are, where the server has told: a text in answers, a number where it tells by itself. */
interface Counters {
  requestId?: string;
  totalVoice?: string;
  newVoice?: string | number;
}

/** An event that may answer a request, and then bears its id. */
const answer = <T extends object>() => event<[T & { requestId?: string }]>();

const EVENTS = {
  /**
   * Whether the user may use voicemail. The event comes after each connection, or, where the server keeps the users' rights,
   * after a sign-in and when his rights or his number change.
   */
  onMessagingMgr_rights: event<[Rights]>(),
  /** What the user's voicemail can do for him: after each connection. */
  onMessagingMgr_systemInformation: event<[SystemInformation]>(),
  /** The messages have been loaded for a new connection, or can't be. Without counters the voicemail lists none. */
  onMessagingMgr_loadComplete: event<[Counters?]>(),
  /**
   * Answers `refreshVoiceMessages`, after the events of all messages that are different. It also comes by itself where the
   * voicemail tells only how many messages are new.
   */
  onMessagingMgr_refreshComplete: event<[Counters]>(),
  /** How many messages there are: after each connection, and when the number changes. */
  onMessagingMgr_messagesNumber: event<[Counters]>(),
  /** A message that the host doesn't know yet, from a list or just left. */
  onMessagingMgr_newMessage: answer<VoiceMessageJson>(),
  /** A message has been read, or marked as unread. */
  onMessagingMgr_updateMessage: answer<VoiceMessageJson>(),
  /** A message has gone, whoever has deleted it. The host may not know it. */
  onMessagingMgr_deleteMessage: answer<{ messageId: string }>(),
  /** Answers `deleteAllMessages`. */
  onMessagingMgr_deleteAllMessages: answer<object>(),
  /** Answers `playMessage` and `playMessageWithParams`. */
  onMessagingMgr_playResponse: answer<{ messageId: string; positionPlay: string }>(),
  /** Answers `pauseMessage`. */
  onMessagingMgr_pauseResponse: answer<{ positionPause: string }>(),
  /** Answers `stopMessage`. */
  onMessagingMgr_stopResponse: answer<{ stopResponse: MediaSession }>(),
  /** Answers `hangupMessage`. */
  onMessagingMgr_hangupResponse: answer<{ hangupResponse: MediaSession }>(),
  /** Answers `getMessageUrl`: where the message can be heard, or why it can't. */
  onMessagingMgr_urlResponse: answer<{ messageId: string; urls?: string[]; error?: ServiceError }>(),
  /** Answers `recordMessage`. */
  onMessagingMgr_recordResponse: answer<MediaSession>(),
  /** Answers `getNewRecordedVoiceMessage`, with the addresses of what he has recorded. */
  onMessagingMgr_newRecordedVoiceMessage: answer<{ urls: string[] }>(),
  /** Answers `acknowledgeAllMessages`. */
  onMessagingMgr_RequestSuccess: answer<{ apiName: string }>(),
  onMessagingMgr_ErrorOccurred: event<[ErrorPayload]>(),
};

type MessagingEvents = typeof EVENTS;

/** How the request ids begin with which the messages are loaded at a connection. */
const LOADING = 'QOR_MDW_(INTERNAL_REQUEST)_MessagingSystemInformation_';

const NO_CAPABILITIES = { resultCode: 'EMPTY_CAPACITY', comment: 'Empty capacity' };
const NO_LIST = { resultCode: 'NO_CAPACITY_TO_LOAD_MSG', comment: 'No capacity to load voice messages' };

const parts = (manager: CMessagingManager) => [new VoiceMessages(manager), voicemailRequests(manager)] as const;

/** The user's voicemail: what it can do, whether he may use it, and his messages there. */
export class CMessagingManager extends withParts(CManager<MessagingEvents>, parts) {
  /** The messages of which the host has been told, by id. */
  readonly voiceMessages = new Map<string, VoiceMessageJson>();
  /** None before the first connection. */
  systemInformation: SystemInformation | undefined;
  /** What the server has told last of the user's number and right. */
  #profile: { number?: string; right?: boolean } = {};

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'messagingManager', EVENTS);
  }

  protected start(): void {
    const load = () => {
      this.root.systemManager.areMandatoriesManagersCreated('messagingManager', ['nativeInterface']);
      this.reportReady(true);
      this.#initMessagingSystemInformation(LOADING + freshTime());
      this.library.zukProtocol.clearMessagesCache();
    };
    this.followConnection(load, undefined, { report: 'event' });
    // The manager hears this event before the host: where no messages can be listed, the host gets the rights first.
    this.hear(this, 'onMessagingMgr_systemInformation', (information) => this.#takeSystem(information));
    this.hear(this.root.participantManager, 'onParticipantMgr_localParticipantChange', ({ localParticipant }) =>
      this.#takeProfile(localParticipant),
    );
  }

  protected override forgetUser(): void {
    this.voiceMessages.clear();
    this.systemInformation = undefined;
    this.#profile = {};
  }

  /** Announces what has come of the running operation, with the request id that its caller has given. */
  reply<K extends keyof MessagingEvents>(
    event: K,
    outcome: Omit<NonNullable<MessagingEvents[K][0]>, 'requestId'>,
  ): void {
    const requestId = runningOperation()?.requestId;
    this.announce(event, [{ ...outcome, ...(requestId && { requestId }) }] as unknown as MessagingEvents[K]);
  }

  /** Whether the server and the voicemail tell by themselves of each message that comes, changes or goes. */
  get tellsOfEachMessage(): boolean {
    return !!this.systemInformation?.capabilities.notification && this.library.jebEvents.isAvailableMessagingJebEvent();
  }

  /** Whether the messages are loaded for a new connection, and not because somebody wants to see them. */
  isLoading(requestId: string): boolean {
    return requestId.includes(LOADING);
  }

  /** Tells what loading the messages at a connection has shown of the voicemail. */
  takeLoading(counters: Counters, error?: ServiceError): void {
    if (error) {
      const { resultCode, comment } = error;
      this.note(CZUKError.getNewInstance(resultCode, comment, LIST_REQUEST.service, LIST_REQUEST.operation));
    }
    const voicemail = this.library.zukProtocol.getVoiceMailPhoneNumber();
    this.#announceRights({ authorized: !error, voicemail, error });
    if (counters.totalVoice !== undefined) this.announce('onMessagingMgr_messagesNumber', [counters]);
  }

  /** Tells what the voicemail has shown of the user's right. A server that keeps rights tells of it itself. */
  #announceRights(rights: Rights): void {
    if (!this.#keepsRights) this.announce('onMessagingMgr_rights', [rights]);
  }

  get #keepsRights(): boolean {
    return this.library.zukProtocol.isAvailableFeatureRightProfile();
  }

  readonly #initMessagingSystemInformation = guard(
    this,
    'initMessagingSystemInformation',
    (requestId: string): void => {
      const { zukProtocol } = this.library;
      const { voiceMail, voiceMailType: type } = this.root.participantManager.localParticipant;
      const tell = (loadMessages: boolean, notification: boolean) => {
        const capabilities = { loadMessages, notification };
        const information = { requestId, number: voiceMail || undefined, type: type || undefined, capabilities };
        this.announce('onMessagingMgr_systemInformation', [information]);
      };
      if (type === 'VM_UM' || type === 'EXTERNAL') {
        const answered = (error?: ServiceError, capabilities?: MessagingCapabilities) => {
          const request = { service: 'ZUKMessaging', operation: 'getCapabilities', isRepeated: true };
          if (error) this.reportService(error, request);
          tell(!!capabilities?.get, !!capabilities?.events && type === 'VM_UM');
        };
        zukProtocol.getMessagingCapabilities(continued(this, answered));
      } else if (type === 'VM_LOCAL_STORAGE') tell(true, !!zukProtocol.isVersionIsSuperiorOrEqualsToVersion8());
      else tell(false, false);
    },
    { names: ['requestId'], called: true, report: 'event' },
  );

  #takeSystem(information: SystemInformation | undefined): void {
    this.systemInformation = information;
    const { requestId, number, capabilities } = information ?? {};
    if (capabilities?.loadMessages) {
      this.refreshVoiceMessages(requestId);
      return;
    }
    if (!capabilities) this.#announceRights({ authorized: false, error: NO_CAPABILITIES });
    else if (number) this.#announceRights({ authorized: true, voicemail: number });
    else this.#announceRights({ authorized: false, error: NO_LIST });
    this.announce('onMessagingMgr_loadComplete', []);
  }

  /** Passes on what a server that keeps rights has told of the user. */
  #takeProfile(user: LocalParticipantJson | undefined): void {
    if (!user?.participantRights || !this.#keepsRights) return;
    const known = this.#profile;
    const { voice_mail } = user.participantRights;
    const number = user.voiceMail || known.number;
    const right = typeof voice_mail === 'boolean' ? voice_mail : known.right;
    if (number === known.number && right === known.right) return;
    this.#profile = { number, right };
    this.announce('onMessagingMgr_rights', [number ? { authorized: right, voiceMail: number } : { authorized: false }]);
  }
}
