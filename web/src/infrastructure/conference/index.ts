export type { ConferenceState } from './activity';
export { type AccessCode, CConference, type GuestSettings, type VideoLink } from './conference';
export { CConferenceList, type ConferenceAnswer, type ConferenceErrors } from './list';
export { CRecurrence, type DayFlags, type Occurrence, type RecurrenceParameters, WEEKDAYS } from './recurrence';
export { CBixTime, CConferenceTime } from './time';
