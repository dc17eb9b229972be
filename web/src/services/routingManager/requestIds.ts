/** How the request ids begin that the routing manager makes for its own requests. */

// Reads after a connection. The time follows.
export const ROUTING_MGR_REQUESTNAME_ON_FIRST_CONNECTION = 'QOR_MDW_RoutingManager_onFirstConnection_';
export const ROUTING_MGR_REQUESTNAME_ON_RECONNECTION = 'QOR_MDW_RoutingManager_onReConnection_';

/** The main device is put out of service for a desk-sharing user's change, whose request id follows. The host makes it. */
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_PUTOUT = 'QOR_MDW_RoutingManager_NomadicDesksharing_putOutOfService_';

// The mini user agent stops because a change has failed, or isn't needed any more. Another request id follows.
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_TIMEOUT = 'QOR_MDW_RoutingManager_NomadicDesksharing_timeout_';
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_STOP = 'QOR_MDW_RoutingManager_NomadicDesksharing_stop_';

/** It has stopped by itself: the routes are applied again. The time follows. */
export const ROUTING_MGR_REQUESTNAME_DESKSHARING_RESTART = 'QOR_MDW_RoutingManager_NomadicDesksharing_restart_';
