export type { ConferenceState } from './activity';
export { CConference } from './conference';
export { CConferenceList, type ConferenceAnswer, type ConferenceErrors } from './list';
export { CRecurrence, type DayFlags, type Occurrence, WEEKDAYS } from './recurrence';
export { CBixTime, CConferenceTime } from './time';
