import { list, record, text } from '../formats/xmlReader';

/** A call of the user's, with what each of his devices has in it. */
export interface TelephonicCall {
  callRef: string;
  legs: { deviceId: string; media: string; state: string }[];
}

export const readTelephonicState = list<TelephonicCall>(
  'call',
  record({
    callRef: text('callRef'),
    legs: list('leg', record({ deviceId: text('deviceId'), media: text('media'), state: text('state') })),
  }),
);
