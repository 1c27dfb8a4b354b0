// Lets a rules-engine module check the program's own rules while it runs. This is loaded only when there is one;
// docs/engine-module.md says what it is asked.

import { setJudge } from '../../kit/plan-trace.ts';
import { serializeProcessForWrite } from '../../processes/serialize-process.ts';
import { createShadowState, type ShadowOptions } from './shadow-state.ts';
import { createFoldReads, type FoldReadsDeps } from './surfaces/fold-reads.ts';
import { saveOpinionOf, writeOpinionsOf } from './surfaces/guards.ts';
import { createImportShadow } from './surfaces/import-shadow.ts';
import { judgeOf } from './surfaces/judge.ts';
import { createPackageShadow } from './surfaces/package-shadow.ts';
import { lendSerializer } from './table/documents.ts';
import { shadowRulesWith } from './wrap.ts';

export type Shadow = ReturnType<typeof startShadow>;

/** Once in a process. The module itself is loaded at the first question. */
export function startShadow(options: ShadowOptions) {
  const state = createShadowState(options);
  lendSerializer(serializeProcessForWrite);
  shadowRulesWith(state);
  setJudge(judgeOf(state));
  return {
    status: state.status,
    setEnabled: state.setEnabled,
    saveOpinion: saveOpinionOf(state),
    writeOpinions: writeOpinionsOf(state),
    packages: createPackageShadow(state),
    imports: createImportShadow(state),
    foldReads: (deps: FoldReadsDeps) => createFoldReads(state, deps),
  };
}
