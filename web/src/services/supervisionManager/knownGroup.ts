import { keyedRecord } from '../../infrastructure/data';
import type { Group } from '../../infrastructure/records/groups';
import { Undertaking } from '../../infrastructure/undertaking';

/** What is kept of a group. What has been begun for its members goes no further once they are taken anew. */
export class KnownGroup extends Undertaking {
  readonly identifier: string;
  name: string | undefined;
  /** The presences of its members are followed, because the user is logged in. */
  supervised = false;
  /** Set while it is being read because it has changed. `hasMore` says that later changes have been left to the answer. */
  reading: { hasMore: boolean } | undefined;
  /** What each member counts as, "SUPERVISOR" or "SUPERVISED", by user id. */
  readonly members = keyedRecord<{ userid: string; right: string }>();
  groupMode: string | undefined;
  /** What the user counts as and is logged in as; nothing where he is no member. */
  myRights: string | undefined;
  myRole: string | undefined;

  constructor({ identifier, name }: Group) {
    super();
    this.identifier = identifier;
    this.name = name;
  }

  /** Leaves a change to the answer that is awaited. Returns false where none is. */
  leaveToReading(): boolean {
    if (this.reading) this.reading.hasMore = true;
    return !!this.reading;
  }
}
