/*
 * Feeds XML texts to `CSipXABParser` and compares what it announces with the records expected.
 * Before a test starts, a new host and parser are made, and a listener for the five events copies
 * what it hears into `heard`. `take` parses a call event and empties that list, while `problems`
 * collects warnings and errors and empties the host's notices. Both therefore show just what has
 * come since their last call, which the loop over bad texts depends on.
 */
import { beforeEach, expect, test } from 'vitest';
import { type RecordingHost, startLog } from '../../../dev/testing/platform';
import { CSipXABParser, type SipParserEvents } from './sipXabParser';

const EVENTS = ['onCallCreated', 'onCallModified', 'onCallRemoved', 'onLegModified', 'onInfosService'] as const;

let host: RecordingHost;
let parser: CSipXABParser;
let heard: [event: string, record: Record<string, unknown>][];

beforeEach(async () => {
  // The parser logs as soon as it is made, so the host has to be there first.
  ({ host } = await startLog());
  parser = new CSipXABParser();
  heard = [];
  for (const name of EVENTS) {
    // The declared type lets the compiler check that the prefix and a name together make an event
    // of the parser.
    const event: keyof SipParserEvents = `onSipXabParser_${name}`;
    // The copy through JSON keeps the record as it was when announced, and drops members that are
    // undefined.
    parser.subscribe(null, event, (record: object) => heard.push([name, JSON.parse(JSON.stringify(record))]));
  }
});

const take = (xml: string) => {
  parser.parseXMLHandle(xml);
  // This works because the parser dispatches before `parseXMLHandle` returns.
  return heard.splice(0);
};
const problems = () => {
  const lines = host.log.filter((line) => /WARN|ERROR/.test(line));
  host.notices.length = 0;
  return lines;
};

test('a created call is read by the names of its elements, wherever they stand', () => {
  // The empty default makes a text without an event fail at the checks below instead of at the
  // destructuring. In the third tag the blank before `<name>` is the first node, so it is read as
  // the name and 'C' as the value. The two device ids are joined to 'd1d2'.
  const [[kind, record] = []] = take(`<event><onCallCreated>
    <callRef>s1</callRef><requestId>r1</requestId>
    <callData><state>RINGING_INCOMING</state><tag><name>A</name><value>1</value></tag>
      <more><tag><n>B</n><v>2</v></tag></more><tag> <name>C</name></tag><terminate>false</terminate></callData>
    <leg><deviceId>d1</deviceId><deviceId>d2</deviceId><media>AUDIO</media><answer>x</answer></leg>
    <participant><type>USER</type><mediaCapability><type>AUDIO</type></mediaCapability><anonymous>no</anonymous></participant>
  </onCallCreated></event>`);
  expect(kind).toBe('onCallCreated');
  expect(Object.keys(record ?? {})).toEqual([
    ...['eventType', 'loginName', 'callRef', 'requestId', 'initiator'],
    ...['callData', 'leg', 'participant', 'deviceCapabilities'],
  ]);
  // The participant's type is 'USER' and not joined with the 'AUDIO' of its media capability,
  // because it is read with `first`.
  expect(record).toMatchObject({
    eventType: 'onCallCreated',
    loginName: '',
    callRef: 's1',
    requestId: 'r1',
    callData: {
      state: 'RINGING_INCOMING',
      tag: [
        { name: 'A', value: '1' },
        { name: 'B', value: '2' },
        { name: ' ', value: 'C' },
      ],
      capabilities: { terminate: 'false', reject: '' },
    },
    leg: { deviceId: 'd1d2', media: 'AUDIO', capabilities: { answer: 'x', drop: '' } },
    participant: { type: 'USER', anonymous: 'no', mediaCapability: { type: 'AUDIO' } },
  });
});

