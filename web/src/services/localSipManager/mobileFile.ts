/*
 * Turns the XML file of a phone's softphone into a configuration object. The reader `readMobile`
 * is put together once from lists of names; `mobileConfig` runs it below the `data` element of the
 * root, has the lists checked with the `missing` callback and afterwards drops the crypto suites
 * without a name. `emptyMobileConfig` gives the same sections without content, so that code which
 * goes into a section works without a file too.
 */
import { asWritten, record } from '../../infrastructure/formats/xmlReader';
import type { XmlDocument } from '../../platform';
import { checkList, firstTexts, type OnMissing, orDefault, type SipConfig, same } from './configuration';

const { find, firstText, list, text, within } = asWritten;

/**
 * The root is accepted with and without its prefix.
 */
export const MOBILE_ROOTS = ['Mobile:Mobile', 'Mobile'];

/**
 * Endings of element names, to which `SIP_TAGS` adds the server's number, as in
 * `sipserver1address`. They become the members' names too, so their spelling counts.
 */
const SERVER_TAGS = ['address', 'port', 'keepAlive', 'switchoverTimer', 'genericPollingTimer', 'groupNumber'];
/**
 * The same for the groups, as in `sipgroup2policy`.
 */
const GROUP_TAGS = [
  'domainname',
  'authenticationrealm',
  'authenticationname',
  'authenticationpassword',
  'displayname',
  'deviceuri',
  'serverType',
  'survivabilitymode',
  'transportmode',
  'policy',
  'dtmfmode',
];
/**
 * Servers and groups are no lists in this file: their numbers are part of the names. That makes 1
 * + 4 × 6 + 3 × 11 = 58 members, from `registerExpire` to `sipgroup3dtmfmode`. A server or group
 * with a higher number isn't read.
 */
const SIP_TAGS = [
  'registerExpire',
  ...[1, 2, 3, 4].flatMap((server) => SERVER_TAGS.map((tag) => `sipserver${server}${tag}`)),
  ...[1, 2, 3].flatMap((group) => GROUP_TAGS.map((tag) => `sipgroup${group}${tag}`)),
];

/** The items of a codec, from the member to the element. */
const AUDIO_CODEC = {
  codec: 'codec',
  rtp_map: 'rtp_map',
  enable: 'enable',
  payloadType: 'payloadType',
  samplingRate: 'samplingRate',
};
/**
 * Here the element `codec` gives the member `name`, whereas an audio codec keeps it as `codec`.
 */
const VIDEO_CODEC = { name: 'codec', profile: 'profile', rtp_map: 'rtp_map' };

/** Of each list element only the first suite counts. */
const suites = (name: string) => list(`${name}List`, record({ name: firstText(name) }));

/**
 * Most members are named like their elements and go through `same`; `text` stands where the two
 * differ, as for `PBXType` from `PBXtype`. The section `RTP` is read twice, because its codecs
 * form a list of their own beside `rtp`. `bitrate` and `framing` have defaults, and so stay out of
 * `AUDIO_CODEC` and its check.
 */
