import type { FrontEnd } from '../infrastructure/frontEnds';

const SOURCES = '../../src/services/';

/** Where each manager's unit lies, by kind of front end. A manager that a table lacks can't be started there. */
export const MODULES_PATH = {
  others: {
    ...unitsIn('../services/', [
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
      'huntingGroupManager',
      'socialNetworksManager',
      'webRTCManager',
      'dicoManager',
    ]),
    ...unitsIn(SOURCES, ['contactListManager']),
    newsReaderMgr: '../services/newsReaderManager',
  },
  ui_web_And_ui_qort: {
    ...unitsIn('qor/services/', [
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
      'webRTCManager',
    ]),
    ...unitsIn(SOURCES, ['huntingGroupManager']),
  },
  unitTest: {
    ...unitsIn(SOURCES, [
      'directorySearchManager',
      'communicationManager',
      'messagingManager',
      'routingManager',
      'meetingManager',
      'historyManager',
      'nativeInterface',
      'localSipManager',
      'presentationManager',
      'supervisionManager',
      'managerAssistantManager',
      'contactListManager',
      'huntingGroupManager',
      'webRTCManager',
    ]),
    nativeApp: '../../src/synth/nativeApplicationFaker',
  },
} as const satisfies Record<NonNullable<FrontEnd['units']>, Record<string, string>>;

function unitsIn(folder: string, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.map((name) => [name, folder + name]));
}
