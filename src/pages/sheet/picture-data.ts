// Turns pictures into data URLs, the form in which they travel with a save.

/** What packages, exports and the blur tools all understand. Anything else is drawn to a PNG. */
const KEPT_TYPES = ['image/png', 'image/jpeg', 'image/webp'];

/** Null when the browser cannot show it, whatever its name claims. */
export async function pictureToDataUrl(file: Blob): Promise<string | null> {
  const address = URL.createObjectURL(file);
  try {
    const image = await loadImage(address);
    return await readDataUrl(KEPT_TYPES.includes(file.type) ? file : await drawToPng(image));
  } catch {
    return null;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/**
 * The picture file behind a step, byte for byte: drawing a large screenshot anew would stop typing for half a second.
 * Null when it cannot be read.
 */
export async function stepPictureToDataUrl(address: string | null): Promise<string | null> {
  if (address === null) return null;
  try {
    const response = await fetch(address);
    return response.ok ? await pictureToDataUrl(await response.blob()) : null;
  } catch {
    return null;
  }
}

function loadImage(address: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    image.onload = () => resolve(image);
    image.onerror = reject;
    image.src = address;
  });
}

async function drawToPng(image: HTMLImageElement): Promise<Blob> {
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  // A canvas that is empty or too large for the browser gives no blob.
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!png) throw new Error('The picture could not be drawn.');
  return png;
}

export function readDataUrl(blob: Blob): Promise<string | null> {
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onloadend = () => resolve(typeof reader.result === 'string' ? reader.result : null);
    reader.readAsDataURL(blob);
  });
}
