// The least that a process must do to read a document: `node bare-reader.mjs <file>`.

import { readFileSync } from 'node:fs';
import { buffer } from 'node:stream/consumers';

/**
 * Reads one document and drops the result, so that the time and memory of the process are those of
 * the reading alone. The ending .pdf chooses the PDF reader, and any other file is read as a ZIP
 * of XML parts. Each reader imports its own libraries, so a run loads only what its kind needs.
 */
async function readDocx(file) {
  const [{ default: yauzl }, { DOMParser }] = await Promise.all([import('yauzl'), import('@xmldom/xmldom')]);
  const zip = await yauzl.openPromise(file);
  for await (const entry of zip.eachEntry()) {
    const bytes = await buffer(await zip.openReadStreamPromise(entry));
    if (/\.(xml|rels)$/.test(entry.fileName)) new DOMParser().parseFromString(String(bytes), 'text/xml');
  }
}

async function readPdf(file) {
  const [{ getDocument, OPS }, { default: sharp }] = await Promise.all([
    import('pdfjs-dist/legacy/build/pdf.mjs'),
    import('sharp'),
  ]);
  const document = await getDocument({ data: new Uint8Array(readFileSync(file)), verbosity: 0 }).promise;
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number);
    await page.getTextContent();
    const { fnArray, argsArray } = await page.getOperatorList();
    // The two arrays run in parallel: the arguments at an index belong to the operator at that
    // index.
    for (const [name] of argsArray.filter((_, at) => fnArray[at] === OPS.paintImageXObject)) {
      const { data, width, height } = await new Promise((resolve) => page.objs.get(name, resolve));
      // Channels follow from the size: 15,000 bytes for 100 × 50 pixels make 3.
      await sharp(data, { raw: { width, height, channels: data.length / width / height } })
        .png()
        .toBuffer();
    }
  }
}

const [file] = process.argv.slice(2);
await (file.endsWith('.pdf') ? readPdf(file) : readDocx(file));
process.exit();
