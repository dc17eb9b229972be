import { isRecord } from '../data';
import { CEventDispatcher, event } from '../events';
import { joinList } from '../formats/texts';
import { logger } from '../logging';
import { guard } from '../operation';
import { type CQORServer, hear } from '../server';
import { internalRequestId } from '../utils';

/** What a client tells other users' clients. The header names the component there that it is for. */
export interface ClientData {
  readonly header: string;
  readonly [member: string]: unknown;
}

export interface ClientMessage {
  /** The user id, as the server vouches for it. Whoever obeys a message must know that this user may order it. */
  readonly sender: string;
  readonly senderNickname: string;
  readonly requestId: string;
  /** Anybody's writing: every member but the header is still to be checked. */
  readonly data: ClientData;
}

const EVENTS = { onClientMessage: event<[ClientMessage]>() };

/** Carries messages between the users' clients, outside of any conversation. */
export class CClientMessage extends CEventDispatcher<typeof EVENTS> {
  readonly #server: CQORServer;

  constructor(server: CQORServer) {
    super(EVENTS);
    this.#server = server;
    hear(this, server, {
      ClientMessage: (sender, senderNickname, requestId, text) => {
        const data: unknown = JSON.parse(text);
        if (!isClientData(data)) throw new Error('The message has no header');
        this.dispatch('onClientMessage', [{ sender, senderNickname, requestId, data }]);
      },
    });
  }

  get logCategory(): string {
    return logger.Category.im;
  }

  /** The members of `data` go out in their order. */
  send(
    { data, recips }: { readonly data: ClientData; readonly recips: readonly string[] },
    requestId = internalRequestId(),
  ): void {
    const args = { id: requestId, recips: joinList(recips), message: JSON.stringify(data) };
    this.#server.send(undefined, undefined, 'send_client_message', args);
  }

  /** Hears the messages with that header. */
  follow(header: string, step: (message: ClientMessage) => void): void {
    const take = guard(this, header, step);
    this.subscribe(undefined, 'onClientMessage', (message) => {
      if (message.data.header === header) take(message);
      return true;
    });
  }
}

function isClientData(data: unknown): data is ClientData {
  return isRecord(data) && typeof data['header'] === 'string';
}
