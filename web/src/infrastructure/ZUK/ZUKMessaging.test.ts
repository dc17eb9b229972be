import { beforeEach, expect, test, vi } from 'vitest';
import { filledVoicemail, serveVoicemail } from '../../../../dev/server/services/voicemail';
import { Refusal } from '../../../../dev/server/webServices';
import { type Services, seconds, startServices } from '../../../../dev/testing/services';
import { SOAPProxy } from './SOAPProxy';
import { ZUKMessaging } from './ZUKMessaging';

let services: Services;
let client: ZUKMessaging;
const done = vi.fn();

beforeEach(async () => {
  services = await startServices();
  serveVoicemail(services.services, filledVoicemail(services.services, 45));
  client = services.core.getMessaging();
  services.core.breakAndDoNotRestartKeepAlive();
  done.mockClear();
  return () => vi.useRealTimers();
});

/** The requests since the last look, without session and user. */
const asked = () =>
  services.asked().map((body) => body.replace('<fwSessionId>SID</fwSessionId><loginName>al</loginName>', ''));

const fetchOf = (index: number) =>
  `<getMessagesRequest><index>${index}</index><nbItems>20</nbItems></getMessagesRequest>`;

/** The ids that a look at the page gives, and whether the page was fresh. */
function look(page: number, force?: boolean) {
  const { datas, uptodate } = client.getMessages(page, force);
  return [datas.map(({ id }) => id).join(), uptodate];
}
const ids = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `m${from + index}`).join();

test('a page is fetched when it is missing, old or to be refreshed, and once at a time', async () => {
  const told: unknown[] = [];
  services.core.getHub().listen(client.E_MSG_UP, (page) => told.push(page));
  expect([look(0), look(0, true)]).toEqual([
    ['', false],
    ['', false],
  ]);
  await seconds(1);
  expect([asked(), told]).toEqual([[fetchOf(0)], [0]]);
  expect(look(0)).toEqual([ids(0, 20), true]);
  await seconds(298);
  expect([look(0), asked()]).toEqual([[ids(0, 20), true], []]);
  expect(look(0, true)).toEqual([ids(0, 20), false]);
  await seconds(301);
  expect(look(0)).toEqual([ids(0, 20), false]);
  await seconds(1);
  client.clearHistory(0);
  expect(look(0)).toEqual([ids(0, 20), false]);
  await seconds(1);
  expect(asked()).toEqual([fetchOf(0), fetchOf(0), fetchOf(0)]);
});

test('each answer replaces its page and drops what follows', async () => {
  look(2);
  await seconds(1);
  expect([look(2), look(0)]).toEqual([
    [ids(40, 45), true],
    ['', false],
  ]);
  await seconds(1);
  expect([look(0), look(2)]).toEqual([
    [ids(0, 20), true],
    ['', true],
  ]);
  client.clearAllCache();
  expect(look(0)).toEqual(['', false]);
  client.clearAllCache();
  await seconds(1);
  expect(look(0)).toEqual([ids(0, 20), true]);
  client.setPagesSize(3);
  expect([look(1), client.getPagesSize()]).toEqual([[ids(3, 6), false], 3]);
});

test('a page that could not be fetched is left alone until it is marked', async () => {
  const errors: unknown[] = [];
  services.core.getHub().listen(client.E_MSG_ERROR, (error) => errors.push(error));
  services.services.soap('ZukMessaging', 'getMessages', new Refusal('ERROR_BUSY', 'later'));
  look(0);
  await seconds(1);
  look(0, true);
  await seconds(1);
  expect(asked()).toHaveLength(1);
  services.server.reachable = false;
  client.clearHistory(0);
  look(0);
  await seconds(10);
  expect(errors).toEqual([
    { code: 'ERROR_BUSY', comment: 'later' },
    { code: 'SERVER_FAILURE', comment: 'The connection was cut' },
  ]);
});

test('after a deletion the page that held the message is fetched', async () => {
  look(0);
  look(1);
  await seconds(1);
  asked();
  client.onDeleteCb('m21');
  client.onDeleteCb('unknown');
  await seconds(0.9);
  expect(asked()).toEqual([]);
  await seconds(0.2);
  expect(asked()).toEqual([fetchOf(20)]);
});

