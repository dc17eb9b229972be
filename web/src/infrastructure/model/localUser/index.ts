export type { Avatar } from './avatars';
export { CLocalUser } from './localUser';
export { CUserPhones } from './phones';
