import { isSameId } from '../../infrastructure/ids';
import type { CCoreLibrary } from '../../infrastructure/library';
import type { CCallLeg } from '../../infrastructure/model/conversation';
import type { CLocalParticipant, ParticipantJson } from '../participantManager';
import type { CQOR } from '../qor';

/** The signed-in user, under the names by which he is known. */
export class Me {
  readonly #root: CQOR;
  readonly #library: CCoreLibrary;

  constructor(root: CQOR, library: CCoreLibrary) {
    this.#root = root;
    this.#library = library;
  }

  get local(): CLocalParticipant {
    return this.#root.participantManager.localParticipant;
  }

  /** As events name him. Nothing before he has signed in. */
  get json(): ParticipantJson | undefined {
    return this.local.participant?.serializeParticipant();
  }

  /** At the session server: that of his legs, and of the calls that he owns. */
  get login(): string | undefined {
    return this.#library.server.settings.username;
  }

  /** As a participant. */
  get userId(): string | undefined {
    return this.local.participant?.userid;
  }

  /** As the data model learns it first. */
  get modelId(): string | undefined {
    return this.#library.localUser.userInfo.userid;
  }

  get phoneNumber(): string | undefined {
    return this.local.participant?.phoneNumber;
  }

  get isPyx(): boolean {
    return this.local.isPyxUser();
  }

  /** Whether the session server means him: by the one who has a leg, owns a call or sends something. */
  isLogin(userid: string | undefined): boolean {
    return this.#library.server.settings.isOwnUser(userid);
  }

  owns(leg: Pick<CCallLeg, 'userid'>): boolean {
    return this.isLogin(leg.userid);
  }

  /** Whether he has brought a leg about. Where his phone has, the server may name its number. */
  hasMade({ creator }: Pick<CCallLeg, 'creator'>): boolean {
    return this.isLogin(creator) || (!!creator && creator === this.phoneNumber);
  }

  ownsCall(call: { readonly owner?: string } | undefined): boolean {
    return this.isLogin(call?.owner);
  }

  /** Whether a participant's user id is his. */
  is(userid: string | undefined): boolean {
    return isSameId(userid, this.userId);
  }
}
