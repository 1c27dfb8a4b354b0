// A new SOP from typed text, or from chosen files; never from both at once.

import type { NewSopReply } from '../../../shared/requests/capture.ts';
import { isPictureFile } from '../../rules/capture/draft.ts';
import type { App } from '../app.ts';
import { buildNewSop, type NewSop } from './build.ts';
import { toUploadedFile } from './draft-sources.ts';
import { keepForLater } from './ending.ts';

/** From a draft, or from the screenshots of a session: New SOP finds them again. */
export async function writeUpFromText(app: App): Promise<void> {
  await keepForLater(app);
  app.stores.capture.setCaptureMode('file');
  app.stores.places.showScreen('sop');
}

async function sendFiles({ bridge, profile }: App, chosen: readonly File[]): Promise<NewSopReply> {
  const read = (pictures: boolean) =>
    Promise.all(chosen.filter((file) => isPictureFile(file) === pictures).map(toUploadedFile));
  const [documents, pictures] = await Promise.all([read(false), read(true)]);
  if (pictures.length === 0) return bridge.captureUpload({ ...profile(), files: documents });
  if (documents.length === 0) return bridge.captureUploadImages({ ...profile(), files: pictures, ordered: false });
  return bridge.captureBuildMixed({
    ...profile(),
    sources: [
      { kind: 'files', files: documents },
      { kind: 'images', files: pictures },
    ],
  });
}

function toldOf(files: readonly File[], { folder }: NewSop): string {
  const material = files.every(isPictureFile) ? 'images' : 'uploaded document';
  return `SOP generated from ${files.length === 0 ? 'text' : material}${folder ? ` — saved to ${folder}` : ''}`;
}

/** The text and the files stay until they have become an SOP. */
export async function submitTextCapture(app: App): Promise<boolean> {
  const { capture } = app.stores;
  const { textValue, textFiles: files } = capture.get();
  const hasText = textValue.trim() !== '';
  if (hasText === files.length > 0) return false;
  return buildNewSop(app, {
    async send() {
      const reply = await (hasText
        ? app.bridge.captureText({ ...app.profile(), input: textValue })
        : sendFiles(app, files));
      // Whoever has left meanwhile may have come back and begun another.
      if (reply.ok && capture.get().textValue === textValue) capture.setTextValue('');
      if (reply.ok) capture.setTextFiles(capture.get().textFiles.filter((file) => !files.includes(file)));
      return reply;
    },
    crashed: 'Processing failed',
    showsCards: true,
    told: (sop) => toldOf(files, sop),
  });
}
