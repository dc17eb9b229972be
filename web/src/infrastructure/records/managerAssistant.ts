import { flag, list, record, text } from '../formats/xmlReader';

/** The records of a manager's filtered calls, as the web service answers them and as the server pushes them. */
export type FilteredParticipant = ReturnType<typeof readFilteredParticipant>;
export type NotificationContext = ReturnType<typeof readNotificationContext>;

export const readFilteredParticipant = record({
  participantId: text('participantId'),
  anonymous: flag('anonymous'),
  login: text('login'),
  phoneNumber: text('phoneNumber'),
  firstName: text('firstName'),
  name: text('name'),
  displayName: text('displayName'),
  photoUrl: text('photoUrl'),
  email: text('email'),
  hidden: flag('hidden'),
});

/** A call that an assistant sees in the place of his manager. */
export const readNotificationContext = record({
  manager: text('manager'),
  assistant: text('assistant'),
  callRef: text('callRef'),
  previousCallRef: text('previousCallRef'),
  canBeIntruded: flag('canBeIntruded'),
  canBePickedUp: flag('canBePickedUp'),
  callState: text('callState'),
  participant: list('participant', readFilteredParticipant),
  initialCalled: text('initialCalled'),
  tag: list('tag', record({ name: text('name'), value: text('value') })),
});
