/*
 * Drives the routing manager from the host's side against a simulated server, `company`, and
 * checks what the host hears. `told` runs a step and resolves to the events that follow as short
 * lines, so the order of events is tested along with their content. Changes made through `routing`
 * are the user's own, while those made through `company.routing.act` reach the manager as news
 * from the server. Where timing matters, `Numbering` holds back number conversions, so that a test
 * decides which of several waiting operations goes on first. The last test needs no server and
 * calls `explainRefusal` directly.
 */
import { expect, test } from 'vitest';
import { seconds } from '../../../../dev/testing/middleware';
import { place, startRouting } from '../../../../dev/testing/routing';
import type { Route } from '../../infrastructure/records/routing';
import { CZUKError } from '../errorsHandler';
import type { NumberAnswer } from '../hostServices';
import { explainRefusal } from './failures';

/**
 * Called without arguments, it gives a route with no destinations, which the server refuses as an
 * overflow route in step `r10` below.
 */
const to = (...destination: Route['destination']): Route => ({ destination });
/**
 * Shared by the tests, so a test that needs the desk unselected spreads it into a new object and
 * doesn't change this one.
 */
const OFFICE = place('OFFICE', '5000', true);

test('the user hears of his routing after each connection, and of every change, wherever he makes it', async () => {
  const { routing, told, company, first, events } = await startRouting();
  const id = 'QOR_MDW_RoutingManager_onFirstConnection_#';
  expect(first).toEqual([`ProfilesChanged ${id}_Profiles Office & <more>`, `StateChanged ${id}_State OFFICE`]);
  // Beside this selected forward, the presentation route of `r1` has nothing selected.
  // `updatePresentationRouteIfSelectedForwardRoute` therefore leaves it out, and the desk goes on
  // ringing: the state reads OFFICE,VOICEMAIL, not VOICEMAIL alone.
  const forward = to(place('VOICEMAIL', '', true));
  expect(await told(() => routing.setRoutes(to({ ...OFFICE, selected: false }), forward, 'desk1', 'r1'))).toEqual([
    'onMakeDialableSuccess',
    'StateChanged r1 OFFICE,VOICEMAIL',
    'SetRoutesSuccess r1',
  ]);
  // The device id must reach the request body just as the host gave it. `#complete` puts the main
  // device in its place only for a PYX user.
  await told(() => routing.setRoutes(undefined, forward, '', 'r3'));
  expect(JSON.parse(company.requests.at(-1)?.body ?? '')).toMatchObject({ currentDeviceId: '' });
  // This voicemail isn't selected. The change is pushed all the same, but the line of a state
  // names only selected places, so OFFICE stands alone.
  const elsewhere = { forwardRoute: [to(place('VOICEMAIL'))] };
  expect(await told(() => company.routing.act('al', 'setRoutes', elsewhere))).toEqual([
    'StateChanged eventHandler_jebEvents_onRoutingStateChanged_# OFFICE',
  ]);
  // The raw events are read here instead of the lines from `told`, because a line shows the
  // request id and the places but not `currentDeviceId`.
  routing.getRoutingState('r2');
  await seconds(1);
  expect(events()).toMatchObject([
    [expect.any(String), { routingState: { currentDeviceId: 'desk1' }, requestId: 'r2' }],
  ]);
  // The connection is cut and the server forgets its sessions. The step that follows does nothing
  // itself: within the long wait the manager must connect again on its own and tell profiles and
  // state anew, under ids that name the reconnection.
  company.session.pipe?.cut();
  company.web.loseSessions();
  const again = 'QOR_MDW_RoutingManager_onReConnection_#';
  expect(await told(() => {}, 300)).toEqual([
    `ProfilesChanged ${again}_Profiles Office & <more>`,
    `StateChanged ${again}_State OFFICE`,
  ]);
});

test('an answer that a change has overtaken tells nobody of the former routing', async () => {
  const { routing, told, company } = await startRouting();
  const delayNoMore = company.delayAnswers(0.5);
  // The wait of 0.1 is shorter than the delay of 0.5, so the silence shows that the answer to `r1`
  // is still on its way when the forward changes. Afterwards `r1` must be told with VOICEMAIL; a
  // line with OFFICE alone would be the former routing.
  expect(await told(() => routing.getRoutingState('r1'), 0.1)).toEqual([]);
  delayNoMore();
  const forwardRoute = [to(place('VOICEMAIL', '', true))];
  expect(await told(() => company.routing.act('al', 'setRoutes', { forwardRoute }))).toEqual([
    'StateChanged eventHandler_jebEvents_onRoutingStateChanged_# OFFICE,VOICEMAIL',
    'StateChanged r1 OFFICE,VOICEMAIL',
  ]);
});

