// The shadow in a test's own process, with the stand-in as its engine.

import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { startShadow } from '../../src/main/event-log/shadow/shadow.ts';
import type { ShadowOptions } from '../../src/main/event-log/shadow/shadow-state.ts';
import { shadowRulesWith } from '../../src/main/event-log/shadow/wrap.ts';
import { setJudge } from '../../src/main/kit/plan-trace.ts';
import type * as StandIn from './engine.ts';
import { tempFolder } from './temp-folder.ts';

export const STAND_IN = path.join(import.meta.dirname, 'engine.ts');

/** The very instance that the loader gets, which an import here would not be. */
export const engine: typeof StandIn = createRequire(import.meta.url)(STAND_IN);

export function withEngine(options: Partial<ShadowOptions> = {}) {
  const logDir = options.logDir ?? tempFolder();
  onTestFinished(() => {
    shadowRulesWith(null);
    setJudge(null);
    for (const kept of [engine.told, engine.book, engine.runs]) kept.clear();
    engine.asked.length = 0;
  });
  const mismatches = () => readFileSync(path.join(logDir, 'mismatches.jsonl'), 'utf8').trim().split('\n');
  return { ...startShadow({ addonPath: STAND_IN, budget: false, ...options, logDir }), logDir, mismatches };
}
