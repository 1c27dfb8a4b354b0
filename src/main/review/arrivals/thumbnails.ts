// The small pictures of the cards, kept on this computer. A package's pictures come from outside,
// so only the sandboxed decoder reads them.

import { createHash } from 'node:crypto';
import path from 'node:path';
import type { Step, StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, listOf } from '../../../shared/plain.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { contentsOf, type PackageFile } from '../../packages/package-reader.ts';
import {
  hasEditedImage,
  type ImageSource,
  resolveStepFramePaths,
  stepImageSources,
} from '../../packages/step-image.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import type { Decode } from '../../pictures/pixels.ts';
import type { Area } from '../surroundings.ts';

/**
 * Makes a small JPEG for a step of a package and keeps it in a cache folder named after the item.
 * A request first looks for a picture whose name matches the package's present state. Only on a
 * miss is the package opened, a source chosen, decoded and scaled, and the result written;
 * pictures of other states are then deleted. Whole folders go when an item is dropped or no longer
 * needed.
 */
export type Thumbnails = ReturnType<typeof createThumbnails>;

const THUMB_EDGE = 480;
const JPEG_QUALITY = 78;
const MAX_IMAGE_BYTES = 40 * 1024 * 1024;
/**
 * Either a step's own id or, for a step without one, `n:` and its place.
 */
const STEP_KEY = /^(?:[\w-]{1,80}|n:\d{1,5})$/;

function entryName(stored: string): string | null {
  // Packages may store Windows separators: `.\frames\a.png` becomes `frames/a.png`. Absolute
  // paths, drive letters, NUL characters and `..` parts give null, which matches no entry.
  const name = stored.replaceAll('\\', '/').replace(/^\.\//, '');
  return /^\/|^[a-z]:|\0/i.test(name) || name.split('/').includes('..') ? null : name;
}

function sourcesOf(manifest: StoredManifest, key: string): ImageSource[] {
  const steps = listOf(manifest.steps).map((step) => fieldsOf<Step>(step));
  // Places count from zero, so the third step without an id of its own is `n:2`. When two steps
  // share an id, the first one is taken.
  const at = steps.findIndex(({ id }, place) => (id || `n:${place}`) === key);
  const step = steps[at];
  // An unknown key gives the place -1, and so no step.
  if (!step || step.is_section_header) return [];
  const sources = stepImageSources(step, resolveStepFramePaths(manifest)[at] ?? '');
  // A marked picture is drawn from the captured one, and may show what the edited one hides.
  return hasEditedImage(step) ? sources.filter(({ kind }) => kind !== 'annotated') : sources;
}

async function bytesOf(opened: PackageFile, source: ImageSource): Promise<Buffer | null> {
  if (source.kind === 'inline') return Buffer.from(source.b64, 'base64');
  const entry = opened.entries.find(({ name }) => name === entryName(source.path));
  // The declared size is checked before unpacking, so that a huge entry is not unpacked just to be
  // refused.
  return entry && entry.size <= MAX_IMAGE_BYTES ? opened.unpacked(entry).catch(() => null) : null;
}

async function shownImageBytes(opened: PackageFile, pkg: string, key: string): Promise<Buffer | null> {
  for (const source of sourcesOf((await contentsOf(opened, pkg)).manifest, key)) {
    const bytes = await bytesOf(opened, source);
    // Inline pictures have no declared size, so the real length is checked here too. A source that
    // is empty, too large or unreadable gives way to the next.
    if (bytes && bytes.length > 0 && bytes.length <= MAX_IMAGE_BYTES) return bytes;
  }
  return null;
}

/**
 * Hashing gives a fixed length and only hex digits, so a key such as `n:2` brings no colon into a
 * file name.
 */
const nameFor = (...facts: unknown[]) => createHash('sha256').update(facts.join('|')).digest('hex').slice(0, 16);

export function createThumbnails({ area, cacheDir, decode }: { area(): Area; cacheDir: string; decode: Decode }) {
  async function render(pkg: string, key: string): Promise<Buffer | null> {
    const bytes = await area().packages.withPackage(pkg, (opened) => shownImageBytes(opened, pkg, key));
    if (!bytes) return null;
    const [{ width, height, data }, sharp] = await Promise.all([decode(bytes), loadSharp()]);
    // Fitted inside 480 by 480 without enlarging: 1920 by 1080 becomes 480 by 270. JPEG has no
    // transparency, hence the white background.
    return sharp(data, { raw: { width, height, channels: 4 } })
      .resize(THUMB_EDGE, THUMB_EDGE, { fit: 'inside', withoutEnlargement: true })
      .flatten({ background: '#ffffff' })
      .jpeg({ quality: JPEG_QUALITY })
      .toBuffer();
  }

  /** The path of the step's thumbnail; null when it has none. `id` names the item's place in the cache. */
  async function thumbnailFor(pkg: string, id: string, key: string): Promise<string | null> {
    const { files, clock } = area();
    // The id becomes a folder name below, so it is checked before any path is built from it.
    const found = isValidDocId(id) && STEP_KEY.test(key) && (await files.stat(pkg).catch(() => null));
    if (!found) return null;
    const folder = path.join(cacheDir, id);
    // A package saved again has another time or size, and so another prefix; its old pictures are
    // no longer found.
    const state = nameFor(found.mtimeMs, found.size, THUMB_EDGE);
    const file = path.join(folder, `${state}-${nameFor(key)}.jpg`);
    // An empty file counts as missing and is made again.
    if ((await files.stat(file).catch(() => null))?.size) return file;

    // A failure is not remembered, so the next request tries again.
    const jpeg = await render(pkg, key).catch(() => null);
    if (!jpeg) return null;
    await files.mkdir(folder, { recursive: true });
    await writeFileSafely(file, jpeg, { files, clock });
    // An older picture may show what somebody has blurred since, on whichever computer.
    for (const name of await files.readdir(folder)) {
      // The prefix is shared by all steps of one state, so the pictures of the other steps stay.
      if (!name.startsWith(state)) await files.rm(path.join(folder, name), { force: true }).catch(() => {});
    }
    return file;
  }

  async function dropThumbsFor(id: string): Promise<void> {
    // The removal below is recursive, so nothing but a valid id may reach the path.
    if (!isValidDocId(id)) return;
    const { files } = area();
    await files.rm(path.join(cacheDir, id), { recursive: true, force: true }).catch(() => {});
  }

  /** The others were decided on elsewhere. Never fails. */
  async function keepThumbsOf(isNeeded: (id: string) => boolean): Promise<void> {
    for (const id of await area()
      .files.readdir(cacheDir)
      .catch(() => []))
      if (!isNeeded(id)) await dropThumbsFor(id);
  }

  return { thumbnailFor, dropThumbsFor, keepThumbsOf };
}
