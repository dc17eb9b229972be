import { expect, test } from 'vitest';
import { pyxCompany, startRouting } from '../../../../dev/routing';
import { Refusal } from '../../../../dev/server/webServices';

const FRONT_END = { zukAccess: 'ui_qt', managersToStart: ['nativeInterface', 'localSipManager'] };
const DEVICE = '5099';

/** A PYX user at his computer, whose host remembers how often the softphone was stopped. */
async function start(company = pyxCompany()) {
  const phone = await startRouting({
    company,
    frontEnd: { ...FRONT_END, managersToStart: [...FRONT_END.managersToStart] },
  });
  const { root, routing, routeTo, host } = phone;
  let stops = 0;
  host.register('nativeApplication', { stopLocalStackSip: () => void stops++ });
  return {
    ...phone,
    stops: () => {
      const count = stops;
      stops = 0;
      return count;
    },
    goTo: (type: string, requestId: string, dualRing?: boolean) => () =>
      routing.setRoutes(routeTo(type), undefined, undefined, requestId, undefined, dualRing),
    register: () => void root.nativeInterface.dispatch('onNativeInterface_SIPRegisterChange', ['connect', 'success']),
  };
}

const FAILED = 'ERROR_GOING_TO_NOMADIC_MODE';

test('calls come to the computer once its softphone has registered, and go back', async () => {
  const { told, goTo, register, stops, root, company, routing } = await start();
  expect(await told(goTo('PC', 'r1'))).toEqual([]);
  expect(root.localSipManager).toMatchObject({ localDeviceNumber: DEVICE });
  // A state that comes meanwhile stops nothing.
  await told(() => company.routing.act('al', 'setRoutes'));
  expect(await told(goTo('PC', 'r2'))).toEqual(['ErrorOccurred r2 GOING_TO_NOMADIC_MODE_IN_PROGRESS']);
  expect(await told(register)).toEqual(['onMakeDialableSuccess', 'SetRoutesSuccess r1', 'StateChanged r1 PC']);
  expect([company.requests.at(-1)?.query, stops(), root.isApplicationWithStackSip()]).toEqual([
    'sipNomadic=true',
    0,
    true,
  ]);
  expect(await told(() => {}, 60)).toEqual([]);

  expect(await told(() => routing.pleaseStopNomadic_sipMode())).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesSuccess QOR_MDW_RoutingManager_SetBusinessRoute#',
    'StateChanged QOR_MDW_RoutingManager_SetBusinessRoute# OFFICE',
  ]);
  expect(stops()).toBe(1);
  expect(await told(() => routing.pleaseStopNomadic_sipMode())).toEqual([]);
});

test('an activation that fails stops the softphone, and a newer one takes the older one over', async () => {
  const { told, goTo, register, stops } = await start();
  expect(await told(goTo('PC', 'r1'), 14)).toEqual([]);
  expect(await told(() => {}, 2)).toEqual([`ErrorOccurred r1 ${FAILED}`]);
  expect(stops()).toBe(1);

  await told(goTo('PC', 'r2'), 10);
  expect(await told(goTo('PC', 'r3', true), 10)).toEqual([`ErrorOccurred r2 ${FAILED}`]);
  expect(stops()).toBe(0);
  expect(await told(register)).toEqual(['onMakeDialableSuccess', 'SetRoutesSuccess r3', 'StateChanged r3 PC,MOBILE']);
  await told(goTo('OFFICE', 'r4', false));

  // The user thinks better of it.
  await told(goTo('PC', 'r5'));
  expect((await told(goTo('HOME', 'r6')))[0]).toEqual(`ErrorOccurred r5 ${FAILED}`);
  stops();
  expect([await told(register, 60), stops()]).toEqual([[], 0]);
});

test('routes that the server refuses may be in force all the same', async () => {
  const { told, goTo, register, stops, company } = await start();
  let changes = false;
  company.web.rest('POST', '/1.0/routing', () => {
    const { presentation } = company.routing.of('al');
    for (const destination of presentation.destination) if (changes) destination.selected = destination.type === 'PC';
    return new Refusal('ERROR_SERVICE');
  });
  await told(goTo('PC', 'r1'));
  expect(await told(register)).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesError r1 ERROR_SERVICE',
    'ErrorOccurred r1 ROUTING_SERVICE',
    'StateChanged r1 OFFICE',
  ]);
  expect(stops()).toBeGreaterThan(0);
  expect(await told(() => {}, 15)).toEqual([`ErrorOccurred r1 ${FAILED}`, 'StateChanged r1 OFFICE']);
  stops();
  changes = true;
  await told(goTo('PC', 'r2'));
  expect(await told(register, 60)).toEqual(['onMakeDialableSuccess', 'StateChanged r2 PC']);
  expect(stops()).toBe(0);
});

test("calls that ring at a computer's former softphone go back to the desk at the sign-in", async () => {
  const company = pyxCompany();
  for (const destination of company.routing.of('al').presentation.destination) {
    destination.selected = ['PC', 'MOBILE'].includes(destination.type);
  }
  const { first } = await start(company);
  expect(first.slice(-3)).toEqual([
    'onMakeDialableSuccess',
    'SetRoutesSuccess QOR_MDW_setRoutes_Going_Back_Business#',
    'StateChanged QOR_MDW_setRoutes_Going_Back_Business# OFFICE,MOBILE',
  ]);
});
