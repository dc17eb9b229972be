/*
 * Starts directory searches and manages the subscriptions that carry their results. A search
 * returns nothing itself, so listeners have to subscribe before it starts to hear all of it. The
 * ids of the latest subscriptions are kept on the facade, where `stopListenServerSearchByName`
 * finds them.
 */
import type { Topics } from '../ZUK/hub';
import type { Frame } from './frame';
import { client, connected, gated, listenTo, type Member, needingCore } from './members';

const directories = client((core) => core.getFep());

/** Follows a search's results, and remembers the latest listener: the search's end unsubscribes only that one. */
function listenLatest<K extends 'ZUKFep.result_updated' | 'ZUKFep.result_complete'>(
  topic: K,
  index: 'index_searchUpdated' | 'index_searchCompleted',
): Member<[owner: unknown, callback: (data: Topics[K]) => void], void> {
  return (facade, name) => {
    const listen = needingCore(listenTo(topic))(facade, name);
    return (owner, callback) => {
      // Overwrites the id of an earlier listener, which stays subscribed. The caller isn't given
      // the id, and before there is a core undefined is stored.
      facade[index] = listen(owner, callback);
    };
  };
}

/**
 * Ends the subscription whose id the caller passes, and needs a core but no session.
 */
const stopListenFEPResult_Updated = needingCore((core, index: number | undefined) =>
  core.getHub().stopListening('ZUKFep.result_updated', index),
);
/**
 * Takes the id from the facade when it is called, not when the member is built, and needs a
 * session.
 */
const stopListenFEPResult_Completed = (facade: Frame, name: string) =>
  connected((core) => core.getHub().stopListening('ZUKFep.result_complete', facade.index_searchCompleted))(
    facade,
    name,
  );

/** Searching the company's directories. The results go to those who listen, and not to the caller. */
export const directorySearch = {
  startServerSearchByName: gated(directories.setCurrentSearch),
  startServerSearchByMail: gated(directories.setCurrentSearchByMail),
  listenFEPResult_Updated: listenLatest('ZUKFep.result_updated', 'index_searchUpdated'),
  listenFEPResult_Completed: listenLatest('ZUKFep.result_complete', 'index_searchCompleted'),
  stopListenFEPResult_Updated,
  stopListenFEPResult_Completed,
  stopListenServerSearchByName: (facade: Frame) => () => {
    // Members are functions of facade and name, so they are built here on the spot; the name is
    // the one their log lines show.
    stopListenFEPResult_Updated(facade, 'stopListenFEPResult_Updated')(facade.index_searchUpdated);
    stopListenFEPResult_Completed(facade, 'stopListenFEPResult_Completed')();
  },
};
