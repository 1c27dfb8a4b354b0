// How alike two vectors are. The comparing thread loads this too, so it imports nothing.

export function dot(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let at = 0; at < a.length; at++) sum += (a[at] ?? 0) * (b[at] ?? 0);
  return sum;
}

export const norm = (vector: Float32Array): number => Math.sqrt(dot(vector, vector));

export function cosineSimilarity(a: Float32Array, b: Float32Array, normA = norm(a), normB = norm(b)): number {
  return normA === 0 || normB === 0 ? 0 : dot(a, b) / (normA * normB);
}

export const roundScore = (score: number): number => Math.round(score * 10_000) / 10_000;
