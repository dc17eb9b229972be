import { event } from '../events';
import type { HistoryRecord } from '../records/comLog';
import type { Group, GroupChange, SupervisedUser } from '../records/groups';
import type { FilteredParticipant, NotificationContext } from '../records/managerAssistant';
import type { Profile, RoutingState } from '../records/routing';
import type { Account } from '../ZUK/account';

/** What is announced of the events that the web services push. */
export const EVENTS = {
  // The user's history
  onCommunicationLogDeleted: event<[recordId: string]>(),
  onAllCommunicationLogDeleted: event(),
  /** A record is new, or it has changed and takes the place of the one with its id. */
  onCommunicationLogCreated: event<[record: HistoryRecord]>(),
  onCommunicationLogModified: event<[change: { recordId: string; acknowledged: 'true' | 'false' }]>(),

  // His call routing. The request id is that of the change that caused the event, when the server tells it.
  /** The state is empty when the server doesn't tell it. */
  onRoutingStateChanged: event<[requestId: string | undefined, state: Partial<RoutingState>]>(),
  onRoutingProfilesChanged: event<[profiles: Profile[]]>(),
  onRoutingManagementFailed:
    event<
      [requestId: string | undefined, resultCode: string, cause: string, destinationType: string, comment: string]
    >(),

  // His counters, devices, account and voice messages
  /** A count of -1 is one that the server didn't give. */
  onEventSummaryUpdated:
    event<
      [
        nbMissedCalls: number,
        nbVoiceMessages: number,
        nbCallBackRequests: number,
        nbFax: number,
        eventWaiting: boolean,
        forResynchronization: boolean,
      ]
    >(),
  onDeviceStateModified: event<[device: { loginName: string; deviceId: string; state: string }]>(),
  onDeviceEthernetConfigResult:
    event<[result: { loginName: string; deviceEthernetConfigResult: { deviceId?: string; result?: string } }]>(),
  jebEvents_onFrameworkAccountInfoChanged: event<[change: { USER_INFOS: Account }]>(),
  jebEvents_onMessageAdded: event<[change: { messageInfo: MessageInfo }]>(),
  jebEvents_onMessageDeleted:
    event<[change: { messageInfo: { loginName: string; mailboxId: string; messageId: string } }]>(),
  jebEvents_onMessageUpdated: event<[change: { messageInfo: MessageInfo }]>(),

  // Supervised users and groups
  onSupervisedUpdated: event<[users: SupervisedUser[]]>(),
  onGroupRemoved: event<[group: Group]>(),
  onGroupCreated: event<[group: Group]>(),
  onGroupModified: event<[change: GroupChange]>(),

  // The calls of a manager that his assistants see. He and they are named by their logins.
  onMAFilteringLevelChanged:
    event<[change: { managerLogin: string; assistantLogin: string; filteringLevel: string }]>(),
  onClearMANotificationContexts: event<[of: ManagerAndAssistant]>(),
  onMANotificationContextCreated: event<[call: NotificationContext]>(),
  onMANotificationContextModified: event<[call: NotificationContext]>(),
  onMANotificationContextRemoved: event<[call: FilteredCall]>(),
  onParticipantAddedToMANotificationContext: event<[call: FilteredCall & { participant: FilteredParticipant[] }]>(),
  onParticipantModifiedInMANotificationContext: event<[call: FilteredCall & { participant: FilteredParticipant[] }]>(),
  onParticipantRemovedFromMANotificationContext: event<[call: FilteredCall & { participantId: string[] }]>(),

  // Named lists of phone numbers
  onContactListCreated: event<[list: PushedContactList]>(),
  onContactListModified: event<[list: PushedContactList]>(),
  onContactListRemoved: event<[list: { loginName: string; contactListName: string }]>(),
};

export type JebEvents = typeof EVENTS;

export interface MessageInfo {
  loginName: string;
  mailboxId: string;
  message: PushedMessage;
}

/** A voice message. */
export interface PushedMessage {
  msgId: string;
  type: string;
  length: string;
  from: string;
  date: string;
  priority: string;
  unRead: boolean;
  callable: boolean;
  forwardable: boolean;
  replyAllowed: boolean;
}

interface ManagerAndAssistant {
  manager: string;
  assistant: string;
}

interface FilteredCall extends ManagerAndAssistant {
  callRef: string;
}

export interface PushedContactList {
  loginName: string;
  contactListName: string;
  phoneNumbers: string[];
}
