/** How the request ids begin that the routing manager makes for its own requests. */

// The routing is read after a connection. The time follows.
export const ROUTING_MGR_REQUESTNAME_ON_FIRST_CONNECTION = 'QOR_MDW_RoutingManager_onFirstConnection_';
export const ROUTING_MGR_REQUESTNAME_ON_RECONNECTION = 'QOR_MDW_RoutingManager_onReConnection_';

/** The host puts the main device out of service for a desk-sharing user's change of routes, whose request id follows. */
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_PUTOUT = 'QOR_MDW_RoutingManager_NomadicDesksharing_putOutOfService_';

// The mini user agent stops because a change has failed, or isn't needed any more. Another request id follows.
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_TIMEOUT = 'QOR_MDW_RoutingManager_NomadicDesksharing_timeout_';
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_STOP = 'QOR_MDW_RoutingManager_NomadicDesksharing_stop_';

/** The routes are set again because the mini user agent has stopped by itself. The time follows. */
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_RESTART = 'QOR_MDW_RoutingManager_NomadicDesksharing_restart_';
