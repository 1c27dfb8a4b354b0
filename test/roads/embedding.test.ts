// The hidden page that runs the embedding model, with the real inference runtime and a made model.

import path from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { IDLE_DISPOSE_MS, isNotRunning, PATIENCE_MS } from '../../src/main/duplicates/embedding/embed-engine.ts';
import { cosineSimilarity } from '../../src/main/duplicates/ranking/similarity.ts';
import { EMBEDDING_MODEL } from '../../src/main/models/model-rows.ts';
import { RESOURCE_SCHEME } from '../../src/main/shell/pages/resource-scheme.ts';
import { type Rig, startRig } from '../desktop/rig.ts';
import { startEmbedEngine } from '../support/embed-rig.ts';
import { fakeClock } from '../support/fake-clock.ts';
import { listen } from '../support/local-hub.ts';
import { putFiles } from '../support/temp-folder.ts';
import { tinyEmbedder } from '../support/tiny-embedder.ts';

/**
 * Runs texts through one engine that both tests share, and watches the windows it opens. The
 * engine asks for the model's folder through a function, so setting `modelName` before a start
 * decides whether it finds the whole or the damaged model. Time is a fake clock, so idling and
 * patience pass only when a test advances it. Each test ends with `dispose`, after which the next
 * text starts the engine anew.
 */
const NEAR = 'open the settings menu and press the save button';
const FAR = 'store every banana order cold';

const clock = fakeClock();
let rig: Rig;
let engine: ReturnType<typeof startEmbedEngine>;
let modelName: string;

beforeAll(async () => {
  rig = await startRig({}, { schemes: [RESOURCE_SCHEME] });
  putFiles(path.join(rig.home, 'whole'), tinyEmbedder([NEAR, FAR]));
  // The later key wins: every other file stays good, and just the model itself is unreadable.
  putFiles(path.join(rig.home, 'damaged'), { ...tinyEmbedder([NEAR]), 'onnx/model_quantized.onnx': 'no model' });
  engine = startEmbedEngine(rig.desktop, () => path.join(rig.home, modelName), clock);
});
beforeEach(() => {
  modelName = 'whole';
  // Empties the engine's own array in place; a new array would not receive the windows opened
  // later.
  engine.windows.length = 0;
});
afterEach(() => engine.dispose());
afterAll(() => rig.stop());

const vectorOf = async (text: string) => (await engine.embedText(text)).vector;

test('alike texts lie near each other, a long one is cut, and the page reaches nothing but its own files', async () => {
  // The limit must fall within these 2100 words. If any 'banana' after them counted, the vector
  // would move away from that of 'save'.
  const long = 'save '.repeat(2100);
  const [a, b, far, cut, whole] = await Promise.all([
    vectorOf(NEAR),
    vectorOf(`${NEAR} button`),
    vectorOf(FAR),
    vectorOf(long + 'banana '.repeat(6000)),
    vectorOf('save'),
  ]);
  expect(cosineSimilarity(a, b)).toBeGreaterThan(0.9);
  expect(cosineSimilarity(a, far)).toBeLessThan(0.2);
  expect(cosineSimilarity(cut, whole)).toBeCloseTo(1, 4);
  expect(Math.hypot(...a)).toBeCloseTo(1, 5);
  // Only the first space is replaced, giving ' open\n\tthe settings…'. It is still answered from
  // the cache, so whitespace doesn't make a new text.
  expect(await engine.embedText(` ${NEAR.replace(' ', '\n\t')}`)).toMatchObject({ cached: true, vector: a });

  const reached: unknown[] = [];
  const outside = await listen((request, response) => response.end(String(reached.push(request.url))));
  // Five texts asked at once must share one window, so `others` has to be empty.
  const [window, ...others] = engine.windows;
  const fetching = (url: string) => `fetch('${url}').then((reply) => reply.status, () => 'refused')`;
  // A worker makes its own requests, so the block is tried from there too. `JSON.stringify` quotes
  // the script for the code around it.
  const inWorker = `new Promise((resolve) => {
    const script = new Blob([${JSON.stringify(`${fetching(outside)}.then(postMessage)`)}], { type: 'text/javascript' });
    new Worker(URL.createObjectURL(script)).onmessage = ({ data }) => resolve(data);
  })`;
  const asked = [
    fetching(outside),
    inWorker,
    fetching(`/models/${EMBEDDING_MODEL}/..%2Fdamaged/config.json`),
    fetching('/models/%zz'),
    fetching('/package.json'),
    fetching(`/models/${EMBEDDING_MODEL}/config.json`),
  ];
  // The array turns into text joined by commas, which makes it the list inside the brackets. An
  // encoded slash gives 403, a broken escape 404, and the model's own file 200.
  expect(await window?.page.run(`Promise.all([${asked}])`)).toEqual(['refused', 'refused', 403, 404, 404, 200]);
  // 'refused' alone could come from a reply the page may not read; the empty list shows that no
  // request arrived.
  expect([reached, others]).toEqual([[], []]);

  await clock.advance(IDLE_DISPOSE_MS - 1);
  expect(window?.destroyed).toBe(false);
  await clock.advance(1);
  expect(window?.destroyed).toBe(true);
});

test('a start that fails, a page that dies and one that stays silent each cost only their own text', async () => {
  modelName = 'damaged';
  // A text that was embedded after all would yield an object here, not `true`.
  expect(await engine.embedText('open').catch(isNotRunning)).toBe(true);
  modelName = 'whole';
  await engine.embedText('open');

  /** Sends a text that the newest page never hears of. */
  async function sendInVain(text: string) {
    const page = engine.windows.at(-1)?.page ?? expect.unreachable();
    const send = vi.spyOn(page, 'send').mockImplementation(() => {});
    const failure = engine.embedText(text).catch((error: Error) => error.message);
    await vi.waitUntil(() => send.mock.calls.length > 0);
    // Wrapped in an object, because an async function that returned the bare promise would wait
    // for it to settle.
    return { failure };
  }

  const killed = await sendInVain('menu');
  // Queued behind 'menu', it must survive the crash and be answered by a new page.
  const waiting = engine.embedText('press');
  void engine.windows
    .at(-1)
    ?.page.load('chrome://crash')
    .catch(() => {});
  expect(await killed.failure).toMatch('the embedding page ended');
  expect(await waiting).toMatchObject({ cached: false });

  const silent = await sendInVain('order');
  // The handler is attached at once, so the later rejection is never unhandled.
  const behind = engine.embedText('store').catch((error: Error) => error.message);
  await clock.advance(PATIENCE_MS);
  expect(await silent.failure).toBe('the model did not answer in time');
  // Comes right after the timeout, while 'store' is still unanswered, so disposal is what ends it.
  engine.dispose();
  expect(await behind).toBe('engine disposed');
  expect(engine.windows.filter(({ destroyed }) => !destroyed)).toEqual([]);
});
