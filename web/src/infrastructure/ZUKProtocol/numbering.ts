import { logger } from '../logging';
import { client, gated, preceded, type Road } from './members';

const service = client((core) => core.getNumbering());

type Callee = string | undefined;

/** Takes away an "x" in front of a number, which marks an extension. */
function withoutX<A extends unknown[]>(name: string, road: Road<[callee: Callee, ...A]>): typeof road {
  return (core, callee, ...rest) => {
    if (!callee) logger.warn(logger.Category.zukProtocol, `${name} without valid callee !`);
    road(core, callee?.replace(/^x/, ''), ...rest);
  };
}

/** A refusal answers as the service does when there is no such number. */
const noNumber = { refused: (): [string, string] => ['error', ''] };

/** Turning numbers into the form that is dialled, or into the one that is kept. */
export const numbering = {
  makeDialable: gated(withoutX('makeDialable', service.makeDialable), noNumber),
  makeCanonical: gated(withoutX('makeCanonical', service.makeCanonical), noNumber),
  makeCanonicalWithPattern: gated(withoutX('makeCanonicalWithPattern', service.makeCanonicalWithPattern), noNumber),
  getDialingRule: preceded(
    gated(service.getDialingRule, { refused: (error, _callback?, requestId?) => [undefined, error, requestId] }),
    () => logger.debug(logger.Category.zukProtocol, 'CZUKProtocol::getDialingRule () '),
  ),
};
