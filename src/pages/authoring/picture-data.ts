// Turns pictures into data URLs, the form in which they travel with a save. Encoding runs off the page's thread.

/** What packages, exports and the blur tools all understand. Anything else is drawn to a PNG. */
const KEPT_TYPES = ['image/png', 'image/jpeg', 'image/webp'];

/** A picture the user chose. Null when the browser cannot show it, whatever its name claims. */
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

/** A picture that a step shows. Null when it cannot be loaded or drawn. */
export async function stepPictureToPng(source: string): Promise<string | null> {
  if (source.startsWith('data:')) return source;
  try {
    return await readDataUrl(await drawToPng(await loadImage(source)));
  } catch {
    return null;
  }
}

function loadImage(address: string): Promise<HTMLImageElement> {
  return new Promise((resolve, reject) => {
    const image = new Image();
    image.crossOrigin = 'anonymous';
    image.onload = () => resolve(image);
    image.onerror = reject;
    image.src = address;
  });
}

async function drawToPng(image: HTMLImageElement): Promise<Blob> {
  const canvas = document.createElement('canvas');
  canvas.width = image.naturalWidth;
  canvas.height = image.naturalHeight;
  await image.decode().catch(() => {}); // Only to decode off this thread; drawing decodes by itself otherwise.
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  // A canvas that is empty or too large for the browser gives no blob.
  const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
  if (!png) throw new Error('The picture could not be drawn.');
  return png;
}

function readDataUrl(blob: Blob): Promise<string | null> {
  return new Promise((resolve) => {
    const reader = new FileReader();
    reader.onloadend = () => resolve(typeof reader.result === 'string' ? reader.result : null);
    reader.readAsDataURL(blob);
  });
}
