// Small Word and PDF files, written by hand so that a test decides every byte that matters.

import { buffer } from 'node:stream/consumers';
import { deflateSync } from 'node:zlib';
import { ZipFile } from 'yazl';
import { NS, STRICT_NS } from '../../src/main/authoring/readers/docx/word-xml.ts';

/**
 * Makes one attribute for each prefix, for the root element of a part. The prefixes used in the
 * snippets below must be among them, or the XML has unbound names.
 */
const declared = (names: Record<string, string>) =>
  Object.entries(names)
    .map(([prefix, uri]) => `xmlns:${prefix}="${uri}"`)
    .join(' ');

/**
 * The text goes in unescaped, so an ampersand or angle bracket must arrive as an entity. The space
 * attribute keeps blanks at either end of the text.
 */
export const run = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`;
/**
 * The name must be a key of the pictures given to makeDocx, which uses it as the relationship id
 * too.
 */
export const drawing = (name: string) => `<w:r><w:drawing><a:blip r:embed="${name}"/></w:drawing></w:r>`;
export const paragraph = (text: string, more = '') => `<w:p>${run(text)}${more}</w:p>`;
export const styled = (style: string, text: string) =>
  `<w:p><w:pPr><w:pStyle w:val="${style}"/></w:pPr>${run(text)}</w:p>`;

export interface DocxParts {
  /** By file name, which is also the id by which the body refers to it. */
  pictures?: Record<string, Uint8Array>;
  /**
   * Takes the place of the default Heading1 style and is not added to it, so a test that passes
   * styles must bring its own headings.
   */
  styles?: string;
  numbering?: string;
  footnotes?: string;
  /** As Word saves "Strict Open XML". */
  strict?: boolean;
  /** What stands before the document's first element. */
  prologue?: string;
}

export function makeDocx(body: string, parts: DocxParts = {}): Promise<Buffer> {
  const { pictures = {}, styles, numbering = '', footnotes = '', strict = false, prologue = '' } = parts;
  // Strict names replace only the prefixes they share with the usual ones; the rest stay.
  const names = strict ? { ...NS, ...STRICT_NS } : NS;
  const namespaces = declared(names);
  const zip = new ZipFile();
  const add = (name: string, content: string | Uint8Array) => zip.addBuffer(Buffer.from(content), `word/${name}`);
  // The type is built from the chosen relationship namespace, so a strict file gets strict
  // relationships as well.
  const relationships = Object.keys(pictures).map(
    (name) => `<Relationship Id="${name}" Type="${names.r}/image" Target="media/${name}"/>`,
  );
  add('document.xml', `${prologue}<w:document ${namespaces}><w:body>${body}</w:body></w:document>`);
  add('_rels/document.xml.rels', `<Relationships>${relationships.join('')}</Relationships>`);
  const heading = '<w:style w:type="paragraph" w:styleId="Heading1"/>';
  add('styles.xml', `<w:styles ${namespaces}>${styles ?? heading}</w:styles>`);
  add('footnotes.xml', `<w:footnotes ${namespaces}>${footnotes}</w:footnotes>`);
  add('numbering.xml', `<w:numbering ${namespaces}>${numbering}</w:numbering>`);
  for (const [name, bytes] of Object.entries(pictures)) add(`media/${name}`, bytes);
  // Must come after the last part is added; without it the output stream would not end and the
  // promise would stay pending.
  zip.end();
  return buffer(zip.outputStream);
}

export interface PdfPicture {
  width: number;
  height: number;
  /** Three bytes a pixel; with `bilevel`, one bit. */
  pixels: Uint8Array;
  /**
   * Each row of bits is filled up to a whole byte, so a picture 10 pixels wide needs 2 bytes a
   * row.
   */
  bilevel?: boolean;
  /** `bilevel`, and only its black is painted. */
  stencil?: boolean;
}

export interface PdfPage {
  lines?: string[];
  pictures?: PdfPicture[];
  /** The entries of one each, such as "/Subtype/FreeText". */
  annotations?: string[];
  /** What the stamp of a signature shows, beside the first line. */
  stamp?: string;
  /** A deflated content stream, in place of the lines and pictures. */
  packed?: Uint8Array;
}

/**
 * The colour needs three values, which the fill repeats: 2 by 1 pixels of 255, 0, 0 make six
 * bytes.
 */
export const plainPixels = (width: number, height: number, color: number[]): PdfPicture => ({
  width,
  height,
  pixels: Buffer.alloc(width * height * 3, Buffer.from(color)),
});

/**
 * Left open so that the appearance can be appended. The rectangle is 200 by 12, the same as the
 * form's box, so the stamp is shown unscaled.
 */
const SIGNATURE = '/Subtype/Widget/F 4/FT/Sig/T(signature)/Rect[120 780 320 792]';

/** A picture that stands on several pages is stored once. */
export function makePdf(pages: PdfPage[], trailer = ''): Buffer {
  // An object's number is its index plus one, and push returns the new length, which is the number
  // of the object just added. The second is a placeholder until the page numbers are known; the
  // third is the font.
  const objects = ['<</Type/Catalog/Pages 2 0 R>>', '', '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>'];
  const addStream = (fields: string, packed: Uint8Array) =>
    objects.push(
      `<<${fields}/Filter/FlateDecode/Length ${packed.length}>>stream\n${Buffer.from(packed).toString('latin1')}\nendstream`,
    );
  const addForm = (text: string) =>
    addStream(
      '/Subtype/Form/BBox[0 0 200 12]/Resources<</Font<</F 3 0 R>>>>',
      deflateSync(`BT /F 9 Tf 0 2 Td (${text}) Tj ET`),
    );
  const numbers = new Map<PdfPicture, number>();
  for (const picture of new Set(pages.flatMap(({ pictures = [] }) => pictures))) {
    const kind = picture.bilevel
      ? '/ColorSpace/DeviceGray/BitsPerComponent 1'
      : '/ColorSpace/DeviceRGB/BitsPerComponent 8';
    // An image mask may have no colour space, so this replaces the whole kind. By default its 0
    // bits are painted, which are the black ones in a grey picture.
    const pixels = picture.stencil ? '/ImageMask true/BitsPerComponent 1' : kind;
    const fields = `/Subtype/Image/Width ${picture.width}/Height ${picture.height}${pixels}`;
    numbers.set(picture, addStream(fields, deflateSync(picture.pixels)));
  }

  const kids = pages.map(({ lines = [], pictures = [], annotations = [], stamp, packed }) => {
    const shown = pictures.map((picture) => numbers.get(picture));
    // The quote operator moves down by the leading of 14 before it shows a line, so the first line
    // stands at 786 and the second at 772.
    const text = `BT /F 11 Tf 14 TL 40 800 Td ${lines.map((line) => `(${line})'`).join(' ')} ET`;
    const painting = shown.map((number) => ` q 200 0 0 100 40 40 cm /P${number} Do Q`).join('');
    const contents = addStream('', packed ?? deflateSync(text + painting));
    const resources = `/Font<</F 3 0 R>>/XObject<<${shown.map((number) => `/P${number} ${number} 0 R`).join('')}>>`;
    const signed = stamp ? [`${SIGNATURE}/AP<</N ${addForm(stamp)} 0 R>>`] : [];
    const notes = [...annotations, ...signed].map((entries) => `<</Type/Annot${entries}>>`);
    return objects.push(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<<${resources}>>/Contents ${contents} 0 R/Annots[${notes.join(' ')}]>>`,
    );
  });
  objects[1] = `<</Type/Pages/Count ${kids.length}/Kids[${kids.map((number) => `${number} 0 R`).join(' ')}]>>`;

  let file = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [at, object] of objects.entries()) {
    // The offset has to be taken before the object is appended. The header is 9 characters long,
    // so the first entry is 0000000009.
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
  }
  const end = `trailer<</Size ${objects.length + 1}/Root 1 0 R${trailer}>>\nstartxref\n${file.length}\n%%EOF`;
  // Latin-1 writes one byte for each character, so the string lengths used as offsets are byte
  // positions; UTF-8 would widen the compressed bytes and shift them.
  return Buffer.from(file + table + end, 'latin1');
}
