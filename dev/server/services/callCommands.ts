/*
 * Turns the session server's call commands into changes of a conversation's legs. Both commands
 * reply with 200 first, then work inside `conversations.change`. `control_call` finds or begins
 * the conversation, picks out the listed legs and acts by `request`, leaving invitations and the
 * end of a call to `calls`.
 */
import { splitList } from '../../../web/src/infrastructure/formats/texts';
import type { Company } from '../company';

/** The session server's own commands for a conversation's legs. */
export function serveCallCommands({ session, people, conversations, calls }: Company): void {
  session.answer('control_call', ({ login, fields }, reply) => {
    reply.send(200);
    const { request = '', callid = '', leglist, target = '', buddyid, privs, override_phone = '' } = fields;
    const me = people.userIdOf(login);
    const conversation = request === 'add' ? conversations.begin(me, callid) : conversations.all.get(callid);
    const wanted = splitList(leglist);
    const legs = conversation?.legs.filter(({ id }) => wanted.includes(id)) ?? [];
    // Missing legs are reported, but the command still goes on for those that were found.
    if (!conversation || legs.length < wanted.length) {
      session.pushTo(login, 'HandleError', 481, 'control_call', `callid=${callid}`, `leglist=${leglist}`);
    }
    if (!conversation) return;
    conversations.change(() => {
      if (request === 'add') {
        // The call needs its reference before anybody is invited into it.
        if (!conversation.of('audio').length) calls.open(conversation);
        // Roles and phones belong to the invited by position. The plain split keeps empty places:
        // ';5002' leaves the first on his own device and calls the second on 5002.
        const [roles, phones] = [splitList(privs), override_phone.split(';')];
        splitList(buddyid).forEach((userid, index) => {
          const party = people.find(userid)?.email ?? userid;
          // Somebody already in the call is skipped, and his place in the lists still counts.
          if (conversation.legOf(party, 'audio')) return;
          const leg = calls.invite(conversation, party, me, phones[index]);
          leg.isLeader = roles[index] === 'leader';
        });
      } else if (request === 'record_start') {
        const recorder = { type: 'recording', userid: 'recorder', creator: me, state: 'ACTIVE' } as const;
        conversations.addLeg(conversation, recorder);
      } else if (request === 'record_stop') for (const leg of conversation.of('recording')) leg.state = 'GONE';
      else if (request.startsWith('lecture')) {
        conversation.pairs['lecture_mode'] = String(request === 'lecture_mode_on');
      }
      for (const leg of legs) {
        if (request === 'drop') leg.state = 'GONE';
        else if (request === 'switch_device') leg.deviceId = target;
        else if (request === 'mute' || request === 'resume') leg.isMuted = request === 'mute';
      }
      // Comes after the loop, so that the legs just dropped are GONE when `settle` decides whether
      // the call goes on.
      if (request === 'drop') calls.settle(conversation);
    });
  });
  session.answer('conversation_set_privs', ({ fields }, reply) => {
    reply.send(200);
    const { callid = '', buddyid, privs } = fields;
    const named = splitList(buddyid);
    conversations.change(() => {
      // 'leader' gives the role and any other value takes it away. With an unknown `callid` there
      // are no legs to change.
      for (const leg of conversations.all.get(callid)?.legs ?? []) {
        if (named.includes(leg.userid)) leg.isLeader = privs === 'leader';
      }
    });
  });
}
