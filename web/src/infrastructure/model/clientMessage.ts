import { isRecord } from '../data';
import { CEventDispatcher, event } from '../events';
import { joinList } from '../formats/texts';
import { logger } from '../logging';
import { guard } from '../operation';
import { type CQORServer, hear } from '../server';
import { internalRequestId } from '../utils';

/** What a client tells other users' clients. The header names their component that the data is for. */
export interface ClientData {
  readonly header: string;
  readonly [member: string]: unknown;
}

export interface ClientMessage {
  /** The sender's user id, which the server vouches for. Whoever obeys a message must know that this user may order that. */
  readonly sender: string;
  readonly senderNickname: string;
  readonly requestId: string;
  /** Comes from another client as it is: only the header has been checked. */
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

  /** Sends a message to the recipients' clients. The members of `data` keep their order. */
  send(
    { data, recips }: { readonly data: ClientData; readonly recips: readonly string[] },
    requestId = internalRequestId(),
  ): void {
    const args = { id: requestId, recips: joinList(recips), message: JSON.stringify(data) };
    this.#server.send(undefined, undefined, 'send_client_message', args);
  }

  /** Runs the step for each message with that header. */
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
