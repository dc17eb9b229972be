import type { CDocument } from '../documents';

/** One message: of a running conversation, of an old one's text, or one that waited for the user. */
export class CIM {
  /** The server's, or "hist" and a number for a message that was read from the history. */
  id: string | number = 0;
  /** User ids. Several recipients have ";" between them. */
  from = '';
  to = '';
  /** The sender's name. */
  fromAlias = '';
  title = '';
  message = '';
  contentType = 'text/plain';
  /** "im"; in a history also "document", "docAction", "poll", "debug", "callInfo" and "exit". */
  type = 'im';
  /** "qad" for what the session server brought. */
  source = '';
  /** The message waits for recipients who are away. */
  deferred = false;
  time: Date | undefined;
  isPrivate = false;
  /** Sent by the signed-in user. */
  out = false;
  /** Details of what the history tells besides messages. */
  data: MessageDetails = {};
  /** The host has been told of the message. Even if the message is sent several times, the host hears of it once. */
  declare echoAlreadySent?: boolean;
  /** The recipients' privileges in the conversation, position by position. */
  declare privileges?: string;
}

export interface MessageDetails {
  doc?: CDocument;
  /** More than 0 for a file that is no longer there. */
  deleted?: number | boolean;
  action?: string;
  status?: string;
  join?: string;
  type?: string;
}
