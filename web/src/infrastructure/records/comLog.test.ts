/*
 * Pins down the history form that the record readers produce, from XML and from JSON, answered or
 * pushed. The XML cases parse small fragments and hand them to the two XML readers, which share
 * their code but differ in how much a party's phone tells. The JSON cases build a record and read
 * it again as another user, as pushed, or with a member added, so a changed result can be traced
 * to that difference. Where toStrictEqual is used, a member present with the value undefined would
 * fail, so those cases also prove that members without a value are left out.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { startLog } from '../../../../dev/testing/platform';
import { parseXml } from '../../platform/node';
import {
  audioComLog,
  type ComHistoryRecord,
  extractPhotoFromVcardUrl,
  imHistoryEntry,
  readComLog,
  readPushedComLog,
} from './comLog';

// audioComLog writes a log line when somebody else took the call, so the log is started before the
// readers run.
beforeEach(async () => {
  await startLog();
});

/**
 * The root element lets a fragment hold several siblings, and it declares the prefix p that one of
 * the records uses.
 */
const xml = (inside: string) => parseXml(`<x xmlns:p="u">${inside}</x>`).document;

describe('in XML', () => {
  // In XML a missing element reads as an empty text, not as a missing member, so a strict
  // comparison has to list these.
  const NOBODY = { firstname: '', lastname: '', login: '', gsmCanonicalNumber: '', anonymous: '' };
  const service = '<remoteParty><userType>SERVICE</userType></remoteParty>';

  test('a record keeps its texts, and the last tag names the conference', () => {
    // Both tags carry the name that counts, so "b" wins as the later one. The tag OTHER comes
    // after them and must not win by its position.
    const tags = ['a', 'b'].map((value) => `<tag><name>APP_TAG_QAD_CALL</name><value>${value}</value></tag>`).join('');
    const record = xml(`<p:recordId>7</p:recordId><answered>true</answered>
      <remoteParty><displayName>&lt;Bo&gt;</displayName><phoneNumber>5001</phoneNumber><userType>USER</userType></remoteParty>
      ${tags}<tag><name>OTHER</name><value>c</value></tag>`);
    expect(readComLog(record)).toStrictEqual({
      id: '7',
      remoteParties: [{ ...NOBODY, displayName: '<Bo>', phoneNumber: '5001', userType: 'USER' }],
      phoneNumber: '',
      callRef: '',
      beginDate: '',
      endDate: '',
      answered: 'true',
      acknowledged: '',
      outgoing: '',
      mediaType: '',
      confCallId: 'b',
    });
    expect(readComLog(xml(''))).not.toHaveProperty('confCallId');
  });

  // Only an outgoing call lends its number to the service. In the last row the number is empty, so
  // the name stays empty too.
  test.each([
    ['true', '4000', '4000'],
    ['false', '4000', ''],
    ['true', '', ''],
  ])('outgoing %s to "%s" names a nameless service "%s"', (outgoing, number, expected) => {
    const record = xml(
      `${service}<outgoing>${outgoing}</outgoing><initialCalledNumber>${number}</initialCalledNumber>`,
    );
    for (const read of [readComLog, readPushedComLog]) {
      const [party] = read(record).remoteParties;
      expect(party).toMatchObject({ displayName: expected, phoneNumber: expected });
    }
  });

  test('a pushed record may tell a party with its phone', () => {
    const party = `<remoteParty><login>bo</login><displayName>Bo</displayName><loginName>no</loginName>
      <phone><number>1</number><canonicalNumber>+1</canonicalNumber><type>EXTERNAL</type><subtype>GSM</subtype></phone></remoteParty>`;
    // What the phone tells replaces what the party told: the number "" becomes "1", and the login
    // comes from login ("bo") instead of loginName ("no").
    expect(readPushedComLog(xml(party)).remoteParties).toStrictEqual([
      {
        ...NOBODY,
        login: 'bo',
        displayName: 'Bo',
        phoneNumber: '1',
        gsmCanonicalNumber: '+1',
        userType: 'EXTERNAL',
        subType: 'GSM',
      },
    ]);
    // The reader for answers ignores the phone element, so the same party keeps loginName and has
    // no number.
    expect(readComLog(xml(party)).remoteParties).toMatchObject([{ login: 'no', phoneNumber: '' }]);
  });
});

/**
 * The members of `more` are spread last, so an id given there replaces the whole default id.
 */
const person = (loginName: string, more = {}) => ({ identity: { id: { loginName }, ...more } });

