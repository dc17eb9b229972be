import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** Lives through breaks of the connection, and puts right what has changed meanwhile. */
export class Recovery extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    manager.followConnection(
      () => {
        manager.reportReady(true);
        manager.QADConnectionHasBeenDone = true;
      },
      () => manager.reportReady(false),
      { report: 'event' },
    );
  }
}
