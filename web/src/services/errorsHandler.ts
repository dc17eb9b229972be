/*
 * Makes the errors that managers report and turns each into a payload for the host. A class's
 * getNewInstance gives the error a general label, the manager adds what it knows, and
 * CErrorEventHandler copies the error's data members into a masked payload, adds label, category
 * key and request id, and then dispatches it as an event or logs a warning. The category follows
 * from the error's class, or from the code that a CManagerCustomError carries. Operation name,
 * arguments and stack are taken from the running operation, so an error is to be filled in and
 * reported while that operation runs.
 */
import type { CEventDispatcher } from '../infrastructure/events';
import { logger, stackFrom } from '../infrastructure/logging';
import { messageOf } from '../infrastructure/operation';
import { type Operation, type RunningOperation, runningOperation } from '../infrastructure/runningOperations';
import { maskData } from '../infrastructure/secrets';
import { CErrorLabels, type ErrorLabel } from './labels';

type Values = Record<string, unknown>;

/** What the host gets as an error event's only argument. Members without a value are absent. */
export interface ErrorPayload extends Values {
  middleWareInfo: { comment: string; call_stack?: string; className?: string; functionName?: string };
  labelKey?: string;
  category_errorKey?: string;
  requestId?: string;
}

interface CodeRecord {
  category_errorCode: string;
  category_errorKey: string;
  category_errorLabel: string;
}
type CodeTable = Record<string, CodeRecord>;

/** What every error carries. Its data members reach the host in the order in which they were set up. */
export class CErrorInterface {
  /**
   * The explicit undefined creates the property during construction, which fixes its place before
   * any setter runs. A CCOMMONError therefore lists callId first and comment before resultCode,
   * though getNewInstance assigns resultCode first.
   */
  callId?: string = undefined;
  sipSessionId?: string = undefined;
  calledApi?: string = undefined;
  calledApiParameters?: Values = undefined;
  labelKey?: string = undefined;
  readonly errorsLabels = new CErrorLabels();
  /**
   * Kept apart from the data members: the reporter moves both values into middleWareInfo and
   * leaves this object out of the payload.
   */
  readonly _private_: { exceptionError: string; call_stack?: string } = { exceptionError: '' };

  setCallId(callId: string | undefined): void {
    this.callId = callId;
  }
  setSipSessionId(sipSessionId: string | undefined): void {
    this.sipSessionId = sipSessionId;
  }
  /** Names the operation that has failed: the running one, unless another one is given. */
  setCalledApi(api: Operation | string | undefined = runningOperation()?.name): void {
    // Outside an operation the default is undefined too, and then a name that was set before is
    // overwritten with undefined.
    this.calledApi = typeof api === 'function' ? logger.getFunctionNameFromParam(api) : api;
  }
  /** Keeps the arguments with which the operation was called: those of the running one, unless others are given. */
  setCalledApiParameters(parameters?: Operation | object): void {
    // An object is kept by reference, so later changes to it show in the payload. A function, or
    // nothing at all, is left to the logger, which finds the arguments.
    this.calledApiParameters =
      typeof parameters === 'object' ? (parameters as Values) : logger.getFunctionParameters(parameters);
  }
  /**
   * Goes to errorsLabels, not to the labelKey member. The reporter reads it from there, and a
   * label found there replaces the member's value in the payload.
   */
  setLabelKey(key: string): void {
    this.errorsLabels.setErrorLabelKey(key);
  }
  /**
   * Becomes middleWareInfo.comment in the payload. The comment member that some subclasses have is
   * separate and is sent under its own name.
   */
  setMiddleWareComment(text: string): void {
    this._private_.exceptionError = text;
  }
  getMiddleWareComment(): string {
    return this._private_.exceptionError;
  }
}

/** Makes an error with the label that its class stands for, until the reporter names a more precise one. */
function labelled<T extends CErrorInterface>(error: T, label: ErrorLabel, values: Values = {}): T {
  // The label's name is also the name of the method that sets it, so the ErrorLabel type keeps out
  // names without a method.
  error.errorsLabels[label]();
  // The fields exist already, so assigning fills them without changing their order, and values
  // that were not given stay undefined.
  return Object.assign(error, values);
}

/**
 * Stands for a caught exception. The message goes into the middleware comment, so the host finds
 * it in middleWareInfo and not as a member of its own.
 */
