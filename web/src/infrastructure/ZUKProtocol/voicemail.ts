import type { ZUKMessaging } from '../ZUK/ZUKMessaging';
import { asFirst, client, connected, gated, listenForGood, needingCore } from './members';

const mailbox = client((core) => core.getMessaging());

const refusal = { refused: asFirst };

/** The user's voice mailbox. */
export const voicemail = {
  // The list, page by page
  /** Reads the page anew. The messages go to those who listen to their completion. */
  loadMessages: gated(
    (core, nbItems: number, page?: number) => {
      core.getMessaging().setPagesSize(nbItems);
      core.getMessaging().getMessages(page || 0, true);
    },
    { step: false },
  ),
  /** Returns the page's messages as they were last read. */
  getMessages: connected(
    (core, ...page: Parameters<ZUKMessaging['getMessages']>) => core.getMessaging().getMessages(...page).datas,
  ),
  clearMessagesCache: needingCore(mailbox.clearAllCache),
  listenMessages_Completed: needingCore(listenForGood('ZUKMessaging.all_messages_updated', 'ZUKMessaging.error')),

  // The mailbox as a whole
  loadVoiceMsg: gated(
    (core, callback?: Parameters<ZUKMessaging['loadMessage']>[1]) =>
      core.getMessaging().loadMessage(['VOICE'], callback),
    refusal,
  ),
  getAllVoiceMsg: gated(mailbox.getAllVoiceMsg, refusal),
  getMessagingCapabilities: gated(mailbox.getMessagingCapabilities, refusal),
  acknowledgeAllMessages: gated(mailbox.acknowledgeAllMessages, {
    refused: ({ comment }, requestId) => [requestId, { comment }],
  }),
  deleteAllMessages: gated(mailbox.deleteAllMessages, refusal),

  // Single messages
  getMessageUrl: gated(mailbox.getMessageUrl, { refused: (error, id) => [id, error] }),
  deleteMessages: gated(mailbox.deleteMessages, refusal),

  // The phone on which the user hears and records
  playMessage: gated(mailbox.playMsg, refusal),
  pauseMessage: gated(mailbox.pauseMsg, refusal),
  stopMessage: gated(mailbox.stopMsg, refusal),
  hangupMessage: gated(mailbox.hangupMsg, refusal),
  recordMessage: gated(mailbox.recordMsg, refusal),
  getNewRecordedVoiceMessage: gated(mailbox.getNewRecordedVoiceMsg, refusal),
};
