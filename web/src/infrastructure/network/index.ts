export type { HostPipe } from './eventPipe';
export { encodeForm, encodeValue, type FormValue, type PublicInfo } from './forms';
export type { GuestParameters } from './guest';
export { CNetwork } from './network';
export { CAjaxQueue } from './queue';
