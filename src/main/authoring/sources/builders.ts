// Makes a fragment of any source. Text and documents are built here; screenshots and pictures by the capture room.

import type { ContentSource, UploadedFile } from '../../../shared/content-sources.ts';
import { withoutMarkers } from '../../../shared/picture-markers.ts';
import { listOf } from '../../../shared/plain.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import { authorNoteLine, fileLine } from '../../../shared/source-text.ts';
import { type BuildContext, removeWorkingDir } from '../../capture/builds/fragments.ts';
import { standardizeSteps } from '../../packages/new-manifest.ts';
import { applyImportedChangeHistory } from '../../versions/changes/imported-history.ts';
import { processDocument } from '../orchestrator/orchestrator.ts';
import type { ImportedImage } from '../readers/import-records.ts';
import { textlessWarning } from '../readers/import-warnings.ts';
import { attachDocxImages, materializeImportedImages } from '../readers/place-pictures.ts';
import { readUpload } from '../readers/read-upload.ts';
import { createUploadBudget } from '../readers/upload-budget.ts';
import type { AuthoringSurroundings } from '../surroundings.ts';
import type { Aim, BuildFragment, Fragment } from './fragment.ts';

/** What one request builds with. The folders that it makes last until the request ends. */
export interface Workbench {
  build: BuildFragment;
  makeFolder(): Promise<string>;
}

/**
 * Aim 'add' alone counts as an addition; 'new' and 'replace' are both written as a whole SOP.
 */
async function writeFromText(
  around: AuthoringSurroundings,
  text: string,
  { author, department, assumed, signal }: BuildContext,
  { aim, detectChangelog }: { aim: Aim; detectChangelog: boolean },
) {
  const { client, print, clock } = around;
  // Asked once for each build, so the language that the text is written in is also the one noted
  // on the document.
  const voice = around.voice();
  const facts = { author, department, assumed, createdAt: new Date(clock.now()).toISOString() };
  const asked = { ...facts, detectChangelog, isAddition: aim === 'add' };
  const document = await processDocument(text, { client, print, signal, ...voice, ...asked });
  return standardizeSteps({ ...document, authoring_language: voice.language });
}

/** Also says of which files there is no text: the user would look for it in vain. */
async function readFiles(
  { helpers, log, onlooker }: AuthoringSurroundings,
  files: UploadedFile[],
  { signal }: BuildContext,
) {
  // One budget takes the files of an upload in turn. Its noteSkipped goes back to the caller,
  // because the document that it notes things on does not exist yet.
  const budget = createUploadBudget();
  const texts: string[] = [];
  const pictures: ImportedImage[] = [];
  const warnings: string[] = [];
  let hasText = false;
  for (const { buffer, filename, note = '' } of files) {
    const read = await readUpload(buffer, filename, { helpers, log, onlooker, signal });
    const { text, images } = budget.place(read);
    pictures.push(...images);
    // A text made of picture markers alone counts as no text.
    const isTextless = withoutMarkers(text) === '';
    hasText ||= !isTextless;
    // Counted on the file as it was read, not on what the budget placed, so a file that did hold
    // pictures is not reported as empty.
    const isEmpty = read.images.length + read.imagesSkipped + read.imagesUnshown === 0;
    if (isTextless) warnings.push(textlessWarning(filename, isEmpty));
    const noteLines = note.trim() ? [authorNoteLine(note.trim())] : [];
    texts.push([...noteLines, fileLine(filename), text].join('\n'));
  }
  // Each file adds at least its file line, so the joined text cannot show that nothing was
  // readable. Two scans without text, even with author notes, give '' here, and buildFilesFragment
  // then refuses them before a model is asked.
  return { text: hasText ? texts.join('\n\n') : '', pictures, warnings, noteSkipped: budget.noteSkipped };
}

function createBuilder(around: AuthoringSurroundings, context: BuildContext, makeFolder: Workbench['makeFolder']) {
  const { capture } = around;

  async function buildTextFragment(text: string, aim: Aim): Promise<Fragment | Failure> {
    if (text.trim() === '') return failure('No text supplied');
    return { ok: true, document: await writeFromText(around, text, context, { aim, detectChangelog: false }) };
  }

  async function buildFilesFragment(files: UploadedFile[], aim: Aim): Promise<Fragment | Failure> {
    const { text, pictures, warnings, noteSkipped } = await readFiles(around, files, context);
    if (text === '') return failure('No text could be extracted from the uploaded files');
    const document = await writeFromText(around, text, context, { aim, detectChangelog: true });
    document.warnings = [...listOf(document.warnings), ...warnings];
    // Needs a document written with detectChangelog on, as it is above. Provenance is kept aside
    // only for the source that begins a new SOP.
    applyImportedChangeHistory(document, { stashProvenance: aim === 'new' });
    noteSkipped(document);
    const { attached, unmatched: imagesUnmatched } = attachDocxImages(document, pictures);
    // When no step took a picture, no folder is made and the fragment has no `wd`. The count of
    // unmatched pictures is still told.
    if (attached.size === 0) return { ok: true, document, imagesUnmatched };
    const wd = await makeFolder();
    await materializeImportedImages(document, attached, wd);
    return { ok: true, document, imagesUnmatched, wd };
  }

  return async function buildMergeFragment(source: ContentSource | null, aim: Aim): Promise<Fragment | Failure> {
    // The capture room knows only 'new' and 'add', so a replacement reaches it as 'add'. Files and
    // text get the aim unchanged.
    const captureAim = aim === 'replace' ? 'add' : aim;
    switch (source?.kind) {
      case 'capture':
        return capture.buildCaptureFragment(context, captureAim);
      case 'manual':
        return capture.buildManualFragment(source.sequence ?? [], context, captureAim);
      case 'images':
        return capture.buildImagesFragment(source.files, context, source.ordered === true);
      case 'files':
        return buildFilesFragment(source.files, aim);
      case 'text':
        return buildTextFragment(source.text, aim);
      case 'reprocess':
        // Its steps come from an existing SOP, which buildReprocessFragment opens in a folder from
        // the same workbench.
        return failure('Reprocess can only be saved as a new version.');
      default:
        return failure('Unknown content source');
    }
  };
}

/** Whatever becomes of `work`, every working folder of its fragments is gone afterwards. */
export async function atWorkbench<Answer>(
  around: AuthoringSurroundings,
  context: BuildContext,
  work: (workbench: Workbench) => Promise<Answer>,
): Promise<Answer> {
  // A folder may be reported twice, by makeFolder and by the fragment that carries it; the Set has
  // it removed once. Fragments without a folder put undefined in, so removeWorkingDir must go on
  // accepting that.
  const folders = new Set<string | undefined>();

  async function makeFolder(): Promise<string> {
    const folder = await around.documents.makeNewWorkingDir();
    // Noted before it is handed out, so that a build which throws halfway still has its folder
    // removed.
    folders.add(folder);
    return folder;
  }

  const buildMergeFragment = createBuilder(around, context, makeFolder);
  const build: BuildFragment = async (source, aim = 'add') => {
    const fragment = await buildMergeFragment(source, aim);
    // Catches the folders that the capture room made by itself, which never went through
    // makeFolder.
    if (fragment.ok) folders.add(fragment.wd);
    return fragment;
  };

  try {
    // The await matters: without it the finally block would run as soon as `work` gave its
    // promise, and delete folders still in use. For the same reason an answer must not point into
    // a folder that is to be read later.
    return await work({ build, makeFolder });
  } finally {
    await Promise.all([...folders].map(removeWorkingDir));
  }
}
