import type { Destination, Route } from '../../infrastructure/records/routing';
import { firstOf, isSelected } from './routes';

/** Whether one is selected and the other isn't, or both are but with different numbers. */
function differ(given: Destination | undefined, current: Destination | undefined, hasNumber: boolean): boolean {
  if (isSelected(given) !== isSelected(current)) return true;
  return hasNumber && isSelected(given) && (given?.number ?? '') !== (current?.number ?? '');
}

/**
 * Whether calls would ring elsewhere. Whether the mobile beside the main device rings too is told by `dualRing`, and not by
 * the route: without it the mobile doesn't count.
 */
export function compareCurrentPresentationRoute(
  given: Route | undefined,
  current: Route | undefined,
  dualRing: boolean | undefined,
): boolean {
  if (!current?.destination) return true;
  if (!given?.destination) return false;
  const isNew = (type: string, hasNumber: boolean) => differ(firstOf(given, type), firstOf(current, type), hasNumber);
  if (['OFFICE', 'PC'].some((type) => isNew(type, false)) || ['HOME', 'OTHER'].some((type) => isNew(type, true))) {
    return true;
  }
  if (dualRing === undefined) return false;
  const [mobile, now] = [firstOf(given, 'MOBILE'), firstOf(current, 'MOBILE')];
  return differ({ ...(mobile ?? now), type: 'MOBILE', selected: dualRing }, now, true);
}

/** Whether calls would go on elsewhere. The server tells some numbers as users. */
export function compareCurrentForwardRoute(given: Route | undefined, current: Route | undefined): boolean {
  if (!current?.destination) return true;
  if (!given?.destination) return false;
  if ((given.forwardType ?? '') !== (current.forwardType ?? '')) return true;
  const now = [firstOf(current, 'NUMBER'), firstOf(current, 'USER')].find(isSelected);
  return (
    differ(firstOf(given, 'VOICEMAIL'), firstOf(current, 'VOICEMAIL'), false) ||
    differ(firstOf(given, 'NUMBER'), now, true)
  );
}
