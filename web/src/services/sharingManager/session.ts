import type { CCallLeg } from '../../infrastructure/model/conversation';

/** An application that somebody shares in a communication. */
export class CSharingSession {
  readonly sharingSessionId: string;
  /** None until the server has confirmed it. */
  callId = '';
  /** Under which this device has asked for its leg. */
  legRequestId: string;
  /** This device's own leg in it: the publisher's, or a viewer's. */
  legId: string | undefined;
  /** A user id, and the name that goes with it. */
  publisher = '';
  alias = '';
  /** The server that carries the pictures. */
  host = '';
  collab_ip_address = '';
  applicationName: string | undefined;
  /** The host has heard of it, and not yet what is shared. */
  waitAppName = false;

  constructor(sharingSessionId = '', legRequestId = '') {
    if (!sharingSessionId) throw new Error('CSharingSession: Bad parameters to constructor');
    this.sharingSessionId = sharingSessionId;
    this.legRequestId = legRequestId;
  }

  /** As the publisher's leg tells of it. */
  static ofLeg(callId: string, leg: CCallLeg): CSharingSession {
    const { id: legId, userid: publisher = '', displayname: alias = '', server: host = '' } = leg;
    const session = new CSharingSession(leg.fmtp, leg.requestid);
    const collab_ip_address = leg.collab_ip_address || '';
    return Object.assign(session, { callId, legId, publisher, alias, host, collab_ip_address });
  }

  /** Where the host's native part sends the pictures, or gets them. Whoever shares has chosen the session's id. */
  getMediaUrl(): string {
    const { host, sharingSessionId, legId, collab_ip_address: address } = this;
    const id = sharingSessionId.replace(/[/\\?#%\s]/g, encodeURIComponent);
    return `https://${host}/share/${id}/${legId}${address && `/${address}`}`;
  }
}