test('a profile is made, changed, applied and deleted, and each refusal tells its reason', async () => {
  const { routing, told, company } = await startRouting();
  const reason = { resultCode: 'ERROR_SERVICE', cause: 'UNAUTHORIZED_PHONE_NUMBER' };
  // No operation in this test uses the id `r15`. A failure that the server pushes must reach the
  // host even so, with the label taken from its cause.
  const failure = { eventName: 'OnRoutingManagementFailed', requestId: 'r15', ...reason };
  // The list when only the first profile is left. A step that adds or renames a profile hears the
  // same text with `,Night` or `,Day` behind it. Deleting all profiles ends here too, as the first
  // one can't be removed.
  const PUSHED = 'ProfilesChanged eventHandler_jebEvents_onRoutingProfilesChanged_# Office & <more>';
  const night = to(place('OTHER', '+4930', true));
  // The steps share one session and build on each other: the first makes profile 2, which the next
  // ones apply, rename and delete. Applying it makes OTHER ring, and cancelling the overflow much
  // later still reports OTHER, since the refused `r9` changed nothing. Step `r13` gives a profile
  // an unselected desk beside a forward; `setRoutes` would drop such a presentation route, but
  // here the server refuses it.
  const steps: [step: () => void, ...heard: string[]][] = [
    [
      () => routing.createRoutingProfile('Night', night, undefined, 'desk1', 'r1'),
      ...['onMakeDialableSuccess', `${PUSHED},Night`, 'CreateRoutingProfile r1 Night'],
    ],
    [() => routing.applyProfileRoutes('2', 'r2'), 'ApplyProfileRoutesSuccess r2', 'StateChanged r2 OTHER'],
    [
      () => routing.setRoutingProfile('2', 'Day', to(OFFICE), undefined, undefined, 'r3'),
      ...['onMakeDialableSuccess', `${PUSHED},Day`, 'SetRoutingProfile r3 Day'],
    ],
    [() => routing.deleteRoutingProfiles('2', 'r4'), PUSHED, 'DeleteRoutingProfiles r4'],
    [() => routing.deleteAllRoutingProfiles('r5'), PUSHED, 'DeleteAllRoutingProfiles r5'],
    [
      () => routing.deleteRoutingProfiles(['1'], 'r6'),
      ...['DeleteRoutingProfilesError ERROR_INVALID_OPERATION', 'ErrorOccurred r6 ROUTING_PROFILE_NOT_REMOVABLE'],
    ],
    [
      () => routing.getRoutingProfile('9', 'r7'),
      ...['GetRoutingProfileError ERROR_UNKNOWN_PROFILE', 'ErrorOccurred r7 ROUTING_UNKNOWN_PROFILE'],
    ],
    [
      () => routing.createRoutingProfile('Office & <more>', undefined, undefined, undefined, 'r8'),
      'onMakeDialableSuccess',
      ...['CreateRoutingProfileError ERROR_INVALID_OPERATION', 'ErrorOccurred r8 ROUTING_DUPLICATE_PROFILE_NAME'],
    ],
    [
      () => routing.setRoutes(to(OFFICE), undefined, 'mine?', 'r9'),
      'onMakeDialableSuccess',
      ...['SetRoutesError r9 ERROR_INVALID_OPERATION', 'ErrorOccurred r9 ROUTING_INVALID_CURRENT_DEVICE'],
    ],
    [
      () => routing.setOverflowRoutes(to(), 'r10'),
      'onMakeDialableSuccess',
      ...['SetOverflowRoutesError r10 ERROR_INVALID_OPERATION', 'ErrorOccurred r10 ROUTING_INVALID_OVERFLOW_ROUTE'],
    ],
    [
      () => routing.cancelOverflowRoutes(),
      'CancelOverflowRoutesSuccess QOR_MDW_cancelOverflowRoutes_#',
      'StateChanged QOR_MDW_cancelOverflowRoutes_# OTHER',
    ],
    [
      () => routing.setRoutingProfile('1', undefined, to(place('OFFICE')), to(place('VOICEMAIL')), undefined, 'r13'),
      'onMakeDialableSuccess',
      ...['SetRoutingProfileError ERROR_INVALID_OPERATION', 'ErrorOccurred r13 ROUTING_INVALID_PRESENTATION_ROUTE'],
    ],
    [() => routing.getCapabilities('r14'), 'GetCapabilities r14'],
    // The server thinks better of what it has accepted.
    [
      () => company.session.pushTo('al', 'JebEvent', '', JSON.stringify(failure)),
      'RoutingManagementFailed r15 ERROR_SERVICE',
      'ErrorOccurred r15 ROUTING_UNAUTHORIZED_PHONE_NUMBER',
    ],
    // Nothing that the server could be asked
    [() => routing.setOverflowRoutes(undefined, 'r11'), 'ErrorOccurred r11 GLOBAL_PARAMETER_ERROR'],
    [() => routing.deleteRoutingProfiles([], 'r12'), 'ErrorOccurred r12 GLOBAL_PARAMETER_ERROR'],
  ];
  // A soft expectation lets the loop go on after a mismatch. As later steps rely on earlier ones,
  // the first mismatch is the one to look at.
  for (const [step, ...heard] of steps) expect.soft(await told(step)).toEqual(heard);
});

