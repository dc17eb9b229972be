/*
 * Keeps the participant that stands for the signed-in user in step with what the servers have told
 * of him. Each change of the local user leads to one pass: the personal details are filled in,
 * then the phone settings, and at the end the outcome is announced and stored if it holds anything
 * new. The local participant is the shared state that both steps write to.
 */
import { fill } from '../../infrastructure/fill';
import { freshTime } from '../../infrastructure/ids';
import type { CLocalUser } from '../../infrastructure/localUser';
import { ManagerPart } from '../managerParts';
import type { CParticipantManager } from '.';
import { CParticipant } from './participant';

/** Following what the servers tell of the signed-in user. */
export class AccountChanges extends ManagerPart<CParticipantManager> {
  constructor(manager: CParticipantManager) {
    super(manager);
    const { localUser } = manager.library;
    const onChange = manager.handler('eventHandler_onchange', () => this.takeLocalUser(), { report: 'event' });
    localUser.subscribe(manager, 'onChange', onChange);
  }

  /** Brings the signed-in user up to date, and tells of him when something is new. */
  takeLocalUser(): void {
    const { manager } = this;
    const { localParticipant, library } = manager;
    const { localUser } = library;
    const { userInfo } = localUser;
    // Created once and then kept, so later changes go into the same object.
    localParticipant.participant ??= new CParticipant(userInfo.userid);
    const { participant } = localParticipant;
    participant.isFavourite = true;
    participant.type = 'USER';
    // The office phone serves as all three forms of the number, without any conversion.
    const { officePhone, alias, avatar } = userInfo;
    // Without the session server there is but his account.
    const told = {
      ...userInfo,
      firstName: userInfo.firstName || localUser.firstName,
      lastName: userInfo.lastName || localUser.lastName,
      collaborationId: userInfo.collaborationId || localUser.collaborationId,
      phoneNumber: officePhone,
      canonicalNumber: officePhone,
      dialableNumber: officePhone,
      login: userInfo.loginName || library.zukProtocol.getUserLoginName(),
      nickname: alias,
      imgSrc: avatar,
    };
    // The user's id and email have no line of their own above: they come from the spread of his
    // info.
    fill(participant, told, {
      firstName: 'filled',
      lastName: 'filled',
      userid: 'filled',
      email: 'filled',
      phoneNumber: 'filled',
      canonicalNumber: 'filled',
      dialableNumber: 'filled',
      login: 'filled',
      collaborationId: 'filled',
      nickname: 'filled',
      imgSrc: 'filled',
    });
    manager.updateIMCapabilities(participant);
    participant.initPresence(userInfo.presence);
    this.#takeSettings(localUser);
    // By now both details and settings have been filled in, so one check covers them. An unchanged
    // user is neither announced nor stored.
    if (!localParticipant.hasNews()) return;
    localParticipant.announceNews();
    manager.storeLocalParticipant(`QOR_MDW_storeLocalParticipant_${freshTime()}`);
  }

  #takeSettings({ phones, mainDevice, voiceMail, voiceMailType, type, userInfo }: CLocalUser): void {
    const { localParticipant } = this.manager;
    // The session server doesn't know desk sharing.
    const isKnownBetter = type === 'UNKNOWN' || (type === 'PYX' && localParticipant.isPyxDesksharingUser());
    // With PYX told of somebody already known as a desk sharing user, no type is passed on, and
    // likewise with UNKNOWN.
    const userType = isKnownBetter ? undefined : type;
    const { timezone } = userInfo;
    fill(
      localParticipant,
      { phones, mainDevice, voiceMail, voiceMailType, userType, timezone },
      {
        phones: 'filled',
        mainDevice: 'filled',
        voiceMail: 'filled',
        voiceMailType: 'filled',
        userType: 'filled',
        timezone: 'filled',
      },
    );
    // Has to follow the filling, which brings the type and the main device. A device already
    // chosen to dial from stays.
    if (localParticipant.isPyxUser()) localParticipant.dialFrom ||= localParticipant.mainDevice;
  }
}
