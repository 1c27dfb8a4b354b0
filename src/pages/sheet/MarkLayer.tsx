// Draws a step's marks over its picture. It covers its parent, which must be exactly as large as the picture,
// and so follows any framing or zoom applied to that parent.

import { type CSSProperties, createElement, useLayoutEffect, useRef, useState } from 'react';
import { type Label, markPrimitives, type Shape } from '../../shared/mark-primitives.ts';
import { type Mark, markBaseSizes } from '../../shared/marks.ts';
import './MarkLayer.css';

interface MarkLayerProps {
  marks: Mark[];
  /** The share of the picture's width that fills the frame; marks shrink by it to keep their weight on screen. */
  cropWidth?: number;
}

export function MarkLayer({ marks, cropWidth = 1 }: MarkLayerProps) {
  const { layer, w, h } = useLayerSize();
  const box = { w, h, base: markBaseSizes(w, cropWidth) };
  const primitives = w > 0 && h > 0 ? marks.flatMap((mark) => markPrimitives(mark, box)) : [];
  return (
    <span className="mark-layer" ref={layer}>
      <svg aria-hidden="true" fill="none" strokeLinecap="round" strokeLinejoin="round">
        {primitives.filter((primitive) => primitive.kind !== 'label').map(drawShape)}
      </svg>
      {primitives.filter((primitive) => primitive.kind === 'label').map(drawLabel)}
    </span>
  );
}

/** The size before any transform; nothing until the picture has loaded and given the layer a height. */
function useLayerSize() {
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

function drawShape({ kind, ...attributes }: Shape, key: number) {
  const points = 'points' in attributes ? attributes.points.join(' ') : undefined;
  return createElement(kind, { ...attributes, points, key });
}

function drawLabel({ x, y, text, fontSize, fill, color }: Label, key: number) {
  const style: CSSProperties = { left: x, top: y, fontSize, background: fill, color };
  return (
    <span key={key} className="mark-label" style={style}>
      {text}
    </span>
  );
}
