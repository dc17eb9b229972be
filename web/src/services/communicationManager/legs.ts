import { isSameId } from '../../infrastructure/ids';
import { type CCall, type CCallLeg, isGone } from '../../infrastructure/model/conversation';
import type { CConversationContext } from './context';

/*
 * Reading a call's legs. The user's own one of a type is `call.getMyLeg(type)`. A leg that an update drops is among the legs
 * that the update brings, and no longer in `call.legs`.
 */

export function audioLegs(call: CCall): CCallLeg[] {
  return Object.values(call.legs).filter(({ type }) => type === 'audio');
}

/** The legs of those who lead the messages. */
export function messageLeaders(call: CCall): CCallLeg[] {
  return Object.values(call.legs).filter(({ type, isleader }) => type === 'im' && isleader);
}

/** Whether somebody has one of these media in the call. Somebody outside the company has his number for a user id. */
export function hasLeg({ legs }: CCall, userid: string | undefined, ...types: readonly string[]): boolean {
  return Object.values(legs).some((leg) => types.includes(leg.type) && isSameId(leg.userid, userid));
}

export function hasAudio(call: CCall, userid: string | undefined): boolean {
  return hasLeg(call, userid, 'audio');
}

/** A voice mail, an attendant or a bridge, and nobody who speaks. */
export function isService({ type, wuz_type }: CCallLeg): boolean {
  return type === 'audio' && wuz_type === ' SERVICE';
}

/** Whether a service is in the call, which can't be put on hold then. */
export function hasService({ legs }: CCall): boolean {
  return Object.values(legs).some(isService);
}

/** Whether the leg's party hides who he is. */
export function isAnonymous(leg: CCallLeg): boolean {
  return leg.private === true || leg['jeb.anonymous'] === true;
}

/** The leg that tells the call's SIP UUID: the user's own, or the first that knows it. */
export function uuidLeg(call: CCall): CCallLeg | undefined {
  const own = call.getMyLeg('audio');
  return own?.wuz_callid ? own : audioLegs(call).find(({ wuz_callid }) => wuz_callid);
}

/**
 * Whether the leg is the user's and its end is that of his audio. Older servers tell of each of his devices, and then only
 * the one that carries the call counts.
 */
export function endsAudio({ manager, SIPSessionId }: CConversationContext, leg: CCallLeg): boolean {
  const { me, library, root } = manager;
  if (leg.type !== 'audio' || !me.owns(leg) || !isGone(leg)) return false;
  const { override_phone } = leg;
  return (
    !SIPSessionId ||
    me.isLogin(override_phone) ||
    override_phone === root.startedManager('localSipManager')?.localDeviceNumber ||
    !!library.zukProtocol.isVersionIsSuperiorOrEqualsToVersion8()
  );
}

/** Whether the exchange dials the call, and knows it by one of these names: its request's id or the user's reference. */
export function isDialledAs({ id, manager, conversation }: CConversationContext, ...names: (string | undefined)[]) {
  const call = conversation?.call;
  if (call?.['jeb.callData.state'] !== 'DIALING') return false;
  const own = [call['jeb.requestId'], manager.getMyWuzAudioCallRef(id)];
  return names.some((name) => !!name && own.includes(name));
}
