import { event } from '../../infrastructure/events';
import { CQORi18n, type Texts } from '../../infrastructure/i18n';
import type { CCoreLibrary } from '../../infrastructure/library';
import { logger } from '../../infrastructure/logging';
import { operation } from '../../infrastructure/operation';
import type { ErrorPayload } from '../errorsHandler';
import { CManager } from '../manager';
import type { CQOR } from '../qor';

const EVENTS = {
  /** All texts, by their keys: after each change of the language, and as the answer to `askDico`. */
  onDicoLoaded: event<[Texts]>(),
  onDicoManager_ErrorOccurred: event<[ErrorPayload]>(),
};

/** Hands the front end its texts, in the language that it chooses with `i18n.setLang`. */
export class CDicoManager extends CManager<typeof EVENTS> {
  readonly i18n: CQORi18n;
  readonly idI18NLangChanged: number | undefined;

  constructor(root: CQOR, library: CCoreLibrary) {
    super(root, library, 'dicoManager', EVENTS);
    logger.info(this.logCategory, 'Starting of Dico Manager');
    this.i18n = new CQORi18n();
    const changed = () => {
      this.#sendDico('onI18NLangChanged event received');
      logger.info(this.logCategory, 'onDicoLoaded event sended');
    };
    this.idI18NLangChanged = this.hear(this.i18n, 'onI18NLangChanged', changed, { report: 'record' });
  }

  protected start(): void {
    this.followConnection(() => this.reportReady(true), undefined, { report: 'event' });
  }

  @operation({ report: 'log' })
  askDico(): void {
    this.#sendDico('AskDico received, now send onDicoLoaded event');
  }

  #sendDico(reason: string): void {
    this.announce('onDicoLoaded', [this.i18n.getDico()], reason);
  }
}
