// The rule for each kind of request, for a service that has no model to ask.

import type { PromptKind } from '../../shared/prompt-kinds.ts';
import type { Rule } from './prompt.ts';
import { details, document, pieces, portion, reprocess, translation } from './rules/documents.ts';
import { duplicate } from './rules/duplicate.ts';
import { overview, screenshots } from './rules/screenshots.ts';
import { VIDEO_RULES } from './rules/video.ts';

export const RULES: Readonly<Record<PromptKind, Rule>> = Object.freeze({
  screenshots,
  overview,
  document,
  portion,
  details,
  pieces,
  reprocess,
  duplicate,
  translation,
  ...VIDEO_RULES,
});
