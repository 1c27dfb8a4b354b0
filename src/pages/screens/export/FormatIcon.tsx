// A small document with its format's name on a coloured band.

import type { ExportFormat } from '../../../shared/export.ts';
import { fitLabelText } from './fit-label-text.ts';
import './FormatIcon.css';

/**
 * The band's colour is a CSS variable named after the format, such as --format-pdf, so a new
 * format needs one as well.
 */
export function FormatIcon({ format }: { format: ExportFormat }) {
  // DOCX has four letters and is set at 7.5, 24.57 wide; MD is set at 9, 16.63 wide.
  const label = format.toUpperCase();
  return (
    <svg className="format-icon" viewBox="0 0 40 44" width={34} height={34} aria-hidden="true">
      <path className="format-icon-page" d="M9 2h16l8 8v30a2 2 0 0 1-2 2H9a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2z" />
      <path className="format-icon-fold" d="M25 2l8 8h-6a2 2 0 0 1-2-2z" />
      <rect x={5} y={24} width={30} height={13} rx={2.5} fill={`var(--format-${format})`} />
      <text x={20} y={33} textAnchor="middle" lengthAdjust="spacingAndGlyphs" {...fitLabelText(label)}>
        {label}
      </text>
    </svg>
  );
}
