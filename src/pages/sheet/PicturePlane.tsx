// A step's picture with its marks, placed in the 16:9 frame around it. The framing's corner comes to the frame's corner
// and its width to the frame's width.

import { type ReactNode, useState } from 'react';
import { framingOf, wholeFraming } from '../../shared/framing.ts';
import type { Mark } from '../../shared/marks.ts';
import type { CropView } from '../../shared/sop-view.ts';
import { MarkLayer } from './MarkLayer.tsx';
import './PicturePlane.css';

interface PicturePlaneProps {
  src: string;
  alt: string;
  cropHint: CropView | null;
  marks: Mark[];
  onError(): void;
  /** Lies on the picture, under its marks, and follows its framing. */
  children?: ReactNode;
}

export function PicturePlane({ src, alt, cropHint, marks, onError, children }: PicturePlaneProps) {
  const [aspect, setAspect] = useState(0);
  // A picture that nobody has framed has no place before its shape is known.
  const framing = framingOf(cropHint) ?? (aspect > 0 ? wholeFraming(aspect, 1) : null);
  const place = framing
    ? { transform: `scale(${1 / framing.width}) translate(${-framing.x * 100}%, ${-framing.y * 100}%)` }
    : { visibility: 'hidden' as const };
  const measure = (image: HTMLImageElement | null) => {
    if (image?.naturalWidth) setAspect(image.naturalWidth / image.naturalHeight);
  };
  return (
    <span className="picture-plane" style={place}>
      <img
        // One that the browser still holds is there at once.
        ref={measure}
        src={src}
        alt={alt}
        loading="lazy"
        draggable={false}
        onLoad={({ currentTarget }) => measure(currentTarget)}
        onError={onError}
      />
      {children}
      {marks.length > 0 && <MarkLayer marks={marks} cropWidth={framing?.width} />}
    </span>
  );
}
