import type { CategoryKey } from '../infrastructure/logging';

/** What is known of each manager before it exists. The root assembles the middleware from this table. */
export interface ManagerRow {
  /** Its name to the system manager, which waits for all of them after a login. */
  readonly readiness: string;
  readonly category: CategoryKey;
  /** How it reports errors. */
  readonly errors?: {
    readonly event: string;
    /** A second event that repeats each error. */
    readonly repeated?: string;
    /** Its own error key. */
    readonly custom?: string;
    /** The name that its error records bear, where it isn't the one above. */
    readonly name?: string;
  };
  /** A second slot that holds the same object. */
  readonly alias?: string;
  /** Has no entry in the table of interface restrictions. */
  readonly unrestricted?: true;
}

export const MANAGERS = {
  connectManager: {
    readiness: 'connectionManager',
    category: 'connectMgr',
    errors: { event: 'onConnectionMgr_ErrorOccurred', custom: 'CONNECTIONMANAGER_CUSTOM_ERROR' },
  },
  participantManager: {
    readiness: 'participantManager',
    category: 'participantManager',
    errors: { event: 'onParticipantMgr_ErrorOccurred', custom: 'PARTICIPANTMANAGER_CUSTOM_ERROR' },
  },
  directorySearchManager: {
    readiness: 'directorySearchManager',
    category: 'directorySearchManager',
    errors: {
      name: 'DirectorySearchManager',
      event: 'onDirectorySearchMgr_ErrorOccurred',
      custom: 'DIRECTORYSEARCH_CUSTOM_ERROR',
    },
    alias: 'directorySearch',
  },
  communicationManager: {
    readiness: 'communicationManager',
    category: 'communicationManager',
    errors: { event: 'onComMg_ErrorOccurred', custom: 'COMMUNICATIONMANAGER_CUSTOM_ERROR' },
  },
  messagingManager: {
    readiness: 'messagingManager',
    category: 'messagingManager',
    errors: { event: 'onMessagingMgr_ErrorOccurred', custom: 'MESSAGINGMANAGER_CUSTOM_ERROR' },
    alias: 'messagingMgr',
  },
  routingManager: {
    readiness: 'routingManager',
    category: 'routingManager',
    errors: { event: 'onRoutingMgr_ErrorOccurred', custom: 'ROUTINGMANAGER_CUSTOM_ERROR' },
    alias: 'routingMgr',
  },
  meetingManager: {
    readiness: 'meetingManager',
    category: 'meetingManager',
    errors: { event: 'onMeetingMgr_ErrorOccurred', custom: 'MEETINGMANAGER_CUSTOM_ERROR' },
  },
  historyManager: {
    readiness: 'historyManager',
    category: 'historyManager',
    errors: {
      event: 'onHistoryManager_ErrorOccurred',
      repeated: 'onHistoryMgr_ErrorOccurred',
      custom: 'HISTORYMANAGER_CUSTOM_ERROR',
    },
    alias: 'historyMgr',
  },
  systemManager: {
    readiness: 'systemManager',
    category: 'systemManager',
    errors: { name: 'SystemManager', event: 'onSystemMgr_ErrorOccurred', custom: 'SYSTEMMANAGER_CUSTOM_ERROR' },
  },
  supervisionManager: {
    readiness: 'supervisionManager',
    category: 'supervisionManager',
    errors: { event: 'onSupervisionMgr_ErrorOccurred', custom: 'SUPERVISIONMANAGER_CUSTOM_ERROR' },
  },
  managerAssistantManager: {
    readiness: 'managerAssistantManager',
    category: 'managerAssistantManager',
    errors: { event: 'onManagerAssistantMgr_ErrorOccurred', custom: 'MANAGERASSISTANTMANAGER_CUSTOM_ERROR' },
  },
  contactListManager: {
    readiness: 'contactListManager',
    category: 'contactListManager',
    errors: { event: 'onContactListMgr_ErrorOccurred', custom: 'CONTACTLISTMANAGER_CUSTOM_ERROR' },
  },
  huntingGroupManager: {
    readiness: 'huntingGroupManager',
    category: 'huntingGroupManager',
    errors: { event: 'onHuntingGroupMgr_ErrorOccurred', custom: 'HUNTINGGROUPMANAGER_CUSTOM_ERROR' },
  },
  socialNetworksManager: {
    readiness: 'socialNetworksManager',
    category: 'socialNetworksManager',
    errors: { event: 'onSocialNetworksManager_ErrorOccurred', custom: 'SOCIALNETWORKSMANAGER_CUSTOM_ERROR' },
  },
  nativeInterface: {
    readiness: 'nativeInterface',
    category: 'nativeInterface',
    errors: { event: 'onNativeInterface_ErrorOccurred', custom: 'NATIVEINTERFACE_CUSTOM_ERROR' },
  },
  localSipManager: {
    readiness: 'localSipManager',
    category: 'localSipManager',
    errors: { event: 'onLocalSipMgr_ErrorOccurred', custom: 'LOCALSIPMANAGER_CUSTOM_ERROR' },
    alias: 'localSIP',
  },
  presentationManager: {
    readiness: 'presentationManager',
    category: 'presentationManager',
    errors: { event: 'onPresentationMgr_ErrorOccurred', custom: 'PRESENTATIONMANAGER_CUSTOM_ERROR' },
  },
  sharingManager: {
    readiness: 'sharingManager',
    category: 'sharingManager',
    errors: { event: 'onSharingMgr_ErrorOccurred' },
  },
  webRTCManager: { readiness: 'webRTCManager', category: 'webRTCManager' },
  dicoManager: { readiness: 'dicoManager', category: 'dicoManager', errors: { event: 'onDicoManager_ErrorOccurred' } },
  newsReaderMgr: { readiness: 'newsReaderMgr', category: 'newsReaderManager', unrestricted: true },
  nativeApp: { readiness: 'nativeApp', category: 'nativeApp', unrestricted: true },
} as const satisfies Record<string, ManagerRow>;

export type ManagerSlot = keyof typeof MANAGERS;

/**
 * The order in which the managers behind the common three are mocked and initialised. It can be seen from outside. The
 * viewer is only initialised, where somebody has put one into its slot.
 */
export const ASSEMBLY_ORDER = [
  'directorySearchManager',
  'communicationManager',
  'messagingManager',
  'routingManager',
  'meetingManager',
  'historyManager',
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

/** Started on every front end but the one for unit tests. */
export const USUAL_MANAGERS = ASSEMBLY_ORDER.slice(0, 6);
