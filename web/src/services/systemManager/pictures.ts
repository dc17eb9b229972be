import { messageOf, operation } from '../../infrastructure/operation';
import { unhurried } from '../../infrastructure/unhurried';
import { below, PAGE } from '../../infrastructure/ZUK/addresses';
import { HTTPProxy, type RestError } from '../../infrastructure/ZUK/HTTPProxy';
import { XAB } from '../../infrastructure/ZUK/XAB';
import { platform } from '../../platform';
import { CCOMMONError } from '../errorsHandler';
import { ManagerPart } from '../managerParts';
import type { CSystemManager } from '.';

/** Pictures that the host can't load by itself. */
export class Pictures extends ManagerPart<CSystemManager> {
  /** The web services' address. An unencrypted one isn't taken: the request carries the user's session. */
  get #base(): string {
    const { root, library } = this.manager;
    const { connectManager } = root;
    const found = connectManager.getZukUrl(connectManager.isRemoteWorker() ? 'public' : 'private');
    return found?.startsWith('https:') ? found : (library.zukProtocol.getCore()?.getZukUrl() ?? PAGE);
  }

  /** Downloads a picture, from the web-service server in use unless a whole address is given. */
  @operation({ names: ['jsonObj', 'requestId'], report: 'record', logged: true })
  downloadImage(jsonObj: { imageURL: string }, requestId?: string): void {
    const { imageURL } = jsonObj;
    const path = imageURL.startsWith('/') ? imageURL : `/${imageURL}`;
    const url = /^https?:\/\//.test(imageURL) ? imageURL : below(this.#base, path);
    const answered = <A extends unknown[]>(name: string, step: (...args: A) => void) =>
      this.manager.library.user.whileCurrent(reported(name, step));
    const loaded = answered('onSuccessDownloadImage', (data: unknown) => {
      const pictureObjUrl = platform().objectUrl(data as Blob);
      this.manager.announce('onSystemMgr_downloadImageLoaded', [{ pictureObjUrl, requestId }]);
    });
    const failed = answered('onErrorDownloadImage', ({ mdwError }: RestError) => {
      const error = CCOMMONError.getNewInstance();
      error.setCalledApi('downloadImage');
      error.setCalledApiParameters({ jsonObj, requestId });
      this.manager.report(error, { comment: mdwError.comment, requestId });
    });
    // Hosts ask for dozens of pictures at once, which mustn't hold up a call.
    unhurried(() => HTTPProxy.sendHTTPRequest(url, 'GET', 'image/jpg', 'binary', loaded, failed));
  }
}

/** The download's steps report their own failures to the global log only. */
function reported<A extends unknown[]>(name: string, step: (...args: A) => void): (...args: A) => void {
  return (...args) => {
    try {
      step(...args);
    } catch (error) {
      XAB.log(`!!! CATCH ERROR in ${name} : ${messageOf(error)}`);
    }
  };
}
