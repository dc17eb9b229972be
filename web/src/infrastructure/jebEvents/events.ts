import type { HistoryRecord } from '../records/comLog';
import type { Group, GroupChange, SupervisedUser } from '../records/groups';
import type { FilteredParticipant, NotificationContext } from '../records/managerAssistant';
import type { Profile, RoutingState } from '../records/routing';
import type { Account } from '../ZUK/account';

/** What the decoder announces, by event. */
export interface JebEvents {
  // The user's history
  onCommunicationLogDeleted: [recordId: string];
  onAllCommunicationLogDeleted: [];
  /** Of a changed record too, which takes the old one's place. */
  onCommunicationLogCreated: [record: HistoryRecord];
  onCommunicationLogModified: [change: { recordId: string; acknowledged: 'true' | 'false' }];

  // His call routing. The request is the one that caused the event, when the server tells.
  /** The state is empty when the server doesn't tell it. */
  onRoutingStateChanged: [requestId: string | undefined, state: Partial<RoutingState>];
  onRoutingProfilesChanged: [profiles: Profile[]];
  onRoutingManagementFailed: [
    requestId: string | undefined,
    resultCode: string,
    cause: string,
    destinationType: string,
    comment: string,
  ];

  // His counters, devices, account and voice messages
  /** A count of -1 is one that the server didn't give. */
  onEventSummaryUpdated: [
    nbMissedCalls: number,
    nbVoiceMessages: number,
    nbCallBackRequests: number,
    nbFax: number,
    eventWaiting: boolean,
    forResynchronization: boolean,
  ];
  onDeviceStateModified: [device: { loginName: string; deviceId: string; state: string }];
  onDeviceEthernetConfigResult: [
    result: { loginName: string; deviceEthernetConfigResult: { deviceId?: string; result?: string } },
  ];
  jebEvents_onFrameworkAccountInfoChanged: [change: { USER_INFOS: Account }];
  jebEvents_onMessageAdded: [change: { messageInfo: MessageInfo }];
  jebEvents_onMessageDeleted: [change: { messageInfo: { loginName: string; mailboxId: string; messageId: string } }];
  jebEvents_onMessageUpdated: [change: { messageInfo: MessageInfo }];

  // Supervised users and groups
  onSupervisedUpdated: [users: SupervisedUser[]];
  onGroupRemoved: [group: Group];
  onGroupCreated: [group: Group];
  onGroupModified: [change: GroupChange];

  // The calls of a manager that his assistants see. He and they are named by their logins.
  onMAFilteringLevelChanged: [change: { managerLogin: string; assistantLogin: string; filteringLevel: string }];
  onClearMANotificationContexts: [of: ManagerAndAssistant];
  onMANotificationContextCreated: [call: NotificationContext];
  onMANotificationContextModified: [call: NotificationContext];
  onMANotificationContextRemoved: [call: FilteredCall];
  onParticipantAddedToMANotificationContext: [call: FilteredCall & { participant: FilteredParticipant[] }];
  onParticipantModifiedInMANotificationContext: [call: FilteredCall & { participant: FilteredParticipant[] }];
  onParticipantRemovedFromMANotificationContext: [call: FilteredCall & { participantId: string[] }];

  // Named lists of phone numbers
  onContactListCreated: [list: PushedContactList];
  onContactListModified: [list: PushedContactList];
  onContactListRemoved: [list: { loginName: string; contactListName: string }];
}

export const EVENTS = [
  'onCommunicationLogDeleted',
  'onAllCommunicationLogDeleted',
  'onCommunicationLogCreated',
  'onCommunicationLogModified',
  'onRoutingStateChanged',
  'onRoutingProfilesChanged',
  'onRoutingManagementFailed',
  'onEventSummaryUpdated',
  'onDeviceStateModified',
  'onDeviceEthernetConfigResult',
  'jebEvents_onFrameworkAccountInfoChanged',
  'jebEvents_onMessageAdded',
  'jebEvents_onMessageDeleted',
  'jebEvents_onMessageUpdated',
  'onSupervisedUpdated',
  'onGroupRemoved',
  'onGroupCreated',
  'onGroupModified',
  'onMAFilteringLevelChanged',
  'onClearMANotificationContexts',
  'onMANotificationContextCreated',
  'onMANotificationContextModified',
  'onMANotificationContextRemoved',
  'onParticipantAddedToMANotificationContext',
  'onParticipantModifiedInMANotificationContext',
  'onParticipantRemovedFromMANotificationContext',
  'onContactListCreated',
  'onContactListModified',
  'onContactListRemoved',
] as const satisfies readonly (keyof JebEvents)[];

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

export interface ManagerAndAssistant {
  manager: string;
  assistant: string;
}

export interface FilteredCall extends ManagerAndAssistant {
  callRef: string;
}

export interface PushedContactList {
  loginName: string;
  contactListName: string;
  phoneNumbers: string[];
}
