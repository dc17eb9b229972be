import { getHeapSnapshot } from 'node:v8';
import type { Company } from './server/company';

/*
 * Finds what the middleware still holds of a user, in whatever field, closure or timer. What the company knows of him bears
 * a mark, which is another one on its way to his phone: so who holds that one is the phone, and neither company nor test.
 */
const [AT_COMPANY, ON_PHONE] = ['31', '32'].map((part) => ['4711', part, '4711']) as [string[], string[]];

/** The mark in what a test gives the company. */
export const atCompany = () => AT_COMPANY.join('');
/** The mark in what a test says as the phone's host. */
export const onPhone = () => ON_PHONE.join('');

/** Marks what the company tells. Returns what ends it, for requests from then on. */
export function markAnswers(company: Company): () => void {
  let isOver = false;
  const handle = company.handle.bind(company);
  const ask = (text: string) => text.replaceAll(onPhone(), atCompany());
  company.handle = (request, reply) => {
    const tell = isOver ? (text: string) => text : (text: string) => text.replaceAll(atCompany(), onPhone());
    const { path, query, body } = request;
    handle(
      { ...request, path: ask(path), query: ask(query), body: ask(body) },
      {
        ...reply,
        send: (status, text = '', headers) => reply.send(status, tell(text), headers),
        write: (piece) => reply.write(typeof piece === 'string' ? tell(piece) : piece),
      },
    );
  };
  return () => {
    isOver = true;
  };
}

/** What the engine remembers by itself: texts that name members, and what each line of code has met last. */
const ENGINE = ['(Internalized strings)', 'system / FeedbackVector'];

interface Snapshot {
  readonly snapshot: {
    readonly meta: {
      readonly node_fields: string[];
      readonly node_types: [string[]];
      readonly edge_fields: string[];
      readonly edge_types: [string[]];
    };
  };
  /** Numbers without end, so many for each. */
  readonly nodes: number[];
  readonly edges: number[];
  readonly strings: string[];
}

/** Every text in memory that holds the phone's mark, with the shortest way to it: "text < Owner.member < …". */
export async function marksInMemory(): Promise<string[]> {
  const pieces: Buffer[] = [];
  for await (const piece of getHeapSnapshot()) pieces.push(piece);
  const { snapshot, nodes, edges, strings } = JSON.parse(Buffer.concat(pieces).toString()) as Snapshot;
  const { node_fields, node_types, edge_fields, edge_types } = snapshot.meta;
  const place = (fields: string[], field: string) => fields.indexOf(field);
  const nameOf = (node: number) => strings[nodes[node + place(node_fields, 'name')] as number] as string;

  const firstEdges: number[] = [];
  for (let node = 0, edge = 0; node < nodes.length; node += node_fields.length) {
    firstEdges.push(edge);
    edge += (nodes[node + place(node_fields, 'edge_count')] as number) * edge_fields.length;
  }
  firstEdges.push(edges.length);

  /** Each node that is held, with the node that holds it and how. */
  const holders = new Map<number, readonly [holder: number, member: string]>([[0, [0, '']]]);
  // A map's entries can grow while it is gone through.
  for (const holder of holders.keys()) {
    const index = holder / node_fields.length;
    for (let edge = firstEdges[index] as number; edge < (firstEdges[index + 1] as number); edge += edge_fields.length) {
      const [type, name, node] = edges.slice(edge, edge + 3) as [number, number, number];
      const isWeak = edge_types[0][type] === 'weak' || ENGINE.includes(nameOf(node));
      if (isWeak || holders.has(node)) continue;
      const isNumbered = ['element', 'hidden'].includes(edge_types[0][type] as string);
      holders.set(node, [holder, isNumbered ? String(name) : (strings[name] as string)]);
    }
  }
  const found: string[] = [];
  for (const node of holders.keys()) {
    const type = node_types[0][nodes[node + place(node_fields, 'type')] as number] as string;
    if (!type.includes('string') || !nameOf(node).includes(onPhone())) continue;
    const way = [nameOf(node)];
    for (let at = node; at && way.length < 12; ) {
      const [holder, member] = holders.get(at) as [number, string];
      way.push(`${nameOf(holder)}.${member}`);
      at = holder;
    }
    found.push(way.map((step) => step.replaceAll(onPhone(), atCompany()).slice(0, 60)).join(' < '));
  }
  // Nothing of this is to be found the next time.
  strings.length = 0;
  return found;
}
