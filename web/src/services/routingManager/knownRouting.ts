import type { Destination, ProfileSummary, Route } from '../../infrastructure/records/routing';
import { firstOf, isSelected } from './routes';

/** What is known of the signed-in user's routing. It is filled for PYX users only. */
export class KnownRouting {
  /** Where his calls ring and go on to now. */
  currentState: { presentationRoute?: Route; forwardRoute?: Route; currentDeviceId?: string } = {};
  /** The changes that he has asked for, by request id, until the server has told their state: where his calls are to ring. */
  coming = new Map<string, Route | undefined>();
  /** The profiles that he can apply, as the host knows them. */
  runningProfiles: ProfileSummary[] = [];
  /** What the server makes of his computer: "SIP", or "NOMADIC_SIP" for a phone that his calls can be moved to. */
  personalComputerMode = 'NONE';
  /** Two of his devices can ring together. Nothing until his devices are known. */
  isDualRingPossible: boolean | undefined = undefined;
  /** He may choose whether they do. */
  isDualRingManageable = false;
  isDualRingSet = false;
  isCallFromMobileSet = false;

  forget(): void {
    Object.assign(this, new KnownRouting());
  }

  /** Whether this is a change of his that waits for its state, and a newer one says whether his mobile rings too. */
  isMobileChosenSince(requestId: string): boolean {
    const changes = [...this.coming];
    const index = changes.findIndex(([id]) => id === requestId);
    return index >= 0 && changes.slice(index + 1).some(([, route]) => firstOf(route, 'MOBILE'));
  }

  /** Sets what his devices leave him no choice in. True when that changes something. */
  settleDualRing(): boolean {
    const { isDualRingPossible, isDualRingManageable, isDualRingSet, isCallFromMobileSet } = this;
    if (isDualRingPossible === false) this.isDualRingSet = this.isCallFromMobileSet = false;
    else if (isDualRingPossible && !isDualRingManageable) this.isDualRingSet = true;
    return isDualRingSet !== this.isDualRingSet || isCallFromMobileSet !== this.isCallFromMobileSet;
  }

  /**
   * Whether calls would ring elsewhere than now. Whether the mobile beside the main device rings too is told by `dualRing`,
   * and not by the route: where it tells nothing the mobile doesn't count.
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

  /** Whether calls would go on elsewhere. The server tells some numbers as users. */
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

/** Whether one is selected and the other isn't, or both are but with different numbers. */
function differ(given: Destination | undefined, current: Destination | undefined, hasNumber: boolean): boolean {
  if (isSelected(given) !== isSelected(current)) return true;
  return hasNumber && isSelected(given) && (given?.number ?? '') !== (current?.number ?? '');
}
