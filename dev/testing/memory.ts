import { once } from 'node:events';
import { getHeapSnapshot, setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import type { Modules } from '../fresh';
import type { Company } from '../server/company';

/*
 * Finds what the middleware still holds of a user, in whatever field, closure or timer. What the company knows of him bears
 * a mark, which another mark replaces on the way to his phone: so only the phone holds that one, and neither company nor test.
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
  /** A row of numbers: as many for each node as there are `node_fields`. */
  readonly nodes: number[];
  readonly edges: number[];
  readonly strings: string[];
}

/** What is held in memory, and by whom. */
class Heap {
  readonly #snapshot: Snapshot;
  /** At which of a node's numbers its type and its name stand. */
  readonly #type: number;
  readonly #name: number;
  /** Each node that is held, with the node that holds it by the shortest way, and the edge between them. */
  readonly holders = new Map<number, readonly [holder: number, edge: number]>();

  /** Reads all that is held, or what objects of the class `from` hold. What the classes `others` hold is left out. */
  constructor(snapshot: Snapshot, from?: string, others: readonly string[] = []) {
    this.#snapshot = snapshot;
    const { nodes, edges, strings } = snapshot;
    const { node_fields, edge_fields, edge_types } = snapshot.snapshot.meta;
    this.#type = node_fields.indexOf('type');
    this.#name = node_fields.indexOf('name');
    const edgeCount = node_fields.indexOf('edge_count');
    const firstEdges: number[] = [];
    for (let node = 0, edge = 0; node < nodes.length; node += node_fields.length) {
      firstEdges.push(edge);
      edge += (nodes[node + edgeCount] as number) * edge_fields.length;
    }
    firstEdges.push(edges.length);
    const weak = edge_types[0].indexOf('weak');
    const leftOut = [...ENGINE, ...others].map((name) => strings.indexOf(name));
    const start = from ? strings.indexOf(from) : -1;
    for (let node = 0; node < (from ? nodes.length : 1); node += node_fields.length) {
      const isStart = !from || (nodes[node + this.#name] === start && this.typeOf(node) === 'object');
      if (isStart) this.holders.set(node, [node, 0]);
    }
    // A map's entries can grow while it is gone through.
    for (const holder of this.holders.keys()) {
      const index = holder / node_fields.length;
      const end = firstEdges[index + 1] as number;
      for (let edge = firstEdges[index] as number; edge < end; edge += edge_fields.length) {
        const node = edges[edge + TO_NODE] as number;
        if (edges[edge] === weak || this.holders.has(node)) continue;
        if (!leftOut.includes(nodes[node + this.#name] as number)) this.holders.set(node, [holder, edge]);
      }
    }
  }

  /** Reads the memory as it is. The engine first drops what nobody holds. */
  static async read(...options: [from?: string, others?: readonly string[]]): Promise<Heap> {
    const pieces: Buffer[] = [];
    // Not by `for await`: in Node.js before 20.19.5 and 22.18 that never ends here.
    const snapshot = getHeapSnapshot().on('data', (piece) => pieces.push(piece));
    await once(snapshot, 'end');
    return new Heap(JSON.parse(Buffer.concat(pieces).toString()) as Snapshot, ...options);
  }

  nameOf(node: number): string {
    return this.#snapshot.strings[this.#snapshot.nodes[node + this.#name] as number] as string;
  }

  typeOf(node: number): string {
    return this.#snapshot.snapshot.meta.node_types[0][this.#snapshot.nodes[node + this.#type] as number] as string;
  }

  /** The name of the member that leads on, or the place in a list. */
  memberOf(edge: number): string {
    const { snapshot, edges, strings } = this.#snapshot;
    const name = edges[edge + 1] as number;
    const isNumbered = ['element', 'hidden'].includes(snapshot.meta.edge_types[0][edges[edge] as number] as string);
    return isNumbered ? String(name) : (strings[name] as string);
  }

  /** Lets the snapshot's own texts go. */
  forget(): void {
    this.#snapshot.strings.length = 0;
  }
}

/** At which of an edge's numbers the node stands that it leads to. */
const TO_NODE = 2;

/** Every text in memory that holds the phone's mark, with the shortest way to it: "text < Owner.member < …". */
export async function marksInMemory(): Promise<string[]> {
  const heap = await Heap.read();
  const found: string[] = [];
  for (const node of heap.holders.keys()) {
    if (!heap.typeOf(node).includes('string') || !heap.nameOf(node).includes(onPhone())) continue;
    const way = [heap.nameOf(node)];
    for (let at = node; at && way.length < 12; ) {
      const [holder, edge] = heap.holders.get(at) as readonly [number, number];
      way.push(`${heap.nameOf(holder)}.${heap.memberOf(edge)}`);
      at = holder;
    }
    found.push(way.map((step) => step.replaceAll(onPhone(), atCompany()).slice(0, 60)).join(' < '));
  }
  // The next search would find the marks in this snapshot.
  heap.forget();
  return found;
}

/**
 * How many objects the phones' middlewares hold, by class. Plain objects count with whatever holds them: "CUser.numbers".
 */
export async function countHeld(): Promise<Map<string, number>> {
  const heap = await Heap.read('CQOR', OTHERS);
  const counts = new Map<string, number>();
  const owners = new Map<number, string>();
  for (const [node, [holder, edge]] of heap.holders) {
    const name = heap.nameOf(node);
    const isObject = heap.typeOf(node) === 'object';
    const hasClass = isObject && /^[A-Z]\w+$/.test(name) && !PLAIN.includes(name);
    const above = owners.get(holder) ?? '';
    const owner = hasClass ? name : above.includes('.') ? above : `${above}.${heap.memberOf(edge)}`;
    owners.set(node, owner);
    if (isObject) counts.set(owner, (counts.get(owner) ?? 0) + 1);
  }
  return counts;
}

/** The classes of what phones reach, but don't own. */
const OTHERS = [
  'Company',
  'SessionServer',
  'CommunicationLog',
  'Conferences',
  'Conversations',
  'Network',
  'RecordingHost',
  'Subscriptions',
  'DecodedMap',
  'ClockDate',
  'CounterMap',
  'Math',
];
const PLAIN = ['Object', 'Array', 'Map', 'Set', 'Date', 'Promise', 'WeakMap', 'WeakRef', 'RegExp', 'Error'];

setFlagsFromString('--expose-gc');
/** Drops at once whatever nobody holds. */
export const collectGarbage = runInNewContext('gc') as () => void;

type Bus = InstanceType<Modules['CEventDispatcher']>;

/** Counts the subscriptions that are made in a phone's middleware from now on. */
export class Subscriptions {
  readonly #buses = new Set<WeakRef<Bus>>();
  /** The events of the open subscriptions, by their ids. */
  readonly #open = new WeakMap<Bus, Map<number, string>>();

  constructor({ CEventDispatcher }: Modules) {
    const prototype: Pick<Bus, 'subscribe' | 'unsubscribe'> = CEventDispatcher.prototype;
    const { subscribe, unsubscribe } = prototype;
    const openOf = (bus: Bus) => this.#openOf(bus);
    prototype.subscribe = function (this: Bus, ...args: unknown[]) {
      const id = subscribe.apply(this, args as Parameters<Bus['subscribe']>);
      if (id) openOf(this).set(id, `${args[1]} of ${this.constructor.name}`);
      return id;
    };
    prototype.unsubscribe = function (this: Bus, event, id) {
      openOf(this).delete(id ?? 0);
      unsubscribe.call(this, event, id);
    };
  }

  #openOf(bus: Bus): Map<number, string> {
    const known = this.#open.get(bus) ?? new Map<number, string>();
    if (!this.#open.has(bus)) this.#buses.add(new WeakRef(bus));
    this.#open.set(bus, known);
    return known;
  }

  /** How many subscriptions are open, by event. Those of objects that nobody holds don't count. */
  count(): Map<string, number> {
    const counts = new Map<string, number>();
    for (const reference of this.#buses) {
      const bus = reference.deref();
      for (const event of (bus && this.#open.get(bus)?.values()) ?? []) counts.set(event, (counts.get(event) ?? 0) + 1);
    }
    return counts;
  }
}
