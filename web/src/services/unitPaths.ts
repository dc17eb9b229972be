import type { FrontEnd } from '../infrastructure/frontEnds';
import { USUAL_MANAGERS } from './managers';

const SOURCES = '../../src/services/';

const EVERYWHERE = [...USUAL_MANAGERS, 'nativeInterface', 'localSipManager', 'presentationManager', 'webRTCManager'];
const SHARING = ['sharingManager', 'viewerForApplicationsSharingManager'];

/**
 * The managers that each kind of front end can start, with the names by which its host knows their units. They are names
 * only: all managers are in the one script, and nothing is loaded from there.
 */
export const MODULES_PATH = {
  others: {
    ...unitsIn('../services/', [
      ...EVERYWHERE,
      ...SHARING,
      'supervisionManager',
      'managerAssistantManager',
      'huntingGroupManager',
      'socialNetworksManager',
      'dicoManager',
    ]),
    ...unitsIn(SOURCES, ['contactListManager']),
    newsReaderMgr: '../services/newsReaderManager',
  },
  ui_web_And_ui_qort: {
    ...unitsIn('qor/services/', [...EVERYWHERE, ...SHARING]),
    ...unitsIn(SOURCES, ['huntingGroupManager']),
  },
  unitTest: {
    ...unitsIn(SOURCES, [
      ...EVERYWHERE,
      'supervisionManager',
      'managerAssistantManager',
      'contactListManager',
      'huntingGroupManager',
    ]),
    nativeApp: '../../src/synth/nativeApplicationFaker',
  },
} as const satisfies Record<NonNullable<FrontEnd['units']>, Record<string, string>>;

function unitsIn(folder: string, names: readonly string[]): Record<string, string> {
  return Object.fromEntries(names.map((name) => [name, folder + name]));
}
