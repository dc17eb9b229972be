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

  /** His user id at the session server. His legs bear it, and the calls that he owns. */
  get login(): string | undefined {
    return this.#library.server.settings.username;
  }

  /** His user id as a participant. */
  get userId(): string | undefined {
    return this.local.participant?.userid;
  }

  /** His user id in the data model, which learns it first. */
  get modelId(): string | undefined {
    return this.#library.localUser.userInfo.userid;
  }

  get phoneNumber(): string | undefined {
    return this.local.participant?.phoneNumber;
  }

  get isPyx(): boolean {
    return this.local.isPyxUser();
  }

  /** Whether a user id that the session server has told is his, such as that of a leg, of a call's owner or of a sender. */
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
