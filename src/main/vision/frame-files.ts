// The files of a new SOP's pictures in its working folder: each whole, with a display copy beside it.
// They are written plainly, for nobody can miss them: the folder goes once they are in the package.

import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { localDay } from '../../shared/local-day.ts';
import { displayCopyOf } from '../pictures/display-copy.ts';
import { loadSharp } from '../pictures/load-sharp.ts';
import { mediaTypeOf } from '../pictures/picture-type.ts';

export interface SavedFrame {
  step_number: number;
  original_path: string;
  display_path: string | null;
  media_type: string;
}

/** "session_20250114_093015", in local time. */
export function sessionFolderName(at: Date): string {
  const time = [at.getHours(), at.getMinutes(), at.getSeconds()].map((part) => String(part).padStart(2, '0'));
  return `session_${localDay(at).replaceAll('-', '')}_${time.join('')}`;
}

/** `bytes` are a PNG or JPEG that this program has encoded. */
export async function persistOriginalFrame(folder: string, number: number, bytes: Uint8Array): Promise<SavedFrame> {
  const media_type = mediaTypeOf(bytes);
  const original_path = path.join(folder, `frame_${number}_original.${media_type === 'image/jpeg' ? 'jpg' : 'png'}`);
  const display = path.join(folder, `frame_${number}_display.jpg`);
  await mkdir(folder, { recursive: true });
  await writeFile(original_path, bytes);
  const display_path = await loadSharp()
    .then((sharp) => displayCopyOf(sharp(bytes)))
    .then((copy) => writeFile(display, copy))
    .then(
      () => display,
      () => null,
    );
  return { step_number: number, original_path, display_path, media_type };
}
