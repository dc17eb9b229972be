import type { Destination, ProfileSummary, Route } from '../../infrastructure/records/routing';
import { firstOf, isSelected } from './routes';

/** What is known of the signed-in user's routing. It is filled for PYX users only. */
export class KnownRouting {
  /** Where his calls ring and go on to now. */
  currentState: { presentationRoute?: Route; forwardRoute?: Route; currentDeviceId?: string } = {};
  /** Where his calls are to ring, by the request id of the change that asks for it, until the server tells the new state. */
  coming = new Map<string, Route | undefined>();
  /** The profiles that he can apply, as the host knows them. */
  runningProfiles: ProfileSummary[] = [];
  /** What the server makes of his computer: "SIP", or "NOMADIC_SIP" for a phone that his calls can be moved to. */
  personalComputerMode = 'NONE';
  /** Two of his devices can ring together. Undefined until his devices are known. */
  isDualRingPossible: boolean | undefined = undefined;
  /** He may choose whether two of his devices ring together. */
  isDualRingManageable = false;
  isDualRingSet = false;
  isCallFromMobileSet = false;

  forget(): void {
    Object.assign(this, new KnownRouting());
  }

  /** Whether he has made a change after this one that also says whether his mobile rings, while this one awaits its state. */
  isMobileChosenSince(requestId: string): boolean {
    const changes = [...this.coming];
    const index = changes.findIndex(([id]) => id === requestId);
    return index >= 0 && changes.slice(index + 1).some(([, route]) => firstOf(route, 'MOBILE'));
  }

  /** Sets dual ring and calling from the mobile where his devices leave him no choice. True when that changes something. */
  settleDualRing(): boolean {
    const { isDualRingPossible, isDualRingManageable, isDualRingSet, isCallFromMobileSet } = this;
    if (isDualRingPossible === false) this.isDualRingSet = this.isCallFromMobileSet = false;
    else if (isDualRingPossible && !isDualRingManageable) this.isDualRingSet = true;
    return isDualRingSet !== this.isDualRingSet || isCallFromMobileSet !== this.isCallFromMobileSet;
  }

  /**
   * Whether calls would ring elsewhere than now. The mobile beside the main device counts by `dualRing`, whatever the route
   * says of it, and not at all when `dualRing` is missing.
   */
  compareCurrentPresentationRoute(given: Route | undefined, dualRing: boolean | undefined): boolean {
    const { presentationRoute: current } = this.currentState;
    if (!current?.destination) return true;
    if (!given?.destination) return false;
    const isNew = (type: string, hasNumber = false) => differ(firstOf(given, type), firstOf(current, type), hasNumber);
    if (isNew('OFFICE') || isNew('PC') || isNew('HOME', true) || isNew('OTHER', true)) return true;
    if (!this.isDualRingManageable || typeof dualRing !== 'boolean') return false;
    const now = firstOf(current, 'MOBILE');
    return differ({ type: 'MOBILE', ...(firstOf(given, 'MOBILE') ?? now), selected: dualRing }, now, true);
  }

  /** Whether calls would be forwarded elsewhere than now. The server may tell a number that he has set as a "USER". */
  compareCurrentForwardRoute(given: Route | undefined): boolean {
    const { forwardRoute: current } = this.currentState;
    if (!current?.destination) return true;
    if (!given?.destination) return false;
    if ((given.forwardType ?? '') !== (current.forwardType ?? '')) return true;
    const number = [firstOf(current, 'NUMBER'), firstOf(current, 'USER')].find(isSelected);
    return (
      differ(firstOf(given, 'VOICEMAIL'), firstOf(current, 'VOICEMAIL'), false) ||
      differ(firstOf(given, 'NUMBER'), number, true)
    );
  }
}

/** Whether only one of the two is selected, or both are but with different numbers. */
function differ(given: Destination | undefined, current: Destination | undefined, hasNumber: boolean): boolean {
  if (isSelected(given) !== isSelected(current)) return true;
  return hasNumber && isSelected(given) && (given?.number ?? '') !== (current?.number ?? '');
}
