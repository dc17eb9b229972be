import { MANAGERS } from '../managers';

/** What the rest of the middleware, and the host, may call: whether a manager was started, and what the server allows. */
export interface Restriction {
  accessibleInterface?: boolean;
  [operation: string]: boolean | undefined;
}

/** Operations that depend on the server's build, by manager, with the level that they need. */
const LEVELLED_OPERATIONS = {
  participantManager: { level: '8.1.0', operations: ['subscribePresence', 'unSubscribePresence', 'clirManagement'] },
  communicationManager: { level: '8.1.0', operations: ['holdCall', 'retrieveCall', 'alternateCall'] },
  historyManager: { level: '8.0.0', operations: ['deleteElementsInHistory'] },
} as const;

/** Managers that older servers don't serve at all. */
const LEVELLED_MANAGERS = ['supervisionManager', 'managerAssistantManager'] as const;

/** Managers that run on every front end, whatever its start list names. */
const COMMON_MANAGERS = ['connectionManager', 'participantManager', 'systemManager'];

type Level = '8.0.0' | '8.0.2' | '8.1.0';

const ROWS = Object.values(MANAGERS);
export const READINESS_NAMES = ROWS.map(({ readiness }) => readiness);
/** The managers that a front end may leave out. Whether one can be called shows in the root's slot of the same name. */
export const STARTABLE_MANAGERS = ROWS.filter(({ unrestricted }) => !unrestricted)
  .map(({ readiness }) => readiness)
  .filter((name) => !COMMON_MANAGERS.includes(name));

export function firstRestrictions(): Record<string, Restriction> {
  return Object.fromEntries(
    ROWS.filter(({ unrestricted }) => !unrestricted).map(({ readiness }) => [
      readiness,
      { accessibleInterface: COMMON_MANAGERS.includes(readiness) || undefined },
    ]),
  );
}

/** The levels that a server build reaches. The builds are named one by one: a build between them reaches none. */
export function levelsOf([major = 0, minor, patch]: readonly number[]): Record<Level, boolean> {
  const build = `${major}.${minor}.${patch}`;
  const newest = major >= 11 || ['10.1.0', '10.1.1', '10.2.0'].includes(build);
  const middle = newest || build === '10.0.2';
  return { '8.1.0': newest, '8.0.2': middle, '8.0.0': middle || build === '10.0.0' || build === '10.0.1' };
}

export function applyLevels(
  restrictions: Record<string, Restriction>,
  levels: Record<Level, boolean>,
  isStarted: (slot: string) => boolean,
): void {
  for (const name of LEVELLED_MANAGERS) {
    (restrictions[name] as Restriction).accessibleInterface = isStarted(name) && levels['8.0.2'];
  }
  for (const [name, { level, operations }] of Object.entries(LEVELLED_OPERATIONS)) {
    const restriction = restrictions[name] as Restriction;
    for (const operation of operations)
      restriction[operation] = restriction.accessibleInterface === true && levels[level];
  }
}
