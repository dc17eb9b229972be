export type { NewBuddy } from './commands';
export type { FavouriteRecord } from './favourites';
export { CGroup, CUser } from './user';
export { CUserList, type UserListOptions } from './userList';
export type { NonBuddyChange, UserChange } from './userRecords';
