/*
 * Checks how profiles and routing states are read from answers, pushed XML events and JSON. The
 * XML readers run on the same two parsed documents, so a difference between them comes from the
 * reader and not from the input. XML fills missing texts, flags and lists with empty values,
 * whereas JSON leaves most of them out.
 */
import { expect, test } from 'vitest';
import { parseXml } from '../../platform/node';
import { jsonRouting, pushedRouting, soapRouting } from './routing';

/**
 * The names are escaped twice: parsing undoes one level, and the second is left for the reader of
 * answers.
 */
const PROFILE = parseXml(`<profile><id>1</id><name>A &amp;amp; B</name><forwardRoute><destination><type>USER</type>
  <acceptable>TRUE</acceptable><information><name>&amp;lt;Ek&amp;gt;</name></information></destination></forwardRoute></profile>`);
const STATE = parseXml(`<state>
  <overflowRoute><overflowType>BUSY</overflowType><destination><number>1</number></destination></overflowRoute>
  <overflowRoute><overflowType>NO_ANSWER</overflowType><destination><number>2</number></destination></overflowRoute>
  <advancedRoute><description>Night</description></advancedRoute><advancedRoute><description>Day</description></advancedRoute>
</state>`);

test('a profile has its own name, decoded once more in answers only', () => {
  const names = [soapRouting, pushedRouting].map(({ profile }) => {
    const { name, forwardRoute } = profile(PROFILE.document);
    return [name, forwardRoute?.[0]?.destination[0]?.information?.name];
  });
  expect(names).toEqual([
    ['A & B', '<Ek>'],
    ['A &amp; B', '&lt;Ek&gt;'],
  ]);
  // The flag is written in capitals in the document, and that doesn't count as true.
  expect(soapRouting.profile(PROFILE.document).forwardRoute?.[0]?.destination[0]?.acceptable).toBe(false);
});

test('each overflow route keeps to its own type and destinations, and XML gives empty lists', () => {
  const destination = (number: string) => [{ type: '', deviceId: '', number, acceptable: false, selected: false }];
  // Each route is read within its own element, so number 1 stays with "BUSY" and number 2 with
  // "NO_ANSWER". The applied profile is optional and is missing even here.
  expect(pushedRouting.state(STATE.document)).toStrictEqual({
    activableProfile: [],
    currentDeviceId: '',
    presentationRoute: [],
    forwardRoute: [],
    overflowRoute: [
      { overflowType: 'BUSY', destination: destination('1') },
      { overflowType: 'NO_ANSWER', destination: destination('2') },
    ],
    advancedRoute: ['Night', 'Day'],
  });
});

test('JSON leaves out what the server does, but keeps false', () => {
  // Both lists in the result are absent from the input: they are required members and stay as
  // empty lists, while the empty optional ones vanish.
  expect(jsonRouting.state({ forwardRoutes: [], overflowRoutes: [], currentDeviceId: '' })).toStrictEqual({
    activableProfile: [],
    presentationRoute: [],
  });
  // Null entries are skipped, and an empty number or email is dropped while a false flag stays. A
  // route without destinations still gets an empty list.
  const state = jsonRouting.state({
    appliedProfile: { id: '1', name: 'A', defaultProfile: false },
    activableProfiles: [null, { id: '2' }],
    presentationRoutes: [
      { destinations: [null, { type: 'PC', number: '', selected: false, information: { email: '' } }] },
    ],
    forwardRoutes: [{}],
    advancedRoutes: [{ description: 'Night' }],
  });
  expect(state).toStrictEqual({
    appliedProfile: { id: '1', name: 'A', defaultp: false },
    activableProfile: [{ id: '2' }],
    presentationRoute: [{ destination: [{ type: 'PC', selected: false, information: {} }] }],
    forwardRoute: [{ destination: [] }],
    advancedRoute: ['Night'],
  });
  expect([jsonRouting.state(null), jsonRouting.profile(undefined)]).toEqual([undefined, undefined]);
});
