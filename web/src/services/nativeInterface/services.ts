import { isRecord } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { continued, operationsOf } from '../../infrastructure/operation';
import {
  type MiniUserAgent,
  type NativeApplication,
  nativeApplication,
  neededNativeApplication,
} from '../hostServices';
import type { CNativeInterface } from '.';

/** Services that many hosts lack, which is no warning. Without any command object of the host's calling them fails. */
const OPTIONAL: ReadonlySet<keyof NativeApplication> = new Set([
  'clearMemoryCaches',
  'startdoKeepAliveZUKTimer',
  'stopdoKeepAliveZUKTimer',
  'searchByNumber',
  'searchReducedContactByPhoneNumber',
  'searchByUserid',
]);

/** Milliseconds after which an answer that the host has returned is passed on. */
const MAC_ADDRESS_DELAY = 5;
const SESSION_DELAY = 100;

/** In seconds. */
const USUAL_KEEP_ALIVE = 12;

const NO_MAC_ADDRESS = {
  resultCode: 'ERROR_GETMACADDRESS_UNAVAILABLE',
  comment: 'getMacAddress: function unavailable in nativeApplication !',
};

const UNKNOWN_DEVICE_TYPE = 'QEX_A_IP';

interface Shared {
  callId: string;
  sessionId: string;
}

/** The host's services, for the other managers. Each can be called, whether the host has it or not. */
export function hostServices(manager: CNativeInterface) {
  function service<K extends keyof NativeApplication>(name: K): NativeApplication[K] | undefined {
    const isOptional = OPTIONAL.has(name);
    const application = isOptional ? neededNativeApplication() : nativeApplication();
    const found = application?.[name] as ((...args: unknown[]) => unknown) | undefined;
    if (found) return found.bind(application) as NativeApplication[K];
    const text = `nativeApplication.${name} function unavailable in nativeApplication !`;
    logger[isOptional ? 'info' : 'warn'](manager.logCategory, text);
    return undefined;
  }

  const row = <A extends unknown[]>(names: readonly string[], does: (...args: A) => void) =>
    ({ names, does, report: 'record', called: true, logged: true }) as const;

  /** An operation that hands its arguments to the host's service of that name. */
  const forward = <K extends keyof NativeApplication>(name: K, ...names: string[]) =>
    row(names, (...args: Parameters<NativeApplication[K]>) => {
      (service(name) as ((...args: unknown[]) => unknown) | undefined)?.(...args);
    });

  return operationsOf(manager, {
    clearMemoryCaches: forward('clearMemoryCaches'),
    startdoKeepAliveZUKTimer: row(['timeInSeconds'], (timeInSeconds?: number) =>
      service('startdoKeepAliveZUKTimer')?.(timeInSeconds || USUAL_KEEP_ALIVE),
    ),
    stopdoKeepAliveZUKTimer: forward('stopdoKeepAliveZUKTimer'),
    stopSharing: row(['jsonObj'], ({ callId, sessionId }: Shared) => service('stopSharing')?.(callId, sessionId)),
    stopViewing: row(['jsonObj'], ({ callId, sessionId }: Shared) => service('stopViewing')?.(callId, sessionId)),
    searchByNumber: forward('searchByNumber', 'number', 'cb'),
    searchReducedContactByPhoneNumber: forward('searchReducedContactByPhoneNumber', 'number', 'cb'),
    searchByUserid: forward('searchByUserid', 'userid', 'cb'),
    stopLocalStackSip: forward('stopLocalStackSip'),
    stopMiniUA: forward('stopMiniUA', 'requestId'),

    getMacAddress: row(['cb'], (cb?: (macAddress: string, error?: unknown) => void) => {
      const tell = continued(manager, (macAddress: string, error?: unknown) => cb?.(macAddress, error));
      const ask = service('getMacAddress');
      const returned = ask ? ask(tell) : { macAddress: '', error: NO_MAC_ADDRESS };
      if (!isRecord(returned)) return;
      setTimeout(() => tell(returned['macAddress'] as string, returned['error']), MAC_ADDRESS_DELAY);
    }),

    startMiniUA: row(['jsonInfo', 'requestId'], (jsonInfo: MiniUserAgent, requestId?: string) => {
      const start = service('startMiniUA');
      if (!start) return;
      const { main, standBy, tftp, deviceId } = jsonInfo;
      if (!main && !standBy && !tftp) {
        const servers = manager.library.zukProtocol.getPyxInfo();
        Object.assign(jsonInfo, { main: servers?.main, standBy: servers?.standBy, tftp: servers?.tftp });
      }
      jsonInfo.macAddress = `AABB${String(deviceId).padStart(8, '0')}00`;
      const { localParticipant } = manager.root.participantManager;
      const device = localParticipant.getDataOfThisDevice(localParticipant.mainDevice);
      if (!device) logger.warn(manager.logCategory, `The main device ${localParticipant.mainDevice} is unknown`);
      jsonInfo.deviceType = device ? device.subType : UNKNOWN_DEVICE_TYPE;
      logger.info(manager.logCategory, `${requestId} : ${JSON.stringify(jsonInfo)}`);
      start(jsonInfo, requestId);
    }),

    /** Answers true, and at once, when the host can't tell. */
    isSessionSipStillActive: row(['sipSessionId', 'cb'], (sipSessionId: string, cb?: (isActive: boolean) => void) => {
      const tell = continued(manager, (isActive: boolean) => cb?.(isActive));
      const ask = service('isSipCallIdValid');
      if (!ask) {
        tell(true);
        return;
      }
      const returned = ask(sipSessionId, tell);
      const result = isRecord(returned) ? returned['result'] : undefined;
      if (typeof result === 'boolean') setTimeout(() => tell(result), SESSION_DELAY);
    }),
  });
}
