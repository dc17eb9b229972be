export { encodeForm, encodeValue, type FormValue, type PublicInfo } from './forms';
export type { GuestParameters } from './guest';
export { CNetwork, type HostPipe } from './network';
export { CAjaxQueue } from './queue';
