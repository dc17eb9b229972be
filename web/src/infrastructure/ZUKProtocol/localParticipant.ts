/*
 * Reads and changes the signed-in user's profile through the session gate. A missing session and a
 * server without profiles both reach the callback as a refusal, with different texts.
 */
import type { KeyedRecord } from '../data';
import type { Answered, ServiceError } from '../outcome';
import { asFirst, asSecond, gated, type Member, refuse } from './members';

/**
 * The name is needed for the refusal's text, since the road isn't told under which name it was
 * called. The callback gets the answer first and the error second, in both kinds of refusal.
 */
function reading(name: string, operation: 'getRights' | 'getProfile') {
  return gated(
    (core, callback?: Answered<KeyedRecord<string>>) => {
      const profile = core.getUserProfile();
      if (profile) profile[operation](callback);
      else {
        const reason = ' : zukCore undefined or zukCore.getUserProfile() undefined!';
        callback?.(undefined, refuse(`${name}_callback`, reason));
      }
    },
    { refused: asSecond },
  );
}

/**
 * Answers at once from the core, without logging in. Without a core it is false.
 */
const isAvailableFeatureRightProfile: Member<[], boolean> = (facade) => () => !!facade.getCore()?.getUserProfile();

/** The signed-in user's rights and profile, which not every server keeps. */
export const localParticipant = {
  isAvailableFeatureRightProfile,
  getRightsForLocalParticipant: reading('getRightsForLocalParticipant', 'getRights'),
  getProfileForLocalParticipant: reading('getProfileForLocalParticipant', 'getProfile'),
  updateProfileForLocalParticipant: gated(
    (
      core,
      changes: Readonly<Record<string, string>>,
      callback?: (error?: ServiceError, requestId?: string) => void,
      requestId?: string,
    ) => {
      const profile = core.getUserProfile();
      if (profile) profile.updateProfile(changes, callback, requestId);
      else {
        const reason = '() : getUserProfile return null. The ZukUserProfile is not available in KV Server!';
        // Here the callback gets the error alone; the `requestId` isn't passed back.
        callback?.(refuse('updateProfileForLocalParticipant_callback', reason));
      }
    },
    { refused: asFirst },
  ),
};
