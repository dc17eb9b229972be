import type { ProfileSummary, Route } from '../../infrastructure/records/routing';

/** What is known of the signed-in user's routing. But for a PYX user, it stays as it is here. */
export class KnownRouting {
  /** Where his calls ring and go on to now. */
  currentState: { presentationRoute?: Route; forwardRoute?: Route; currentDeviceId?: string } = {};
  /** Where he has asked that they ring, until the server has answered. */
  comingRoute: Route | undefined = undefined;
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

  /** Sets what his devices leave him no choice in. True when that changes something. */
  settleDualRing(): boolean {
    const { isDualRingPossible, isDualRingManageable, isDualRingSet, isCallFromMobileSet } = this;
    if (isDualRingPossible === false) this.isDualRingSet = this.isCallFromMobileSet = false;
    else if (isDualRingPossible && !isDualRingManageable) this.isDualRingSet = true;
    return isDualRingSet !== this.isDualRingSet || isCallFromMobileSet !== this.isCallFromMobileSet;
  }
}
