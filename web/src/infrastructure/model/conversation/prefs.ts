import { CEventDispatcher, event } from '../../events';
import { logger } from '../../logging';
import { type CQORServer, hear } from '../../server';
import { withSettings } from '../../settings';

const EVENTS = { onSettingsChange: event<[prefs: CConversationPrefs]>() };

/** What the participants have settled for a conversation, under the server's names. */
export class CConversationPrefs extends withSettings(CEventDispatcher<typeof EVENTS>) {
  /** The login of whoever controls the presentation. */
  declare presentation_controller?: string | null;
  /** These two come from the text that the server keeps of an old conversation. */
  declare continuous_chat?: number;
  declare rss_id?: string;

  constructor(server: CQORServer, callid: string) {
    super(EVENTS);
    const onPreferences = (_callid: string, ...pairs: string[]) => {
      this.updateSettings(pairs);
      this.dispatch('onSettingsChange', [this]);
    };
    hear(this, server, { SetConversationPreferences: onPreferences }, { about: callid });
  }

  get logCategory(): string {
    return logger.Category.conversation;
  }
}
