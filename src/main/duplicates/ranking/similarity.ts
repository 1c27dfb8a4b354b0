// How alike two vectors are. The comparing thread loads this too, so it imports nothing.

/** In four sums, since one would have to wait for each addition before the next. */
export function dot(a: Float32Array, b: Float32Array): number {
  let [first, second, third, fourth] = [0, 0, 0, 0];
  for (let at = 0; at < a.length; at += 4) {
    first += (a[at] ?? 0) * (b[at] ?? 0);
    second += (a[at + 1] ?? 0) * (b[at + 1] ?? 0);
    third += (a[at + 2] ?? 0) * (b[at + 2] ?? 0);
    fourth += (a[at + 3] ?? 0) * (b[at + 3] ?? 0);
  }
  return first + second + third + fourth;
}

export const norm = (vector: Float32Array): number => Math.sqrt(dot(vector, vector));

export function cosineSimilarity(a: Float32Array, b: Float32Array, normA = norm(a), normB = norm(b)): number {
  return normA === 0 || normB === 0 ? 0 : dot(a, b) / (normA * normB);
}

export const roundScore = (score: number): number => Math.round(score * 10_000) / 10_000;
