import { list, text, textOf } from '../../../web/src/infrastructure/xmlReader';
import { el } from '../../../web/src/infrastructure/xmlWriter';
import { Refusal, type WebServices } from '../webServices';

const SESSION = [
  el('position', '0'),
  el('mediaSessionState', 'PLAYING'),
  el('availableCommands', { pauseInvocable: 'true' }),
];

/** A mailbox with messages "m0", "m1" and so on, the first of them new. */
export function serveVoicemail(services: WebServices, count = 3): void {
  let ids = Array.from({ length: count }, (_, index) => `m${index}`);
  const unread = new Set(ids.slice(0, 1));
  const soap = (action: string, answer?: Parameters<WebServices['soap']>[2]) =>
    services.soap('ZukMessaging', action, answer);
  const find = (name: string, answer: (id: string) => ReturnType<typeof el>[]) =>
    soap(name, ({ body }) => {
      const id = text('messageId')(body);
      return ids.includes(id) ? answer(id) : new Refusal('ERROR_UNKNOWN_MESSAGE', `There is no message ${id}`);
    });
  const keep = (rest: string[]) => {
    ids = rest;
    for (const id of unread) if (!ids.includes(id)) unread.delete(id);
  };

  soap('getCapabilities', { play: 'true', get: 'true', events: 'TRUE' });
  soap('loadMessages', () => ({ totalVoice: String(ids.length), newVoice: String(unread.size), totalFax: '1' }));
  soap('getMessages', ({ body }) => {
    const start = Number(text('index')(body));
    return ids.slice(start, start + Number(text('nbItems')(body))).map((msgId) => {
      const common = { type: 'VOICE', from: '5001', date: '2016-09-13T14:02:03Z', length: '12', callable: 'true' };
      return el('messages', { msgId, ...common, unRead: String(unread.has(msgId)) });
    });
  });
  soap('updateMessages', () => {
    unread.clear();
    return {};
  });
  soap('deleteMessages', ({ body }) => {
    const deleted = list('messageIds', textOf)(body);
    keep(ids.filter((id) => !deleted.includes(id)));
    return {};
  });
  soap('deleteAllMessages', () => {
    keep([]);
    return {};
  });
  find('getMessageUrl', (id) => [el('urls', `https://uc.example.com/mailbox/${id}`)]);
  find('play', () => SESSION);
  for (const action of ['pause', 'stop', 'hangup', 'record']) soap(action, SESSION);
  soap('getDraftUrl', [...SESSION, el('urls', 'https://uc.example.com/draft')]);
}