export class CCATCHError extends CErrorInterface {
  static getNewInstance(message: string): CCATCHError {
    const error = labelled(new CCATCHError(), 'GLOBAL_CATCH_ERROR');
    error.setMiddleWareComment(`!!! CATCH JavaScript Exception occured with Error Message=${message}`);
    return error;
  }
}

export class CCOMMONError extends CErrorInterface {
  comment?: string = undefined;
  resultCode?: string | number = undefined;

  static getNewInstance(resultCode?: string | number, comment?: string): CCOMMONError {
    return labelled(new CCOMMONError(), 'GLOBAL_SERVICES_ERROR', { resultCode, comment });
  }
  setComment(comment: string): void {
    this.comment = comment;
  }
}

export class CZUKError extends CErrorInterface {
  resultCode?: string | number = undefined;
  comment?: string = undefined;
  destinationType?: string = undefined;
  webService?: string = undefined;
  webServiceOperation?: string = undefined;

  static getNewInstance(
    resultCode?: string | number,
    comment?: string,
    webService?: string,
    webServiceOperation?: string,
  ): CZUKError {
    // The destination type is no argument here: it stays undefined until setDestinationType is
    // called.
    return labelled(new CZUKError(), 'GLOBAL_ZUK_ERROR', { resultCode, comment, webService, webServiceOperation });
  }
  setDestinationType(destinationType: string): void {
    this.destinationType = destinationType;
  }
}

export class CTimeOutError extends CErrorInterface {
  static getNewInstance(): CTimeOutError {
    return labelled(new CTimeOutError(), 'GLOBAL_TIMEOUT_ERROR');
  }
}

export class CBADParameterError extends CErrorInterface {
  static getNewInstance(): CBADParameterError {
    return labelled(new CBADParameterError(), 'GLOBAL_PARAMETER_ERROR');
  }
}

export class CQADError extends CErrorInterface {
  resultCode?: string | number = undefined;
  params?: unknown = undefined;
  label?: string = undefined;

  static getNewInstance(resultCode?: string | number, params?: unknown): CQADError {
    return labelled(new CQADError(), 'GLOBAL_QAD_ERROR', { resultCode, params });
  }
}

export class CStartUpError extends CErrorInterface {
  static getNewInstance(): CStartUpError {
    return labelled(new CStartUpError(), 'GLOBAL_STARTUP_ERROR');
  }
}

export class CQADDisconnectedError extends CErrorInterface {
  resultCode?: string | number = undefined;
  comment?: string = undefined;

  static getNewInstance(resultCode?: string | number, comment?: string): CQADDisconnectedError {
    return labelled(new CQADDisconnectedError(), 'GLOBAL_QAD_DISCONNECT_ERROR', { resultCode, comment });
  }
}

export class CZUKDisconnectedError extends CErrorInterface {
  resultCode?: string | number = undefined;
  comment?: string = undefined;

  static getNewInstance(resultCode?: string | number, comment?: string): CZUKDisconnectedError {
    return labelled(new CZUKDisconnectedError(), 'GLOBAL_ZUK_DISCONNECT_ERROR', { resultCode, comment });
  }
}

/**
 * Names its category itself and has no entry in CATEGORY_CODES. The code must be in the handler's
 * table, for instance '1001' after updateErrToEvent(customErrors(key)); with an unknown code the
 * lookup throws and the failure is logged instead of the event being sent.
 */
export class CManagerCustomError extends CErrorInterface {
  customerrorCode = '0002';

  static getNewInstance(customerrorCode?: string): CManagerCustomError {
    const error = new CManagerCustomError();
    // Only undefined keeps the default '0002', the common category.
    if (customerrorCode !== undefined) error.customerrorCode = customerrorCode;
    return error;
  }
}

/**
 * Keyed by the class itself, so renaming a class changes nothing here. The lookup needs the exact
 * constructor: a subclass of CZUKError would not be found and would need its own entry. The map
 * has to stand below the classes, which can't be used before their declarations have run.
 */
const CATEGORY_CODES = new Map<unknown, string>([
  [CCATCHError, '0001'],
  [CCOMMONError, '0002'],
  [CZUKError, '0003'],
  [CTimeOutError, '0004'],
  [CBADParameterError, '0005'],
  [CQADError, '0006'],
  [CStartUpError, '0007'],
  [CQADDisconnectedError, '0008'],
  [CZUKDisconnectedError, '0009'],
]);

