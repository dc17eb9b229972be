export { CCall, type Recipient } from './call';
export { CConversation } from './conversation';
export type { HistoryEntry } from './historyList';
export { CCallLeg, codeOf, isGone, LegCode } from './leg';
export { CConversationManager } from './manager';
