import type { CCallLeg } from '../../infrastructure/model/conversation';

/** An application that somebody shares in a communication. */
export class CSharingSession {
  readonly sharingSessionId: string;
  /** The communication; empty until the server has confirmed the session. */
  callId = '';
  /** The request id with which this device has asked for its leg. */
  legRequestId: string;
  /** The id of this device's leg in the session, as its publisher or as a viewer. */
  legId: string | undefined;
  /** The user id of whoever shares; `alias` is his name. */
  publisher = '';
  alias = '';
  /** The server that carries the pictures. */
  host = '';
  collab_ip_address = '';
  applicationName: string | undefined;
  /** The host has been told of the session, but not yet of the application's name. */
  waitAppName = false;

  constructor(sharingSessionId = '', legRequestId = '') {
    if (!sharingSessionId) throw new Error('CSharingSession: Bad parameters to constructor');
    this.sharingSessionId = sharingSessionId;
    this.legRequestId = legRequestId;
  }

  /** Makes a session from its publisher's leg. */
  static ofLeg(callId: string, leg: CCallLeg): CSharingSession {
    const { id: legId, userid: publisher = '', displayname: alias = '', server: host = '' } = leg;
    const session = new CSharingSession(leg.fmtp, leg.requestid);
    const collab_ip_address = leg.collab_ip_address || '';
    return Object.assign(session, { callId, legId, publisher, alias, host, collab_ip_address });
  }

  /** The address for the pictures. The session's id is escaped, since the device that shares has chosen it. */
  getMediaUrl(): string {
    const { host, sharingSessionId, legId, collab_ip_address: address } = this;
    const id = sharingSessionId.replace(/[/\\?#%\s]/g, encodeURIComponent);
    return `https://${host}/share/${id}/${legId}${address && `/${address}`}`;
  }
}
