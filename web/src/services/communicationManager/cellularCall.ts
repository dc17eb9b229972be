import { frontEnd } from '../../infrastructure/frontEnds';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

interface CellularEvent {
  readonly state: string;
  readonly number: string;
}

/** The phone's own cellular call: the line of a server call, or a private one. */
export class CellularCall extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { applicationType, nativeInterface } = manager.root;
    if (!frontEnd(applicationType).hasCellularCalls) return;
    const follow = manager.handler('onNativeInterface_GSMEvent', (event: CellularEvent) => this.#follow(event));
    nativeInterface.subscribe(manager, 'onNativeInterface_GSMEvent', follow);
  }

  #follow(_event: CellularEvent): void {}
}
