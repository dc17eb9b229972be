/*
 * Assembles the facade from `Frame` and the rows of the sibling modules, turning the rows into
 * functions on each new instance.
 */
import { guard } from '../operation';
import { callControl } from './callControl';
import { contacts } from './contacts';
import { directorySearch } from './directorySearch';
import { type FacadeOptions, Frame } from './frame';
import { groups } from './groups';
import { history } from './history';
import { localParticipant } from './localParticipant';
import { numbering } from './numbering';
import { routing } from './routing';
import { session } from './session';
import { voicemail } from './voicemail';

/** Every operation that is described by a row (`members.ts`), by name. */
const MEMBERS = {
  ...session,
  ...localParticipant,
  ...contacts,
  ...directorySearch,
  ...numbering,
  ...callControl,
  ...routing,
  ...groups,
  ...history,
  ...voicemail,
};

/**
 * A row is a function of facade and name that returns the operation, so its return type is the
 * member's signature.
 */
type Members = { [K in keyof typeof MEMBERS]: ReturnType<(typeof MEMBERS)[K]> };

class Facade extends Frame {
  constructor(options?: FacadeOptions) {
    super(options);
    // The members become the instance's own properties, so a row would hide a `Frame` method of
    // the same name.
    for (const [name, member] of Object.entries(MEMBERS)) {
      const text = `!!! CATCH ERROR in CZUKProtocol::${name}() : `;
      const operation = member(this, name) as (...args: unknown[]) => unknown;
      Object.assign(this, { [name]: guard(this, name, operation, { text }) });
    }
  }
}

/** The one door to the server's web services. */
export const CZUKProtocol = Facade as new (...options: ConstructorParameters<typeof Facade>) => Frame & Members;
/**
 * Shares its name with the constructor, so that `CZUKProtocol` can also be written as a type.
 */
export type CZUKProtocol = InstanceType<typeof CZUKProtocol>;
