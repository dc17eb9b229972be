import { asWritten, record, type XmlScope } from '../../infrastructure/xmlReader';
import type { XmlDocument } from '../../platform';
import { check, checkList, type OnMissing, orDefault, same, textIfAny } from './configuration';

const { find, firstText, list, text, within } = asWritten;

export const DESKTOP_ROOT = 'sipuriVIQPC';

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
  sipServerArray: within(
    'sipNetwork',
    list(
      'SIPServer',
      record({
        sipServerNumber: firstText('SIPServerNumber'),
        address: firstText('Address'),
        port: firstText('Port'),
        keepAliveEnabled: firstText('KeepAliveEnabled'),
        genericPollingTimer: firstText('GenericPollingTimer'),
        groupNumber: firstText('GroupNumber'),
      }),
    ),
  ),
  sipAudioCodecs: within(
    'RTP',
    list(
      'audio_codec',
      record({
        name: firstText('rtp_map'),
        isEnable: firstText('enable'),
        bitrate: orDefault('bitRate'),
        framing: orDefault('framing'),
      }),
    ),
  ),
  sipAdv_Services: within(
    'sipAdv_Services',
    record({
      use_autoanswer: textIfAny('use_autoanswer'),
      use_rport: textIfAny('use_rport'),
      use_keepalive: textIfAny('use_keepalive'),
      use_session_timer: textIfAny('use_session_timer'),
      session_time: textIfAny('session_time'),
      session_time_refresher: textIfAny('session_time_refresher'),
      register_duration: textIfAny('register_duration'),
      sip_ip_tos: textIfAny('sip_ip_tos'),
      SIPVoIPTicketsCollector: textIfAny('SIPVoIPTicketsCollector'),
      wideband_negociation: textIfAny('wideband_negociation'),
    }),
  ),
  sipVideoCodecs: within(
    'video',
    list('Video_codec', record({ name: firstText('codec'), profile: firstText('profile') })),
  ),
  security: (scope: XmlScope) => ({ ...readSecurity(scope), ...readVideoEncryption(scope) }),
  sipIpTos: within('sipAdv_Services', firstText('sip_ip_tos')),
  wideband: (scope: XmlScope) => within('sipAdv_Services', text('wideband_negociation'))(scope) === 'rtcp',
  dtmfPayload: within('RTP', firstText('DTMF_payload_type')),
  vad: within('RTP', firstText('VAD')),
  rtpIpTos: within('RTP', firstText('RTP_ip_tos')),
  videoIpTos: within('video', firstText('Video_ip_tos')),
  videoCapability: within('video', text('Video_capability')),
});

export type DesktopConfig = ReturnType<typeof readDesktop>;

export function desktopConfig(document: XmlDocument, missing: OnMissing): DesktopConfig {
  const config = within('data', readDesktop)(find(DESKTOP_ROOT, document));
  const { sipUser, sipNetwork } = config;
  // The server itself is the proxy where there is none.
  sipNetwork.outbound_proxy_address ||= sipUser.user_domain;
  sipNetwork.outbound_proxy_port ||= sipUser.user_domain_port;
  const server = {
    sipServerNumber: 'SIPServerNumber',
    address: 'Address',
    port: 'Port',
    keepAliveEnabled: 'KeepAliveEnabled',
    genericPollingTimer: 'GenericPollingTimer',
    groupNumber: 'GroupNumber',
  };
  const serverPath = (element: string, index: number) => `sipNetwork.SIPServer.${element}[${index}]`;
  checkList(config.sipServerArray, 'sipNetwork.SIPServer', server, missing, serverPath);
  check(
    config.sipAdv_Services,
    {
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
    },
    missing,
  );
  checkList(config.sipAudioCodecs, 'RTP.audio_codec', {}, missing);
  checkList(config.sipVideoCodecs, 'video.Video_codec', { name: 'codec', profile: 'profile' }, missing);
  check(config, { sipIpTos: 'sipAdv_Services.sipIpTos.data', videoIpTos: 'video.Video_ip_tos' }, missing);
  check(config.security, { Video_SBC_Encryption: 'security.SBC_encryption' }, missing);
  return config;
}
