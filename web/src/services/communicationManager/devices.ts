import type { CCall, CCallLeg } from '../../infrastructure/model/conversation';
import type { TelephonicCall } from '../../infrastructure/records/telephonicState';
import type { CCommunicationManager } from '.';
import type { CConversationContext } from './context';
import type { CallState } from './events';

/** The state of the device that the user is on, by the state of his call. */
const SOUGHT: Partial<Record<CallState, string>> = {
  Dialing: 'DIALING',
  DialingDone: 'DIALING',
  Calling: 'RINGING_OUTGOING',
  Conversation: 'ACTIVE',
};

/** The device that the user is on, by what the server says of each of them. Of several the last one counts. */
export function deviceFor({ mapOfDevicesStates }: CConversationContext, callState: CallState): string {
  const sought = SOUGHT[callState];
  const found = Object.entries(mapOfDevicesStates).filter(([, state]) => sought && state === sought);
  return found.at(-1)?.[0] ?? '';
}

/**
 * Servers since 8.1 name the device that carries the user's audio: his others are out of the call then. Gives his leg, which
 * names it; nothing with an older server, or when he has none.
 */
export function settleDevice(
  { mapOfDevicesStates, manager }: CConversationContext,
  call: CCall | undefined,
): CCallLeg | undefined {
  const leg = call?.getMyLeg('audio');
  if (!leg || !manager.library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8_1()) return undefined;
  for (const id of Object.keys(mapOfDevicesStates)) mapOfDevicesStates[id] = 'RELEASING';
  if (leg.device_id) mapOfDevicesStates[leg.device_id] = 'ACTIVE';
  return leg;
}

/** The device on which the user speaks in a call, as the exchange tells of his calls: the first one but `other`. */
export function activeDevice(
  calls: readonly TelephonicCall[],
  callRef: string | undefined,
  other?: string,
): string | undefined {
  const legs = calls.find((call) => callRef && call.callRef === callRef)?.legs ?? [];
  return legs.find(
    ({ deviceId, media, state }) => media === 'AUDIO' && state === 'ACTIVE' && deviceId && deviceId !== other,
  )?.deviceId;
}

/** The user talks on his mobile in the call, or has placed it from there. Whoever has no such device is never on it. */
export function isOnMobile({ conversation, manager }: CConversationContext): boolean {
  const { 'jeb.deviceId': device, 'jeb.state': state } = conversation?.call.getMyLeg('audio') ?? {};
  return !!device && device === manager.me.local.getMobileAndroidDevice()?.id && state !== 'RINGING_INCOMING';
}

/** The call leaves the user's devices: those that carry it, or all that had a part in it. */
export function releaseDevices({ mapOfDevicesStates }: CConversationContext, which: 'active' | 'all'): void {
  for (const [id, state] of Object.entries(mapOfDevicesStates)) {
    if (which === 'all' ? state : state === 'ACTIVE') mapOfDevicesStates[id] = 'RELEASING';
  }
}

/** The state of the user's main device in the call. Nothing once the call has left it. */
export function mainDeviceState({ mapOfDevicesStates, manager }: CConversationContext): string | undefined {
  const state = mapOfDevicesStates[manager.me.local.mainDevice];
  return state === 'RELEASING' ? undefined : state;
}

/** The device from which the user's calls are placed. Nothing where the phone itself does it. */
export function chosenDevice({ isDialFromActivated, me, root }: CCommunicationManager): string | undefined {
  const { dialFrom } = me.local;
  const isOther = isDialFromActivated && dialFrom !== root.startedManager('localSipManager')?.localDeviceNumber;
  return (isOther && dialFrom) || undefined;
}

/** Where the session server calls the user, and whether that is another device than the phone itself. */
export interface CalledPlace {
  /** Nothing where the server finds him by itself. */
  readonly phone: string | undefined;
  readonly isElsewhere: boolean;
}

/** Where the user is called for a call that he has asked for. With video it is always the phone itself. */
export function placeOfUser(manager: CCommunicationManager, hasVideo: boolean): CalledPlace {
  const { root } = manager;
  const chosen = hasVideo ? undefined : chosenDevice(manager);
  const isFound = root.traits.foundByServer;
  const softphone = isFound ? undefined : (root.startedManager('localSipManager')?.localDeviceNumber ?? '');
  return { phone: chosen ?? softphone, isElsewhere: !!chosen };
}

/** The user has his calls sent elsewhere than to the phone's softphone. */
export function isRoutedPastSoftphone({ me, root }: CCommunicationManager): boolean {
  const number = root.startedManager('localSipManager')?.localDeviceNumber;
  return !!number && me.local.isSelectedByCurrentRoutingProfile(number) === false;
}

/** The call rings on a PYX user's main device, and he has his calls sent to his desk phone or to a number of his own. */
export function ringsOnMainDevice(context: CConversationContext): boolean {
  const { me, root } = context.manager;
  if (!me.isPyx || mainDeviceState(context) !== 'RINGING_INCOMING') return false;
  const routing = root.startedManager('routingManager');
  return !!(routing?.isDeskPhoneRoutingModeSelected() || routing?.isNomadicGsmRoutingModeSelected());
}

/** Desk phones that join their calls themselves: what can be done with one of their calls depends on the others. */
const JOINING = ['SIP_7301', 'SIP_7302', 'SIP_7312'];

/** The calls in which the user talks on this device, if it is a desk phone that joins its calls. */
export function callsJoinedOn(
  { me, conversationContexts }: CCommunicationManager,
  device: string | undefined,
): CConversationContext[] {
  if (!JOINING.includes(me.local.getDataOfThisDevice(device)?.subType ?? '')) return [];
  return Object.values(conversationContexts).filter(
    ({ audioFsm, connectedDevice }) => audioFsm.current === 'Conversation' && connectedDevice === device,
  );
}

/** On a desk phone's own front end the host names calls by the exchange's reference, unless the server is newer. */
export function isNamedByReference({ root, library, me }: CCommunicationManager): boolean {
  const isDeskPhone = root.traits.callsByReference === true && me.isPyx;
  return isDeskPhone && !library.zukProtocol.isKVserverVersionSuperiorOrEqualToVersion11();
}
