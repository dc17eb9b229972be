/*
 * Keeps the documents of each conversation and pushes changes to those in it. An upload is stored,
 * told, and for a presentation told again once its pages are there. Showing one stores the last
 * `UpdatePresentation` on the conversation with the logins that have it, so that latecomers and
 * reopened pipes get the same. Pushes go through `tellAll`, except those meant for a single login.
 */
import type { PipeMessages } from '../../../web/src/infrastructure/server';
import type { Company } from '../company';
import { line } from '../sessionServer';

interface SharedDocument {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  pages: number;
  status: string;
}

/** Seconds until a presentation has been turned into pages, and how many it has. */
const CONVERSION = 1;
const PAGES = 3;

/** The documents of conversations: uploaded, turned into pages, presented to everybody, and drawn on. */
export function serveDocuments({ session, conversations, conferences, people }: Company): void {
  const sets = new Map<string, Map<string, SharedDocument>>();
  const setOf = (callid: string) => {
    const documents = sets.get(callid) ?? new Map<string, SharedDocument>();
    sets.set(callid, documents);
    return documents;
  };
  const tellAll = <K extends keyof PipeMessages>(callid: string, name: K, ...args: PipeMessages[K]) => {
    const conversation = conversations.all.get(callid);
    // A set of its own, so that the owner, who may also be in the conversation, is told once.
    // Without a conversation it starts empty.
    const logins = new Set(conversation && conversations.loginsIn(conversation));
    // The owner of a meeting hears of its documents before it begins, too.
    const meeting = conferences.all.find(({ id }) => id === callid);
    const owner = meeting && people.find(meeting.owner);
    if (owner) logins.add(owner.loginName);
    for (const login of logins) session.pushTo(login, name, ...args);
  };
  const described = (callid: string, { id, name, type, pages, status }: SharedDocument) =>
    [callid, type, `set-${callid}`, 'docs', id, name, pages, status, '0', name] as const;

  session.answer('buddies_attach', ({ request }, reply) => {
    // Reads the form parts: a name, perhaps a file name, a blank line, and the content up to the
    // next boundary. The `s` flag lets content run over several lines.
    const parts = request.body.matchAll(/name="(\w+)"(?:; filename="([^"]*)")?.*?\r\n\r\n(.*?)\r\n(?:--|$)/gs);
    // For a file its name is kept and its content dropped.
    const form = Object.fromEntries(Array.from(parts, ([, name, file, value]) => [name, file ?? value]));
    const { callid = '', uploadType, file = '' } = form;
    // The file's ending is kept, so `slides.pdf` gets an id ending in `.pdf`.
    const id = `${conversations.nextId()}${/\.\w+$/.exec(file)?.[0] ?? ''}`;
    const isPresentation = uploadType === 'present';
    const type = isPresentation ? 'document' : 'attachment';
    const document = { id, name: file, type, pages: 0, status: isPresentation ? 'converting' : 'ready' };
    setOf(callid).set(id, document);
    reply.send(200, `{error:0,fileId:'${id}',type:'${uploadType}',fileName:'${file.replaceAll("'", "\\'")}'}`);
    tellAll(callid, 'AddDocument', ...described(callid, document));
    if (!isPresentation) return;
    setTimeout(() => {
      // Changes the stored object itself, so later lists show the pages too.
      Object.assign(document, { pages: PAGES, status: 'ready' });
      tellAll(callid, 'AddDocument', ...described(callid, document));
    }, CONVERSION * 1000);
  });
  session.answer('get_document_list', ({ login, fields }, reply) => {
    reply.send(200);
    const { callid = '' } = fields;
    for (const document of setOf(callid).values()) {
      session.pushTo(login, 'AddDocument', ...described(callid, document));
    }
  });
  session.answer('delete_document', ({ fields }, reply) => {
    reply.send(200);
    const { callid = '', id = '' } = fields;
    // Ids that aren't there are passed over without a push.
    for (const one of id.split(';')) if (setOf(callid).delete(one)) tellAll(callid, 'DeleteDocument', callid, one);
  });
  session.answer('control_presentation', ({ login, fields }, reply) => {
    reply.send(200);
    const { mode, documents_id = '', document = '', page = '', annotate_mode = '', annotate_data } = fields;
    // Undoes the prefix that `described` adds: `set-conf1` gives `conf1`.
    const callid = documents_id.replace('set-', '');
    const conversation = conversations.all.get(callid);
    // An annotation is passed on but not stored, so whoever comes later doesn't get it.
    if (mode === 'annotate') tellAll(callid, 'UpdateAnnotation', callid, annotate_mode, document, page, annotate_data);
    else if (mode === 'stop') {
      if (conversation) conversation.presentation = undefined;
      tellAll(callid, 'UpdatePresentation', callid, documents_id, '', '', -1);
    } else {
      const name = setOf(callid).get(document)?.name;
      const shown = [callid, documents_id, 'docs', document, page, `${page}.png`, false] as const;
      const told: PipeMessages['UpdatePresentation'] = [...shown, people.userIdOf(login), name];
      // Those in the conversation now are told below; the audience notes them so that the next
      // change tells only newcomers.
      if (conversation) conversation.presentation = { told, audience: conversations.loginsIn(conversation) };
      tellAll(callid, 'UpdatePresentation', ...told);
    }
  });
  // Whoever comes later sees the presentation, too.
  conversations.onChange(() => {
    for (const conversation of conversations.all.values()) {
      const { presentation } = conversation;
      if (!presentation) continue;
      const present = conversations.loginsIn(conversation);
      const newcomers = [...present].filter((login) => !presentation.audience.has(login));
      // Replaced even without newcomers, so somebody who leaves and returns is told again.
      presentation.audience = present;
      for (const login of newcomers) session.pushTo(login, 'UpdatePresentation', ...presentation.told);
    }
  });
  // For a pipe opened by somebody already in the audience, whom the change listener passes over.
  session.welcome((login) =>
    [...conversations.all.values()].flatMap(({ presentation }) =>
      presentation?.audience.has(login) ? [line('UpdatePresentation', ...presentation.told)] : [],
    ),
  );
  session.answer('change_presentation_controller', ({ fields }, reply) => {
    reply.send(200);
    const { callID = '', controller } = fields;
    // Passed on as a `name=value` text and not kept here.
    tellAll(callID, 'SetConversationPreferences', callID, `presentation_controller=${controller}`);
  });
}