const COMMON_CODES: readonly [code: string, key: string, label: string][] = [
  ['0001', 'COMMON_INTERNAL_MIDDLEWARE_ERROR', 'INTERNAL_MIDDLEWARE_ERROR'],
  ['0002', 'COMMON_ERROR', 'ERROR in QOR.'],
  ['0003', 'COMMON_ERROR_CZUKProtocol', 'ERROR in CZUKProtocol.'],
  ['0004', 'COMMON_ERROR_TIMEOUT', 'ERROR a timeout has expired.'],
  ['0005', 'COMMON_ERROR_PARAMETER', 'ERROR some parameters are not correct.'],
  ['0006', 'COMMON_ERROR_QADProtocol', 'ERROR return from QAD layer.'],
  ['0007', 'COMMON_ERROR_STARTUP', 'ERROR in start-up.'],
  ['0008', 'COMMON_ERROR_QADDisconnected', 'ERROR return because QAD is Disconnected.'],
  ['0009', 'COMMON_ERROR_ZUKDisconnected', 'ERROR return because ZUK is Disconnected.'],
];

/** The table with the error key of one manager, which it adds to its handler. */
export function customErrors(key: string): CodeTable {
  // The code is fixed, so a handler holds one such entry: adding a second table replaces the key
  // of the first.
  return { '1001': { category_errorCode: '1001', category_errorKey: key, category_errorLabel: key } };
}

/**
 * Members that belong to the reporter. Their content reaches the payload as middleWareInfo and
 * labelKey.
 */
const NOT_SENT = new Set(['_private_', 'errorsLabels']);