describe('in JSON', () => {
  test('a call that a colleague took names him beside the others', () => {
    const record: ComHistoryRecord = {
      recordId: 7,
      beginDate: '2016-09-13T14:02:03Z',
      comref: 'c1',
      participants: [
        {
          ...person('cy', { id: { loginName: 'cy', phoneNumber: '5003' }, type: { main: 'USER', subType: 'null' } }),
          role: 'CALLER',
          reason: 'UNKNOWN',
        },
        { ...person('al'), role: 'CALLEE', answered: false },
        {
          identity: {
            id: { loginName: 'bo', phoneNumber: 'null' },
            firstName: 'Bo',
            displayName: 'Bo',
            vcardUrl: 'photo:/bo;x',
            type: { subType: 'null' },
          },
          role: 'CALLEE',
          answered: true,
          anonymous: false,
          reason: 'PICKUP',
          initialCalled: { id: { loginName: 'al', phoneNumber: '' }, type: { main: 'USER', subType: 'null' } },
        },
        { role: 'CALLEE' },
      ],
    };
    const comLog = {
      id: '7',
      recordId: '7',
      beginDate: '2016-09-13T14:02:03Z',
      callRef: 'c1',
      mediaType: 'AUDIO',
      outgoing: 'false',
      answered: 'true',
      acknowledged: 'true',
      reason: 'PICKUP',
      initialCalled: { id: { loginName: 'al' }, type: { main: 'USER' } },
      remoteParties: [
        { login: 'cy', phoneNumber: '5003', gsmCanonicalNumber: '', anonymous: 'true', userType: 'USER' },
      ],
      participantWhoFinallyAnswered: {
        firstname: 'Bo',
        login: 'bo',
        displayName: 'Bo',
        gsmCanonicalNumber: '',
        anonymous: 'false',
        imgSrc: '/bo',
      },
    };
    // For al the call is incoming, and his own entry says answered false. Bo's entry has
    // initialCalled and the role CALLEE, so he is kept out of remoteParties and his answer turns
    // the record's flag to "true". Cy counts as anonymous because only an explicit false gives
    // "false".
    expect(audioComLog(record, 'al')).toStrictEqual(comLog);
    // A pushed record also takes its phoneNumber from a party, here 5003, since Bo's "null" counts
    // as no number. The sub-type "null" stays for Cy and initialCalled, but not for Bo, who is
    // read with the readers for answers in both cases.
    expect(audioComLog(record, 'al', true)).toStrictEqual({
      ...comLog,
      phoneNumber: '5003',
      initialCalled: { id: { loginName: 'al' }, type: { main: 'USER', subType: 'null' } },
      remoteParties: [{ ...comLog.remoteParties[0], subType: 'null' }],
    });
    // Cy is the caller, so the call is outgoing and Bo is listed as an ordinary party. The flag is
    // "false" because Cy's own entry doesn't say that he answered.
    const asCaller = audioComLog(record, 'cy');
    expect(asCaller).toMatchObject({ outgoing: 'true', answered: 'false' });
    expect(asCaller.remoteParties.map(({ login }) => login)).toEqual(['al', 'bo']);
    expect(asCaller).not.toHaveProperty('participantWhoFinallyAnswered');
  });

  test('a record of call and messages gives both, the messages in the form of the older history', () => {
    const record: ComHistoryRecord = {
      recordId: '7',
      medias: ['AUDIO', 'VIDEO', 'IM'],
      acknowledged: false,
      beginDate: '2016-09-13T14:02:03.5+02:00',
      participants: [
        { identity: { id: { instantMessagingId: 'null', companyEmail: 'bo@x' } } },
        person('al'),
        person('null'),
        {},
      ],
      attachments: [{ description: 'IM replay', value: 'a.b.c' }],
    };
    // The first participant's messaging id is "null", so the next identifier, the e-mail, names
    // him; those without any identifier drop out. The start keeps its half second, and callid is
    // the middle part of "a.b.c".
    expect(imHistoryEntry(record)).toStrictEqual({
      startUtc: Date.UTC(2016, 8, 13, 12, 2, 3, 500) / 1000,
      endUtc: 0,
      id: '7',
      recordId: '7',
      subject: '',
      features: 'audio;im',
      participants: 'bo@x;al',
      callid: 'b',
      replayId: 'a.b.c',
    });
    // A title marks the conference as scheduled, and its id is then all that follows the first
    // dot: "b.c" instead of "b".
    const conference = { ...record, extensions: [{ name: 'conferenceTitle', value: 'Plan' }] };
    expect(imHistoryEntry(conference).callid).toBe('b.c');
    expect(audioComLog(conference, 'al')).toMatchObject({
      acknowledged: 'false',
      conferenceSubject: 'Plan',
      confCallId: 'b.c',
    });
    // An extension of another name is no title, so the call gets no conference id although the
    // replay is attached.
    const titled = audioComLog({ ...record, extensions: [{ name: 'x', value: 'y' }] }, 'al');
    expect(titled).not.toHaveProperty('confCallId');
    expect(imHistoryEntry({ recordId: 1 })).toMatchObject({ features: '', participants: '' });
  });

  test('a record without id, or with an empty attachment, can not be read', () => {
    expect(() => audioComLog({}, 'al')).toThrow('no id');
    // Parsed JSON has no static type, which lets an attachment without a value past the compiler.
    // Splitting the missing value then throws.
    const attachments = JSON.parse('[{"description":"IM replay"}]');
    expect(() => imHistoryEntry({ recordId: 1, attachments })).toThrow();
  });
});

// The photo must be named before the first semicolon, so "x;photo:/a" gives nothing, while other
// text may precede "photo:".
test.each([
  ['photo:/a/b;more', '/a/b'],
  ['photo:/a/b', '/a/b'],
  ['card photo:/a', '/a'],
  ['x;photo:/a', ''],
  ['x', ''],
  [undefined, ''],
])('the photo of the card "%s" is "%s"', (url, photo) => {
  expect(extractPhotoFromVcardUrl(url)).toBe(photo);
});
