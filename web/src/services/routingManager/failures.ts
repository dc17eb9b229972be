import { logger } from '../../infrastructure/logging';
import type { ServiceError } from '../../infrastructure/outcome';
import type { CErrorInterface, CZUKError } from '../errorsHandler';
import type { ErrorLabel } from '../labels';

export const ROUTING_SERVICE = 'ZukRoutingManagement';

const CAUSES = [
  'BAD_PHONE_NUMBER_FORMAT',
  'DUPLICATE_PROFILE_NAME',
  'INVALID_CURRENT_DEVICE',
  'INVALID_FORWARD_ROUTE',
  'INVALID_MALINK_SESSION',
  'INVALID_OVERFLOW_ROUTE',
  'INVALID_PRESENTATION_ROUTE',
  'PROFILE_NOT_REMOVABLE',
  'PROFILE_NOT_RENAMEABLE',
  'PROFILE_NOT_UPDATEABLE',
  'UNAUTHORIZED_BACKUP_ASSISTANT',
  'UNAUTHORIZED_BACKUP_ASSISTANT_FORWARDED',
  'UNAUTHORIZED_CANCEL_OVERFLOW',
  'UNAUTHORIZED_VIQ_USER',
  'UNAUTHORIZED_LIMIT_EXCEEDED',
  'UNAUTHORIZED_NOT_A_USER',
  'UNAUTHORIZED_NOT_AN_VIQ_USER',
  'UNAUTHORIZED_OVERFLOW',
  'UNAUTHORIZED_PHONE_NUMBER',
  'UNAUTHORIZED_PROFILE',
] as const;

/** The causes that the server also writes with "ERROR_" in front. */
const COMMON_CAUSES = [
  'BAD_PARAMETER_VALUE',
  'UNAUTHORIZED',
  'INVALID_OPERATION',
  'SERVICE',
  'INCOMPLETE_PHONE_NUMBER',
  'UNKNOWN_PHONE_NUMBER',
  'MAX_PROFILE_REACHED',
  'UNKNOWN_PROFILE',
] as const;

/** The host's label for each cause that the server gives. */
const LABELS = new Map<string, ErrorLabel>([
  ['UNKNOWN', 'ROUTING_ERROR_UNKNOWN'],
  ['NULL_PARAMETER', 'NULL_PARAMETER'],
  ['NULL_OR_EMPTY_PARAMETER', 'NULL_OR_EMPTY_PARAMETER'],
  ...[...CAUSES, ...COMMON_CAUSES].map((cause) => [cause, `ROUTING_${cause}`] as const),
  ...COMMON_CAUSES.map((cause) => [`ERROR_${cause}`, `ROUTING_${cause}`] as const),
]);

/** Says in an error's record why the server has refused a change of the user's routing. */
export function explainRefusal(report: CErrorInterface, { cause, resultCode, destinationType }: ServiceError): void {
  const code = String(resultCode ?? '');
  const isMarked = code === 'SUCCESS' || code.includes('ERROR_');
  if (destinationType) Object.assign(report, { destinationType });
  if (code && !isMarked) Object.assign(report, { resultCode: `ERROR_${code}` });
  const label = LABELS.get(cause || code);
  if (label) report.errorsLabels[label]();
  else if (cause) {
    logger.error(logger.Category.routingManager, `unknown cause : ${cause}`);
    Object.assign(report, { cause });
  }
}

/**
 * The names that a request to the routing service has in the record of its failure: the service's operation, and the
 * manager's one that has asked. Each is the running operation unless given.
 */
export function routingRequest(operation?: string, calledApi?: string) {
  const explain = (report: CZUKError, error: ServiceError) => {
    report.setCalledApi(calledApi);
    explainRefusal(report, error);
  };
  return { service: ROUTING_SERVICE, operation, explain };
}
