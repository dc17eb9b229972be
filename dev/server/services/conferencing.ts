/*
 * Answers the conferencing interface with fixed settings texts and lets guests in by an access
 * code. `serveConferences` fetches the `bix` answer registered here to fall back on, so this has
 * to run first.
 */
import type { Company } from '../company';

/** The conferencing interface's settings. */
const GLOBAL = `<settings><global feature_set="conference">
  <access_code_definition length="6" prefix="9"/><reserve_ports>false</reserve_ports><email_delimiter>;</email_delimiter>
  <conf_audio_password_rules><min_length>4</min_length></conf_audio_password_rules>
  <conf_web_password_rules><min_length>6</min_length><digit>true</digit></conf_web_password_rules>
  <phones><phone type="Paris" in_invitations="true" promptset="fr">xx3314000</phone>
    <phone type="Web" in_invitations="true" promptset="en" sip="true">sip:conf@uc.example.com</phone>
    <phone type="Lab" in_invitations="false">1</phone></phones>
  <timezones><timezone><name>Europe/Paris</name></timezone></timezones></global></settings>`;
const settingsOf = (userId: string) =>
  `<settings><user><username>${userId}</username><max_sched_conf_duration>7200</max_sched_conf_duration>
  <require_web_password>true</require_web_password></user></settings>`;

/** The fixes that a server of today has. */
const FIXES = '{"fixes":{"31693":"conference answers in XML"}}';

/** The conferencing interface's settings, and the one conference that guests can join. */
export function serveConferencing(company: Company): void {
  const { session, people, guests } = company;
  session.answer('display', ({ fields }, reply) => {
    // Other values of `display` get an empty body.
    reply.send(200, fields['display'] === 'server_info' ? FIXES : '');
  });
  session.answer('bix', ({ login, fields }, reply) => {
    // Whatever isn't `user`, a missing field included, gets the company-wide settings.
    reply.send(200, fields['settings'] === 'user' ? settingsOf(people.userIdOf(login)) : GLOBAL);
  });
  session.answer('conference1', ({ fields }, reply) => {
    const isWelcome = fields['access_code'] === company.accessCode;
    // A guest is noted before the reply, and only with the right code. A wrong one is answered
    // with status 200 too, so the client has to look into the body.
    if (isWelcome) guests.add(fields['username'] ?? '');
    reply.send(200, isWelcome ? 'TEXT_OPENING_PRODUCT' : '<message type="error" code="4009"/>');
  });
}
