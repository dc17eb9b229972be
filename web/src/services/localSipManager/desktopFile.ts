/*
 * Turns the XML file of a desktop's softphone into a configuration object. The reader
 * `readDesktop` is put together once from small readers, each bound to a section of the file;
 * `desktopConfig` runs it below the root's `data` element, fills in the proxy and then hands the
 * result to the checks, which get the `missing` callback. One section may feed several members:
 * `sipNetwork` gives both the network's settings and the list of servers.
 */
import { asWritten, record, type XmlScope } from '../../infrastructure/formats/xmlReader';
import type { XmlDocument } from '../../platform';
import { check, checkList, firstTexts, type OnMissing, orDefault, same, textIfAny, textsIfAny } from './configuration';

const { find, firstText, list, text, within } = asWritten;

/**
 * The outermost element of the file; `data`, with the sections, lies directly in it.
 */
export const DESKTOP_ROOT = 'sipuriVIQPC';

/** The items of a SIP server, from the member to the element. */
const SERVER = {
  sipServerNumber: 'SIPServerNumber',
  address: 'Address',
  port: 'Port',
  keepAliveEnabled: 'KeepAliveEnabled',
  genericPollingTimer: 'GenericPollingTimer',
  groupNumber: 'GroupNumber',
};
/**
 * Like `SERVER`, this map serves both the reading and the check, so an item added here is read and
 * checked alike.
 */
const VIDEO_CODEC = { name: 'codec', profile: 'profile' };

/** Elements that give a member only where they have a text, each with the path that a warning names. */
const SERVICES = {
  use_autoanswer: 'sipAdv_Services.use_autoanswer',
  use_rport: 'sipAdv_Services.use_rport',
  use_keepalive: 'sipAdv_Services.use_keepalive',
  use_session_timer: 'sipAdv_Services.use_session_timer',
  session_time: 'sipAdv_Services.session_time',
  session_time_refresher: 'sipAdv_Services.session_time_refresher',
  register_duration: 'sipAdv_Services.register_duration',
  sip_ip_tos: 'sipAdv_Services.sipIpTos.text()',
  SIPVoIPTicketsCollector: 'sipAdv_Services.SIPVoIPTicketsCollector.text()',
  wideband_negociation: 'sipAdv_Services.wideband_negociation.text()',
};

/**
 * `Direct_Security_Level` is read by itself because the element writes `level` in small letters,
 * while `same` uses one spelling for both the member and the element.
 */
const readSecurity = within(
  'security',
  record({
    ...same('SBC_address', 'SBC_port', 'SBC_protocol'),
    Direct_Security_Level: text('Direct_Security_level'),
    ...same('Direct_SRTP_authentication', 'SBC_Security_level', 'SBC_SRTP_authentication', 'Direct_uri_scheme'),
    ...same('SBC_uri_scheme', 'Direct_SDP_BE_negotiation', 'SBC_SDP_BE_negotiation'),
  }),
);
const readVideoEncryption = within('video', record({ Video_SBC_Encryption: textIfAny('SBC_encryption') }));

const readDesktop = record({
  sipUser: within(
    'sipUser',
    record({
      ...same('user_name', 'display_name', 'login_name', 'user_password', 'user_domain', 'user_domain_port'),
      ...same('authentication_realm'),
      sip_max_call: text('SIPMaxCall'),
    }),
  ),
  sipNetwork: within(
    'sipNetwork',
    record({
      ...same('sip_port', 'protocol', 'primary_dns_address', 'primary_dns_type', 'secondary_dns_address'),
      ...same('secondary_dns_type', 'outbound_proxy_address', 'outbound_proxy_port'),
    }),
  ),
  sipServerArray: within('sipNetwork', list('SIPServer', record(firstTexts(SERVER)))),
  sipAudioCodecs: within(
    'RTP',
    list(
      'audio_codec',
      record({
        ...firstTexts({ name: 'rtp_map', isEnable: 'enable' }),
        bitrate: orDefault('bitRate'),
        framing: orDefault('framing'),
      }),
    ),
  ),
  sipAdv_Services: within('sipAdv_Services', record(textsIfAny(SERVICES))),
  sipVideoCodecs: within('video', list('Video_codec', record(firstTexts(VIDEO_CODEC)))),
  // The encryption of video lies in the section `video`, but belongs to the member `security`.
  // Both readers therefore get the same scope and their results are merged; no member name occurs
  // in both.
  security: (scope: XmlScope) => ({ ...readSecurity(scope), ...readVideoEncryption(scope) }),
  sipIpTos: within('sipAdv_Services', firstText('sip_ip_tos')),
  // True for exactly `rtcp`, so an absent element or another spelling gives false. The text itself
  // stays available in `sipAdv_Services`.
  wideband: (scope: XmlScope) => within('sipAdv_Services', text('wideband_negociation'))(scope) === 'rtcp',
  dtmfPayload: within('RTP', firstText('DTMF_payload_type')),
  vad: within('RTP', firstText('VAD')),
  rtpIpTos: within('RTP', firstText('RTP_ip_tos')),
  videoIpTos: within('video', firstText('Video_ip_tos')),
  videoCapability: within('video', text('Video_capability')),
});

type DesktopConfig = ReturnType<typeof readDesktop>;

/** Reads the file that the server publishes for a desktop's softphone. */
export function desktopConfig(document: XmlDocument, missing: OnMissing): DesktopConfig {
  const config = within('data', readDesktop)(find(DESKTOP_ROOT, document));
  const { sipUser, sipNetwork } = config;
  // The server itself is the proxy where there is none.
  sipNetwork.outbound_proxy_address ||= sipUser.user_domain;
  // The port is filled by itself, whether or not the address was. An empty text counts as absent,
  // but the text "0" is kept.
  sipNetwork.outbound_proxy_port ||= sipUser.user_domain_port;
  // The index follows the element, not the list: `Port` at index 1 gives
  // `sipNetwork.SIPServer.Port[1]`.
  const serverPath = (element: string, index: number) => `sipNetwork.SIPServer.${element}[${index}]`;
  checkList(config.sipServerArray, 'sipNetwork.SIPServer', SERVER, missing, serverPath);
  check(config.sipAdv_Services, SERVICES, missing);
  // The empty map names no item of a codec to check; `bitrate` and `framing` have defaults anyway.
  checkList(config.sipAudioCodecs, 'RTP.audio_codec', {}, missing);
  checkList(config.sipVideoCodecs, 'video.Video_codec', VIDEO_CODEC, missing);
  // These paths are labels for the warning. The text of `sipIpTos`, for one, is read from the
  // element `sip_ip_tos`.
  check(config, { sipIpTos: 'sipAdv_Services.sipIpTos.data', videoIpTos: 'video.Video_ip_tos' }, missing);
  check(config.security, { Video_SBC_Encryption: 'security.SBC_encryption' }, missing);
  return config;
}
