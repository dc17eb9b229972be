import { equals } from '../../infrastructure/data';
import type { CQORSettings } from '../../infrastructure/server';
import { bool } from '../../infrastructure/utils';

interface InvitationPhone {
  phone: string;
  format: 'PHONE' | 'SIP_URI';
  name: string;
  language: string;
}

export interface MeetingPasswordPolicy {
  audio: { isRequired: boolean; rules?: { minLength: number } };
  web: {
    isRequired: boolean;
    rules?: { minLength: number; isDigit: boolean; isLowercase: boolean; isUppercase: boolean; isSpecial: boolean };
  };
}

/** The server-wide values that other managers and the host need. */
export interface SystemParameters {
  max_im_length?: CQORSettings['max_im_length'];
  qadBuild?: number[];
  jeb_version?: unknown;
  defaultTimezone?: string;
  KorvaneVersion?: number[];
  federatedDomains?: CQORSettings['federatedServers'];
  timezones?: string[];
  invitationPhones?: InvitationPhone[];
  conf_audio_password_rules?: CQORSettings['conf_audio_password_rules'];
  conf_web_password_rules?: CQORSettings['conf_web_password_rules'];
  serverForExternalCollaboration?: string;
  meetingPassword?: MeetingPasswordPolicy;
}

/** The part of the parameters that the session server's settings give. */
export function fromSettings(settings: CQORSettings): SystemParameters {
  const { max_im_length, qadBuild, jeb_version, systemTimezone: defaultTimezone, federatedServers } = settings;
  const parameters: SystemParameters = { max_im_length, qadBuild, jeb_version, defaultTimezone };
  if (federatedServers.length) parameters.federatedDomains = [...federatedServers];
  return parameters;
}

export function differs(given: SystemParameters, stored: SystemParameters): boolean {
  const complete = { ...given, federatedDomains: given.federatedDomains ?? [] };
  return Object.entries(complete).some(([name, value]) => {
    const before = stored[name as keyof SystemParameters] ?? (name === 'federatedDomains' ? [] : undefined);
    return !equals(value, before);
  });
}

export function productVersion([major = 0, minor = 0, patch = 0]: readonly number[]): number[] {
  if (major < 11) return [major - 8, minor, patch];
  return major === 11 ? [2, 2, 0] : [];
}

export function invitationPhones(phones: CQORSettings['phones'] | undefined): InvitationPhone[] {
  return (phones ?? [])
    .filter(({ phone, inInvitations }) => inInvitations && phone)
    .map(({ phone, type, promptset, sip }) => ({
      phone: phone.replace(/^x/, ''),
      format: bool.parseBool(sip) ? 'SIP_URI' : 'PHONE',
      name: type,
      language: promptset,
    }));
}

export function passwordPolicy(
  required: { require_audio_password: unknown; require_web_password: unknown },
  { conf_audio_password_rules: audio, conf_web_password_rules: web }: SystemParameters,
): MeetingPasswordPolicy {
  const length = (rule: { min_length?: string }) => Number.parseInt(rule.min_length ?? '', 10);
  return {
    audio: {
      isRequired: bool.parseBool(required.require_audio_password),
      ...(audio && { rules: { minLength: length(audio) } }),
    },
    web: {
      isRequired: bool.parseBool(required.require_web_password),
      ...(web && {
        rules: {
          minLength: length(web),
          isDigit: bool.parseBool(web.digit),
          isLowercase: bool.parseBool(web.lowercase),
          isUppercase: bool.parseBool(web.uppercase),
          isSpecial: bool.parseBool(web.special),
        },
      }),
    },
  };
}
