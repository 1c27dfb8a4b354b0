import { useEffect, useState } from 'react';
import type { ViewSize } from '../../../sheet/lightbox/view.ts';

/** Null until the picture has loaded. A size once known stays: the same picture may get another address. */
export function useNaturalSize(src: string): ViewSize | 'failed' | null {
  const [size, setSize] = useState<ViewSize | 'failed' | null>(null);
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
