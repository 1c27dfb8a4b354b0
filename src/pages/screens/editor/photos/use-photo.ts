// Giving a step a photo, from a file that was chosen, dropped or pasted.

import { useState } from 'react';
import { useApp } from '../../../commands/context.ts';
import { pictureToDataUrl } from '../../../sheet/picture-data.ts';
import type { EditorApi } from '../../../state/open-sop/edit-session.ts';
import { chooseFiles } from '../../../ui/choose-files.ts';

const CHOOSABLE = 'image/png,image/jpeg,image/gif,image/webp';
const NOT_A_PICTURE = 'That file isn’t a picture that Ostrel can show. Use a PNG, JPEG or WebP file.';
const REFUSAL_MS = 6000;

export function usePhoto(edit: EditorApi, stepId: string, beforeTaking?: () => void) {
  const app = useApp();
  const [reading, setReading] = useState(false);

  async function read(file: File | undefined) {
    // A missing file, a type that is not an image and a null from pictureToDataUrl all end in the
    // same toast, and the null is still handed on.
    const dataUrl = file?.type.startsWith('image/') ? await pictureToDataUrl(file) : null;
    if (dataUrl === null) app.toast(NOT_A_PICTURE, REFUSAL_MS);
    return dataUrl;
  }

  async function take(file: File | undefined) {
    // Comes first, so that the picture editor can commit its pending edits before the new photo is
    // read.
    beforeTaking?.();
    setReading(true);
    // Gets the promise and not the finished picture, so putPhoto is called while the file is still
    // being read.
    await edit.putPhoto(stepId, read(file));
    setReading(false);
  }

  const choose = () => chooseFiles({ accept: CHOOSABLE }, ([file]) => void take(file));

  return { reading, take, choose };
}
