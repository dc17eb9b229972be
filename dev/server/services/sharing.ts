import { decodeXml } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Company } from '../company';

/** The server that carries the pictures. Nobody takes or shows any here. */
const MEDIA_SERVER = 'media.example.com';

/** Applications that somebody shares in a conversation. They can be viewed once he has said what they are. */
export function serveSharing({ session, people, conversations }: Company): void {
  const join = (type: string, login: string, callid = '', fmtp = '', requestid = '') =>
    conversations.change(() => {
      const conversation = conversations.all.get(callid);
      const userid = people.userIdOf(login);
      const pairs = { fmtp, requestid, server: MEDIA_SERVER };
      if (!conversation) return;
      // The owner may have left the messages and hung up: the conversation stays his.
      const isLeader = conversation.owner === userid;
      conversations.addLeg(conversation, { type, userid, creator: userid, state: 'DIALING', isLeader, pairs });
    });
  session.answer('start_app_sharing_session', ({ login, fields }, reply) => {
    reply.send(200);
    join('appshare', login, fields['callID'], fields['appSessionID'], fields['requestLegID']);
  });
  session.answer('join_app_sharing_session', ({ login, fields }, reply) => {
    reply.send(200);
    join('appshare_viewer', login, fields['callID'], fields['appSessionID'], fields['requestLegID']);
  });
  session.answer('send_app_sharing_info', ({ login, fields }, reply) => {
    reply.send(200);
    const { callID = '', message = '', alias = '' } = fields;
    const read = (name: string) => decodeXml(new RegExp(`<${name}>(.*)</${name}>`).exec(message)?.[1]);
    const sessionId = read('sessionID');
    const conversation = conversations.all.get(callID);
    const leg = conversation?.of('appshare').find(({ pairs }) => pairs?.['fmtp'] === sessionId);
    if (!conversation || !leg) return;
    conversations.change(() => {
      leg.state = 'ACTIVE';
    });
    for (const hearer of conversations.loginsIn(conversation)) {
      const told = [callID, '', people.userIdOf(login), alias, people.userIdOf(hearer), MEDIA_SERVER] as const;
      session.pushTo(hearer, 'AddIMAppSharing', ...told, sessionId, read('appName'));
    }
  });
}
