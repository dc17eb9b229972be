import type { CompanyServer } from '..';

/** The news sources: each path has a feed with these items, written as RSS has them. */
export function serveNews(server: CompanyServer, feeds: Readonly<Record<string, readonly string[]>>): void {
  for (const [path, items] of Object.entries(feeds)) {
    const channel = items.map((item) => `<item>${item}</item>`).join('');
    const namespace = 'xmlns:media="http://search.yahoo.com/mrss/"';
    server.route(path, (_request, reply) => {
      reply.send(200, `<rss version="2.0" ${namespace}><channel><title>News</title>${channel}</channel></rss>`);
    });
  }
}
