// Pictures that lie in their SOP's file whole under a veil: when their edit ended, nobody could tell yet what its blurs
// hide on them. The clear ones wait here, in a folder for this computer's user alone, until they have been read and the
// page has put them in the veil's place. Also the next start finds them.

import { createHash, randomBytes } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import path from 'node:path';
import type { SavedBlur } from '../../../shared/blurs.ts';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf, isOneOf, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { sniffImageType } from '../../pictures/picture-type.ts';
import { nothingButHatch } from '../hatch.ts';
import type { StepBlur } from '../session/session.ts';
import { ID_LENGTH, type PhotoItem, type TurnedPicture } from '../session/state.ts';

/** A picture that its SOP doesn't show may still be in a copy which nobody has opened yet. */
const KEPT_MS = 30 * 24 * 60 * 60 * 1000;
const RECORD_ENDING = '.json';
const LOOK_EVERY_MS = 100;
/** Each answer means a save of the SOP. */
const GATHER_MS = 8000;

interface KeptPhoto {
  key: string;
  /** Where it was known. */
  id?: string | undefined;
  /** Where its clear bytes lie in the edit's file, which holds them all: a file for each would take far longer. */
  from: number;
  bytes: number;
  isBrought?: boolean;
  /** The id of the picture that stands in the SOP for it; none where others are only compared with it. */
  veil?: string;
  /** By how many quarters the veil has been turned since. */
  turned?: number;
}

/** What one edit left. */
interface Left {
  sop: string;
  since: number;
  blurs: readonly unknown[];
  photos: readonly KeptPhoto[];
}

export interface VeilsDeps {
  folder: string;
  clock: Clock;
  /** A session that no page has open. */
  openApart(restore: unknown): { session: StepBlur; end(): void };
}

export type Veils = ReturnType<typeof createVeils>;

const idOf = (veil: Buffer): string => createHash('sha256').update(veil).digest('hex').slice(0, ID_LENGTH);

function readPhoto(stored: unknown): KeptPhoto[] {
  const { key, id, from, bytes, veil, turned, isBrought } = fieldsOf<KeptPhoto>(stored);
  if (typeof from !== 'number' || typeof bytes !== 'number') return [];
  const photo = { key: textOr(key), id: textOrNull(id) ?? undefined, from, bytes, isBrought: isBrought === true };
  return [{ ...photo, veil: textOrNull(veil) ?? undefined, turned: isOneOf([1, 2, 3], turned) ? turned : undefined }];
}

function readLeft(stored: unknown): Left {
  const { sop, since, blurs, photos } = fieldsOf<Left>(stored);
  return {
    sop: textOr(sop),
    since: Number(since) || 0,
    blurs: listOf(blurs),
    photos: listOf(photos).flatMap(readPhoto),
  };
}

/** A record for each edit, beside its pictures: one that can't be read for a moment waits for the next start. */
function createRecords(folder: string) {
  const fileOf = (name: string) =>
    createStateFile<Left | null>(path.join(folder, name + RECORD_ENDING), {
      read: (stored) => (stored === undefined ? null : readLeft(stored)),
      mode: 0o600,
    });
  let files: Map<string, ReturnType<typeof fileOf>> | null = null;

  function known() {
    if (files) return files;
    const names = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(RECORD_ENDING)) : [];
    files = new Map(names.map((file) => path.basename(file, RECORD_ENDING)).map((name) => [name, fileOf(name)]));
    return files;
  }

  return {
    all: (): [string, Left][] =>
      [...known()].flatMap(([name, file]): [string, Left][] => {
        const left = file.get();
        return left ? [[name, left]] : [];
      }),
    set(name: string, left: Left): Promise<boolean> {
      const file = known().get(name) ?? fileOf(name);
      known().set(name, file);
      return file.set(left);
    },
    async remove(name: string): Promise<void> {
      await known().get(name)?.remove();
      known().delete(name);
    },
  };
}

