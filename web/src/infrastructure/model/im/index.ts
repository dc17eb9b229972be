export { CIM, type MessageDetails } from './message';
export { CIMSession, type IMSurroundings } from './session';
