// Reads a Word file into text with picture markers, and its pictures. Runs in the reader's process only.

import { errorCode } from '../../../../shared/errors.ts';
import { assertPackageBounds, damagedFile } from '../../../packages/package-limits.ts';
import type { ZipEntry } from '../../../packages/zip/zip-format.ts';
import { readZip, type ZipArchive } from '../../../packages/zip/zip-reader.ts';
import { createElementList, type ImportResult, PASSWORD_FAILURE } from '../import-records.ts';
import { shownPictureType } from '../picture-type.ts';
import { createListNumbers } from './list-numbers.ts';
import { readStyles } from './styles.ts';
import { readNotes, walkBody } from './walk-body.ts';
import { childOf, childrenOf, parseXml } from './word-xml.ts';

const DAMAGED = 'This Word document is damaged and can’t be read.';
const COMPOUND_FILE = Buffer.from('d0cf11e0', 'hex');
/**
 * The container keeps its stream names in UTF-16LE, so a search for the name in single-byte text
 * would miss it.
 */
const ENCRYPTED_STREAM = Buffer.from('EncryptedPackage', 'utf16le');

/** A protected document is no ZIP archive, but an older kind of container with the archive sealed inside. */
const isProtected = (bytes: Buffer) => bytes.subarray(0, 4).equals(COMPOUND_FILE) && bytes.includes(ENCRYPTED_STREAM);

/**
 * Protection is checked before the ZIP reader sees the bytes, so that a sealed file gets the
 * password failure, which is told by the error's name and not its class.
 */
async function openArchive(bytes: Buffer): Promise<ZipArchive> {
  if (isProtected(bytes)) throw Object.assign(new Error('The document is encrypted'), { name: PASSWORD_FAILURE });
  // A view on the same memory, cut off at the end of the file: of 100 bytes, a read of 20 at
  // position 90 gives 10 and does not throw.
  const read = async (position: number, length: number) => bytes.subarray(position, position + length);
  const archive = await readZip({ size: bytes.length, read }).catch((error: unknown) => {
    throw errorCode(error) === 'EPKGDAMAGED' ? damagedFile('docx', undefined, DAMAGED) : error;
  });
  // Has to come before the archive is returned, as nothing may be unpacked until its entries are
  // within bounds.
  assertPackageBounds(archive.entries);
  return archive;
}

async function openParts(bytes: Buffer) {
  const archive = await openArchive(bytes);
  const entries = new Map(archive.entries.map((entry) => [entry.name, entry]));
  const unpacked = new Map<ZipEntry, Promise<Buffer | null>>();

  // A part that is absent gives undefined, one that can't be unpacked rejects. Callers rely on the
  // difference.
  async function xml(name: string) {
    const entry = entries.get(name);
    return entry && parseXml(await archive.unpacked(entry));
  }

  /** Unpacked once, however often it is placed. Null when it cannot be read. */
  function picture(entry: ZipEntry): Promise<Buffer | null> {
    // The promise is kept, not its bytes, so a second request shares work still under way. A
    // failure is kept as null too and not tried again.
    const content = unpacked.get(entry) ?? archive.unpacked(entry).catch(() => null);
    unpacked.set(entry, content);
    return content;
  }

  return { entries, xml, picture };
}

/** By relationship id. A target with ".." or an address in it names no part. */
async function pictureEntries({ entries, xml }: Awaited<ReturnType<typeof openParts>>) {
  const relationships = (await xml('word/_rels/document.xml.rels')) ?? (await xml('_rels/.rels'));
  const found = new Map<string | null, ZipEntry>();
  for (const relationship of childrenOf(childrenOf(relationships)[0])) {
    const target = relationship.getAttribute('Target') ?? '';
    // "media/image1.png" is looked up as "word/media/image1.png"; "/word/media/image1.png" only
    // loses its slash and finds the same entry.
    const entry = entries.get(target.startsWith('/') ? target.slice(1) : `word/${target}`);
    if (entry && relationship.getAttribute('Type')?.includes('/image'))
      found.set(relationship.getAttribute('Id'), entry);
  }
  return found;
}

export async function extractDocx(bytes: Buffer): Promise<ImportResult> {
  const parts = await openParts(bytes);
  const pictures = await pictureEntries(parts);
  // Absent and unreadable parts both become undefined, so a broken style sheet costs headings or
  // numbers but not the import. The main document is read without this, and its failure ends the
  // import.
  const optional = (name: string) => parts.xml(name).catch(() => undefined);
  const styles = readStyles(await optional('word/styles.xml'));
  const listNumber = createListNumbers(await optional('word/numbering.xml'), styles);
  const notes = readNotes([await optional('word/footnotes.xml'), await optional('word/endnotes.xml')]);
  const document = await parts.xml('word/document.xml');
  if (!document) throw new Error('[docx extract] word/document.xml not found in ZIP');
  const body = childOf(childOf(document, 'w:document'), 'w:body');
  if (!body) throw new Error('[docx extract] <w:body> not found in document.xml');

  const list = createElementList('docx');
  async function offerPicture(entry: ZipEntry): Promise<void> {
    // Asked before unpacking, so a picture without room is never decompressed.
    if (!list.hasRoomFor(entry.size)) return list.skipPicture();
    const content = await parts.picture(entry);
    if (!content) return;
    const type = shownPictureType(content);
    if (type === null) list.leaveUnshown();
    else list.addPicture(content, type);
  }

  // The walk is lazy and the list counter advances with it, so go through it once and in order.
  // Awaiting each picture keeps it in its place between the texts.
  for (const piece of walkBody(body, { styles, listNumber, notes })) {
    // False for a text and undefined for an id without an image entry; neither offers a picture.
    const entry = 'pictureId' in piece && pictures.get(piece.pictureId);
    if (entry) await offerPicture(entry);
    if ('text' in piece) list.addText(piece.text, piece.heading);
  }
  return list.result();
}
