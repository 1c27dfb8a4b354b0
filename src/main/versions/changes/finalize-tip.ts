// A new version is a draft until its author leaves it. Then, or when it is exported before, it gets its change text,
// which may take as long as an AI request and is therefore worked out before the lock is taken.

import type { Clock } from '../../../shared/clock.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { failure, type Reply } from '../../../shared/reply.ts';
import { sentenceFor } from '../../documents/sentences.ts';
import { BUSY_CODES } from '../../kit/busy-retry.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { step } from '../../kit/step-timing.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import type { Packages } from '../../packages/packages.ts';
import { finalizeVersion, withChangeText } from './change-log.ts';

export type Finalized = Reply<{ finalized: boolean; changelog: boolean }>;

export interface Finalizing extends Pick<Packages, 'readManifest' | 'stampManifest'> {
  pkg: string;
  withLineageLock(lineageId: string | null, work: () => Promise<boolean>): Promise<boolean>;
  changeTextFor?(tip: StoredManifest): Promise<string | null>;
  /** Its author may go on editing, so the version stays a draft. */
  onlyText?: boolean;
}

const NO_MANIFEST = 'Document has no manifest.';

const RETRY = Object.freeze({ attempts: 4, pauseMs: 200, codes: [...BUSY_CODES, 'EAGAIN', 'ETXTBSY'] });

export async function finalizeTip({
  pkg,
  readManifest,
  stampManifest,
  withLineageLock,
  changeTextFor,
  onlyText = false,
}: Finalizing): Promise<Finalized> {
  const tip = await readManifest(pkg);
  if (!tip) return failure(NO_MANIFEST);
  if (!tip.version_pending) return { ok: true, finalized: false, changelog: false };
  const text = (await changeTextFor?.(tip)) ?? null;

  function finished(tipManifest: StoredManifest): StoredManifest | null {
    const fields = tipManifest.id === tip?.id ? finalizeVersion({ tipManifest }) : null;
    const lists = fields && text ? withChangeText(tipManifest, text) : null;
    return onlyText ? lists : fields && { ...fields, ...lists };
  }
  const wrote = await withLineageLock(docIdOrNull(tip.lineage_id), () => stampManifest(pkg, finished));
  return { ok: true, finalized: wrote && !onlyText, changelog: wrote && Boolean(text) };
}

/** For a file that has only just been put in place, which a sync client is likely to hold. */
export async function finalizeTipRetrying(
  job: Finalizing,
  { sleep, log }: { sleep: Clock['sleep']; log: LogLine },
): Promise<Finalized> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await step('finish v1.0', () => finalizeTip(job));
    } catch (error) {
      if (attempt === RETRY.attempts || !isOneOf(RETRY.codes, errorCode(error))) {
        log(`finalize failed: ${errorCode(error) ?? ''} ${errorMessage(error)}`);
        return failure(sentenceFor(error, 'finalize'));
      }
      await sleep(RETRY.pauseMs * attempt);
    }
  }
}
