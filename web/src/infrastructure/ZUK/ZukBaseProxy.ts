/** Holds the credentials of a session for whoever sends requests with them. */
export class ZukBaseProxy {
  #credentials = { sid: '', username: '' };

  getCredentials(): { sid: string; username: string } {
    return { ...this.#credentials };
  }

  setCredentials({ sid, username }: { sid: string; username: string }): void {
    this.#credentials = { sid, username };
  }

  sendRequest(_request: unknown, _cb?: () => void): void {}
}
