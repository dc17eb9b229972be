export const SERVICE = 'ZUKManagerAssistant';

/** A login as the service knows it: without its domain. */
export function bareLogin(login: string): string {
  return login.replace('@localdomain', '').replace(/@.*/s, '');
}
