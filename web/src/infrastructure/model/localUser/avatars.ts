import type { XmlDocument } from '../../../platform';
import { find } from '../../formats/xmlReader';

/** One of the pictures that the user has to choose from. */
export interface Avatar {
  readonly id: string;
  /** The picture's address. It is only "/" and the id when the server doesn't tell where the picture lies. */
  readonly url: string;
}

/** A folder on the server's disk that the addresses in its answers may begin with. It is no part of the address. */
const SERVER_ROOT = '/usr/local/apache/htdocs';

/** The user's avatars in an answer of the conferencing interface. */
export function readAvatars(answer: XmlDocument | undefined): Avatar[] {
  const [list] = find('avatars', answer);
  return find('avatar', list).map((avatar) => {
    const id = avatar.getAttribute('id') ?? '';
    const url = avatar.getAttribute('link') || `${list?.getAttribute('base_url') ?? ''}/${id}`;
    return { id, url: url.replace(SERVER_ROOT, '') };
  });
}

/** The form that uploads a picture, and its name there. A text is the picture's data or a link to it. */
export function avatarForm(file: File | string, makeCurrent: boolean): { form: FormData; name: string } {
  const form = new FormData();
  form.append('settings', 'user;user_avatars');
  const isData = typeof file === 'string' && file.startsWith('data:');
  const name = isData ? `${randomLetters(20)}.png` : fileNameOf(typeof file === 'string' ? file : file.name);
  if (typeof file === 'string') form.append(isData ? 'avatar_file' : 'avatar_link', file);
  else form.append('avatar_file', file, name);
  form.append('avatar_name', name);
  if (makeCurrent) form.append('avatar', name);
  return { form, name };
}

function fileNameOf(path: string): string {
  return path.replace(/^.*[/\\]/s, '');
}

function randomLetters(count: number): string {
  return Array.from({ length: count }, () => String.fromCharCode(97 + Math.floor(Math.random() * 26))).join('');
}
