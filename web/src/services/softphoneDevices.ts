import type { Device } from '../infrastructure/ZUK/account';
import type { CLocalParticipant } from './participantManager';

/** The type of the softphone of a user whose phone lives on a PYX call server. */
export const PYX_SOFTPHONE = 'SIP_Extension';

/** What the number of the softphone's device holds while it is one for the video of conferences alone. */
export const VIDEO_DEVICE = 'VIDEO_';

/** The main device of a PYX user, where that is a softphone. */
export function pyxSoftphone(user: CLocalParticipant): Device | undefined {
  const device = user.getDataOfThisDevice(user.mainDevice);
  return device?.type === 'SOFTPHONE' && device.subType === PYX_SOFTPHONE ? device : undefined;
}
