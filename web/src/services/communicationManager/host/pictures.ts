import type { CCallLeg } from '../../../infrastructure/model/conversation';
import type { CConversationContext } from '../context';

/** Takes over the server's picture of somebody. Favourites have their contacts' pictures, and the user his own. */
export function takePicture(
  { manager }: CConversationContext,
  { userid }: CCallLeg,
  imgSrc: string | undefined,
  toldBy: string,
): void {
  const { participantManager } = manager.root;
  const participant = imgSrc ? participantManager.party(userid) : undefined;
  if (!participant || participant.isFavourite || participant.isLoggedUser()) return;
  if (participant.type === 'PENDING') {
    participant.imgSrc = imgSrc;
    return;
  }
  const address = (photo: string | undefined) => participantManager.getAbsoluteUrlPhoto(photo)?.replace(':443/', '/');
  if (address(imgSrc) === address(participant.imgSrc)) return;
  participantManager.updateParticipant({ userid: participant.userid, imgSrc }, 'userid', `QOR_MDW_ComMgr_${toldBy}`);
}