export function createVeils({ folder, clock, openApart }: VeilsDeps) {
  const records = createRecords(folder);
  const reading = new Map<string, ReturnType<typeof openApart> & { isRetried: boolean }>();

  const allPhotos = () => records.all().flatMap(([, { photos }]) => photos);
  const isVeil = (id: string) => allPhotos().some(({ veil }) => veil === id);

  function stopReading(name: string): void {
    reading.get(name)?.end();
    reading.delete(name);
  }

  async function drop(name: string): Promise<void> {
    stopReading(name);
    await records.remove(name);
    await rm(path.join(folder, name), { force: true }).catch(() => {});
  }

  /** Hides the first ones, and gives what stands for each. The disk holds all that is needed before this ends. */
  async function lay(
    sop: string,
    blurs: readonly SavedBlur[],
    hidden: readonly PhotoItem[],
    compared: readonly PhotoItem[],
  ): Promise<Map<string, Buffer>> {
    const name = randomBytes(8).toString('hex');
    async function take(item: PhotoItem) {
      // A veil of an edit before this one: there is nothing on it.
      if (item.id && isVeil(item.id)) return [];
      const veil = hidden.includes(item) ? await nothingButHatch() : undefined;
      return [{ item, clear: await item.load(), veil }];
    }
    const taken = (await sideBySide([...hidden, ...compared], 8, take)).flat();
    const veils = new Map(taken.flatMap(({ item, veil }) => (veil ? [[item.key, veil]] : [])));
    if (veils.size === 0) return veils;

    let end = 0;
    const photos = taken.map(({ item: { key, id, isBrought }, clear, veil }) => {
      end += clear.length;
      return { key, id, from: end - clear.length, bytes: clear.length, isBrought, veil: veil && idOf(veil) };
    });
    await mkdir(folder, { recursive: true, mode: 0o700 });
    async function write(file: FileHandle): Promise<void> {
      for (const { clear } of taken) await file.writeFile(clear);
    }
    await writeFileSafely(path.join(folder, name), write, { mode: 0o600 });
    if (!(await records.set(name, { sop, since: clock.now(), blurs, photos })))
      throw new Error('the clear pictures could not be kept');
    return veils;
  }

  async function clearOf(name: string, { from, bytes }: KeptPhoto): Promise<Buffer> {
    const file = await open(path.join(folder, name));
    try {
      return (await file.read(Buffer.alloc(bytes), 0, bytes, from)).buffer;
    } finally {
      await file.close();
    }
  }

  /** What the reader fails on gets a second try. */
  function retry(name: string): void {
    const known = reading.get(name);
    if (!known || known.isRetried || !known.session.allRead()) return;
    known.isRetried = true;
    known.session.reread();
  }

  function read(name: string, { blurs, photos }: Left): StepBlur {
    const known = reading.get(name);
    if (known) return known.session;
    const opened = openApart(blurs);
    reading.set(name, { ...opened, isRetried: false });
    const items = photos.map((photo) => {
      const { key, id, from, isBrought } = photo;
      return { key, id, isBrought, name: `${from}`, load: () => clearOf(name, photo) };
    });
    void opened.session.setPhotos(items);
    return opened.session;
  }

  async function pictureOf(name: string, session: StepBlur, photo: KeptPhoto): Promise<string> {
    const { key, turned } = photo;
    const bytes = (await session.bake(key))?.png ?? (await clearOf(name, photo));
    const picture = turned
      ? await (await loadSharp())(bytes)
          .rotate(90 * turned)
          .png()
          .toBuffer()
      : bytes;
    return `data:image/${sniffImageType(picture) ?? 'png'};base64,${picture.toString('base64')}`;
  }

  return {
    lay,
    isVeil,

    /** By veil, the SOP that shows it. */
    all: () =>
      Object.fromEntries(
        records.all().flatMap(([, { sop, photos }]) => photos.flatMap(({ veil }) => (veil ? [[veil, sop]] : []))),
      ),

    /**
     * What is known of these by now, by veil; it waits until that is worth a save. `unread`: how many the reader failed
     * on. Null when no more can be known now, as on a full disk: they stay hidden, and are tried anew the next time.
     */
    async lift(veils: readonly string[]): Promise<{ images: Record<string, string>; unread: number } | null> {
      const wanted = records
        .all()
        .flatMap(([name, left]) =>
          left.photos.flatMap((photo) => (photo.veil && veils.includes(photo.veil) ? [{ name, left, photo }] : [])),
        );
      const sessions = new Map<string, StepBlur>();
      for (const { name, left } of wanted) sessions.set(name, read(name, left));
      const isUnread = ({ name, photo }: (typeof wanted)[number]) => sessions.get(name)?.unread().includes(photo.key);
      const isClosed = ({ name, photo }: (typeof wanted)[number]) => sessions.get(name)?.isOutOfReach(photo.key);
      const isReady = (one: (typeof wanted)[number]) =>
        (isClosed(one) || !sessions.get(one.name)?.uncertain().includes(one.photo.key)) &&
        (!isUnread(one) || reading.get(one.name)?.isRetried);
      const end = clock.elapsed() + GATHER_MS;
      while (!wanted.every(isReady) && clock.elapsed() < end) {
        for (const name of sessions.keys()) retry(name);
        await clock.sleep(LOOK_EVERY_MS);
      }
      const ready = wanted.filter((one) => isReady(one) && !isClosed(one));
      if (ready.length === 0 && sessions.values().every((session) => session.scanned())) {
        for (const name of sessions.keys()) stopReading(name);
        return null;
      }
      const pictures = await sideBySide(ready, 2, async ({ name, photo }) => {
        const session = sessions.get(name);
        return session ? [[photo.veil, await pictureOf(name, session, photo)] as const] : [];
      });
      return { images: Object.fromEntries(pictures.flat()), unread: ready.filter(isUnread).length };
    },

    /** Those of them that nobody will miss. Where the SOP itself is away, its pictures are kept however long. */
    longPast(unseen: readonly string[]): string[] {
      const past = records.all().filter(([, { since }]) => clock.now() - since > KEPT_MS);
      return past.flatMap(([, { photos }]) => photos.flatMap(({ veil = '' }) => (unseen.includes(veil) ? [veil] : [])));
    },

    /** Their SOP shows them again. */
    async lifted(veils: readonly string[]): Promise<void> {
      for (const [name, left] of records.all()) {
        const back = left.photos.flatMap(({ veil = '', from }) => (veils.includes(veil) ? [from] : []));
        const photos = left.photos.filter(({ from }) => !back.includes(from));
        if (photos.length === left.photos.length) continue;
        await (photos.some(({ veil }) => veil) ? records.set(name, { ...left, photos }) : drop(name));
      }
    },

    /** The editor has turned veils: other pictures stand in the SOP now. */
    async noteTurned(turned: readonly TurnedPicture[]): Promise<void> {
      for (const [name, left] of records.all()) {
        const more = turned.flatMap(({ from, id, quarters }) =>
          left.photos
            .filter(({ veil }) => veil === from && !isVeil(id))
            .map((photo) => ({ ...photo, veil: id, turned: ((photo.turned ?? 0) + quarters) % 4 })),
        );
        if (more.length > 0) await records.set(name, { ...left, photos: [...left.photos, ...more] });
      }
    },

    /** The edit that left them has moved its SOP to a copy. */
    async follow(from: string, to: string): Promise<void> {
      for (const [name, left] of records.all())
        if (left.sop === from && from !== to) await records.set(name, { ...left, sop: to });
    },

    stop(): void {
      for (const { end } of reading.values()) end();
    },
  };
}
