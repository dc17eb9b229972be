/*
 * Builds the table of voicemail operations that a host can call on the messaging manager. An
 * operation hands its work to the protocol service along with a callback, and when the answer
 * comes, an `onMessagingMgr_` event carries it to the host. Operations about a single message
 * check its id before the service is asked. Deletions take a further step, which is left out where
 * `tellsOfEachMessage` is set. The two retired operations only write to the log.
 */
import { logger } from '../../infrastructure/logging';
import { continued, operationsOf } from '../../infrastructure/operation';
import type { ServiceError } from '../../infrastructure/outcome';
import { runningOperation } from '../../infrastructure/runningOperations';
import type { MediaSession } from '../../infrastructure/ZUK/ZUKMessaging';
import { CBADParameterError } from '../errorsHandler';
import type { ServiceRequest } from '../manager';
import type { CMessagingManager } from '.';
import { outsideUrl } from './urls';

/**
 * The fields come from the host's JSON object, so each may be missing. Only `messageId` is checked
 * before the service is asked; the other two are passed on as they come, `undefined` included.
 */
interface Playing {
  messageId?: string;
  /**
   * Takes the place of the local participant's `dialFrom`, which `playMessage` uses.
   */
  targetedDevice?: string;
  /** Where in the message to begin. */
  offset?: string | number;
}

