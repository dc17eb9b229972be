import type { Company } from '../company';
import { line } from '../sessionServer';

/** A phone as the server writes it: locked and registered are flags. */
type Phone = [id: string, phone: string, label: string, locked: 0 | 1, is_reg: 0 | 1];

/** What each user sets for himself on the session server: his preferences and phones. */
export function servePersonal({ session, people }: Pick<Company, 'session' | 'people'>): void {
  const preferences = new Map<string, Record<string, string>>();
  const phones = new Map<string, Phone[]>();
  const phonesOf = (login: string) => {
    const own = phones.get(login) ?? [['1', people.get(login)?.officePhone ?? '', 'Office', 1, 1]];
    phones.set(login, own);
    return own;
  };
  const preferencesOf = (login: string) =>
    Object.entries({ presentations_allowed: 'true', ...preferences.get(login) }).map((pair) => pair.join('='));

  session.welcome((login) => [
    line('SetUserPreferences', ...preferencesOf(login)),
    ...(people.has(login) ? phonesOf(login).map((phone) => line('AddPhoneNumber', ...phone)) : []),
  ]);
  session.answer('set_user_preferences', ({ login, fields }, reply) => {
    const { action: _action, display: _display, ...given } = fields;
    preferences.set(login, given);
    reply.send(200);
    session.pushTo(login, 'SetUserPreferences', ...preferencesOf(login));
  });
  session.answer('modify_phones', ({ login, fields }, reply) => {
    reply.send(200);
    const { request, phone = '', label = '' } = fields;
    const own = phonesOf(login);
    const at = own.findIndex(([id]) => id === fields['id']);
    if (request === 'delete') {
      if (at >= 0) session.pushTo(login, 'DeletePhoneNumber', ...(own.splice(at, 1).map(([id]) => id) as [string]));
      return;
    }
    const known = own[at];
    const isRegistered = request === 'register';
    if (isRegistered) for (const other of own) other[4] = 0;
    const id = known?.[0] ?? String(Math.max(0, ...own.map(([id]) => Number(id))) + 1);
    const changed: Phone = [id, phone, label, 0, isRegistered ? 1 : (known?.[4] ?? 0)];
    own.splice(known ? at : own.length, 1, changed);
    session.pushTo(login, known ? 'ModifyPhoneNumber' : 'AddPhoneNumber', ...changed);
  });
}