/** Turns a manager's errors into its error event, or into a warning in the log. */
export class CErrorEventHandler {
  readonly #manager: object | undefined;
  readonly #managerName: string | undefined;
  readonly #category: string | undefined;
  readonly #eventName: string;
  /**
   * Built anew for each handler, because updateErrToEvent changes it. With a shared table one
   * manager's '1001' would overwrite another's.
   */
  readonly #codes: CodeTable = Object.fromEntries(
    COMMON_CODES.map(([category_errorCode, category_errorKey, category_errorLabel]) => [
      category_errorCode,
      { category_errorCode, category_errorKey, category_errorLabel },
    ]),
  );

  constructor(
    manager: object | undefined,
    managerName: string | undefined,
    category: string | undefined,
    eventName: string,
  ) {
    this.#manager = manager;
    this.#managerName = managerName;
    this.#category = category;
    this.#eventName = eventName;
  }

  getObjectClass(object: unknown): string | false {
    // Gives false, never an empty string, for whatever has no class name, such as null, a string
    // or an object without a prototype. Callers can thus chain fallbacks with ||.
    return typeof object === 'object' && object !== null ? object.constructor?.name || false : false;
  }

  /** Sends the error to the host as the manager's error event. */
  dispatchError(error: CErrorInterface, requestId?: string, reporter?: object): ErrorPayload {
    // Read once, so that the stack and the function name belong to the same call.
    const call = runningOperation();
    this.#keepStack('dispatchError', error, call);
    return this.displayErrorAndDispatch(true, error, requestId, call?.name, reporter, this.#eventName);
  }

  /**
   * Keeps no stack of its own accord. Without an event name the handler's usual event is sent.
   */
  dispatchErrorCustomEvent(
    error: CErrorInterface,
    requestId?: string,
    reporter?: object,
    eventName?: string,
  ): ErrorPayload {
    return this.displayErrorAndDispatch(true, error, requestId, runningOperation()?.name, reporter, eventName);
  }

  /** Only logs the error. */
  displayError(error: CErrorInterface, requestId?: string, reporter?: object): ErrorPayload {
    const call = runningOperation();
    this.#keepStack('displayError', error, call);
    return this.displayErrorAndDispatch(false, error, requestId, call?.name, reporter);
  }

  /**
   * The common path of all reports. A failure while the payload is built or sent is logged and not
   * thrown, so that reporting an error doesn't break the operation that reports it.
   */
  displayErrorAndDispatch(
    dispatch: boolean,
    error: CErrorInterface,
    requestId?: string,
    functionName?: string,
    reporter?: object,
    eventName?: string,
  ): ErrorPayload {
    // Stands outside the try block, since the caller gets it even after a failure, with whatever
    // had been filled in by then.
    const payload: ErrorPayload = { middleWareInfo: { comment: '' } };
    try {
      const managerName = this.#managerName || this.getObjectClass(this.#manager) || '';
      const className = this.getObjectClass(reporter) || managerName;
      const { exceptionError: comment, call_stack } = error._private_;
      payload.middleWareInfo = { comment, call_stack };
      const code = this.#categoryCode(error);
      // The filter looks at own members only, so the setters, which live on the prototype, don't
      // turn up here.
      const members = Object.entries(error).filter(([key, value]) => !NOT_SENT.has(key) && typeof value !== 'function');
      Object.assign(payload, maskData(Object.fromEntries(members)));
      const label = error.errorsLabels.getErrorLabelKey();
      // Has to follow the copying of the members, or the error's own labelKey would overwrite the
      // label.
      if (label) payload.labelKey = label;
      payload.category_errorKey = (this.#codes[code] as CodeRecord).category_errorKey;
      if (requestId) payload.requestId = requestId;
      payload.middleWareInfo = maskData({
        ...payload.middleWareInfo,
        className,
        functionName,
      }) as typeof payload.middleWareInfo;
      this.#send(dispatch, payload, managerName, this.getObjectClass(error) || '', functionName ?? '', eventName);
    } catch (failure) {
      this.#logFailure('displayErrorAndDispatch', '', failure);
    }
    return payload;
  }

  serializeError(): object {
    return {};
  }

  getErrorKeyAndLabelFromCode(code: string): CodeRecord | undefined {
    return this.#codes[code];
  }

  updateErrToEvent(table: CodeTable): void {
    Object.assign(this.#codes, table);
  }

  #send(
    dispatch: boolean,
    payload: ErrorPayload,
    managerName: string,
    errorClass: string,
    functionName: string,
    eventName: string | undefined,
  ): void {
    const json = logger.stringifyJSON(maskData(payload, true));
    // Comes before the look at dispatch: without a manager even an error that was only to be
    // logged ends in this message.
    if (!this.#manager) {
      const place = 'ERROR in CErrorEventManager::displayErrorAndDispatch()';
      logger.error(this.#category, `${place} : No manager is defined, we can not dispatch error event!`);
    } else if (dispatch) {
      const event = eventName ? `${eventName} : ` : `${this.#eventName} `;
      logger.error(this.#category, `${managerName}_EVENT::${functionName}() : Send event ${event}${json}`);
      // Whoever passes a manager to a handler that dispatches must pass one with a dispatch
      // method; the constructor accepts any object. The host gets the payload object, while the
      // text masked a second time is for the log.
      (this.#manager as CEventDispatcher).dispatch(eventName || this.#eventName, [payload]);
    } else {
      const place = `${errorClass} in ${payload.middleWareInfo.className}::${functionName}()`;
      logger.warn(this.#category, `${place} :  : ${json}`);
    }
  }

  #categoryCode(error: CErrorInterface): string {
    // Must come first, as the map doesn't know this class. Its subclasses are covered as well,
    // unlike those of the classes in the map.
    if (error instanceof CManagerCustomError) return error.customerrorCode;
    const code = CATEGORY_CODES.get(error.constructor);
    if (code === undefined) {
      logger.warn(this.#category, `Unknown type of error ${error.constructor.name} : the common category is used`);
    }
    return code ?? '0002';
  }

  #keepStack(step: string, error: CErrorInterface, call: RunningOperation | undefined): void {
    // Outside an operation a stack that was kept earlier stays.
    if (!call) return;
    // Has its own try block, so that a stack that can't be turned into JSON costs only the stack
    // and the error is still reported.
    try {
      error._private_.call_stack = JSON.stringify(stackFrom(call));
    } catch (failure) {
      this.#logFailure(step, ' from call_stack', failure);
    }
  }

  /**
   * Writes straight to the log. Reporting the failure as another error would lead back into the
   * code that has just failed.
   */
  #logFailure(step: string, place: string, failure: unknown): void {
    const text = `!!! CATCH ERROR in CErrorEventManager::${step}()${place} : ${messageOf(failure)}`;
    logger.error(this.#category, text);
  }
}
