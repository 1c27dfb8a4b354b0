/*
 * Made-up files go through `readUpload` with real helper processes, and the tests look at the text
 * and pictures, or at the sentence a person would get. The local `read` wraps the start of each
 * helper to learn when it ends, and settles only after that. The last test goes without it, since
 * there no process ever starts.
 */
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { createDeflate } from 'node:zlib';
import { expect, test } from 'vitest';
import { drawing, makeDocx, makePdf, paragraph, plainPixels } from '../../../../test/support/office-files.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import type { Helper } from '../../../desktop/desktop.ts';
import { createHelpers } from '../../../desktop/helpers/helpers.ts';
import { cancelledError } from '../../kit/cancelled.ts';
import type { ImportLimits } from './import-records.ts';
import { readUpload } from './read-upload.ts';

/** Whatever the outcome, no process may be left. */
async function read(name: string, bytes: Uint8Array, limits: Partial<ImportLimits> & { signal?: AbortSignal } = {}) {
  const real = createHelpers();
  // One promise for each process started, made at once so that an early end isn't missed.
  const endings: Promise<unknown>[] = [];
  function start(...args: Parameters<typeof real.start>): Helper {
    const helper = real.start(...args);
    endings.push(new Promise((resolve) => helper.on('ended', resolve)));
    return helper;
  }
  // `finally` passes the result or the error on unchanged, but only after all processes have
  // ended. One that lingers makes the test time out.
  return readUpload(bytes, name, { helpers: { start }, log() {}, ...limits }).finally(() => Promise.all(endings));
}

test('text and pictures come back from the reader’s process', async () => {
  const picture = pngPicture();
  const word = await read('a.docx', await makeDocx(paragraph('Open', drawing('p')), { pictures: { p: picture } }));
  expect(word.text).toBe('Open\n\n[SCREENSHOT 1]\n');
  expect(Buffer.from(word.images[0]?.imageBytes ?? [])).toEqual(picture);
  // The ending in capitals must be recognized too, and the raw pixels come back as a PNG.
  const pdf = await read('B.PDF', makePdf([{ lines: ['Close'], pictures: [plainPixels(4, 4, [1, 2, 3])] }]));
  expect(pdf).toMatchObject({ text: 'Close\n\n[SCREENSHOT 1]\n', images: [{ index: 1, contentType: 'image/png' }] });
});

test('a reading that is called off says so, and ends its process', async () => {
  const stopper = new AbortController();
  const reading = read('a.docx', await makeDocx(paragraph('Open')), { signal: stopper.signal });
  stopper.abort(cancelledError('Canceled.'));
  // The pattern is anchored because a cancellation passes through as it is, without “Couldn’t
  // read” and the file's name before it.
  await expect(reading).rejects.toThrow(/^Canceled\.$/);
});

test('an external entity is not followed', async () => {
  // The entity points to this test file, which surely exists, so following it would put this
  // source into the text.
  const prologue = `<!DOCTYPE d [<!ENTITY secret SYSTEM "file://${import.meta.filename}">]>`;
  expect((await read('a.docx', await makeDocx(paragraph('&secret;'), { prologue }))).text).toBe('&secret;');
});

async function lyingAboutSizes(): Promise<Buffer> {
  const file = await makeDocx(paragraph('x'.repeat(100_000)));
  // Overwrites the unpacked size in the first entry of the ZIP's central directory: it now claims
  // 10 bytes, whatever the entry really holds.
  file.writeUInt32LE(10, file.indexOf('PK\x01\x02', 0, 'latin1') + 24);
  return file;
}

const KEY = `<${'ab'.repeat(32)}>`;
const ENCRYPTION = `/ID[<01><01>]/Encrypt<</Filter/Standard/V 1/R 2/P -4/O${KEY}/U${KEY}>>`;
/**
 * No real document, only some leading bytes and a name in UTF-16, which is enough to be reported
 * as protected.
 */
const SEALED = Buffer.concat([Buffer.from('d0cf11e0a1b11ae1', 'hex'), Buffer.from('EncryptedPackage', 'utf16le')]);
const PROTECTED = 'This file is protected by a password.';
const DAMAGED = 'This file is damaged, or of a kind that can’t be read.';

// The files come from functions, so each is built inside its own test. The RTF opens 100,000
// groups where the converter stops beyond 2000, and its technical message must not reach the
// person.
test.concurrent.for([
  ['locked.pdf', () => makePdf([{ lines: ['Secret'] }], ENCRYPTION), PROTECTED],
  ['locked.docx', () => SEALED, PROTECTED],
  ['letter.pdf', () => Buffer.from('Dear reader'), DAMAGED],
  ['lying.docx', lyingAboutSizes, DAMAGED],
  ['nested.docx', () => makeDocx(`<w:p>${'<w:r>'.repeat(100_000)}${'</w:r>'.repeat(100_000)}</w:p>`), DAMAGED],
  ['nested.rtf', () => Buffer.from('{'.repeat(100_000)), DAMAGED],
] as const)('%s gets a sentence', async ([name, make, sentence]) => {
  await expect(read(name, await make())).rejects.toThrow(`Couldn’t read “${name}”. ${sentence}`);
});

test('a small file that unpacks without end costs only its reader', async () => {
  // One shared block of 1 MiB, repeated 500 times, unpacks to 500 MiB, above the 400 MB allowed
  // below, without the test holding that much itself.
  const blanks = Readable.from(Array(500).fill(Buffer.alloc(2 ** 20, ' ')));
  const bomb = makePdf([{ packed: await buffer(blanks.pipe(createDeflate({ level: 1 }))) }]);
  await expect(read('a.pdf', bomb, { maxProcessMb: 400 })).rejects.toThrow('needs more memory to read than is allowed');
  await expect(read('a.pdf', bomb, { timeoutMs: 50 })).rejects.toThrow('took too long to read and was stopped');
});

test('without a process of its own the file is not read at all', async () => {
  // Stands for a system that refuses another process. The error must come through instead of a
  // reading in this process.
  const start = () => {
    throw new Error('EAGAIN');
  };
  const reading = readUpload(await makeDocx(paragraph('A')), 'a.docx', { helpers: { start }, log() {} });
  await expect(reading).rejects.toThrow('couldn’t start its safe document reader');
});
