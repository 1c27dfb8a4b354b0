/*
 * Feeds made-up wheel facts to the classifier and checks the intent it returns. The table starts
 * without memory, so each event is judged by its numbers alone. The last test carries memory from
 * one event to the next.
 */
import { expect, test } from 'vitest';
import { classifyWheel, type WheelFacts } from './wheel.ts';

const STILL = { deltaX: 0, deltaY: 0, deltaMode: 0, ctrlKey: false, metaKey: false, timeStamp: 1000 };
/**
 * -120 is a whole notch and not -3 times 100, so this counts as a mouse wheel.
 */
const NOTCH = { deltaY: 100, wheelDeltaY: -120 };
const zoom = (exponent: number) => ({ type: 'zoom', factor: expect.closeTo(Math.exp(exponent), 9) });
const pan = (px: number, py: number) => ({ type: 'pan', px: expect.closeTo(px), py: expect.closeTo(py) });

// A `deltaY` of 40 with -120 pans because -120 + 3 · 40 is 0. Ctrl with 10 takes the pinch rate,
// but with 100 it passes the pinch limit and takes the wheel rate.
test.each<[string, Partial<WheelFacts>, object | null]>([
  ['a notch', NOTCH, zoom(-0.18)],
  ['a pinch', { ctrlKey: true, deltaY: 10 }, zoom(-0.1)],
  ['Ctrl with a notch', { ctrlKey: true, ...NOTCH }, zoom(-0.18)],
  ['Command with three lines', { metaKey: true, deltaY: 3, deltaMode: 1 }, zoom(-99 * 0.0018)],
  ['a sideways swipe', { deltaX: 4, deltaY: 100 }, pan(-4, -100)],
  ['a swipe that happens to measure a notch', { deltaY: 40, wheelDeltaY: -120 }, pan(0, -40)],
  ['a swipe that measures no notch', { deltaY: 7, wheelDeltaY: -8 }, pan(0, -7)],
  ['a fraction of a pixel', { deltaY: 0.5 }, pan(0, -0.5)],
  ['no movement', {}, null],
])('%s', (_name, facts, intent) => {
  expect(classifyWheel({ ...STILL, ...facts }, null).intent).toEqual(intent);
});

test('a swipe goes on panning for 160 ms, whatever its next numbers look like', () => {
  const swiped = classifyWheel({ ...STILL, deltaX: 4 }, null);
  // An event without movement hands the memory back unchanged, so the time still counts from 1000.
  const { memory } = classifyWheel(STILL, swiped.memory);
  const after = (ms: number) => classifyWheel({ ...STILL, ...NOTCH, timeStamp: 1000 + ms }, memory).intent?.type;
  expect([after(160), after(161)]).toEqual(['pan', 'zoom']);
});
