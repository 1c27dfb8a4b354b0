// Exported files as other people's readers see them.

import { buffer } from 'node:stream/consumers';
import { DOMParser, type Document, type Element, onWarningStopParsing } from '@xmldom/xmldom';
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import sharp from 'sharp';
import yauzl from 'yauzl';

/** Typed into a field, each of these would break out of a careless writer. */
export const HOSTILE = `<img src=x onerror=alert(1)> </style> <!-- a --> $& "q" 'q' a|b &copy; [x](y) *z* 🧤`;

/**
 * Even a warning stops the parser with an error, so sloppy markup fails the test instead of being
 * quietly repaired.
 */
const parseXml = (xml: string): Document =>
  new DOMParser({ onError: onWarningStopParsing }).parseFromString(xml, 'text/xml');

/**
 * Descendants at any depth, in document order; the copy into an array gives callers `map`,
 * `filter` and `slice`.
 */
export const elementsIn = (root: Document | Element, tag: string): Element[] => [...root.getElementsByTagName(tag)];

const WORD_MARKS: Record<string, string> = { 'w:br': '\n', 'w:tab': '\t' };

/**
 * Takes text from `w:t` alone, since the text content of a run around it would repeat the same
 * words. A run holding "a", a `w:br` and "b" gives nothing for itself, then "a", a line feed and
 * "b".
 */
const paragraphText = (paragraph: Element) =>
  elementsIn(paragraph, '*')
    .map(({ tagName, textContent }) => (tagName === 'w:t' ? textContent : (WORD_MARKS[tagName] ?? '')))
    .join('');

/** Fails when any part of it is not well-formed. */
export async function readWord(bytes: Uint8Array) {
  const zip = await yauzl.fromBufferPromise(Buffer.from(bytes));
  const entries = new Map<string, Buffer>();
  for await (const entry of zip.eachEntry())
    entries.set(entry.fileName, await buffer(await zip.openReadStreamPromise(entry)));
  const named = (pattern: RegExp) => [...entries].filter(([name]) => pattern.test(name)).map(([, content]) => content);
  // The parsed parts are thrown away; this pass is there to throw on a malformed one, relationship
  // parts included.
  for (const part of named(/\.(xml|rels)$/)) parseXml(String(part));

  // Paragraphs without text, such as one that holds just a picture, leave no entry, so positions
  // count the ones with words.
  const paragraphsIn = (part: Document) => elementsIn(part, 'w:p').map(paragraphText).filter(Boolean);
  const body = parseXml(String(entries.get('word/document.xml')));
  const headers = named(/^word\/header\d+\.xml$/).map((part) => parseXml(String(part)));
  return {
    entries,
    body,
    headers,
    paragraphs: paragraphsIn(body),
    banners: headers.flatMap(paragraphsIn),
    pictures: named(/^word\/media\/./),
  };
}

/** With raw HTML let through, as many viewers do. */
export function readMarkdown(markdown: string): Element[] {
  const html = micromark(markdown, { allowDangerousHtml: true, extensions: [gfm()], htmlExtensions: [gfmHtml()] });
  // The body gives the parser a single root and is the first element found, so `slice(1)` drops
  // it. The HTML is read as XML, so a raw tag left unclosed makes this throw.
  return elementsIn(parseXml(`<body>${html}</body>`), '*').slice(1);
}

/** Each page's text, with a line feed where a line ends, and the pixels of every picture. */
export async function readPdf(bytes: Uint8Array) {
  const { getDocument, OPS } = await import('pdfjs-dist/legacy/build/pdf.mjs');
  // pdf.js refuses a Buffer and may take over the memory it is given, so it gets a plain copy and
  // the caller's bytes stay usable.
  const loading = getDocument({ data: new Uint8Array(bytes), verbosity: 0 });
  const pdf = await loading.promise;
  const found = { pages: [] as string[], pictures: [] as Buffer[], links: [] as string[] };
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    found.pages.push(items.map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : '')).join(''));
    // `unsafeUrl` is the address as the file has it, before pdf.js judges it; annotations without
    // one add nothing.
    found.links.push(...(await page.getAnnotations()).flatMap(({ unsafeUrl }) => unsafeUrl ?? []));
    const { fnArray, argsArray } = await page.getOperatorList();
    // The two arrays run in parallel: the arguments at an index belong to the operator at that
    // index, and a painted picture's first argument is its name.
    for (const [name] of argsArray.filter((_, at) => fnArray[at] === OPS.paintImageXObject)) {
      // pdf.js keeps objects shared between pages under names with this prefix, apart from the
      // page's own.
      const store = name.startsWith('g_') ? page.commonObjs : page.objs;
      // With a callback, `get` waits until the picture is decoded; without one it throws if that
      // isn't done yet.
      const { data, width, height } = await new Promise<{ data: Uint8Array; width: number; height: number }>(
        (resolve) => store.get(name, resolve),
      );
      // A 10 by 10 picture of 400 bytes has alpha, one of 300 has not.
      const channels = data.length === width * height * 4 ? 4 : 3;
      found.pictures.push(await sharp(data, { raw: { width, height, channels } }).png().toBuffer());
    }
  }
  await loading.destroy();
  return found;
}

/**
 * Reads up to the closing double quote, in document order. A subtype with a plus sign, as in
 * `svg+xml`, doesn't match.
 */
export const picturesInHtml = (html: string): Buffer[] =>
  [...html.matchAll(/data:image\/\w+;base64,([^"]+)/g)].map(([, base64 = '']) => Buffer.from(base64, 'base64'));

/** Also under a clear alpha, from where anybody could bring it back. */
export async function hasRedPixel(picture: Uint8Array): Promise<boolean> {
  const data = await sharp(picture).ensureAlpha().raw().toBuffer();
  // Each fourth byte is a red one, with green and blue behind it. 255, 0, 0 counts whatever its
  // alpha, while 200, 0, 0 doesn't, because red must be above 200.
  return data.some((red, at) => at % 4 === 0 && red > 200 && (data[at + 1] ?? 0) < 40 && (data[at + 2] ?? 0) < 40);
}
