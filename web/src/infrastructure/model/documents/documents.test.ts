import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { Reply } from '../../../../../dev/server';
import { type Session, startSession, wait } from '../../../../../dev/testing/session';
import { clear } from '../../data';
import { CBIXParser, type XmlRecord } from '../../formats/xmlRecord';
import { CStorage, CStorageSerialize } from '../../storage';
import { CDocument, CDocumentList, type UploadResult } from '.';
import { readUploadAnswer } from './upload';

describe('a document', () => {
  const documentOf = (members: Partial<CDocument>) => Object.assign(new CDocument('s1'), members);

  test.each<[Partial<CDocument>, pattern: string, display: string, download?: string]>([
    [{ id: 'd1.PPTX', type: 'document' }, '/slides/s1/d1.PPTX/*.png', 'html'],
    [{ id: 'd1.pptx', type: 'document' }, '/slides/s1/d1.pptx/*.png', 'img'],
    [{ id: 'd1.PNG', type: 'document' }, '/slides/s1/d1.PNG/*.PNG', 'html'],
    [{ id: 'd1', type: 'document', status: 'ready', pages: 2 }, '/slides/s1/d1/*.png', 'img'],
    [{ id: 'd1.pdf', type: 'document', status: 'ready' }, '/slides/s1/d1.pdf/*.png', 'html'],
    [{ id: 'w1', type: 'whiteboard' }, '/slides/s1/w1/*.ant', 'whiteboard'],
    [
      { id: 'a1', type: 'attachment', original: 'a b.zip', name: 'A&B' },
      '/slides/s1/a1/a1',
      'none',
      's1%2Fa%20b.zip&name=A%26B',
    ],
    [{ id: 'd1', type: 'document', original: 'o', name: 'O' }, '/slides/s1/d1/*.png', 'html', 's1%2Fd1%2Fo&name=O'],
  ])('%o', (members, pattern, display, download) => {
    const document = documentOf(members);
    expect(document.createUrlPattern(640, 'png')).toBe(`${pattern}?w=640&fmt=png`);
    expect([document.createUrlPattern(), document.getDisplayType()]).toEqual([pattern, display]);
    expect(document.getDownloadUrl()).toBe(download && `/cgi-bin/buddies_download?path=${download}`);
  });

  test('names the image of a page', () => {
    const document = documentOf({ pages: 2, curPageName: '1.JPG' });
    expect([document.getUrl(), document.getUrl(true, 2), document.getUrl(false, 3), document.getUrl(true, 3)]).toEqual([
      '1.JPG',
      '2.png',
      '',
      undefined,
    ]);
    expect(documentOf({ curPageName: 'x.html' }).getUrl()).toBe('');
    expect(() => new CDocument('')).toThrow('Bad parameters');
  });
});

test.each<[text: string, UploadResult]>([
  ["{error:0,fileId:'d1',type:'present',fileName:'a\\'b.ppt'}", { id: 'd1', type: 'document', name: "a'b.ppt" }],
  ['{"fileId":7,"type":"attach"}', { id: '7', type: 'attachment', name: 'own.ppt' }],
  ['{error:3,fileName:"a.ppt"}', { error: 'quota_full', name: 'a.ppt' }],
  ['{error:"1"}', { error: 'invalid_file', name: 'own.ppt' }],
  ['{error:9}', { error: 'unknown_error', name: 'own.ppt' }],
  ['{fileName:"a.ppt"}', { error: 'unknown_error', name: 'own.ppt' }],
  ['', { error: 'unknown_error', name: 'own.ppt' }],
  ['<html>Proxy</html>', { error: 'unknown_error', name: 'own.ppt' }],
  [
    `<script>var g_fileid = 'd1'; g_uploadType="present"; g_filename="it's \\"a\\".ppt";</script>`,
    { id: 'd1', type: 'document', name: 'it\'s "a".ppt' },
  ],
  ['<script>g_uploadFailed=1; g_orgDiskQuotaExceeded = 1; g_filename="a"</script>', { error: 'quota_full', name: 'a' }],
  ['<script>g_uploadFailed = 1</script>', { error: 'invalid_file', name: 'own.ppt' }],
  [`<script>g_fileid='${'\\'.repeat(50_000)}`, { error: 'unknown_error', name: 'own.ppt' }],
])('the answer to an upload: %.60s', (text, result) => {
  expect(readUploadAnswer(text, 'own.ppt')).toEqual(result);
});

