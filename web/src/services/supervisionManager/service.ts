import { freshTime } from '../../infrastructure/ids';
import type { Group } from '../../infrastructure/records/groups';

export const SERVICE = 'ZUKSupervision';

const MADE = 'QOR_MDW_SupervisionManager_';

/** A request id for what the manager itself asks the server for. It may reach the host. */
export function madeId(purpose = ''): string {
  return `${MADE}${purpose && `${purpose}_`}${freshTime()}`;
}

/** Whether the manager itself has asked. All groups are read again at the next connection, so a break is no error. */
export function isOwnRequest(requestId?: string): boolean {
  return !!requestId?.startsWith(MADE);
}

/** The older service knows groups for supervision only, and names no kind. */
export function isForSupervision({ groupType = 'SUPERVISION' }: Pick<Group, 'groupType'>): boolean {
  return groupType === 'SUPERVISION';
}
