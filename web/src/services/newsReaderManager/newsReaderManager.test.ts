/*
 * Runs the news reader manager against a local company that serves RSS feeds, and checks what it
 * announces to the host. A test describes the feeds, starts a signed-in session with their
 * addresses, asks for recent news and reads the announced lists once time has passed. Taking the
 * events empties the record, so a later look shows just what has come since. The last test signs
 * in two users of one company, so that one can receive what the other sends.
 */
import { expect, test } from 'vitest';
import { Company } from '../../../../dev/server/company';
import { serveNews } from '../../../../dev/server/services/news';
import { logIn, seconds, startSignedIn } from '../../../../dev/testing/middleware';
import type { CNewsReaderManager, NewsFeeds, NewsItem } from '.';

async function start(newsFeeds: NewsFeeds = {}, company = new Company(), login = 'al') {
  const frontEnd = { zukAccess: 'ui_desktop', managersToStart: ['newsReaderMgr'], newsFeeds };
  const middleware = await startSignedIn('newsReaderMgr', { company, login, frontEnd });
  const manager = middleware.root.newsReaderMgr as CNewsReaderManager;
  const news = () => middleware.events().map(([, payload]) => (payload as { news: NewsItem[] }).news);
  return { ...middleware, manager, news };
}

const DATE = '<pubDate>Mon, 02 Mar 2026 09:00:00 GMT</pubDate>';
const ENCLOSURE = '<enclosure url="http://p/jpeg"/>';

test.each([
  ['an enclosure with a picture', ENCLOSURE, 'http://p/jpeg'],
  ['an enclosure that is none', '<enclosure url="http://p/a.gif"/><media:content url="http://p/b.jpg"/>', undefined],
  ['an enclosure whose kind is in capitals', '<enclosure url="http://p/a.JPG"/>', undefined],
  ['media of any kind', '<media:group><media:content url="http://p/v.mp4"/></media:group>', 'http://p/v.mp4'],
  ['the first of its media', '<content url="http://p/1"/><media:content url="http://p/2"/>', 'http://p/1'],
  ['no picture', '<media:thumbnail url="http://p/a.jpg"/>', undefined],
])('an item with %s', async (_what, markup, img) => {
  const company = new Company();
  serveNews(company, { '/rss': [markup + DATE] });
  const { manager, news } = await start({ 'Le Monde': 'http://news.example.com/rss' }, company);
  manager.loadRecentNews(['Le Monde']);
  await seconds(1);
  // An item without a picture is left out, but the list is still announced, empty.
  expect(news()).toEqual([img ? [expect.objectContaining({ img, from: 'Le Monde' })] : []]);
});

test('the news of all sources come together, the latest first, whatever becomes of some', async () => {
  const company = new Company();
  const item = (title: string, date: string, more = '') =>
    `<title>${title}</title><pubDate>${date}</pubDate>${ENCLOSURE}${more}`;
  // The markup is escaped twice. Reading the XML yields HTML, whose tags must go and whose own
  // entities must then be decoded to give the é and the &.
  const html = '&lt;p&gt;Caf&amp;eacute;  &lt;b&gt;A&lt;/b&gt;&amp;amp;B&lt;img src="x"&gt;  end&lt;/p&gt;';
  serveNews(company, {
    '/one': [
      item('noon', 'Mon, 02 Mar 2026 12:00:00 +0100', `<link>http://n/1</link><description>${html}</description>`),
      item('some day', 'soon'),
    ],
    '/two': [item('earlier', 'Mon, 02 Mar 2026 10:59:00 GMT'), item('later', 'Mon, 02 Mar 2026 06:01:00 EST')],
  });
  company.route('/broken', (_request, reply) => reply.send(200, '<rss><item>'));
  // This route holds its request open without an answer, so the first load can't finish within the
  // first second.
  company.route('/silent', () => {});
  const { manager, news } = await start(
    {
      'Le Monde': 'http://news.example.com/one',
      '20 Minutes': 'http://news.example.com/two',
      'The Telegraph': 'http://news.example.com/broken',
      'Le Figaro': 'http://news.example.com/silent',
      'The Australian': 'no address',
    },
    company,
  );
  manager.loadRecentNews(['Le Monde', 'The Telegraph', 'Le Figaro', 'The Australian', 'Nobody', '20 Minutes']);
  manager.loadRecentNews(['20 Minutes']);
  await seconds(1);
  // The second request is announced although the first still waits for the silent source.
  expect(news().map((items) => items.map(({ title }) => title))).toEqual([['later', 'earlier']]);
  await seconds(60);
  const [all = []] = news();
  // In GMT the dates are 11:01, 11:00 and 10:59, so comparing them as text or by local hour would
  // give another order. The date that can't be read goes last.
  expect(all.map(({ title }) => title)).toEqual(['later', 'noon', 'earlier', 'some day']);
  expect(all[1]).toEqual({
    title: 'noon',
    link: 'http://n/1',
    description: 'Café A&B  end',
    date: 'Mon, 02 Mar 2026 12:00:00 +0100',
    img: 'http://p/jpeg',
    from: 'Le Monde',
  });
});

test('late news reach only the user who has asked for them', async () => {
  const company = new Company();
  company.route('/late', (_request, reply) => void setTimeout(() => reply.send(200, '<rss/>'), 10_000));
  company.people.hire('bo');
  const { manager, events, root } = await start({ 'Le Monde': 'http://news.example.com/late' }, company);
  manager.loadRecentNews(['Le Monde']);
  root.connectManager.logout();
  // The answer is due 10 seconds after the request. Bo signs in after 3 and waits 10 more, so it
  // arrives during his session.
  await seconds(3);
  await logIn(root, 'bo');
  await seconds(10);
  // The connection is checked as well, since a failed sign-in would also leave no events.
  expect([root.connectManager.isQadConnected(), events()]).toEqual([true, []]);
});

test('without sources the host is told to choose some', async () => {
  const { manager, news } = await start();
  manager.loadRecentNews([]);
  expect(news()).toEqual([[expect.objectContaining({ title: 'Please choose your sources in config tab', from: '' })]]);
});

test('users send each other news', async () => {
  const al = await start();
  const bo = await start({}, al.company, 'bo');
  const recips = ['bo@example.com'];
  // The header that the sender gives is replaced on the way by the manager's name.
  al.manager.sendNewsToParticipant({ data: { header: 'mine', title: 'T' }, recips }, 'r1');
  // Without recipients nothing goes out, which is why one message is counted below.
  al.manager.sendNewsToParticipant({ data: { title: 'lost' } } as never);
  await seconds(1);
  const sender = expect.objectContaining({ userid: 'al@example.com' });
  expect(bo.events()).toEqual([
    ['onNewsReaderMgr_newFeedNewsReceived', { sender, message: { header: 'newsReaderMgr', title: 'T' } }],
  ]);
  expect(al.company.session.count('send_client_message')).toBe(1);
});