describe('a list', () => {
  let session: Session['session'];
  let server: Session['server'];
  let list: CDocumentList;
  let heard: unknown[][];
  const pending = { 4: { userid: 'cy@uc' } };

  beforeEach(async () => {
    ({ session, server } = await startSession());
    server.logIn();
    wait(1);
    session.commands.length = 0;
    list = new CDocumentList('c1', server, pending);
    heard = [];
    for (const event of ['onDocumentUpdate', 'onDocumentDelete', 'onPageChange', 'onPresenterChanged'] as const) {
      list.subscribe(undefined, event, (...args) => heard.push([event, ...args]));
    }
    list.subscribe(undefined, 'onAnnotationUpdate', (action, { id }, page, drawn) =>
      heard.push([action, id, page, drawn]),
    );
  });
  afterEach(() => vi.useRealTimers());

  const sent = () => {
    wait(1);
    return session.commands
      .splice(0)
      .map(({ action, fields: { action: _name, display: _display, settings: _settings, ...fields } }) => [
        action,
        fields,
      ]);
  };
  function addDocument(): CDocument {
    session.push('AddDocument', 'c1', 'document', 's1', 'srv', 'd1', 'Plan.ppt', 3, 'ready', '0', 'o.ppt');
    wait(1);
    return list.docs['d1'] as CDocument;
  }

  test('follows the documents of its call, and which page is shown', () => {
    session.push('AddDocument', 'c2', 'document', 's2', 'srv', 'd2');
    const document = addDocument();
    expect(heard.splice(0)).toEqual([['onDocumentUpdate', document]]);
    expect(document).toMatchObject({ name: 'Plan.ppt', pages: 3, curPage: -1, errorCode: '0', original: 'o.ppt' });
    session.push('UpdatePresentation', 'c1', 's1', 'srv', 'd1', 2, '2.png', false, 'al@uc', 'Other');
    session.push('UpdatePresentation', 'c1', 's1', 'srv', 'd9', 1, '1.png', false, '', 'New');
    session.push('DeleteDocument', 'c1', 'd9');
    session.push('DeleteDocument', 'c1', 'd9');
    session.push('UpdatePresentation', 'c1', '', '', '', -1);
    wait(1);
    const added = heard[1]?.[1];
    expect(added).toMatchObject({ id: 'd9', name: 'New', curPage: 1, pages: 0 });
    expect(heard).toEqual([
      ['onPageChange', document, 's1'],
      ['onPageChange', added, 's1'],
      ['onDocumentDelete', added],
      ['onPageChange', undefined, ''],
    ]);
    expect(document).toMatchObject({ name: 'Plan.ppt', curPage: 2, curPageName: '2.png', updatedBy: 'al@uc' });
    expect([Object.keys(list.docs), list.getCurrentDoc(), list.docsId]).toEqual([['d1'], undefined, 's1']);
  });

  test('after a break those have gone that the server no longer announces', () => {
    const description = '<documents id="s1"><document id="d3"><name>Three</name></document></documents>';
    const add = (id: string) => session.push('AddDocument', 'c1', 'document', 's1', 'srv', id);
    for (const id of ['d1', 'd2', 'd3', 'd4']) add(id);
    wait(1);
    list.doubt();
    // A conference is described anew before its documents are asked for.
    clear(list.docs);
    list.loadFromXml(new CBIXParser().parse(description)?.['documents'] as XmlRecord);
    list.refresh();
    add('d3');
    wait(20);
    // The deletion of "d4" has been told elsewhere.
    list.forget('d4');
    heard = [];
    wait(20);
    expect(heard.map(([event, document]) => [event, (document as CDocument).id])).toEqual([
      ['onDocumentDelete', 'd1'],
      ['onDocumentDelete', 'd2'],
    ]);
  });

  test('what it has asked for over a broken pipe is still known at the next break, and keeps its page', () => {
    const add = (id: string) => session.push('AddDocument', 'c1', 'document', 's1', 'srv', id);
    for (const id of ['d1', 'd2']) add(id);
    session.push('UpdatePresentation', 'c1', 's1', 'srv', 'd1', 2, '2.png');
    wait(1);
    list.refresh();
    wait(1);
    heard = [];
    list.doubt();
    list.refresh();
    add('d1');
    wait(40);
    expect(heard.map(([event, document]) => [event, (document as CDocument).id])).toEqual([
      ['onDocumentUpdate', 'd1'],
      ['onDocumentDelete', 'd2'],
    ]);
    expect(list.getCurrentDoc()?.curPage).toBe(2);
  });

  test('presents what is ready, to those whom messages do not reach yet too', () => {
    expect([list.changePage('d1', 1), list.annotate('d1', 1, 'get')]).toEqual([false, false]);
    list.stop();
    const document = addDocument();
    document.status = 'converting';
    expect(list.changePage('d1', 1)).toBeUndefined();
    document.status = 'ready';
    expect([list.changePage('d1', 1), list.changePage('d1', 2, ['bo@uc'], ['leader'])]).toEqual([true, true]);
    list.updatePresenter(false, 'bo@uc');
    list.updatePresenter(false);
    expect(list.changePage('d1', 1)).toBe(false);
    list.currentDocId = 'd1';
    list.stop();
    list.setPresenter('bo@uc');
    expect(list.annotate('d1', 2, 'add', 'x')).toBe(true);
    list.deleteDocs([document, 'd2']);
    list.deleteDocs([]);
    list.refresh('912');
    list.refresh();
    expect(list.docs).toEqual({});
    const change = { mode: 'change', server: 'srv', documents_id: 's1', document: 'd1', callid: 'c1' };
    expect(sent()).toEqual([
      ['control_presentation', { ...change, recips: 'cy@uc', privs: '', page: '1' }],
      ['control_presentation', { ...change, recips: 'bo@uc;cy@uc', privs: 'leader', page: '2' }],
      ['control_presentation', { mode: 'stop', server: 'srv', documents_id: 's1' }],
      ['change_presentation_controller', { callID: 'c1', controller: 'bo@uc' }],
      [
        'control_presentation',
        {
          mode: 'annotate',
          annotate_mode: 'add',
          annotate_data: 'x',
          documents_id: 's1',
          document: 'd1',
          page: '2',
          callid: 'c1',
        },
      ],
      ['delete_document', { id: 'd1;d2', callid: 'c1' }],
      ['bix', { vanity: '912', documents: 'presentation' }],
      ['get_document_list', { callid: 'c1' }],
    ]);
    expect(heard.slice(1)).toEqual([['onPresenterChanged', false, 'bo@uc']]);
  });

  test('hears what is drawn on the page that is shown', () => {
    const document = addDocument();
    session.push('UpdatePresentation', 'c1', 's1', 'srv', 'd1', 2, '2.png');
    wait(1);
    heard = [];
    const draw = (action: string, page: number, data = '') =>
      session.push('UpdateAnnotation', 'c1', action, 'd1', page, data);
    draw('add', 1, '{id:1},');
    draw('add', 2, '');
    draw('add', 2, '7,{id:1},\n');
    draw('add', 2, '{id:');
    draw('clear', 2);
    draw('add', 2, "{id:2,def:[[1,2]],type:'pen'}");
    wait(1);
    expect(heard).toEqual([
      ['add', 'd1', 2, [7, { id: 1 }]],
      ['bad_data', 'd1', 2, []],
      ['clear', 'd1', 2, []],
      ['add', 'd1', 2, [{ id: 2, def: [[1, 2]], type: 'pen' }]],
    ]);
    expect(document.annotation[2]).toBe("{id:2,def:[[1,2]],type:'pen'}");
  });

  test('uploads each file by itself, beside the commands', () => {
    session.answer('buddies_attach', ({ request }, reply) => {
      if (request.body.includes('full.pdf')) reply.send(200, '<script>g_userDiskQuotaExceeded = 1;</script>');
      else if (request.body.includes('big.zip')) reply.send(413);
      else reply.send(200, '{error:0,fileId:"d1",type:"attach"}');
    });
    const done = vi.fn();
    const files = (...names: string[]) => names.map((name) => new File(['x'], name));
    const broken = { name: 'gone.txt' } as File;
    list.upload(files('a.txt'), '', done);
    list.upload(files('a.zip'), 'al@uc', done, 'document');
    expect(done.mock.calls.splice(0)).toEqual([[{ error: 'no_owner' }]]);
    wait(1);
    expect(done.mock.calls.splice(0)).toEqual([[{ error: 'invalid_presentation', name: 'a.zip' }]]);
    list.upload([...files('full.pdf', 'a.zip', 'big.zip', 'notes.txt'), broken], 'al@uc', done, [
      'document',
      'document',
      'auto',
      'attach',
    ]);
    wait(1);
    expect(done.mock.calls).toEqual([
      [
        [
          { error: 'invalid_presentation', name: 'a.zip' },
          { error: 'unknown_error', name: 'gone.txt' },
          { error: 'quota_full', name: 'full.pdf' },
          { error: 'invalid_file', name: 'big.zip' },
          { id: 'd1', type: 'attachment', name: 'notes.txt' },
        ],
      ],
    ]);
    const [form] = session.commands.map(({ request }) => request.body);
    expect(form).toMatch(/name="uploadType"\r\n\r\npresent\r\n.*name="file"; filename="full.pdf"/s);
    expect(list.getUploadParams('a.ppt', 'al@uc', '', { no_save: true, no_partic_download: true })).toEqual({
      action: 'https://uc.example.com/cgi-bin/buddies_attach',
      params: {
        callid: 'c1',
        owner: 'al@uc',
        proxyUser: 'al@uc',
        display: 'json',
        mode: 'attach',
        action: 'attach',
        uploadType: 'present',
        block_partic_download: 'true',
      },
      file_param: 'file',
    });
  });

  test('uploads three files at a time, and no more of a former user', () => {
    const held: Reply[] = [];
    session.answer('buddies_attach', (_command, reply) => held.push(reply));
    const upload = () => {
      for (const name of ['1', '2', '3', '4', '5']) list.upload(new File([], name), 'al@uc', () => {});
      wait(1);
      return held.length;
    };
    expect(upload()).toBe(3);
    held[1]?.send(500);
    wait(1);
    expect(held).toHaveLength(4);
    server.user.replace();
    for (const reply of held.splice(0)) reply.send(200);
    wait(1);
    expect([held.length, upload()]).toEqual([0, 3]);
  });

  test('takes the documents of a conference, and comes back from a cache', async () => {
    const xml = `<documents id="s1">
      <document id="d1.gif" server="srv"><name>One</name><pages count="3"/><status type="ready" code="0"/></document>
      <attachment id="a1"><name>Two</name><original>two.zip</original></attachment><attachment id="a2"/>
      <current document="d1.gif" page="2"/></documents>`;
    list.loadFromXml(new CBIXParser().parse(xml)?.['documents'] as XmlRecord);
    expect(list.getCurrentDoc()).toMatchObject({
      type: 'document',
      name: 'One',
      pages: 3,
      curPage: 2,
      status: 'ready',
    });
    expect(Object.keys(list.docs)).toEqual(['d1.gif', 'a1', 'a2']);
    const cache = new CStorageSerialize(new CStorage(), 'x_');
    const conference = { _sSerialize: { autoSave: (data: unknown) => ({ id: 'v1', data }) }, documents: list };
    cache.save('conference', conference);
    const restored = { _sSerialize: { getId: () => 'v1' }, documents: new CDocumentList('c1', server) };
    cache.restore('conference', restored);
    await vi.advanceTimersByTimeAsync(1);
    expect(restored.documents.docs['a1']?.getDownloadUrl()).toBe(list.docs['a1']?.getDownloadUrl());
    expect(restored.documents.docs['d1.gif']?.urlPattern).toBe('/slides/s1/d1.gif/*.gif');
  });
});
