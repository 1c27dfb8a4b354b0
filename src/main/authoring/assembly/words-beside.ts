// What later material says beside its steps follows them into the SOP: its warnings, and what holds for all of it.

import type { ContentSource } from '../../../shared/content-sources.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { listOf, textOr } from '../../../shared/plain.ts';
import { WRITTEN_BY_RULE } from '../../../shared/prompt-kinds.ts';

/** The overview of screenshots is only the model's; that of an added text holds what its steps leave unsaid. */
export const overviewOf = (source: ContentSource | null, { overview }: StoredManifest): string =>
  source?.kind === 'text' || source?.kind === 'files' ? textOr(overview).trim() : '';

/** A text that the SOP has already is not put in again. Whoever adds by rule to a checked SOP sees what they add. */
export function withWordsBeside(
  sop: StoredManifest,
  { overview, warnings }: { overview: string; warnings: readonly unknown[] },
): StoredManifest {
  const own = textOr(sop.overview);
  const added = own.includes(overview) ? '' : overview;
  const told = warnings.filter((warning) => warning !== WRITTEN_BY_RULE);
  const all = [...new Set([...listOf(sop.warnings), ...told])];
  return {
    ...sop,
    ...(added && { overview: [own.trim(), added].filter(Boolean).join('\n') }),
    ...(all.length > 0 && { warnings: all }),
  };
}
