/*
 * Builds the call commands of the local SIP manager on top of the softphone that it holds. `row`
 * logs a call before it runs, `command` adds the decision whether to send, and `softphone` finds
 * the operation anew at each call, so a softphone that is set later is used without rebuilding the
 * table. With `directSoftphone`, what `command` builds skips that decision and returns the
 * softphone's own result; otherwise it returns undefined.
 */
import { VIRTUAL_SIP_SESSION } from '../../infrastructure/ids';
import { logger } from '../../infrastructure/logging';
import { operationsOf } from '../../infrastructure/operation';
import type { Softphone } from '../hostServices';
import type { CLocalSipManager } from '.';

/** The commands to the softphone. It answers none of them: what comes of one is told by later SIP events. */
export function softphoneCommands(manager: CLocalSipManager) {
  const traits = manager.root.traits;
  const { communicationManager } = logger.Category;

  /** Finds an operation of the softphone; throws when there is no softphone, or when it lacks the operation. */
  function softphone<K extends keyof Softphone>(name: K): Softphone[K] {
    const { softPhoneIntrf } = manager;
    const found = softPhoneIntrf?.[name] as ((...args: unknown[]) => unknown) | undefined;
    if (!found) throw new Error(`The softphone ${softPhoneIntrf ? `can't do ${name}` : 'is missing'}`);
    // The operation is taken off its object here, so it must be bound, or it would run without its
    // `this`.
    return found.bind(softPhoneIntrf) as Softphone[K];
  }

  const row = <A extends unknown[]>(names: readonly string[], does: (...args: A) => unknown) => ({
    names,
    called: true as const,
    does(...args: A): unknown {
      // Logged first, so that the log also has a call that then throws for want of a softphone.
      manager.logCall(communicationManager);
      return does(...args);
    },
  });

  /** A command that goes to the softphone with the arguments as they are, unless `isKept` holds it back. */
  const command = <K extends keyof Softphone>(
    name: K,
    names: readonly string[],
    isKept: (...args: Parameters<Softphone[K]>) => boolean = () => false,
  ) =>
    row(names, (...args: Parameters<Softphone[K]>) => {
      // The operation is looked up only on sending: a command that is held back can't throw
      // because the softphone lacks it.
      const send = () => (softphone(name) as (...args: unknown[]) => unknown)(...args);
      if (traits.directSoftphone) return send();
      if (!isKept(...args)) send();
      return undefined;
    });

  const isVirtual = (...sessionIds: string[]) => {
    // One virtual session among the arguments is enough: a transfer between a real and a virtual
    // session isn't sent.
    const virtual = sessionIds.find((sessionId) => sessionId.startsWith(VIRTUAL_SIP_SESSION));
    if (virtual === undefined) return false;
    logger.debug(communicationManager, `The softphone doesn't know ${virtual} : no request is sent`);
    return true;
  };
  // Passes on the first argument alone. With `isVirtual` itself, `SendDTMF` would have its digit
  // examined as a session id, too.
  const isVirtualSession = (sessionId: string) => isVirtual(sessionId);
  // Holds a command back only where a softphone is present but lacks the operation. With no
  // softphone at all this is false, and the command goes on to throw.
  const isMissing = (name: keyof Softphone) => () => !!manager.softPhoneIntrf && !manager.softPhoneIntrf[name];

  // The key is the manager's name for a command, the first argument of `command` the softphone's.
  // They can differ: `BlindTransfer` ends in the same `ReferToAudio` as the command of that name.
  return operationsOf(manager, {
    MakeAudioCall: command('MakeAudioCall', ['remoteParty', 'requestId']),
    /** Returns true once the command has been sent. */
    MakeVideoCall: row(
      ['remoteParty', 'requestId', 'localVideoHandle', 'remoteVideoHandle'],
      (remoteParty: string, requestId?: string, localVideoHandle?: unknown, remoteVideoHandle?: unknown): unknown => {
        const { videoCalls } = traits;
        if (!videoCalls) return undefined;
        // The handles go before the request id, so its position shifts: fourth argument 'with
        // windows', second otherwise.
        const handles = videoCalls === 'with windows' ? [localVideoHandle, remoteVideoHandle] : [];
        softphone('MakeVideoCall')(remoteParty, ...handles, requestId);
        return true;
      },
    ),
    AddVideoToCall: command('AddVideoCall', ['sessionId', 'localVideoHandle', 'RemoteVideoHandle']),
    AlternateCall: command('AlternateCall', ['sessionId']),
    sendVideoCallHandle: command(
      'SendVideoCallHandles',
      ['sessionId'],
      (): boolean => traits.showsVideoOfOwnStackOnly === true && !manager.isTamsaUsed,
    ),
    AcceptCall: command('AcceptCall', ['sessionId']),
    AcceptVideoCall: command('AcceptVideoCall', ['sessionId']),
    AcceptCallAudioOnly: command('AcceptCallAudioOnly', ['sessionId']),
    RejectCall: command('RejectCall', ['sessionId']),
    ReferToAudio: command('ReferToAudio', ['sessionId', 'referToParty']),
    ReferToVideo: command('ReferToVideo', ['sessionId', 'referToParty']),
    HangupCall: row(['sessionId'], (sessionId: string): unknown => {
      if (traits.directSoftphone) return softphone('HangupCall')(sessionId);
      if (isVirtual(sessionId)) return undefined;
      softphone('HangupCall')(sessionId);
      // Hanging up doesn't end a session that still rings: it is rejected, too.
      const session = manager.root.startedManager('communicationManager')?.getSipContext(sessionId);
      // The state is read after the hangup was sent, so a session that has already left
      // 'SIP_incoming' by then isn't rejected. An unknown session, or a communication manager that
      // hasn't started, ends here too.
      if (session?.state === 'SIP_incoming') manager.RejectCall(sessionId);
      return undefined;
    }),
    HoldCall: command('HoldCall', ['sessionId'], isVirtualSession),
    ResumeCall: command('ResumeCall', ['sessionId'], isVirtualSession),
    TransferCall: command('TransferCall', ['sessionId_active', 'sessionId_held'], isVirtual),
    BlindTransfer: command('ReferToAudio', ['sessionId_active', 'newDestination']),
    ResumeVideoCall: command('ResumeVideoCall', ['sessionId']),
    SendDTMF: command('SendDTMF', ['sessionId', 'digit'], isVirtualSession),
    SetAutoTakeCall: command('setAutoTakeCall', ['isActivated'], isMissing('setAutoTakeCall')),
    transferConferenceCall: command(
      'transferConferenceCall',
      ['activeCallId', 'onHoldCallId'],
      isMissing('transferConferenceCall'),
    ),
    Mute: command('Mute', ['sessionId', 'video', 'mute']),
    UnMuteVideoCall: command('UnMuteVideoCall', ['sessionId']),
  });
}
