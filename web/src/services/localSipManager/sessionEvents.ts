import { present } from '../../infrastructure/data';
import { logger } from '../../infrastructure/logging';
import type { ServiceNotice, SipParserEvents, SoftphoneEvent } from '../../infrastructure/sipXabParser';
import { ManagerPart } from '../managerParts';
import type { CLocalSipManager } from '.';

type Modified = SoftphoneEvent<'onCallModified'>;

/** What has happened to a softphone's session, in one form for all SIP stacks. A missing member differs from an empty one. */
export interface SipInfos {
  /** The softphone's own id, which its commands take. */
  sessionId?: string;
  /** The request id of the command that started the session. */
  requestId?: string;
  /** An id that the server's leg for this session has, too. */
  callUUID?: string;
  /** The other party as a SIP address. */
  user_data?: string;
  /** "incoming", "inprogress", "ringing", "connected", "disconnected", "session_changed", "legModified", "information_service", or the softphone's word for another state. */
  signal_data: string;
  /** "1" audio, "2" video, "3" both; 1 once the session has ended. */
  media_type?: string | number;
  /** The id of the session that this one replaces. */
  oldSessionId?: string;
  callerUserLogin?: string;
  cause?: string;
  reason?: string;
  isAnonymous?: boolean | '';
  displayName?: string;
  addedLeg?: Modified['addedLeg'];
  modifiedLeg?: Modified['modifiedLeg'];
  removedLeg?: Modified['removedLeg'];
  legs?: SoftphoneEvent<'onLegModified'>['legs'] | '';
  /** The session replaces another one with video. */
  video_refered?: boolean;
  /** The session comes because the user changes his device. */
  switchOperation?: boolean;
  autoAnswer?: boolean;
  /** The login of the manager for whom the call is, when his assistant gets it. */
  managerCalledLogin?: string;
  legCapabilities?: Partial<Record<'answer' | 'drop' | 'sendDtmf' | 'hold' | 'mute' | 'Unmute', boolean>>;
  /** The server's call that the session belongs to. */
  qadCallId?: string;
  reason_reference?: string;
  service?: string;
  state?: string;
}

const SIGNALS = new Map([
  ['RINGING_INCOMING', 'incoming'],
  ['RINGING_OUTGOING', 'ringing'],
  ['ACTIVE', 'connected'],
  ['DISCONNECTED', 'disconnected'],
  ['DIALING', 'inprogress'],
]);

const MEDIA = new Map([
  ['AUDIO', '1'],
  ['VIDEO', '2'],
  ['AUDIOVIDEO', '3'],
]);

/** What the softphone's call events have in common, in their order. */
const BLANK: SipInfos = {
  sessionId: '',
  requestId: '',
  callUUID: '',
  user_data: '',
  signal_data: '',
  media_type: '',
  oldSessionId: '',
  callerUserLogin: '',
  cause: '',
  reason: '',
  isAnonymous: '',
  displayName: '',
  addedLeg: undefined,
  modifiedLeg: undefined,
  removedLeg: undefined,
  legs: '',
};

/** Tells the communication manager of the softphone's sessions, as soon as the softphone does. */
export class SessionEvents extends ManagerPart<CLocalSipManager> {
  override start(): void {
    const hear = <K extends keyof SipParserEvents>(
      event: K,
      describe: (...args: SipParserEvents[K]) => SipInfos | undefined,
    ) => {
      const tell = (...args: SipParserEvents[K]) => {
        const sipInfos = describe(...args);
        if (sipInfos) this.#tell(event, present(sipInfos));
      };
      this.manager.hear(this.manager.library.sipXabParser, event, tell, { report: 'record' });
    };
    hear('onSipXabParser_onCallCreated', (created) => this.#created(created));
    hear('onSipXabParser_onCallModified', (modified) => this.#modified(modified));
    hear('onSipXabParser_onCallRemoved', removed);
    hear('onSipXabParser_onLegModified', legsModified);
    hear('onSipXabParser_onInfosService', noticed);
  }

  #tell(event: string, sipInfos: SipInfos): void {
    const name = 'onLocalSipMgr_SIPAudioVideo';
    const line = () =>
      `localSipMgr_EVENT::(Subscribe ${event}) : send ${name} event sipInfos=${JSON.stringify(sipInfos)}`;
    logger.info(logger.Category.SipStackWrapper, line);
    this.manager.dispatch(name, [sipInfos]);
  }

  #created({ callRef, requestId, initiator, callData, leg, participant }: SoftphoneEvent<'onCallCreated'>): SipInfos {
    const { state, callUUID, tag: tags } = callData;
    const isIncoming = state === 'RINGING_INCOMING';
    const isDialled = state === 'DIALING';
    const tagged = (name: string) => tags.filter((tag) => tag.name === name).at(-1)?.value;
    const isTagged = (name: string, value: string) =>
      isIncoming && tags.some((tag) => tag.name === name && tag.value === value);
    const former = isIncoming || isDialled ? tagged('APP_TAG_PREVIOUSCALLREF') : undefined;
    const isReplacing = former !== undefined;
    const isAssistant = this.manager.root.participantManager.localParticipant.managerAssistantRole === 'ASSISTANT';
    return {
      ...BLANK,
      sessionId: callRef,
      requestId,
      callUUID,
      user_data: this.#address(initiator || participant.phoneNumber || (isIncoming ? 'anonymous' : '')),
      signal_data: isIncoming && isReplacing ? 'session_changed' : signalOf(state),
      media_type: MEDIA.get(leg.media) ?? leg.media,
      oldSessionId: former ?? '',
      callerUserLogin: participant.participantId,
      isAnonymous: participant.anonymous !== '',
      displayName: participant.displayName,
      video_refered: isDialled && isReplacing && leg.media === 'AUDIOVIDEO',
      switchOperation: isTagged('APP_TAG_OPERATION', 'switchDevice'),
      autoAnswer: isTagged('APP_TAG_AUTOANSWER', 'True'),
      managerCalledLogin: (isAssistant && tagged('APP_TAG_MANAGER')) || '',
      legCapabilities: flagsOf(leg.capabilities),
      qadCallId: isIncoming ? serverCallOf(tags) : undefined,
    };
  }

