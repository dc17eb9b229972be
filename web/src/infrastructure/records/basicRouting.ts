import { find, text, type XmlScope } from '../formats/xmlReader';

/** Where a user's calls go. */
export interface BasicRoutingState {
  type: 'NO_FORWARD' | 'VOICE_MAIL' | 'FORWARD_TO' | 'DND' | 'UNSUPPORTED';
  /** For "FORWARD_TO" only. */
  toNbr: string | null;
}

/** `leadsToNumber` tells which targets beside the voice mail stand for a number. */
export function readBasicRouting(scope: XmlScope, leadsToNumber: (targetType: string) => boolean): BasicRoutingState {
  if (text('dnd')(scope) === 'true') return { type: 'DND', toNbr: null };
  const forward = find('forwardState', scope);
  const type = text('type')(forward);
  if (type === 'NO_FORWARD') return { type, toNbr: null };
  const target = type === 'IMMEDIATE_FORWARD' ? text('targetType')(forward) : undefined;
  if (target === 'VOICE_MAIL') return { type: target, toNbr: null };
  if (target === undefined || !leadsToNumber(target)) return { type: 'UNSUPPORTED', toNbr: null };
  return { type: 'FORWARD_TO', toNbr: text('targetNumber')(forward) };
}
