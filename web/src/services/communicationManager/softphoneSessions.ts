import { frontEnd } from '../../infrastructure/frontEnds';
import type { SipInfos } from '../localSipManager';
import { ManagerPart } from '../managerParts';
import type { CCommunicationManager } from '.';

/** The sessions of the phone's own softphone, from the first sign of one to its end. */
export class SoftphoneSessions extends ManagerPart<CCommunicationManager> {
  override start(): void {
    const { manager } = this;
    const { applicationType, localSipManager } = manager.root;
    if (!frontEnd(applicationType).showsSoftphoneCalls) return;
    const follow = manager.handler('onLocalSipMgr_SIPAudioVideo', (event: SipInfos) => this.#follow(event));
    localSipManager.subscribe(manager, 'onLocalSipMgr_SIPAudioVideo', follow);
  }

  #follow(_event: SipInfos): void {}
}
