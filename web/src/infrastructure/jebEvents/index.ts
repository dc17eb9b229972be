export { CJebEventsDispatcher } from './dispatcher';
export type { JebEvents, MessageInfo, PushedContactList, PushedMessage } from './events';
export { EVENTS } from './events';
export type { WebServices } from './family';
