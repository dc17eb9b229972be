export { type Hearing, hear } from './hear';
export { CLoginManager, type LoginEvents } from './loginManager';
export type { PipeMessages, Value } from './messages';
export { type CommandArguments, CQORServer, type ServerEvents } from './server';
export {
  type ConferencePhone,
  CQORSettings,
  type LocalUserSettings,
  type VideoProfile,
} from './settings';
