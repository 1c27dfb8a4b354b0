// Draws a step's marks over its picture. It covers its parent, which must be exactly as large as the picture,
// and so follows any framing or zoom applied to that parent.

import { type ComponentProps, createElement, memo, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { type MarkBox, markPrimitives, type Shape } from '../../shared/mark-primitives.ts';
import { type Mark, markBaseSizes } from '../../shared/marks.ts';
import './MarkLayer.css';

interface MarkLayerProps {
  marks: Mark[];
  /** The share of the picture's width that fills the frame; marks shrink by it to keep their weight on screen. */
  cropWidth?: number;
}

export function MarkLayer({ marks, cropWidth = 1 }: MarkLayerProps) {
  const { layer, w, h } = useLayerSize();
  const box = useMemo(() => ({ w, h, base: markBaseSizes(w, cropWidth) }), [w, h, cropWidth]);
  const drawn = w > 0 && h > 0 ? marks : [];
  return (
    <span className="mark-layer" ref={layer}>
      <svg aria-hidden="true" fill="none" strokeLinecap="round" strokeLinejoin="round">
        {drawn.map((mark, index) => (
          <MarkShapes key={index} mark={mark} box={box} />
        ))}
      </svg>
      {drawn.map((mark, index) => mark.type === 'text' && <MarkLabel key={index} mark={mark} box={box} />)}
    </span>
  );
}

/** The size before any transform; nothing until the picture has loaded and given the layer a height. */
export function useLayerSize() {
  const layer = useRef<HTMLSpanElement>(null);
  const [size, setSize] = useState({ w: 0, h: 0 });
  useLayoutEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      if (entry) setSize({ w: entry.contentRect.width, h: entry.contentRect.height });
    });
    if (layer.current) observer.observe(layer.current);
    return () => observer.disconnect();
  }, []);
  return { layer, ...size };
}

interface DrawnMark {
  mark: Mark;
  box: MarkBox;
}

/** Each mark by itself, so that one that moves costs nothing for the others. */
export const MarkShapes = memo(function MarkShapes({ mark, box }: DrawnMark) {
  return markPrimitives(mark, box)
    .filter((primitive) => primitive.kind !== 'label')
    .map(drawShape);
});

function drawShape({ kind, ...attributes }: Shape, key: number) {
  const points = 'points' in attributes ? attributes.points.join(' ') : undefined;
  return createElement(kind, { ...attributes, points, key });
}

export const MarkLabel = memo(function MarkLabel({ mark, box, ...rest }: DrawnMark & ComponentProps<'span'>) {
  const label = markPrimitives(mark, box).find((primitive) => primitive.kind === 'label');
  if (!label) return null;
  const { x, y, text, fontSize, fill, color } = label;
  return (
    <span className="mark-label" style={{ left: x, top: y, fontSize, background: fill, color }} {...rest}>
      {text}
    </span>
  );
});
