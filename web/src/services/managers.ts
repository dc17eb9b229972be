import type { CategoryKey } from '../infrastructure/logging';

/** What is known of each manager before it exists. The root assembles the middleware from this table. */
export interface ManagerRow {
  /** The manager's name for the system manager, which waits until all are ready. It is the slot's, unless given. */
  readonly readiness: string;
  /** The key of its log category: the slot's name, unless given. */
  readonly category: CategoryKey;
  /** The event that reports its errors. */
  readonly errors?: string;
  /** A second event that repeats each error. */
  readonly repeated?: string;
  /** The key of an error of its own. */
  readonly custom?: string;
  /** The manager's name in its error records, if it isn't `readiness`. */
  readonly errorName?: string;
  /** A second slot that holds the same object. */
  readonly alias?: string;
  /** The manager has no entry in the table of interface restrictions. */
  readonly unrestricted?: true;
}

const ROWS = {
  connectManager: {
    readiness: 'connectionManager',
    category: 'connectMgr',
    errors: 'onConnectionMgr_ErrorOccurred',
    custom: 'CONNECTIONMANAGER_CUSTOM_ERROR',
  },
  participantManager: { errors: 'onParticipantMgr_ErrorOccurred', custom: 'PARTICIPANTMANAGER_CUSTOM_ERROR' },
  directorySearchManager: {
    errorName: 'DirectorySearchManager',
    errors: 'onDirectorySearchMgr_ErrorOccurred',
    custom: 'DIRECTORYSEARCH_CUSTOM_ERROR',
    alias: 'directorySearch',
  },
  communicationManager: { errors: 'onComMg_ErrorOccurred', custom: 'COMMUNICATIONMANAGER_CUSTOM_ERROR' },
  messagingManager: {
    errors: 'onMessagingMgr_ErrorOccurred',
    custom: 'MESSAGINGMANAGER_CUSTOM_ERROR',
    alias: 'messagingMgr',
  },
  routingManager: {
    errors: 'onRoutingMgr_ErrorOccurred',
    custom: 'ROUTINGMANAGER_CUSTOM_ERROR',
    alias: 'routingMgr',
  },
  meetingManager: { errors: 'onMeetingMgr_ErrorOccurred', custom: 'MEETINGMANAGER_CUSTOM_ERROR' },
  historyManager: {
    errors: 'onHistoryManager_ErrorOccurred',
    repeated: 'onHistoryMgr_ErrorOccurred',
    custom: 'HISTORYMANAGER_CUSTOM_ERROR',
    alias: 'historyMgr',
  },
  systemManager: {
    errorName: 'SystemManager',
    errors: 'onSystemMgr_ErrorOccurred',
    custom: 'SYSTEMMANAGER_CUSTOM_ERROR',
  },
  supervisionManager: { errors: 'onSupervisionMgr_ErrorOccurred', custom: 'SUPERVISIONMANAGER_CUSTOM_ERROR' },
  managerAssistantManager: {
    errors: 'onManagerAssistantMgr_ErrorOccurred',
    custom: 'MANAGERASSISTANTMANAGER_CUSTOM_ERROR',
  },
  contactListManager: { errors: 'onContactListMgr_ErrorOccurred', custom: 'CONTACTLISTMANAGER_CUSTOM_ERROR' },
  huntingGroupManager: { errors: 'onHuntingGroupMgr_ErrorOccurred', custom: 'HUNTINGGROUPMANAGER_CUSTOM_ERROR' },
  socialNetworksManager: {
    errors: 'onSocialNetworksManager_ErrorOccurred',
    custom: 'SOCIALNETWORKSMANAGER_CUSTOM_ERROR',
  },
  nativeInterface: { errors: 'onNativeInterface_ErrorOccurred', custom: 'NATIVEINTERFACE_CUSTOM_ERROR' },
  localSipManager: {
    errors: 'onLocalSipMgr_ErrorOccurred',
    custom: 'LOCALSIPMANAGER_CUSTOM_ERROR',
    alias: 'localSIP',
  },
  presentationManager: { errors: 'onPresentationMgr_ErrorOccurred', custom: 'PRESENTATIONMANAGER_CUSTOM_ERROR' },
  sharingManager: { errors: 'onSharingMgr_ErrorOccurred' },
  webRTCManager: {},
  dicoManager: { errors: 'onDicoManager_ErrorOccurred' },
  newsReaderMgr: { category: 'newsReaderManager', unrestricted: true },
  nativeApp: { unrestricted: true },
} as const satisfies Record<string, Partial<ManagerRow>>;

export type ManagerSlot = keyof typeof ROWS;

export const MANAGERS = Object.fromEntries(
  Object.entries(ROWS).map(([slot, row]) => [slot, { readiness: slot, category: slot, ...row }]),
) as Record<ManagerSlot, ManagerRow>;

/** The managers that every front end starts, but for the one for unit tests. */
export const USUAL_MANAGERS = [
  'directorySearchManager',
  'communicationManager',
  'messagingManager',
  'routingManager',
  'meetingManager',
  'historyManager',
] as const;

/**
 * The order in which the managers behind the common three (connection, participants, system) are mocked and
 * initialised. Hosts see it, by what each one's start sends and logs. The viewer is only initialised, where somebody
 * has put one into its slot.
 */
export const ASSEMBLY_ORDER = [
  ...USUAL_MANAGERS,
  'sharingManager',
  'viewerForApplicationsSharingManager',
  'nativeInterface',
  'localSipManager',
  'presentationManager',
  'supervisionManager',
  'managerAssistantManager',
  'contactListManager',
  'huntingGroupManager',
  'socialNetworksManager',
  'webRTCManager',
  'dicoManager',
  'newsReaderMgr',
  'nativeApp',
] as const;
