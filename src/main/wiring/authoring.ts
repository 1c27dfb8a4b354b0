// SOPs from text and files, and new content for those that exist.

import { registerAuthoringRequests } from '../authoring/authoring.ts';
import type { CaptureWing } from './capture.ts';
import type { Core } from './core.ts';

export function wireAuthoring(core: Core, wing: CaptureWing): void {
  const { guardedHandle, desktop, run, ai, packages, documents, versions, pictures } = core;
  registerAuthoringRequests(guardedHandle, {
    ...wing,
    packages,
    documents,
    versions,
    pictures,
    client: ai,
    helpers: desktop.helpers,
    onlooker: core.shadow?.imports,
    clock: run.clock,
    log: run.submitLog,
    print: run.print,
  });
}
