import type { Device } from '../infrastructure/ZUK/account';
import type { CLocalParticipant } from './participantManager';

/** The type of the softphone of a user whose phone lives on a PYX call server. */
export const PYX_SOFTPHONE = 'SIP_Extension';

/** Stands in the number of a device that the softphone uses only for a conference's video. */
export const VIDEO_DEVICE = 'VIDEO_';

/** A PYX user's main device, if it is a softphone. */
export function pyxSoftphone(user: CLocalParticipant): Device | undefined {
  const device = user.getDataOfThisDevice(user.mainDevice);
  return device?.type === 'SOFTPHONE' && device.subType === PYX_SOFTPHONE ? device : undefined;
}
