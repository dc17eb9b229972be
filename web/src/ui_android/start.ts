import { logger } from '../infrastructure/logging';
import { guard, messageOf } from '../infrastructure/operation';
import { keepPassword, maskAddress } from '../infrastructure/secrets';
import { type HostBridge, platform } from '../platform';
import { getUrlVars } from '../services/config';
import { NATIVE_APPLICATION } from '../services/hostServices';
import { CQOR, type StartParameters } from '../services/qor';
import { CDispatcherGap } from './dispatcherGap';
import { CNativeApplication } from './nativeApplication';

const COMPONENT = 'QORGap';

const PHONE: Omit<StartParameters, 'managersToStart' | 'deviceName'> = {
  zukAccess: 'ui_android',
  localStorageType: 'HTML5',
  unitTest: false,
};

const PHONE_MANAGERS = [
  'nativeInterface',
  'localSipManager',
  'presentationManager',
  'sharingManager',
  'supervisionManager',
  'managerAssistantManager',
  'huntingGroupManager',
];

/** The phone's start object: builds the root and, once all managers are there, the bridge that the host talks to. */
export class CIDroidMain {
  readonly qor: CQOR;
  readonly isQadStandalone: string | undefined;
  /** The phone's host brings its own texts. */
  readonly i18n: object | undefined;

  constructor(user?: string, password?: string, qadStandalone?: string, deviceName?: string) {
    keepPassword(password);
    const { init } = logger.Category;
    if (user !== undefined) logger.setSessionId(user);
    const { address, userAgent } = platform().page;
    logger.info(init, 'Creation of CIDroidMain ....');
    logger.info(init, maskAddress(address));
    logger.info(init, userAgent);
    this.qor = new CQOR({ ...PHONE, deviceName, managersToStart: [...PHONE_MANAGERS] });
    this.qor.enableLibLogging?.('logger', false);
    this.isQadStandalone = qadStandalone;
    this.qor.subscribe(this, 'onQOR_MiddlewareReady', guard(this, 'onQOR_MiddlewareReady', this.#onReady));
    this.qor.init();
  }

  get logCategory(): string {
    return logger.Category.init;
  }

  #onReady(): boolean {
    logger.info(this.logCategory, 'Reception of event onQOR_MiddlewareReady ; go now to create QORGap');
    const { host } = platform();
    const text = 'Error occured during DispatcherGap or nativeApplication creation : err=';
    const create = guard(this, 'createBridge', () => this.#createBridge(host), { text });
    // A host that isn't ready would take no registration, and would never hear that the bridge objects exist.
    if (host) host.whenReady(create);
    else create();
    return true;
  }

  #createBridge(host?: HostBridge): void {
    new CDispatcherGap(this, this.qor, COMPONENT);
    if (!host?.lookup(NATIVE_APPLICATION)) {
      logger.info(this.logCategory, 'Go now to create NativeApplication');
      new CNativeApplication(COMPONENT, this);
    }
    if (!host?.lookup(NATIVE_APPLICATION)) {
      logger.error(this.logCategory, `${NATIVE_APPLICATION} has not been created: the page has no QORHost`);
      return;
    }
    logger.info(this.logCategory, `${COMPONENT}.onCordovaInit goes to the host`);
    host.notify(`${COMPONENT}.onCordovaInit`);
  }
}

/** Starts the middleware from the parameters of the start address. */
export function start(): CIDroidMain {
  try {
    const { qor_user, qor_pass, qad_standalone, device_name } = getUrlVars();
    return new CIDroidMain(qor_user, qor_pass, qad_standalone, device_name);
  } catch (error) {
    // The log may still wait for its options. Without them the host would hear nothing.
    logger.init('', { console: true, browser: false, popup: false, ajax: false }, PHONE.zukAccess);
    logger.fatal(logger.Category.init, `The middleware has not started: ${messageOf(error)}`);
    throw error;
  }
}
