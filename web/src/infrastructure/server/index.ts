export { hear } from './hear';
export { CLoginManager, type LoginEvents } from './loginManager';
export type { PipeMessages, Value } from './messages';
export { type CommandArguments, CQORServer } from './server';
export { CQORSettings, type LocalUserSettings, type VideoProfile } from './settings';
