import { logger } from '../web/src/infrastructure/logging';
import { getInstance } from '../web/src/infrastructure/storage';
import { type HostBridge, usePlatform } from '../web/src/platform';
import { nodePlatform } from '../web/src/platform/node';
import { getParam } from '../web/src/services/config';

const host: HostBridge = {
  notify: (action, payload) => process.stdout.write(`${action} ${JSON.stringify(payload)}\n`),
  call() {},
  whenReady: (step) => step(),
  register() {},
  lookup: () => undefined,
};
usePlatform(nodePlatform({ host, folder: '.build/store', address: 'file:///index.html?consoleLogger=false' }));
logger.init(getParam('ajaxLoggerUrl'), getParam('logger'), 'ui_android');
const store = getInstance('HTML5');
store.getItem('QOR_lastRun', 'run', (row) => {
  logger.info(logger.Category.init, row ? `The last run was at ${row.data}` : 'This is the first run');
  store.add('QOR_lastRun', [{ id: 'run', data: new Date().toISOString() }]);
});
