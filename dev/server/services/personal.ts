/*
 * Keeps what each user sets for himself in three maps by login that live only in memory. Each part
 * registers the lines that welcome a login with its present state, then answers commands by
 * changing its map and pushing the change to the same login. Phones and avatars begin with the
 * office phone and photo that the company has for the person, and a chosen picture goes back to
 * the people.
 */
import { splitList } from '../../../web/src/infrastructure/formats/texts';
import { encodeXml } from '../../../web/src/infrastructure/formats/xmlWriter';
import type { Company } from '../company';
import { line } from '../sessionServer';

/** A phone as the server writes it: locked and registered are flags. */
type Phone = [id: string, phone: string, label: string, locked: 0 | 1, is_reg: 0 | 1];

type Services = Pick<Company, 'session' | 'people'>;

/** What each user sets for himself on the session server: his preferences, phones and avatars. */
export function servePersonal(services: Services): void {
  servePreferences(services);
  servePhones(services);
  serveAvatars(services);
}

function servePreferences({ session }: Services): void {
  const preferences = new Map<string, Record<string, string>>();
  // The stored record is spread last, so a sent presentations_allowed replaces the default 'true'.
  const preferencesOf = (login: string) =>
    Object.entries({ presentations_allowed: 'true', ...preferences.get(login) }).map((pair) => pair.join('='));

  session.welcome((login) => [line('SetUserPreferences', ...preferencesOf(login))]);
  session.answer('set_user_preferences', ({ login, fields }, reply) => {
    // What is left after these two fields is stored whole: a preference that the command leaves
    // out is forgotten, or falls back to its default.
    const { action: _action, display: _display, ...given } = fields;
    preferences.set(login, given);
    reply.send(200);
    session.pushTo(login, 'SetUserPreferences', ...preferencesOf(login));
  });
}

function servePhones({ session, people }: Services): void {
  const phones = new Map<string, Phone[]>();
  const phonesOf = (login: string) => {
    const own = phones.get(login) ?? [['1', people.get(login)?.officePhone ?? '', 'Office', 1, 1]];
    // Stored at once, because the commands change this very array in place. It stays when it
    // becomes empty, so a deleted office phone does not come back.
    phones.set(login, own);
    return own;
  };
  session.welcome((login) =>
    people.has(login) ? phonesOf(login).map((phone) => line('AddPhoneNumber', ...phone)) : [],
  );
  session.answer('modify_phones', ({ login, fields }, reply) => {
    reply.send(200);
    const { request, phone = '', label = '' } = fields;
    const own = phonesOf(login);
    const at = own.findIndex(([id]) => id === fields['id']);
    if (request === 'delete') {
      // An id that is not in the list is passed over without a push. With a found index splice
      // returns exactly one phone, which is what the cast relies on.
      if (at >= 0) session.pushTo(login, 'DeletePhoneNumber', ...(own.splice(at, 1).map(([id]) => id) as [string]));
      return;
    }
    // Undefined for an index of -1, which is how a new phone is told from a known one below.
    const known = own[at];
    const isRegistered = request === 'register';
    // One phone at most is registered, so all flags are cleared before the changed phone gets its
    // own.
    if (isRegistered) for (const other of own) other[4] = 0;
    // A new id is one above the highest: after 1 and 3 comes 4. The 0 makes the first id 1 when
    // the list is empty.
    const id = known?.[0] ?? String(Math.max(0, ...own.map(([id]) => Number(id))) + 1);
    const changed: Phone = [id, phone, label, 0, isRegistered ? 1 : (known?.[4] ?? 0)];
    own.splice(known ? at : own.length, 1, changed);
    session.pushTo(login, known ? 'ModifyPhoneNumber' : 'AddPhoneNumber', ...changed);
  });
}

/** The pictures that each user has to choose from. An uploaded picture's address is the folder with the picture's id. */
function serveAvatars({ session, people }: Services): void {
  const folder = '/avatars';
  const avatars = new Map<string, Map<string, string>>();
  const avatarsOf = (login: string) => {
    const own = avatars.get(login) ?? new Map([['photo', people.get(login)?.photoUrl ?? '']]);
    avatars.set(login, own);
    return own;
  };
  const settingsOf = (login: string, errors = '') => {
    const listed = Array.from(avatarsOf(login), ([id, link]) => {
      const attributes = link ? ` link="${encodeXml(link)}"` : '';
      return `<avatar id="${encodeXml(id)}"${attributes}/>`;
    });
    return `<ulvar_bix>${errors}<user_avatars><avatars base_url="${folder}">${listed.join('')}</avatars></user_avatars></ulvar_bix>`;
  };

  session.welcome(() => [line('SetAvatarBase', folder)]);
  // Fetched before the next statement registers an answer under the same name, so that other
  // settings still reach the earlier one.
  const answerOthers = session.answerOf('bix');
  session.answer('bix', (command, reply) => {
    if (splitList(command.fields['settings']).includes('user_avatars')) reply.send(200, settingsOf(command.login));
    else answerOthers(command, reply);
  });
  session.answer('bix_user_settings', ({ login, fields: sent, request }, reply) => {
    const fields: Readonly<Record<string, string>> = sent['settings'] ? sent : readForm(request.body);
    const { avatar, avatar_name, avatar_action, avatar_id, avatar_link = '' } = fields;
    const own = avatarsOf(login);
    if (avatar_name) {
      own.set(avatar_name, avatar_link);
      session.pushTo(login, 'AddAvatar', avatar_name, avatar_link);
    }
    // The order matters: a picture is added, then others are deleted, then one is chosen. One that
    // is deleted here can no longer be chosen and is reported as unknown.
    const unknown: string[] = [];
    if (avatar_action === 'delete') {
      for (const id of splitList(avatar_id)) {
        if (own.delete(id)) session.pushTo(login, 'DeleteAvatar', id);
        else unknown.push(id);
      }
    }
    if (avatar && own.has(avatar)) {
      // An empty link means an uploaded picture: 'cat' becomes '/avatars/cat'.
      const url = own.get(avatar) || `${folder}/${avatar}`;
      people.hire(login, { photoUrl: url });
      session.pushTo(login, 'UpdatePresence', people.userIdOf(login), `_avatar=<status>${url}</status>`);
    } else if (avatar) unknown.push(avatar);
    const code = avatar_action === 'delete' ? 1911 : 1907;
    const errors = unknown.map((id) => `<message type="error" code="${code}"><data>${encodeXml(id)}</data></message>`);
    reply.send(200, settingsOf(login, errors.join('')));
  });
}

/** The texts of a form with files. */
function readForm(body: string): Record<string, string> {
  // Each match takes a part's name, skips its remaining header lines up to the blank one, and
  // reads lazily to the next line that begins with two hyphens. The s flag lets a text span
  // several lines.
  const parts = body.matchAll(/; name="([^"]*)"[^\r]*\r\n(?:[^\r]+\r\n)*\r\n(.*?)\r\n(?:--|$)/gs);
  return Object.fromEntries(Array.from(parts, ([, name, text]) => [name, text]));
}
