/*
 * Runs the model store against hubs on this computer and reads the outcome from its answers, the
 * requests made and the files on disk. A test sets how the hub behaves before it asks for a model,
 * since downloads run in the background. Progress is awaited by polling or through waitFor. The
 * first tests cover turn-taking, retries and cancelling; the later ones cover which digest decides
 * and what becomes of files put there by hand.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { listen, rowFor, startLocalHub, startModels } from '../../../test/support/local-hub.ts';
import { putFiles } from '../../../test/support/temp-folder.ts';

const WEIGHTS = 'w'.repeat(1000);
const speech = rowFor('speech', { 'onnx/model': WEIGHTS }, { unasked: true });
const other = rowFor('other', { model: WEIGHTS });
const SERVED = { 'speech/onnx/model': WEIGHTS, 'other/model': WEIGHTS };
/**
 * 500 of the 1000 bytes give 50 %. Both rows share one title, so this sentence also fits 'other'.
 */
const HALF = { ok: false, downloading: true, error: 'The speech model is still downloading (50 %).' };

test('a model that is asked for goes first; the one that gave way goes on where it was', async () => {
  const hub = await startLocalHub(SERVED);
  const models = startModels([speech, other], { hub: hub.url });
  hub.halfway = 'hold';
  await models.fetchUnasked();
  // fetchUnasked doesn't wait for the download it starts, hence the polling.
  await expect.poll(() => models.status('speech')).toEqual(HALF);
  hub.halfway = null;
  expect(await models.waitFor('other')).toEqual({ ok: true, folder: path.join(models.ownDir, 'other') });
  await expect.poll(() => models.status('speech')).toMatchObject({ ok: true });
  // Asking for 'other' aborts the unasked download, but its 500 bytes stay in the temporary, so
  // the third request starts there.
  expect(hub.requests).toEqual(['speech/onnx/model', 'other/model', 'speech/onnx/model from 500']);
  expect(readFileSync(path.join(models.ownDir, 'speech/onnx/model'), 'utf8')).toBe(WEIGHTS);
});

test('a broken download is one sentence, and the next need tries again; so does a file damaged since', async () => {
  const hub = await startLocalHub(SERVED);
  const models = startModels([other], { hub: hub.url });
  hub.halfway = 'break';
  expect(await models.waitFor('other')).toEqual({
    ok: false,
    downloading: false,
    error: `Ostrel couldn’t download the speech model from ${new URL(hub.url).host}. Connect to the internet and try again, or put its files in ${path.join(models.ownDir, 'other')}.`,
  });
  hub.halfway = null;
  expect(await models.waitFor('other')).toMatchObject({ ok: true });
  // The receipt names this file, so a wrong digest counts as missing and it is fetched again.
  // Without a receipt it would be foreign and left alone.
  putFiles(models.ownDir, { 'other/model': 'rotten' });
  expect(await models.waitFor('other')).toMatchObject({ ok: true });
  expect(readFileSync(path.join(models.ownDir, 'other/model'), 'utf8')).toBe(WEIGHTS);
});

test('whoever waits hears the progress and can give up', async () => {
  const hub = await startLocalHub(SERVED);
  hub.halfway = 'hold';
  const stop = new AbortController();
  // The abort wakes waitFor, which throws the signal's reason on its next pass.
  const onProgress = (sentence: string) => sentence === HALF.error && stop.abort(new Error('enough'));
  const waiting = startModels([other], { hub: hub.url }).waitFor('other', { signal: stop.signal, onProgress });
  await expect(waiting).rejects.toThrow('enough');
});

/**
 * Quoted like an ETag. The length tells the kinds apart: 40 hex digits are compared with Git's
 * blob digest, 64 with the SHA-256.
 */
const digest = (kind: string, text: string) => `"${createHash(kind).update(text).digest('hex')}"`;

test.for([
  ['the linked SHA-256', { 'x-linked-etag': digest('sha256', 'abc'), etag: digest('sha1', 'pointer') }, true],
  ['Git’s blob digest', { etag: digest('sha1', 'blob 3\0abc') }, true],
  ['another file’s digest', { etag: digest('sha256', 'xyz') }, false],
  ['nothing; the other host is not believed', {}, false],
] as const)('a file without a pin, of which the hub states %s', async ([, stated, ok]) => {
  // States the right digest, but its port makes it a different host from the hub, so the last case
  // still fails.
  const elsewhere = await listen((_, response) =>
    response.writeHead(200, { etag: digest('sha256', 'abc') }).end('abc'),
  );
  const hub = await listen((_, response) => response.writeHead(302, { ...stated, location: elsewhere }).end());
  const models = startModels([{ ...other, files: [{ name: 'list', source: 'list' }] }], { hub });
  expect(await models.waitFor('other')).toMatchObject({ ok });
  // A file that fails the check takes its temporary with it, and no receipt is written.
  expect(readdirSync(path.join(models.ownDir, 'other'))).toEqual(ok ? ['.receipt.json', 'list'] : []);
});

test('a pin holds over what the hub states', async () => {
  const hub = await startLocalHub({ 'other/model': 'something else' });
  expect(await startModels([other], { hub: hub.url }).waitFor('other')).toMatchObject({ ok: false });
});

test('files put there by hand need no network and are never overwritten; shipped ones come first', async () => {
  const hub = await startLocalHub(SERVED);
  const models = startModels([other], { hub: hub.url });
  // No receipt and the wrong digest: refused without a download.
  putFiles(models.ownDir, { 'other/model': 'mine' });
  expect(await models.waitFor('other')).toMatchObject({ error: expect.stringContaining('Replace or remove it.') });
  putFiles(models.ownDir, { 'other/model': WEIGHTS });
  expect(await models.ask('other')).toEqual({ ok: true, folder: path.join(models.ownDir, 'other') });
  putFiles(models.shippedDir, { 'other/model': WEIGHTS });
  // The own copy is sound too, but the shipped folder is inspected first.
  expect(await models.ask('other')).toEqual({ ok: true, folder: path.join(models.shippedDir, 'other') });
  expect(hub.requests).toEqual([]);
});
