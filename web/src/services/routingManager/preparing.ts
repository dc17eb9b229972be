import { isRecord } from '../../infrastructure/data';
import { operation } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import { type Destination, destinationsOf, type Route } from '../../infrastructure/records/routing';
import { runningOperation } from '../../infrastructure/runningOperations';
import { bool } from '../../infrastructure/utils';
import { CBADParameterError, CZUKError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import { askDialable } from '../numbers';
import type { CRoutingManager } from '.';
import { explainRefusal, ROUTING_SERVICE } from './failures';

/** A number that the user has typed himself. */
interface Typed {
  readonly number: string;
  /** The route in which the number stands. `type` is that of its destination. */
  readonly place: 'presentation' | 'forward' | 'forward information';
  readonly type: string;
  readonly take: (dialable: string) => void;
  /** What "onMakeDialableError" tells when the number can't be dialled. */
  readonly told: readonly [type: string, number?: string];
}

const BAD_NUMBER = 'MDW_API_BAD_PARAMETER_NUMBER';

/** Making the routes that the host gives fit for the server. */
export class Preparing extends ManagerPart<CRoutingManager> {
  /** Turns the destinations' flags, which may be texts, into booleans in the host's record. Returns what the server wants. */
  @operation({ names: ['route'], answer: {} })
  checkRouteDatasValues({ forwardType, overflowType, destination }: Route): Route {
    for (const given of destination.filter(isRecord) as Destination[]) {
      for (const flag of ['acceptable', 'selected'] as const) {
        if (given[flag] !== undefined) given[flag] = bool.parseBool(given[flag]);
      }
    }
    return {
      ...(forwardType && this.manager.isPyxUser && { forwardType }),
      ...(overflowType && { overflowType }),
      destination,
    };
  }

  /**
   * Goes on once the numbers that the user has typed can be dialled, which may be at once. Otherwise the running operation
   * ends: `failed` tells the host so, and the error record follows.
   */
  makeDialable(
    presentationRoute: Route | undefined,
    forwardRoute: Route | undefined,
    failed: (error?: ServiceError) => void,
    goOn: () => void,
  ): void {
    const fail = (error: ServiceError | undefined, type: string, ...number: [string?]) => {
      this.manager.dispatch('onMakeDialableError', [type, error, ...number]);
      failed(error);
      this.#report(error);
    };
    this.#convert(typedWhereHeIs(presentationRoute), fail, () =>
      this.#convert(this.#typedToGoOn(forwardRoute), fail, () => {
        this.manager.dispatch('onMakeDialableSuccess', []);
        goOn();
      }),
    );
  }

  #convert(
    typed: Typed | undefined,
    fail: (error: ServiceError | undefined, ...told: Typed['told']) => void,
    goOn: () => void,
  ): void {
    if (!typed) {
      goOn();
      return;
    }
    const { number, place, type, take, told } = typed;
    if (!this.manager.root.participantManager.isPhoneNumber(number)) {
      const comment = `The ${place} destination phone number (${number}) of type ${type} is not a phone number`;
      fail({ resultCode: BAD_NUMBER, comment }, type);
      return;
    }
    askDialable(this.manager, number, (dialable, error) => {
      if (dialable) {
        take(dialable);
        goOn();
      } else fail(error, ...told);
    });
  }

  /** The typed number of a forward. A PYX user's destination is a "NUMBER", that of others a "USER". */
  #typedToGoOn(route: Route | undefined): Typed | undefined {
    const type = this.manager.isPyxUser ? 'NUMBER' : 'USER';
    for (const destination of destinationsOf(route).filter((one) => one.type === type)) {
      const { number, information } = destination;
      if (number) {
        const take = (dialable: string) => {
          destination.number = dialable;
        };
        return { number, place: 'forward', type, take, told: [type, number] };
      }
      if (information?.phoneNumber) {
        const take = (dialable: string) => {
          information.phoneNumber = dialable;
        };
        const { phoneNumber } = information;
        return { number: phoneNumber, place: 'forward information', type, take, told: ['USER', phoneNumber] };
      }
    }
    return undefined;
  }

  #report(error: ServiceError | undefined): void {
    const { name: apiName, requestId: apiRequestId } = runningOperation() ?? {};
    const report =
      error?.resultCode === BAD_NUMBER
        ? CBADParameterError.getNewInstance()
        : CZUKError.getNewInstance(error?.resultCode, error?.comment, ROUTING_SERVICE, apiName);
    report.setCalledApi(apiName);
    report.setCalledApiParameters({ error, apiRequestId, apiName });
    if (error) explainRefusal(report, error);
    this.manager.report(report);
  }
}

function typedWhereHeIs(route: Route | undefined): Typed | undefined {
  const typed = destinationsOf(route).find(({ type, number }) => number && (type === 'OTHER' || type === 'UNKNOWN'));
  if (!typed?.number) return undefined;
  const take = (dialable: string) => {
    typed.number = dialable;
  };
  return { number: typed.number, place: 'presentation', type: typed.type, take, told: ['OTHER'] };
}
