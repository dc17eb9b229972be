import { guard, operation } from '../../../infrastructure/operation';
import { ManagerPart } from '../../managerParts';
import type { CCommunicationManager } from '..';
import { softphoneOf } from '../softphone/sessionRecords';
import { isSoftphoneBusy } from '../softphone/sipLink';

/** Milliseconds that the server gets to call. */
const WINDOW = 3000;

/** The softphone answers the next call by itself, for a while: the server calls the user first for a call that he wants. */
export class AutomaticAnswer extends ManagerPart<CCommunicationManager> {
  #timer: ReturnType<typeof setTimeout> | undefined;

  @operation()
  SetAutoTakeCallWithDefenseControl(): void {
    // The exchange hasn't been asked for a call: whoever calls now would be answered unseen.
    if (this.manager.root.connectManager.zukConnectionState !== 'loggedin') return;
    clearTimeout(this.#timer);
    softphoneOf(this.manager)?.SetAutoTakeCall(true);
    // The automatic answer also ends when somebody else has signed in by then, which `manager.later` wouldn't do.
    const end = () => softphoneOf(this.manager)?.SetAutoTakeCall(false);
    this.#timer = setTimeout(guard(this, 'SetAutoTakeCallWithDefenseControl', end, { report: 'event' }), WINDOW);
  }
}

/** Has the softphone answer where it stands for the device that the server calls, and nobody talks on it. */
export function expectCallBack(manager: CCommunicationManager, deviceId: string): void {
  if (standsFor(manager, deviceId) && !isSoftphoneBusy(manager)) manager.SetAutoTakeCallWithDefenseControl();
}

/** The server doesn't call after all. */
export function expectNoCallBack(manager: CCommunicationManager, deviceId: string): void {
  if (standsFor(manager, deviceId)) softphoneOf(manager)?.SetAutoTakeCall(false);
}

function standsFor(manager: CCommunicationManager, deviceId: string): boolean {
  return deviceId === manager.me.local.mainDevice && manager.isNomadic_sipModeCurrentlyUsed();
}