  #modified({ callRef, callData, ...changed }: SoftphoneEvent<'onCallModified'>): SipInfos {
    const { modifiedLeg, addedLeg, removedLeg, modifiedParticipant } = changed;
    const media = modifiedLeg.filter((leg) => MEDIA.has(leg.media)).at(-1)?.media;
    const audio = modifiedLeg.filter((leg) => leg.media === 'AUDIO').at(-1);
    return {
      ...BLANK,
      sessionId: callRef,
      callUUID: callData.callUUID,
      user_data: this.#address(modifiedParticipant.participantId),
      signal_data: signalOf(callData.state),
      media_type: (media && MEDIA.get(media)) ?? '',
      callerUserLogin: modifiedParticipant.participantId,
      addedLeg: isComplete(addedLeg) ? addedLeg : undefined,
      modifiedLeg,
      removedLeg: isComplete(removedLeg) ? removedLeg : undefined,
      legCapabilities: audio ? flagsOf(audio.capabilities) : {},
    };
  }

  /** Makes a party a SIP address: a mere name or number gets the softphone's domain. */
  #address(party: string): string {
    if (!party || party.startsWith('sip:')) return party;
    const domain = this.manager.sipConfig?.sipUser?.user_domain;
    if (domain === undefined) throw new Error('The softphone has no configuration, and so no domain');
    return `sip:${party}@${domain}`;
  }
}

function signalOf(state: string): string {
  return SIGNALS.get(state) ?? state;
}

/** The id of the server's call, from the tags of a session's call. The session server's own tag counts first. */
function serverCallOf(tags: SoftphoneEvent<'onCallCreated'>['callData']['tag']): string | undefined {
  let call: string | undefined;
  for (const { name, value } of tags) {
    if (name === 'APP_TAG_QAD_CALL' || (name === 'APP_TAG_QAD_VIQ_CALL' && !call)) call = value;
  }
  return call;
}

function isComplete(leg: object): boolean {
  return Object.values(leg).every((value) => value !== '');
}

const RIGHTS = ['answer', 'drop', 'sendDtmf', 'hold', 'mute', 'unMute'];

/** Turns the softphone's texts for what can be done with a leg into flags: any text but an empty one means yes. */
function flagsOf(capabilities: { readonly [right: string]: string }): SipInfos['legCapabilities'] {
  const told = RIGHTS.filter((right) => right in capabilities);
  return Object.fromEntries(told.map((right) => [right === 'unMute' ? 'Unmute' : right, capabilities[right] !== '']));
}

function removed({ callRef, cause, reason }: SoftphoneEvent<'onCallRemoved'>): SipInfos {
  return { ...BLANK, sessionId: callRef, signal_data: 'disconnected', media_type: 1, cause, reason };
}

function legsModified({ callRef, loginName, legs }: SoftphoneEvent<'onLegModified'>): SipInfos {
  return { sessionId: callRef, user_data: '', signal_data: 'legModified', callerUserLogin: loginName, legs };
}

function noticed(notice: ServiceNotice): SipInfos | undefined {
  if (notice.origin_value !== 'service') return undefined;
  return {
    reason_reference: notice.reason_reference,
    signal_data: 'information_service',
    cause: notice.reason_value,
    reason: notice.reason_comment,
    service: notice.reason_service,
    state: notice.origin_state,
  };
}
