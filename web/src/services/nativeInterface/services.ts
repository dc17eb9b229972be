import { isRecord } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import { continued, operationsOf } from '../../infrastructure/operation';
import {
  type HostAnswer,
  type MiniUserAgent,
  type NativeApplication,
  nativeApplication,
  neededNativeApplication,
} from '../hostServices';
import type { CNativeInterface } from '.';

/** How a missing service is logged, and whether it fails where the host has no command object at all. */
const SERVICES = {
  clearMemoryCaches: { missing: 'info', noObject: 'fail' },
  startdoKeepAliveZUKTimer: { missing: 'info', noObject: 'fail' },
  stopdoKeepAliveZUKTimer: { missing: 'info', noObject: 'fail' },
  stopSharing: { missing: 'warn', noObject: 'missing' },
  stopViewing: { missing: 'warn', noObject: 'missing' },
  searchByNumber: { missing: 'info', noObject: 'fail' },
  searchReducedContactByPhoneNumber: { missing: 'info', noObject: 'fail' },
  searchByUserid: { missing: 'info', noObject: 'fail' },
  stopLocalStackSip: { missing: 'warn', noObject: 'missing' },
  getMacAddress: { missing: 'warn', noObject: 'missing' },
  startMiniUA: { missing: 'warn', noObject: 'missing' },
  stopMiniUA: { missing: 'warn', noObject: 'missing' },
  isSipCallIdValid: { missing: 'warn', noObject: 'missing' },
} as const satisfies Partial<Record<keyof NativeApplication, object>>;

/** Milliseconds after which an answer that the host has returned is passed on. */
const MAC_ADDRESS_DELAY = 5;
const SESSION_DELAY = 100;

/** Seconds. */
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

/** The services that the host offers, each for the one who asks whether it is there or not. */
export function hostServices(manager: CNativeInterface) {
  function service<K extends keyof typeof SERVICES>(name: K): NativeApplication[K] | undefined {
    manager.logCall();
    const { missing, noObject } = SERVICES[name];
    const application = noObject === 'fail' ? neededNativeApplication() : nativeApplication();
    const found = application?.[name] as ((...args: unknown[]) => unknown) | undefined;
    if (found) return found.bind(application) as NativeApplication[K];
    logger[missing](manager.logCategory, `nativeApplication.${name} function unavailable in nativeApplication !`);
    return undefined;
  }

  const row = <A extends unknown[]>(names: readonly string[], does: (...args: A) => void) =>
    ({ names, does, report: 'record', called: true }) as const;

  return operationsOf(manager, {
    clearMemoryCaches: row([], () => service('clearMemoryCaches')?.()),
    startdoKeepAliveZUKTimer: row(['timeInSeconds'], (timeInSeconds?: number) =>
      service('startdoKeepAliveZUKTimer')?.(timeInSeconds || USUAL_KEEP_ALIVE),
    ),
    stopdoKeepAliveZUKTimer: row([], () => service('stopdoKeepAliveZUKTimer')?.()),
    stopSharing: row(['jsonObj'], ({ callId, sessionId }: Shared) => service('stopSharing')?.(callId, sessionId)),
    stopViewing: row(['jsonObj'], ({ callId, sessionId }: Shared) => service('stopViewing')?.(callId, sessionId)),
    searchByNumber: row(['number', 'cb'], (number: string, cb: HostAnswer) => service('searchByNumber')?.(number, cb)),
    searchReducedContactByPhoneNumber: row(['number', 'cb'], (number: string, cb: HostAnswer) =>
      service('searchReducedContactByPhoneNumber')?.(number, cb),
    ),
    searchByUserid: row(['userid', 'cb'], (userid: string, cb: HostAnswer) => service('searchByUserid')?.(userid, cb)),
    stopLocalStackSip: row([], () => service('stopLocalStackSip')?.()),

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
    stopMiniUA: row(['requestId'], (requestId?: string) => service('stopMiniUA')?.(requestId)),

    /** Answers true where the host can't tell, and then at once. */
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
