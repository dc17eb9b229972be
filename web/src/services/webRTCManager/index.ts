import { event } from '../../infrastructure/events';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import type { ClientData, ClientMessage } from '../../infrastructure/model/clientMessage';
import { operation } from '../../infrastructure/operation';
import { maskData } from '../../infrastructure/secrets';
import { CManager } from '../manager';
import type { CParticipant } from '../participantManager';
import type { CQOR } from '../qor';

const EVENTS = {
  /** Another user's host has sent data with `sendWebRtcData`. */
  onWebRTCMgr_newClientMessage: event<[{ sender: CParticipant | string; message: ClientData }]>(),
};

/** Marks the messages between clients that carry WebRTC data. */
const HEADER = 'webRTCManager';

/** Carries data between the front ends of different users, for their WebRTC connections. It reads nothing of them. */
class CWebRTCMgr extends CManager<typeof EVENTS> {
  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'webRTCManager', EVENTS);
  }

  /** Data that arrive before the user's first conversation are dropped. */
  protected start(): void {
    this.followConnection(() => this.reportReady(true));
    const { conversations, clientMessage } = this.library;
    const listen = () => {
      conversations.unsubscribe('onNewConversation', id);
      clientMessage.follow(HEADER, (message) => this.#receive(message));
    };
    const id = this.hear(conversations, 'onNewConversation', listen, { report: 'record' });
  }

  /** Sends data to users, named by their user ids. */
  @operation('jsonObj', 'requestId')
  sendWebRtcData(jsonObj: { data: object; recips: readonly string[] }, requestId?: string): void {
    const described = () => JSON.stringify(maskData(jsonObj.data, true));
    logger.info(this.logCategory, () => `WebTRCMgr_API::sendWebRtcData() with data =${described()}`);
    const data = Object.assign(jsonObj.data, { header: HEADER });
    this.library.clientMessage.send({ data, recips: jsonObj.recips }, requestId);
  }

  #receive({ sender: userid, data: message }: ClientMessage): void {
    const sender = this.root.participantManager.getParticipant({ userid }) ?? userid;
    const data = { sender, message };
    const event = 'onWebRTCMgr_newClientMessage';
    this.announce(event, [data], () => `WebTRCMgr_EVENT::${event}: ${JSON.stringify(maskData(data, true))}`);
  }
}

export { CWebRTCMgr as CWebRTCManager };
