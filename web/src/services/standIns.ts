/** Stand-ins for managers that aren't built yet. Each offers what is asked of it so far, and goes when the real one comes. */

export interface CommunicationManager {
  init(): void;
  releaseAllLocalSipCommunicationsAndPresentations(): void;
  isNomadic_sipModeCurrentlyUsed(): boolean;
  /** Of a session of the softphone. */
  getSipContext(sessionId: string): { readonly state: string } | null | undefined;
  isThereConferenceJoinedOnSIP_VIDEO_SpecificDevice(): boolean;
}

export interface HistoryManager {
  init(): void;
  setStorageTableNameOfHistoryIM(server: string | undefined, user: string | undefined): void;
  purgeLocalStorageHistoryIM(): void;
}
