/*
 * Runs one sample file of the phone's form and one of the desktop's through their readers, and
 * checks both the record and the paths reported as missing. `read` parses the XML and collects the
 * reports in the order they come. Gaps don't stop the reading: depending on the member they end as
 * an empty text, a default, or a report.
 */
import { expect, test } from 'vitest';
import type { XmlDocument } from '../../platform';
import { parseXml } from '../../platform/node';
import type { OnMissing } from './configuration';
import { desktopConfig } from './desktopFile';
import { mobileConfig } from './mobileFile';

function read<T>(readFile: (document: XmlDocument, missing: OnMissing) => T, xml: string) {
  const missing: string[] = [];
  return { config: readFile(parseXml(xml).document, (path) => missing.push(path)), missing };
}

test("the phone's form is read text by text, whatever its root's prefix", () => {
  // The sample is uneven on purpose of the checks below: `user_name` lies one level deeper than
  // its neighbours, `user_domain` stands twice and is joined to 'ab', and `PBXtype` and `PBXType`
  // differ only in case.
  const data = `<data>
    <sipUser><more><user_name> 5000 </user_name></more><user_domain>a</user_domain><user_domain>b</user_domain></sipUser>
    <RTP><VAD>1</VAD><RTP_TOS><enable>y</enable></RTP_TOS>
      <audio_codec><codec>PCMA</codec><rtp_map>8</rtp_map><enable>1</enable><samplingRate>8000</samplingRate><bitRate/></audio_codec>
      <audio_codec/></RTP>
    <video><VideoCryptoSuiteList/>
      <VideoCryptoSuiteList><VideoCryptoSuite>A</VideoCryptoSuite><VideoCryptoSuite>B</VideoCryptoSuite></VideoCryptoSuiteList></video>
    <SIP><sipserver4genericPollingTimer>9</sipserver4genericPollingTimer></SIP>
    <telephonyS><PBXtype>X</PBXtype><PBXType>no</PBXType></telephonyS></data>`;
  const { config, missing } = read(mobileConfig, `<Mobile>${data}</Mobile>`);
  // `toMatchObject` passes over members that aren't named here, but compares the length of arrays:
  // exactly one crypto suite, 'A', may come out of the two lists.
  expect(config).toMatchObject({
    sipUser: { user_name: ' 5000 ', user_domain: 'ab', user_password: '' },
    sipNetwork: { sip_port: '' },
    sipAudioCodecs: [
      { codec: 'PCMA', samplingRate: '8000', bitrate: 'DEFAULT', framing: 'DEFAULT' },
      { bitrate: 'DEFAULT', framing: 'DEFAULT' },
    ],
    rtp: { vad: '1', rtp_tos: { enable: 'y', DSP: '' } },
    video: { videoCodecsArray: [], VideoCryptoSuiteArray: [{ name: 'A' }] },
    SIP: { sipserver4genericPollingTimer: '9', sipgroup3dtmfmode: '' },
    telephonyS: { PBXType: 'X' },
  });
  // The file has a single element of this section, yet the record has all 58 members. The number
  // must follow when a member is added or dropped.
  expect(Object.keys(config.SIP)).toHaveLength(58);
  // The first codec lacks only its payload type, the empty second one all five wanted members. Bit
  // rate and framing aren't reported, as 'DEFAULT' fills them. "values" marks a list without
  // entries, "value" a single text.
  expect(missing).toEqual([
    'RTP.audio_codec[0].payloadType value',
    ...['codec', 'rtp_map', 'enable', 'payloadType', 'samplingRate'].map((item) => `RTP.audio_codec[1].${item} value`),
    'video.Video_codec values',
    'video.VideoCryptoSuiteList[0].VideoCryptoSuite value',
    'security.AudioCryptoSuiteList values',
  ]);
  const prefixed = `<Mobile:Mobile xmlns:Mobile="urn:m">${data}</Mobile:Mobile>`;
  expect(read(mobileConfig, prefixed).config).toEqual(config);
});

test("the desktop's form has names of its own, and values where the file has none", () => {
  const { config, missing } = read(
    desktopConfig,
    `<sipuriVIQPC><data>
      <sipUser><user_domain>uc</user_domain><user_domain_port>5060</user_domain_port></sipUser>
      <sipNetwork><outbound_proxy_port>1</outbound_proxy_port><SIPServer><Address>s</Address></SIPServer></sipNetwork>
      <sipAdv_Services><use_rport>1</use_rport><sip_ip_tos>46</sip_ip_tos><wideband_negociation>rtcp</wideband_negociation></sipAdv_Services>
      <RTP><audio_codec><enable>1</enable><bitRate>64</bitRate></audio_codec><VAD>0</VAD></RTP>
      <video><Video_capability>true</Video_capability><Video_codec><codec>H264</codec></Video_codec><SBC_encryption>2</SBC_encryption></video>
      <security><Direct_Security_level>1</Direct_Security_level></security></data></sipuriVIQPC>`,
  );
  // `toEqual` treats an undefined member like an absent one, so the server's lacking port needn't
  // be written. The proxy's address, absent from the file, comes out as the account's domain 'uc',
  // while its port is the file's own 1 and not 5060. `SBC_encryption` moves from the video section
  // to `security`.
  expect(config).toEqual({
    sipUser: expect.objectContaining({ user_domain: 'uc', sip_max_call: '' }),
    sipNetwork: expect.objectContaining({ outbound_proxy_address: 'uc', outbound_proxy_port: '1' }),
    sipServerArray: [{ address: 's' }],
    sipAudioCodecs: [{ isEnable: '1', bitrate: '64', framing: 'DEFAULT' }],
    sipAdv_Services: { use_rport: '1', sip_ip_tos: '46', wideband_negociation: 'rtcp' },
    sipVideoCodecs: [{ name: 'H264' }],
    security: expect.objectContaining({ Direct_Security_Level: '1', Video_SBC_Encryption: '2' }),
    sipIpTos: '46',
    wideband: true,
    vad: '0',
    videoCapability: 'true',
  });
  expect(missing).toContain('sipNetwork.SIPServer.Port[0] value');
  expect(missing).toContain('video.Video_codec[0].profile value');
  expect(missing).toContain('sipAdv_Services.SIPVoIPTicketsCollector.text() value');
  // Holds only while the path is spelled as the reader spells it: with another spelling this line
  // would pass whatever is reported.
  expect(missing).not.toContain('sipAdv_Services.sipIpTos.data value');
});