/** Hearing, recording and deleting messages. The list of messages follows what the server tells of them. */
export function voicemailRequests(manager: CMessagingManager) {
  // A function, so that the protocol object is read from the library at each use and not kept from
  // the time the table is built.
  const service = () => manager.library.zukProtocol;

  // Adds `requestId` as the last name, so `row(['messageId'], ...)` gives `['messageId',
  // 'requestId']`. The cast lets `does` be called with that extra argument, which most of the
  // functions here simply don't declare.
  const row = <A extends unknown[]>(names: readonly string[], does: (...args: A) => void) => ({
    names: [...names, 'requestId'],
    called: true as const,
    logged: true as const,
    does: does as unknown as (...args: [...A, requestId?: string]) => void,
  });
  // The details are spread last, so a `service` or `operation` among them would win over the
  // values set here.
  const request = (operation: string, details?: Partial<ServiceRequest>) => ({
    service: 'ZUKMessaging',
    operation,
    ...details,
  });
  const answered = <T = void>(operation: string, step: (answer: T) => void, details?: Partial<ServiceRequest>) =>
    manager.answered(request(operation, details), step);
  /** Lets an error record say which messages it is about. */
  const about = (messages: { messageId: string } | { messageIds: string[] }) => ({
    explain: (report: object) => void Object.assign(report, messages),
  });

  // Must be called while the operation is still running, because the error text takes its name
  // from `runningOperation()`. An empty id is refused just like a missing one.
  const checkedId = (messageId: string | undefined, purpose: string): string => {
    const operation = `MessagingManager::${runningOperation()?.name}()`;
    const missing = `no messageId in parameters in order to know which voice message to ${purpose}!`;
    return messageId || manager.refuse(CBADParameterError.getNewInstance(), `${operation} : ${missing}`);
  };
  // Both ways of playing end here. The reply takes the position from the session but the id from
  // the request, so the checked id is kept for the callback.
  const play = (id: string | undefined, device: string | undefined, offset?: string | number) => {
    const messageId = checkedId(id, 'play');
    const played = ({ position }: MediaSession) =>
      manager.reply('onMessagingMgr_playResponse', { messageId, positionPlay: position });
    service().playMessage(messageId, device, offset, answered('play', played, { calledApi: 'playMessage' }));
  };

  /** Where the server and the voicemail tell of each message that goes, the host hears it from there. */
  const takeDeletions = (messageIds: readonly string[]) => {
    if (manager.tellsOfEachMessage) return;
    for (const id of messageIds) manager.takeDeletion(id, runningOperation()?.requestId);
  };

  /** Whoever works outside the company can't reach an address inside. */
  const reachable = (urls: readonly string[]): string[] => {
    // An address is changed only for a remote worker, and only if both web service addresses and
    // the domain are known. If one of them is empty, the list comes back with the same addresses.
    // If the service names port `:8080` and the inside address has none, `outsideUrl` first drops
    // `:8080`, as the inside address wouldn't be found in the text otherwise.
    const { connectManager } = manager.root;
    const [inside, outside] = [connectManager.getZukUrl('private'), connectManager.getZukUrl('public')];
    const domain = service().getUrlParamDomain();
    const isOutside = connectManager.isRemoteWorker() && inside && outside && domain;
    return urls.map((url) => (isOutside ? outsideUrl(url, { inside, outside, domain }) : url));
  };

  return operationsOf(manager, {
    // Hearing a message: at an address, or on one of the user's phones

    getMessageUrl: row(['messageId'], (messageId?: string) => {
      // Success and failure reach the host in the same event, told apart by `urls` or `error`. The
      // failure is also reported as a service error, and the host gets only its code and comment.
      const take = (id: string, error?: ServiceError, urls: readonly string[] = []) => {
        if (error) {
          const { resultCode, comment } = error;
          manager.reportService(error, request('getMessageUrl'));
          manager.reply('onMessagingMgr_urlResponse', { messageId: id, error: { resultCode, comment } });
        } else manager.reply('onMessagingMgr_urlResponse', { messageId: id, urls: reachable(urls) });
      };
      // The id is checked while the arguments are worked out, so a refusal that throws keeps the
      // service from being called.
      service().getMessageUrl(checkedId(messageId, 'find'), continued(manager, take));
    }),
    playMessage: row(['messageId'], (messageId?: string) =>
      play(messageId, manager.root.participantManager.localParticipant.dialFrom),
    ),
    playMessageWithParams: row(['jsonObj'], ({ messageId, targetedDevice, offset }: Playing) =>
      play(messageId, targetedDevice, offset),
    ),
    pauseMessage: row([], () =>
      service().pauseMessage(
        answered('pause', ({ position }) => manager.reply('onMessagingMgr_pauseResponse', { positionPause: position })),
      ),
    ),
    stopMessage: row([], () =>
      service().stopMessage(
        answered('stop', (stopResponse) => manager.reply('onMessagingMgr_stopResponse', { stopResponse })),
      ),
    ),
    hangupMessage: row([], () =>
      service().hangupMessage(
        answered('hangup', (hangupResponse) => manager.reply('onMessagingMgr_hangupResponse', { hangupResponse })),
      ),
    ),

    // Recording one

    recordMessage: row(['jsonObj'], ({ phoneNumber }: { phoneNumber?: string }) =>
      service().recordMessage(
        phoneNumber,
        answered('record', (session) => manager.reply('onMessagingMgr_recordResponse', session)),
      ),
    ),
    getNewRecordedVoiceMessage: row([], () =>
      service().getNewRecordedVoiceMessage(
        answered('getDraftUrl', ({ urls }) => manager.reply('onMessagingMgr_newRecordedVoiceMessage', { urls })),
      ),
    ),

    // The mailbox

    deleteMessage: row(['messageId'], (id?: string) => {
      const messageId = checkedId(id, 'delete');
      const deleted = () => takeDeletions([messageId]);
      const details = { calledApi: 'deleteMessages', ...about({ messageId }) };
      service().deleteMessages([messageId], answered('deleteMessages', deleted, details));
    }),
    deleteAllMessages: row([], () => {
      // A copy of the ids as they are now. A message that arrives before the server answers is
      // neither asked for nor taken away, and taking messages out can't disturb the loop over the
      // list.
      const messageIds = [...manager.voiceMessages.keys()];
      const deleted = () => {
        // The single messages go first, so the host hears that all are deleted only after that.
        takeDeletions(messageIds);
        manager.reply('onMessagingMgr_deleteAllMessages', {});
      };
      // An empty mailbox sends no request, but the host still gets
      // `onMessagingMgr_deleteAllMessages` and needn't wait for it. With no ids, `takeDeletions`
      // does nothing.
      if (!messageIds.length) {
        logger.info(manager.logCategory, 'no Voice message in memory to delete ! nothing to done');
        deleted();
        return;
      }
      service().deleteMessages(messageIds, answered('deleteMessages', deleted, about({ messageIds })));
    }),
    acknowledgeAllMessages: {
      ...row([], (requestId?: string) => {
        const apiName = 'acknowledgeAllMessages';
        const done = answered('updateMessages', () => manager.reply('onMessagingMgr_RequestSuccess', { apiName }));
        // This service puts the request id before the error in its callback, so the first argument
        // is dropped and only the second goes to `done`.
        service().acknowledgeAllMessages(requestId, (_requestId, error) => done(error as ServiceError));
      }),
      makesRequestId: true,
    },

    // Retired

    getVoiceMessagesNumber: {
      names: ['requestId'],
      // No request is made and no event follows, so a host gets no number from this.
      does: (requestId?: string) => {
        const call = `MessagingMgr_API::getVoiceMessagesNumber requestId=${requestId}`;
        logger.warn(manager.logCategory, `${call} !!! DEPRECATED FUNCTION`);
      },
    },
    getVoiceMessages: {
      names: ['filter', 'requestId'],
      does: (filter?: unknown, _requestId?: string) => {
        const call = `MessagingMgr_API::getVoiceMessages() is called with filter=${filter}`;
        logger.warn(manager.logCategory, `${call} : DEPRECATED FUNCTION !!!`);
      },
    },
  });
}
