import { logger } from '../infrastructure/logging';
import { usePlatform } from '../platform';
import { webPlatform } from '../platform/web';
import { getParam } from '../services/config';

usePlatform(webPlatform());
logger.init(getParam('ajaxLoggerUrl'), getParam('logger'), 'ui_android');
logger.info(logger.Category.init, 'The middleware has been loaded');