test('all voice messages come at once, with the counts', async () => {
  const count = '<loadMessagesRequest><filters>VOICE</filters></loadMessagesRequest>';
  client.getAllVoiceMsg(done);
  await seconds(1);
  expect(asked()).toEqual([count, '<getMessagesRequest><nbItems>45</nbItems></getMessagesRequest>']);
  const [error, messages, ...counts] = done.mock.lastCall ?? [];
  expect([error, messages.length, ...counts]).toEqual([undefined, 45, '45', '1']);
  expect(messages[0]).toStrictEqual({
    id: 'm0',
    type: 'VOICE',
    name: '',
    from: '5001',
    date: '2016-09-13T14:02:03Z',
    length: '12',
    priority: '',
    callable: true,
    unRead: true,
  });

  services.services.soap('ZukMessaging', 'getMessages', new Refusal('NO', 'list'));
  client.getAllVoiceMsg(done);
  await seconds(1);
  expect(done.mock.lastCall).toEqual([{ resultCode: 'NO', comment: 'list' }, [], '45', '1']);
  asked();
  serveVoicemail(services.services, filledVoicemail(services.services, 0));
  client.getAllVoiceMsg(done);
  await seconds(1);
  expect(done.mock.lastCall).toEqual([undefined, [], '0', '0']);
  services.services.soap('ZukMessaging', 'loadMessages', new Refusal('NO', 'count'));
  client.getAllVoiceMsg(done);
  await seconds(1);
  expect(done.mock.lastCall).toEqual([{ resultCode: 'NO', comment: 'count' }]);
  expect(asked()).toEqual([count, count]);
});

const session = expect.objectContaining({
  position: '0',
  availableCommands: expect.objectContaining({ pauseInvocable: true, playInvocable: false }),
});
const unknown = { resultCode: 'ERROR_UNKNOWN_MESSAGE', comment: 'There is no message a&b' };

test.each<[action: string, content: string, ask: () => void, answer: unknown[]]>([
  ['play', '<messageId>m0</messageId>', () => client.playMsg('m0', undefined, 0, done), [undefined, session]],
  [
    'play',
    '<messageId>a&b</messageId><offSet>5</offSet><phoneNumber>12</phoneNumber>',
    () => client.playMsg('a&b', '12', 5, done),
    [unknown],
  ],
  ['pause', '', () => client.pauseMsg(done), [undefined, session]],
  ['stop', '', () => client.stopMsg(done), [undefined, session]],
  ['hangup', '', () => client.hangupMsg(done), [undefined, session]],
  ['record', '<phoneNumber>12</phoneNumber>', () => client.recordMsg('12', done), [undefined, session]],
  [
    'getDraftUrl',
    '',
    () => client.getNewRecordedVoiceMsg(done),
    [undefined, expect.objectContaining({ urls: ['https://uc.example.com/draft'] })],
  ],
  [
    'getMessageUrl',
    '<messageId>m1</messageId>',
    () => client.getMessageUrl('m1', done),
    ['m1', undefined, ['https://uc.example.com/mailbox/m1']],
  ],
  ['getMessageUrl', '<messageId>a&b</messageId>', () => client.getMessageUrl('a&b', done), ['a&b', unknown, []]],
  [
    'deleteMessages',
    '<messageIds>m1</messageIds><messageIds>m0</messageIds>',
    () => client.deleteMessages(['m1', 'm0'], done),
    [undefined, ['m1', 'm0']],
  ],
  ['deleteAllMessages', '', () => client.deleteAllMessages(done), [undefined, undefined]],
  [
    'loadMessages',
    '<filters>VOICE</filters><filters>FAX</filters>',
    () => client.loadMessage(['VOICE', 'FAX'], done),
    [undefined, '45', '1', '1', '', '', ''],
  ],
  [
    'getCapabilities',
    '',
    () => client.getMessagingCapabilities(done),
    [undefined, expect.objectContaining({ get: true, events: true, mailboxInformation: false })],
  ],
  [
    'updateMessages',
    '<message><msgId>*</msgId><markAsRead>true</markAsRead></message>',
    () => client.acknowledgeAllMessages('r7', done),
    ['r7', undefined],
  ],
])('%s sends "%s"', async (action, content, ask, answer) => {
  ask();
  await seconds(1);
  expect(asked()).toEqual([`<${action}Request>${content}</${action}Request>`]);
  expect(done.mock.calls).toEqual([answer]);
});

test('a message without id fails towards the caller, before anything is sent', async () => {
  const none = undefined as unknown as string;
  expect(() => client.playMsg(none)).toThrow();
  expect(() => client.getMessageUrl('', done)).toThrow();
  expect(() => client.deleteMessages(['m1', none], done)).toThrow();
  client.acknowledgeAllMessages('r');
  await seconds(1);
  expect(asked()).toHaveLength(1);
  expect(done).not.toHaveBeenCalled();
});

test('some requests are made for others to send', async () => {
  expect(new ZUKMessaging()._getCallbackRequest('m1')).toBeUndefined();
  look(0);
  await seconds(1);
  client.setPagesSize(2);
  asked();
  const requests = [client._getCallbackRequest('m1'), client._getDeleteRequest('m1'), client._getDeleteRequest()];
  for (const request of requests) SOAPProxy.sendRequest('https://uc.example.com/api/services', request);
  await seconds(1);
  const [callback, single, all] = asked();
  expect(callback).toBe('<callbackRequest><messageId>m1</messageId><blocking>true</blocking></callbackRequest>');
  expect(single).toBe('<deleteMessagesRequest><messageIds>m1</messageIds></deleteMessagesRequest>');
  expect(all?.match(/<messageIds>/g)).toHaveLength(20);
});
