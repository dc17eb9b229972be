/*
 * Two tables turn pushed routing events into calls for the subscribers, the first from XML
 * elements and the second from JSON objects. A handler returns a list of calls, each an event name
 * followed by its arguments. The JSON keys start with "On", but the names they pass on start with
 * "on" like the XML ones, so subscribers hear the same events from either table.
 */
import { each, member } from '../formats/jsonReader';
import { asWritten } from '../formats/xmlReader';
import { logger } from '../logging';
import { jsonRouting, pushedRouting } from '../records/routing';
import { asNamed, type Family, type JsonFamily } from './family';

const { list, text, within } = asWritten;

/** The user's call routing, as servers before API 8.1 push it. */
export const routingManagement: Family = {
  onRoutingStateChanged: (event) => [
    ['onRoutingStateChanged', text('requestId')(event), within('routingState', pushedRouting.state)(event)],
  ],
  ...asNamed({ onRoutingProfilesChanged: list('profile', pushedRouting.profile) }),
  onRoutingManagementFailed: (event) => [
    [
      'onRoutingManagementFailed',
      text('requestId')(event),
      text('resultCode')(event),
      text('cause')(event),
      text('destinationType')(event),
      text('comment')(event),
    ],
  ],
};

const requestIdOf = member<string | undefined>('requestId');

/** The user's call routing, as servers from API 8.1 on push it. */
export const routingManagementJson: JsonFamily = {
  // When the reader yields nothing for the state, subscribers get an empty object instead of
  // undefined.
  OnRoutingStateChanged: (event) => [
    ['onRoutingStateChanged', requestIdOf(event), jsonRouting.state(member('routingState')(event)) ?? {}],
  ],
  OnRoutingProfilesChanged: (event) => [['onRoutingProfilesChanged', each('profiles', jsonRouting.profile)(event)]],
  // The values are passed by position, so their order must stay that of the XML handler above.
  OnRoutingManagementFailed(event) {
    const requestId = requestIdOf(event);
    logger.debug(logger.Category.jebEvents, `Reception of event OnRoutingManagementFailed requestId ${requestId}`);
    return [
      [
        'onRoutingManagementFailed',
        requestId,
        member<string>('resultCode')(event),
        member<string>('cause')(event),
        member<string>('destinationType')(event),
        member<string>('comment')(event),
      ],
    ];
  },
};
