import { useEffect, useEffectEvent } from 'react';
import { picturesOfPaste } from '../editor/photos/picture-files.ts';

/** Takes over a paste that holds pictures, wherever on the page it happens. Any other paste is left alone. */
export function usePastedPictures(onPictures: (files: File[]) => void): void {
  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const pictures = picturesOfPaste(event);
    if (pictures.length === 0) return;
    event.preventDefault();
    onPictures(pictures);
  });

  useEffect(() => {
    window.addEventListener('paste', onPaste);
    return () => window.removeEventListener('paste', onPaste);
  }, []);
}
