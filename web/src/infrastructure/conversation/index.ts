export { CCall, type Recipient } from './call';
export { CCallLeg } from './leg';
