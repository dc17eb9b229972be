export type { NewBuddy } from './commands';
export type { FavouriteRecord } from './favourites';
export { type BuddyType, CGroup, CUser, DEFAULT_GROUP, type NewBuddyType } from './user';
export { CUserList, type UserListOptions } from './userList';
export type { NonBuddyChange, UserChange } from './userRecords';