const readMobile = record({
  sipUser: within(
    'sipUser',
    record(same('user_name', 'display_name', 'login_name', 'user_password', 'user_domain', 'authentication_realm')),
  ),
  sipNetwork: within(
    'sipNetwork',
    record(same('sip_port', 'protocol', 'primary_dns_address', 'secondary_dns_address')),
  ),
  sipAdv_Services: within(
    'sipAdv_Services',
    record({
      ...same('use_autoanswer', 'use_rport', 'use_keepalive', 'use_session_timer', 'session_time'),
      ...same('session_time_refresher', 'register_duration', 'sip_ip_tos', 'SIPVoIPTicketsCollector'),
      ...same('wideband_negociation'),
    }),
  ),
  sipAudioCodecs: within(
    'RTP',
    list(
      'audio_codec',
      record({ ...firstTexts(AUDIO_CODEC), bitrate: orDefault('bitRate'), framing: orDefault('framing') }),
    ),
  ),
  rtp: within(
    'RTP',
    record({
      rtp_dscp: within('RTP_DSCP', record(same('enable', 'DSP'))),
      rtp_tos: within('RTP_TOS', record(same('enable', 'IP_precedence', 'DSP'))),
      rtpIpTos: text('RTP_ip_tos'),
      vad: text('VAD'),
      ...same('DTMF_payload_type', 'audio_ringing_file_path_name', 'audio_waiting_file_path_name'),
      ...same('ring_back_tone', 'IP_Stat_Ticket', 'play_audio_local'),
    }),
  ),
  video: within(
    'video',
    record({
      videoCodecsArray: list('Video_codec', record(firstTexts(VIDEO_CODEC))),
      VideoCryptoSuiteArray: suites('VideoCryptoSuite'),
      ...same('Video_capability', 'Direct_encryption', 'Video_ip_tos', 'SBC_encryption'),
    }),
  ),
  security: within(
    'security',
    record({
      AudioCryptoSuiteArray: suites('AudioCryptoSuite'),
      ...same('Direct_Protocol', 'Direct_Security_level', 'Direct_SRTP_authentication', 'SBC_address', 'SBC_port'),
      ...same('SBC_protocol', 'SBC_Security_level', 'SBC_SRTP_authentication', 'SIP_keep_alive_timeout'),
      ...same('Direct_uri_scheme', 'SBC_uri_scheme', 'Direct_SDP_BE_negotiation', 'SBC_SDP_BE_negotiation'),
    }),
  ),
  SIP: within('SIP', record(same(...SIP_TAGS))),
  dualmodemobilityS: within('dualmodemobilityS', record(same('wifigsm', 'gsmwifi', 'zoboDownload', 'dualMode'))),
  telephonyS: within(
    'telephonyS',
    record({
      PBXType: text('PBXtype'),
      ...same('countryCode', 'internationalPrefix', 'nationalPrefix', 'PBXoutbound', 'VIQfallBackNumber'),
      ...same('privatePlanSize', 'callAttendant', 'VoiceMailDepositPfx', 'voiceMailNumber', 'voiceMailConsultation'),
      ...same('callForwardImmediate', 'callForwardOnNoAnswer', 'callForwardOnBusy', 'callForwardOnBusyAndNoAnswer'),
      ...same('callForwardCancelling', 'callForwardCancellingOverflow', 'disaProgressIndication', 'emergencyNumber'),
      ...same('forcePbx', 'zukDeviceId', 'cellularNumber', 'multiDeviceSelectionTUI', 'deactivateSupervision'),
    }),
  ),
  dataapplicationS: within(
    'dataapplicationS',
    record({
      ...same('ucLogin', 'SpareData', 'authorizeMobilePassStorage', 'wipeOrder', 'binaryPoolingTimer'),
      ...same('configurationPoolingTimer', 'appRefreshTimer', 'chunkTimerApi', 'chunkTimerDax', 'chunkPort'),
      ...same('updatePath', 'inventoryPath', 'updatePublicPath', 'inventoryPublicPath'),
    }),
  ),
});

type MobileConfig = ReturnType<typeof readMobile>;

/** Reads the file that the server publishes for a phone's softphone. */
export function mobileConfig(document: XmlDocument, missing: OnMissing): MobileConfig {
  // Finds under either name are joined. With neither, the list is empty and the reader has no
  // element to read from.
  const root = MOBILE_ROOTS.flatMap((name) => find(name, document));
  const config = within('data', readMobile)(root);
  const { sipAudioCodecs, video, security } = config;
  // The checks have to run before the filters below: afterwards the suites without a name would be
  // gone, and nothing could be reported about them.
  checkList(sipAudioCodecs, 'RTP.audio_codec', AUDIO_CODEC, missing);
  checkList(video.videoCodecsArray, 'video.Video_codec', VIDEO_CODEC, missing);
  checkList(video.VideoCryptoSuiteArray, 'video.VideoCryptoSuiteList', { name: 'VideoCryptoSuite' }, missing);
  checkList(security.AudioCryptoSuiteArray, 'security.AudioCryptoSuiteList', { name: 'AudioCryptoSuite' }, missing);
  // Drops a suite whose element is absent, which the reader gives as undefined. An empty text
  // would pass.
  const isNamed = ({ name }: { name?: string }) => name !== undefined;
  video.VideoCryptoSuiteArray = video.VideoCryptoSuiteArray.filter(isNamed);
  security.AudioCryptoSuiteArray = security.AudioCryptoSuiteArray.filter(isNamed);
  return config;
}

/** What stands for a file that isn't there. */
export function emptyMobileConfig(): SipConfig {
  // The object is built anew with each call, so a caller may fill it in without changing what the
  // next one gets. The lists and the two inner records of `rtp` are there too, since a file would
  // also bring them.
  const sections = {
    sipUser: {},
    sipNetwork: {},
    sipAdv_Services: {},
    sipAudioCodecs: [],
    rtp: { rtp_dscp: {}, rtp_tos: {} },
    video: { videoCodecsArray: [], VideoCryptoSuiteArray: [] },
    security: { AudioCryptoSuiteArray: [] },
    SIP: {},
    dualmodemobilityS: {},
    telephonyS: {},
    dataapplicationS: {},
  };
  // Returned through a variable, the object escapes TypeScript's check for excess members, which a
  // literal in the return statement would undergo.
  return sections;
}