test('in a break what is read again anyway costs no error, and no change goes out', async () => {
  const { routing, told, company } = await startRouting();
  company.reachable = false;
  expect(await told(() => routing.getRoutingState('r1'), 30)).toEqual(['GetRoutingStateError UNSENT']);
  // `setRoutes` checks the connection before anything else. That `onMakeDialableSuccess` isn't
  // heard shows that the refusal ends the operation before numbers are converted.
  expect(await told(() => routing.setRoutes(to(OFFICE), undefined, 'desk1', 'r2'))).toEqual([
    'ErrorOccurred r2 GLOBAL_ERROR_KORVANE_NOT_REACHABLE_FOR_THE_MOMENT',
  ]);
  // Nothing reads a single profile again for the host, so this question, unlike that for the
  // state, also ends in `ErrorOccurred`.
  const refused = ['GetRoutingProfileError UNSENT', 'ErrorOccurred r3 GLOBAL_ZUK_ERROR'];
  expect(await told(() => routing.getRoutingProfile('1', 'r3'))).toEqual(refused);
});

test('an empty answer is a failure of the question', async () => {
  const { routing, told, company } = await startRouting();
  // Both paths now answer without content. The connection holds, so here even the question for the
  // state costs an `ErrorOccurred`, which it doesn't in a break.
  for (const path of ['state', 'profiles/*']) company.web.rest('GET', `/1.0/routing/${path}`);
  expect(await told(() => routing.getRoutingState('r1'))).toEqual([
    'GetRoutingStateError INTERNAL_MIDDLEWARE_ERROR',
    'ErrorOccurred r1 GLOBAL_ZUK_ERROR',
  ]);
  expect(await told(() => routing.getRoutingProfile('1', 'r2'))).toEqual([
    'GetRoutingProfileError INTERNAL_MIDDLEWARE_ERROR',
    'ErrorOccurred r2 GLOBAL_ZUK_ERROR',
  ]);
});

/** Converts numbers when the test says so. */
class Numbering {
  /**
   * Keyed by number alone, for both directions of conversion. Asking for a number again replaces
   * the callback that waits for it, so operations that wait at the same time need different
   * numbers.
   */
  readonly #asked = new Map<string, NumberAnswer>();

  /**
   * Only stores the callback. The operation that asked stays held up until the test calls
   * `answer`.
   */
  makeDialable = (number: string, answer: NumberAnswer) => void this.#asked.set(number, answer);
  makeCanonical = (number: string, _prefix: boolean, answer: NumberAnswer) => void this.#asked.set(number, answer);

  /**
   * Without `converted` the conversion fails. A number that nobody has asked for is passed over
   * silently, so a mistyped one shows up only as missing events.
   */
  answer(number: string, converted = ''): void {
    this.#asked.get(number)?.(converted ? 'success' : 'error', converted);
  }
}

