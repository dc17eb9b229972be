/**
 * The host names the middleware's objects by paths such as `conversations.list[*p0*].call`: member names, each perhaps
 * followed by a key in brackets. "*p0*" to "*p9*" stand for the arguments of the event that a path belongs to.
 */
const STEP = /\.?([^.[\]]+)|\[([^\]]*)\]/y;
const PLACEHOLDER = /^\*p(\d)\*$/;

/** What the path leads to, looked up member by member; nothing when it leads nowhere. */
export function resolvePath(path: string, root: object, args: readonly unknown[] = [], fromArguments = false): unknown {
  const steps = readPath(path);
  if (!steps) return undefined;
  let found: unknown = root;
  for (const [index, step] of steps.entries()) {
    const position = PLACEHOLDER.exec(step)?.[1];
    const argument = position === undefined ? undefined : args[Number(position)];
    if (position !== undefined && argument === undefined) return undefined;
    if (fromArguments && index === 0) found = argument;
    else found = memberOf(found, position === undefined ? step : String(argument));
  }
  return found;
}

function readPath(path: string): string[] | undefined {
  const steps: string[] = [];
  STEP.lastIndex = 0;
  while (STEP.lastIndex < path.length) {
    const match = STEP.exec(path);
    if (!match) return undefined;
    steps.push((match[1] ?? match[2]) as string);
  }
  return steps;
}

/** An own member, or what the object's class offers; never what every object inherits, nor a constructor. */
function memberOf(object: unknown, name: string): unknown {
  if (typeof object !== 'object' || object === null) return undefined;
  if (Object.hasOwn(object, name)) return (object as Record<string, unknown>)[name];
  if (name === 'constructor') return undefined;
  for (
    let type = Object.getPrototypeOf(object);
    type && type !== Object.prototype;
    type = Object.getPrototypeOf(type)
  ) {
    if (Object.hasOwn(type, name)) return (object as Record<string, unknown>)[name];
  }
  return undefined;
}
