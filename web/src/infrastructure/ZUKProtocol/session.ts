/*
 * Builds the facade's members for the session, the account, the server and the events around them.
 * Most entries are a road on the core, the framework or the server list inside a wrapper that
 * supplies the core when the operation is called. Listening and stopping belong together: a
 * listener made by `listenUnbound` returns a handle, and the stop operation for the same topic
 * takes it back.
 */
import { logger } from '../logging';
import { guard } from '../operation';
import type { Topics } from '../ZUK/hub';
import {
  client,
  connected,
  gated,
  listenTo,
  type Member,
  needingCore,
  sinceApi8,
  sinceProduct11,
  withCore,
} from './members';

/**
 * The selector runs on a core that is handed in later, so this table can be built before any core
 * exists. Here it returns the core itself, which lets core methods be listed like those of a
 * service.
 */
const core = client((self) => self);
const framework = client((self) => self.getApiFwk());
const servers = client((self) => self.getRestServers());

/** Subscribes without an owner. Log lines name a failure after the operation that has subscribed. */
function listenUnbound<K extends keyof Topics>(
  topic: K,
): Member<[owner: unknown, callback: (data: Topics[K]) => void], number | undefined> {
  // The outer function gets the facade and the operation's name, the inner one gets the caller's
  // arguments. The owner is accepted but unused, so nothing here ties the subscription to its
  // life: the caller must keep the handle to end it.
  return (facade, name) => (_owner, callback) => {
    const place = `CZUKProtocol::${name} zukProtocolCallbackSuccess`;
    // The callback is called through an arrow function, so a missing one fails inside the guarded
    // step when the event comes, not while subscribing.
    const step = guard(facade, name, (data: Topics[K]) => callback(data), { text: `!!! CATCH ERROR in ${place} : : ` });
    // Without a core nothing is subscribed and the result is undefined. The subscription isn't
    // made up for later, so the caller has to listen again once there is a core.
    return facade.getCore()?.getHub().listen(topic, step);
  };
}

/**
 * Fixes the topic when the table is built and leaves the handle to the call. The handle must come
 * from listening to this same topic, since both go to the hub together.
 */
function stopListening(topic: keyof Topics) {
  return withCore((self, handle: number | undefined) => self.getHub().stopListening(topic, handle));
}

/** The session, the account and the server, as the core knows them. */
export const session = {
  getUserLoginName: withCore(core.getUser),
  getUserFirstName: withCore(core.getFirstName),
  getUserLastName: withCore(core.getLastName),
  getUserMainDevice: withCore(core.getDevice),
  getUserDevices: withCore(core.getDevices),
  getUserColleaguePhone: withCore(core.getColleaguePhone),
  getVoiceMailPhoneNumber: withCore(core.getVoiceMailPhoneNumber),
  getVoiceMailType: withCore(core.getVoiceMailType),
  getUserLanguage: withCore(core.getLanguage),
  getSessionID: withCore(core.getSID),
  getZUKUserInfos: withCore(core.getZUKUserInfos),
  getLastApiVersion: withCore(core.getLastApiVersion),
  update_USER_INFOS: withCore(core.update_USER_INFOS),
  /** Makes the next operation or keep-alive log in again. */
  resetSessionId: withCore((self) => self.setUSER_INFOS(0)),

  isVersionIsSuperiorOrEqualsToVersion8: withCore(core.isVersionIsSuperiorOrEqualsToVersion8),
  isVersionIsSuperiorOrEqualsToVersion8_02: withCore(core.isVersionIsSuperiorOrEqualsToVersion8_02),
  isVersionIsSuperiorOrEqualsToVersion8_1: withCore(core.isVersionIsSuperiorOrEqualsToVersion8_1),
  isKVserverVersionSuperiorOrEqualToVersion11: withCore((self) => self.isKVserverVersionSuperiorOrEqualToVersion('11')),

  getDeviceManagementUrl: withCore(core.getServicesLocationsforDeviceManagement),
  /** Only starts the look-up: `getPyxInfo` tells later what it has found. */
  initPyxInfo: withCore((self, _callback?: () => void) => self.getServicesLocationsPyx()),
  getPyxInfo: withCore(core.getPYXserverInfo),
  setNativeInterface: needingCore(core.setNativeInterface),

  /** The servers that the company server works with. */
  getServers: gated(
    sinceProduct11(servers.getServers, () => {
      // This branch only logs. It takes no arguments, so it runs no callback, unlike the fallback
      // of `getRESTLocators`.
      logger.info(
        logger.Category.zukProtocol,
        'CZUKProtocol::getServers_callback : the server api REST /servers is not disponible for the current KV Version. Ignore the request.',
      );
    }),
  ),

  openRestSession: connected(framework.openRestSession),
  deleteRestSessionOnServer: connected(framework.deleteRestSessionOnServer),
  getRESTLocators: gated(
    sinceApi8(core.getRESTLocators, (_core, onSuccess?) => {
      logger.info(
        logger.Category.zukProtocol,
        'CZUKProtocol::getRESTLocators() has been called but no need to get Locator because we are not in KV >= 2.0 version => No use of REST services.',
      );
      // Having no locators to load counts as success here, so a caller that continues in its
      // callback isn't left waiting.
      onSuccess?.();
    }),
  ),

  listenLocatorsLoadedSuccess: listenUnbound('ZUK.locators_loaded'),
  listenloginInProgress: listenUnbound('ZUK.login_in_progress'),
  listenServiceUnavailableError: withCore(listenTo('ZUK.service_unavailable')),
  listenDisconnect: withCore(listenTo('ZUK.disconnect')),
  listenRestLocatorsLoadFailed: withCore(listenTo('ZUK.rest_locators_load_failed')),
  listenLogout: withCore(listenTo('ZUK.logout')),
  stopListenLoginSuccess: stopListening('ZUK.ready'),
  stopListenLocatorsLoadedSuccess: stopListening('ZUK.locators_loaded'),
  stopListenloginInProgress: stopListening('ZUK.login_in_progress'),
  stopListenLoginError: stopListening('ZUK.login_error'),
  stopListenServiceUnavailableError: stopListening('ZUK.service_unavailable'),
  stopListenDisconnect: stopListening('ZUK.disconnect'),
  stopListenRestLocatorsLoadFailed: stopListening('ZUK.rest_locators_load_failed'),
  stopListenLogout: stopListening('ZUK.logout'),
};