test('states go out in the order in which the server gave them, with the numbers that can be converted', async () => {
  const { root, told, company, events } = await startRouting();
  const numbering = new Numbering();
  // Put in place after `startRouting` has finished, so the conversions of the first connection
  // aren't held back.
  Object.assign(root.nativeInterface, { numberingInterface: numbering });
  const push = (number: string, requestId: string) => {
    const presentationRoute = [to(place('OTHER', number, true), place('OTHER', '9'))];
    company.routing.act('al', 'setRoutes', { presentationRoute, requestId });
  };
  push('1', 'r1');
  await seconds(1);
  push('2', 'r2');
  await seconds(1);
  // The second state is ready first but must wait, because the first one still lacks its answer.
  // Sending it now would leave the host with the older state as the last one heard.
  expect(await told(() => numbering.answer('2', '+2'))).toEqual([]);
  // A failed conversion must not block the queue: the first state goes out with its number 1 as it
  // was, then the second with +2 and the dialable 2. The events are read without a further wait,
  // so both must go out during this call.
  numbering.answer('1');
  // The inner `told` is the payload of an event and hides the function of that name.
  const numbers = events().map(([, told]) =>
    (told as { routingState: { presentationRoute: Route[] } }).routingState.presentationRoute[0]?.destination.map(
      ({ number, dialableNumber }) => [number, dialableNumber],
    ),
  );
  // Of two places of one kind only the first one's number is converted for the host.
  const desk = ['5000', undefined];
  expect(numbers).toEqual([
    [desk, ['1', undefined], ['9', undefined]],
    [desk, ['+2', '2'], ['2', undefined]],
  ]);
});

test('operations whose numbers are converted at the same time each have their own outcome', async () => {
  const { root, routing, told } = await startRouting();
  const numbering = new Numbering();
  Object.assign(root.nativeInterface, { numberingInterface: numbering });
  routing.setRoutes(to(place('OTHER', '1', true)), undefined, 'desk1', 'r1');
  routing.setOverflowRoutes(to(place('OTHER', '2')), 'r2');
  // "home" is refused without asking `numbering`, so `r3` fails while `r1` and `r2` still wait.
  // Each error must carry its own request id.
  expect(await told(() => routing.setRoutes(to(place('OTHER', 'home', true)), undefined, 'desk1', 'r3'))).toEqual([
    'onMakeDialableError OTHER MDW_API_BAD_PARAMETER_NUMBER',
    'SetRoutesError r3 MDW_API_BAD_PARAMETER_NUMBER',
    'ErrorOccurred r3 GLOBAL_PARAMETER_ERROR',
  ]);
  expect(await told(() => numbering.answer('2'))).toEqual([
    ...['onMakeDialableError OTHER', 'SetOverflowRoutesError r2', 'ErrorOccurred r2 GLOBAL_ZUK_ERROR'],
  ]);
  // `r1` still succeeds, although the later `r3` was for the same presentation route: `r3` failed
  // before it went out.
  expect(await told(() => numbering.answer('1', '001'))).toEqual(['onMakeDialableSuccess', 'SetRoutesSuccess r1']);
});

