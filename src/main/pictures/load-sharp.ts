// The one place that loads the picture library, at its first use.
// It is given only pictures that this program made: whatever comes from outside goes through `sanitizeImage` first.

export type SharpLibrary = typeof import('sharp').default;

let loading: Promise<SharpLibrary> | undefined;

export function loadSharp(): Promise<SharpLibrary> {
  loading ??= import('sharp').then(({ default: sharp }) => {
    // No picture is worked on twice, and the cache would keep files open and somebody's pixels in memory.
    sharp.cache(false);
    return sharp;
  });
  return loading;
}
