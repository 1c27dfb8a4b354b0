// A short, safe key for a captured picture, made from its file name. Blurs and covers are filed under it.

const MAX_KEY_LENGTH = 80;

export function captureKey(picturePath: string): string {
  const name = picturePath.split(/[\\/]/).at(-1) ?? '';
  const key = name.replace(/\.[^.]*$/, '').replace(/[^\w-]/g, '_');
  return key.slice(-MAX_KEY_LENGTH) || 'f';
}