test('a change whose number takes long to convert leaves alone what he has changed since', async () => {
  const { root, routing, told, company } = await startRouting();
  const numbering = new Numbering();
  Object.assign(root.nativeInterface, { numberingInterface: numbering });
  const forward = (type: string) => to(place(type, '', true));
  // The conversion succeeds before the change is cancelled, because `#send` calls `goOut` only
  // once the numbers are dialable. When `goOut` leaves nothing to send, the change ends as
  // `OVERTAKEN`.
  const overtaken = (event: string, requestId: string) => [
    'onMakeDialableSuccess',
    `${event}Error ${requestId} CANCELED`,
    `ErrorOccurred ${requestId} GLOBAL_ZUK_ERROR`,
  ];
  // Reads what the server holds, not what the host was told: the selected places of the
  // presentation route, then those of the forward.
  const now = () => {
    const { presentation, forward: next } = company.routing.of('al');
    return [...presentation.destination, ...next.destination].flatMap(({ type, selected }) => (selected ? type : []));
  };

  // He thinks better of it.
  routing.setRoutes(to(place('OTHER', '1', true)), undefined, 'desk1', 'r1');
  // `r2` gets through although no answer for 5000 is given, so the desk's number doesn't wait for
  // `numbering`.
  expect((await told(() => routing.setRoutes(to(OFFICE), undefined, 'desk1', 'r2'))).at(-1)).toBe(
    'SetRoutesSuccess r2',
  );
  expect(await told(() => numbering.answer('1', '001'))).toEqual(overtaken('SetRoutes', 'r1'));
  expect(now()).toEqual(['OFFICE']);

  // The newer change sets only the forward. The rest of the older one is still made.
  routing.setRoutes(to(place('OTHER', '2', true)), forward('USER'), undefined, 'r3');
  await told(() => routing.setRoutes(undefined, forward('VOICEMAIL'), undefined, 'r4'));
  // `r3` asked for OTHER and USER. `r4` has since taken the forward, so `goOut` leaves `r3` only
  // its presentation route, and the server ends with OTHER and VOICEMAIL.
  expect(await told(() => numbering.answer('2', '002'))).toContain('SetRoutesSuccess r3');
  expect(now()).toEqual(['OTHER', 'VOICEMAIL']);

  // A change that fails before it goes out doesn't take the place of an older one.
  routing.setRoutes(to(place('OTHER', '3', true)), undefined, undefined, 'r5');
  // `r6` ends in `notDialable`, which never calls `goOut`, so `r5` finds nothing newer in its way.
  await told(() => routing.setRoutes(to(place('OTHER', 'home', true)), undefined, undefined, 'r6'));
  expect(await told(() => numbering.answer('3', '003'))).toContain('SetRoutesSuccess r5');

  routing.setOverflowRoutes(to(place('OTHER', '4')), 'r7');
  await told(() => routing.cancelOverflowRoutes('r8'));
  expect(await told(() => numbering.answer('4', '004'))).toEqual(overtaken('SetOverflowRoutes', 'r7'));
  // Cancelling counts as the newer change of the overflow. Had `r7` still been sent, its route
  // would be found here.
  expect(company.routing.of('al').overflow).toBeUndefined();

  routing.setRoutingProfile('1', 'Night', to(place('OTHER', '5', true)), undefined, undefined, 'r9');
  await told(() => routing.setRoutingProfile('1', 'Day', to(OFFICE), undefined, undefined, 'r10'));
  // Both changes are for profile 1. `overtaken` doesn't fit here, as the error line of a profile
  // carries no request id.
  expect(await told(() => numbering.answer('5', '005'))).toContain('SetRoutingProfileError CANCELED');

  routing.setRoutes(to(place('OTHER', '6', true)), undefined, undefined, 'r11');
  // Applying a profile counts as a newer change of the routes. Since `r10` profile 1 rings at the
  // desk and has no forward, so OFFICE alone must remain: neither OTHER from `r5` or `r11` nor the
  // VOICEMAIL from `r4`.
  await told(() => routing.applyProfileRoutes('1', 'r12'));
  expect(await told(() => numbering.answer('6', '006'))).toEqual(overtaken('SetRoutes', 'r11'));
  expect(now()).toEqual(['OFFICE']);
});

test('a refusal is told by its cause, or by its code', () => {
  const explain = (error: object) => {
    // Each row gets a fresh report with the result code "code". Finding that word in the outcome
    // means that `explainRefusal` left the code alone.
    const report = CZUKError.getNewInstance('code');
    explainRefusal(report, { resultCode: '', comment: '', ...error });
    return [report.resultCode, report.errorsLabels.getErrorLabelKey(), (report as { cause?: string }).cause];
  };
  // A cause that is known picks the label, even beside SUCCESS. Without a cause the code does:
  // UNKNOWN_PROFILE is put on the report with ERROR_ before it, and 404 becomes ERROR_404, which
  // has only the general label. A cause without a label of its own is kept on the report, as in
  // the last row.
  expect(
    [
      { resultCode: 'ERROR_UNKNOWN_PROFILE' },
      { resultCode: 'UNKNOWN_PROFILE' },
      { resultCode: 'SUCCESS', cause: 'UNKNOWN' },
      { resultCode: 'ERROR_SERVICE', cause: 'NULL_PARAMETER' },
      { resultCode: 404 },
      { resultCode: 'ERROR_X', cause: 'ERROR_DUPLICATE_PROFILE_NAME' },
    ].map(explain),
  ).toEqual([
    ['code', 'ROUTING_UNKNOWN_PROFILE', undefined],
    ['ERROR_UNKNOWN_PROFILE', 'ROUTING_UNKNOWN_PROFILE', undefined],
    ['code', 'ROUTING_ERROR_UNKNOWN', undefined],
    ['code', 'NULL_PARAMETER', undefined],
    ['ERROR_404', 'GLOBAL_ZUK_ERROR', undefined],
    ['code', 'GLOBAL_ZUK_ERROR', 'ERROR_DUPLICATE_PROFILE_NAME'],
  ]);
});
