import { useEffect, useState } from 'react';
import type { Size } from '../../../sheet/lightbox/view.ts';

/** Null until the picture has loaded. A size once known stays: the same picture may get another address. */
export function useNaturalSize(src: string): Size | 'failed' | null {
  const [size, setSize] = useState<Size | 'failed' | null>(null);
  useEffect(() => {
    const image = new Image();
    image.onload = () => setSize({ w: image.naturalWidth, h: image.naturalHeight });
    image.onerror = () => setSize((known) => known ?? 'failed');
    image.src = src;
    return () => {
      image.onload = null;
      image.onerror = null;
    };
  }, [src]);
  return size;
}
