/*
 * Binds look-ups of people, callback requests, presence, assistants and contact lists to the
 * core's clients, behind the session gate. The profile look-ups hand a refusal to their callback
 * as its second argument; the other rows only log it.
 */
import type { Answered } from '../outcome';
import type { ContactProfile } from '../ZUK/ZUKContactProfile';
import { asSecond, client, gated, preceded, sinceApi8_1 } from './members';

const profiles = client((core) => core.getContactProfile());
/**
 * These rows have no road for servers before 8.1. There the operation ends silently, and its
 * callback doesn't run.
 */
const callbacks = client((core) => core.getCallBackRequest());
const presence = client((core) => core.getPresence());
const assistance = client((core) => core.getManagetAssistant());
const lists = client((core) => core.getContactList());

/**
 * Makes a look-up with a fixed kind of id. The kind goes between the caller's id and callback,
 * which is why the road is written out: `getContactProfile('a', cb)` becomes
 * `getContactProfile('a', 'EMAIL', cb)` on the client.
 */
function profileBy(type: 'EMAIL' | 'LOGIN_NAME' | 'PHONE_NUMBER') {
  // `gated` finds the callback as the first function among the arguments, so a look-up without one
  // is refused with just a log line.
  return gated(
    (core, id: string, callback?: Answered<ContactProfile>) =>
      core.getContactProfile().getContactProfile(id, type, callback),
    { refused: asSecond },
  );
}

/** Other people: who they are, whether they can be reached, and how they are grouped. */
export const contacts = {
  getContactProfile: profileBy('EMAIL'),
  getContactProfileUsingLOGIN_NAME: profileBy('LOGIN_NAME'),
  getContactProfileUsingPHONE_NUMBER: profileBy('PHONE_NUMBER'),
  /** Without an id this does nothing, and the callback never runs. */
  asyncRetrieveContactProfile: preceded(gated(profiles.getContactProfile, { refused: asSecond }), (id) => !!id),

  requestCallbackInFreeState: gated(sinceApi8_1(callbacks.requestForCallBack)),
  getCallbackRequests: gated(sinceApi8_1(callbacks.getCallBackRequests)),
  deleteAllCallBackRequests: gated(sinceApi8_1(callbacks.deleteAllCallBackRequests)),
  deleteCallBackRequest: gated(sinceApi8_1(callbacks.deleteCallBackRequest)),

  getRichPresenceForParticipant: gated(presence.getRichPresenceForParticipant),
  getTelephonicAvailabilityForParticipant: gated(presence.getTelephonicAvailabilityForParticipant),
  getRichPresenceForParticipants: gated(presence.getRichPresenceForParticipants),
  getTelephonicAvailabilityForParticipants: gated(presence.getTelephonicAvailabilityForParticipants),

  getAssistants: gated(assistance.getAssistants),
  getManagers: gated(assistance.getManagers),
  getFilteringLevel: gated(assistance.getFilteringLevel),
  setFilteringLevel: gated(assistance.setFilteringLevel),
  getNotificationContexts: gated(assistance.getNotificationContexts),

  setContactList: gated(lists.setContactList),
  getContactLists: gated(lists.getContactLists),
  getContactList: gated(lists.getContactList),
  removeContactList: gated(lists.removeContactList),
};
