/*
 * Offers the routing operations as a table in which every entry pairs a REST road with the SOAP
 * road of the same name. The wrapper around the pair names the version that decides between them,
 * of the API or, for the last two, of the product. The outer wrapper takes the pair as one road,
 * along with the form that a refusal has.
 */
import type { ZUKRestRouting } from '../ZUK/ZUKRestRouting';
import { asFirst, asSecond, client, gated, type Road, sinceApi8_1, sinceProduct11 } from './members';

const rest = client((core) => core.getRoutingRest());
const soap = client((core) => core.getRoutingManagement());

/** The callers give a request id, which the service doesn't need. */
type ProfilesQuestion = [...Parameters<ZUKRestRouting['getProfiles']>, requestId?: string];

/**
 * For callbacks that take the result first and the error second. `setProfile` and `createProfile`
 * use it too although they change something, so choose by the callback's arguments, not by the
 * kind of operation.
 */
const reading = { refused: asSecond };
/**
 * For callbacks whose first argument is the error.
 */
const changing = { refused: asFirst };

/** Where the user's calls go. */
export const routing = {
  getRoutingState: gated(sinceApi8_1(rest.getRoutingState, soap.getRoutingState), reading),
  // Only newer servers' service uses the last argument of these two.
  setRoutes: gated(sinceApi8_1(rest.setRoutes, soap.setRoutes), changing),
  applyProfileRoutes: gated(sinceApi8_1(rest.applyProfileRoutes, soap.applyProfileRoutes), changing),
  setOverflowRoutes: gated(sinceApi8_1(rest.setOverflowRoutes, soap.setOverflowRoutes), changing),
  cancelOverflowRoutes: gated(sinceApi8_1(rest.cancelOverflowRoutes, soap.cancelOverflowRoutes), changing),
  getCapabilities: gated(sinceApi8_1(rest.getCapabilities, soap.getCapabilities)),

  getProfiles: gated(sinceApi8_1(rest.getProfiles as Road<ProfilesQuestion>, soap.getProfiles), reading),
  getProfile: gated(sinceApi8_1(rest.getProfile, soap.getProfile), reading),
  setProfile: gated(sinceApi8_1(rest.setProfile, soap.setProfile), reading),
  createProfile: gated(sinceApi8_1(rest.createProfile, soap.createProfile), reading),
  deleteProfiles: gated(sinceApi8_1(rest.deleteProfiles, soap.deleteProfiles), changing),
  deleteAllProfiles: gated(sinceApi8_1(rest.deleteAllProfiles, soap.deleteAllProfiles), changing),

  getPersonalComputerMode: gated(sinceProduct11(rest.getPersonalComputerMode, soap.getPersonalComputerMode), {
    callee: 'personalComputerMode',
  }),
  getSipNomadicNumber: gated(sinceProduct11(rest.getSipNomadicNumber, soap.getSipNomadicNumber), {
    callee: 'sipNomadicNumber ',
  }),
};