test('legs come one by one, and of several kinds the last one counts', () => {
  const legs = ['a', 'b']
    .map((id) => `<leg><deviceId>${id}</deviceId><muted>true</muted><hold>y</hold></leg>`)
    .join('');
  const modified = ['AUDIO', 'VIDEO'].map(
    (media) => `<modifiedLeg><media>${media}</media><capabilities><unMute>y</unMute></capabilities></modifiedLeg>`,
  );
  const other = `<onCallModified><addMedia><type>VIDEO</type></addMedia>${modified.join('')}</onCallModified>`;
  // The empty `onCallRemoved` has no text and so doesn't count as an event, though its kind comes
  // after `onCallModified` in the parser's table.
  expect(take(`<e>${other}<onCallRemoved/></e>`)).toEqual([
    [
      'onCallModified',
      expect.objectContaining({
        callData: expect.objectContaining({ capabilities: expect.objectContaining({ addMedia: { type: 'VIDEO' } }) }),
        modifiedLeg: [
          expect.objectContaining({ media: 'AUDIO', capabilities: expect.objectContaining({ unMute: 'y', drop: '' }) }),
          expect.objectContaining({ media: 'VIDEO' }),
        ],
        addedLeg: { deviceId: '', media: '', state: '' },
      }),
    ],
  ]);
  // The last kind is the last in the parser's table, not in the text: `onLegModified` stands first
  // here and still wins.
  const both = take(`<e><onLegModified><callRef>s</callRef>${legs}</onLegModified>${other}</e>`);
  expect(both).toMatchObject([
    [
      'onLegModified',
      {
        callRef: 's',
        legs: [
          { deviceId: 'a', muted: 'true', capabilities: { hold: 'y', drop: '' } },
          { deviceId: 'b', capabilities: { hold: 'y' } },
        ],
      },
    ],
  ]);
});

test('a notice is read from its attributes', () => {
  // Of the two reasons the first one counts, so the value is '503' and not '2'.
  const notice = '<i><origin value="service" state="down"/><reason value="503" comment="no"/><reason value="2"/></i>';
  parser.parseXMLInfosService(notice);
  // An empty notice is announced too, unlike an empty call event. Its members are undefined, so
  // the copy in `heard` is `{}`.
  parser.parseXMLInfosService('');
  const read = { origin_value: 'service', origin_state: 'down', reason_value: '503', reason_comment: 'no' };
  expect(heard).toEqual([
    ['onInfosService', read],
    ['onInfosService', {}],
  ]);
});

test('what holds no call event is ignored: read as another one it could end a call', () => {
  const removed = '<onCallRemoved><callRef>s1</callRef></onCallRemoved>';
  // The whole text is accepted, which shows that the variants below fail because of what was
  // changed in them.
  expect(take(removed)).toHaveLength(1);
  problems();
  // The cases are an empty text, an event without text, a cut end tag, a text that isn't XML, a
  // tag with a name but no value, a character before the root, and no text at all.
  const bad = [
    '',
    '<onCallRemoved/>',
    removed.slice(0, -5),
    'sip:al@example.com',
    '<onCallCreated><tag><name>A</name></tag><callData><tag><name>A</name></tag></callData></onCallCreated>',
    `\u{fffd}${removed}`,
    undefined as unknown as string,
  ];
  for (const text of bad) {
    expect(take(text)).toEqual([]);
    expect(problems()).toHaveLength(1);
  }
  // A notice that is broken, not empty, is logged once and not announced.
  parser.parseXMLInfosService('<origin');
  expect([heard, problems().length]).toEqual([[], 1]);
});

// No time is measured, so a slow reader would show only through the test runner's own limit. The
// legs make a text of 30,000 times 31 characters.
test('ten million characters, or thousands of legs, are read in no time', () => {
  const name = 'x'.repeat(10_000_000);
  const created = `<onCallCreated><callRef>s1</callRef><participant><name>${name}</name></participant></onCallCreated>`;
  expect(take(created)).toHaveLength(1);
  const legs = '<leg><media>AUDIO</media></leg>'.repeat(30_000);
  expect(take(`<onCallCreated><callRef>s1</callRef>${legs}</onCallCreated>`)).toHaveLength(1);
});
