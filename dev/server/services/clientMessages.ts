/*
 * Passes a client's message to each recipient in a list split by semicolons, with the sender's
 * user id and first name, after replying 200.
 */
import type { Company } from '../company';

/** Carries messages between the users' clients. */
export function serveClientMessages({ session, people }: Company): void {
  session.answer('send_client_message', ({ login, fields }, reply) => {
    const { id = '', recips = '', message = '' } = fields;
    reply.send(200);
    for (const recipient of recips.split(';').map((userId) => people.find(userId))) {
      // Unknown recipients are skipped and the sender isn't told.
      if (!recipient) continue;
      const alias = people.get(login)?.firstName ?? login;
      session.pushTo(recipient.loginName, 'ClientMessage', people.userIdOf(login), alias, id, message);
    }
  });
}
