import { operation } from '../../infrastructure/operation';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Those who wish that the user calls them back. */
export class CallbackRequests extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { jebEvents } = manager.library;
    const update = () => {
      if (manager.me.isPyx) manager.getCallbackRequests();
    };
    manager.hear(manager.root.connectManager, 'onConnectionMgr_ConnectSuccess', update);
    manager.hear(jebEvents, 'onEventSummaryUpdated', (_missed, _voice, count, _fax, _wait, isResynchronization) => {
      if (count >= 0 && !isResynchronization) update();
    });
  }

  /** Brings them up to date, and tells the host what has changed. */
  @operation({ names: ['requestId'], makesRequestId: true })
  getCallbackRequests(_requestId?: string): void {}
}
