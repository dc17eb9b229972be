/** The modules of the middleware that tests load anew for each phone (`freshModules`). */
export { CEventDispatcher, event } from '../../web/src/infrastructure/events';
export { usePlatform } from '../../web/src/platform';
export { nodePlatform } from '../../web/src/platform/node';
export { getUrlVars } from '../../web/src/services/config';
export { serverInfo } from '../../web/src/services/connectionManager/serverInfo';
export { MockManager } from '../../web/src/services/mockManager';
export { CQOR } from '../../web/src/services/qor';
export { CDispatcherGap } from '../../web/src/ui_android/dispatcherGap';
export { start } from '../../web/src/ui_android/start';
