/*
 * Checks the threaded comparer against a plain recomputation of all pairs, over several questions
 * in a row, so that scores remembered from earlier ones are tested too. A separate table pins the
 * form in which titles are compared.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createComparer } from './comparer.ts';
import { normalizeTitle } from './rank.ts';

function plainLoops(vectors: Float32Array[], floor: number): number[][] {
  const product = (a: Float32Array, b: Float32Array) => a.reduce((sum, value, at) => sum + value * (b[at] ?? 0), 0);
  const scored = vectors.flatMap((a, i) =>
    vectors.map((b, j) => ({ i, j, score: product(a, b) / (Math.sqrt(product(a, a)) * Math.sqrt(product(b, b))) })),
  );
  // The floor applies before rounding, and the stable sort leaves equal scores in order of `i`,
  // then `j`.
  return scored
    .filter(({ i, j, score }) => i < j && score >= floor)
    .map(({ i, j, score }) => [i, j, Math.round(score * 1e4) / 1e4])
    .sort(([, , a = 0], [, , b = 0]) => b - a);
}

test('through edits, removals, copies and other floors the pairs are those of two plain loops', async () => {
  const comparer = createComparer();
  onTestFinished(comparer.stop);
  const random = () => Float32Array.from({ length: 6 }, () => Math.random() - 0.4);
  let vectors = Array.from({ length: 40 }, random);
  const first = vectors.slice(0, 3);

  for (const [round, floor] of [0.7, 0.5, 0.9, 0.2, 0.7, 0, 0.5].entries()) {
    expect(await comparer.pairsOf(vectors, floor)).toEqual(plainLoops(vectors, floor));
    // Three go, one comes and two stand twice: 1 + 37 + 2 is 40 again. After round 2 the `first`
    // three return.
    vectors = [random(), ...vectors.slice(3).toReversed(), ...vectors.slice(5, 7), ...(round === 2 ? first : [])];
    if (round === 4) comparer.stop();
  }
});

test.each([
  ['reset-vpn  TOKEN!', 'reset vpn token'],
  ['Café setup', 'caf setup'],
  ['Ünlock', 'nlock'],
  ['Настройка VPN', 'настройка vpn'],
  ['VPNの設定', 'vpn の 設定'],
])('the title %j is compared as %j', (title, plain) => expect(normalizeTitle(title)).toBe(plain));
