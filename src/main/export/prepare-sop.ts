// From an unpacked package to what a writer takes: translated when that is asked for, with its pictures finished.

import { errorMessage } from '../../shared/errors.ts';
import { getLanguage } from '../../shared/languages.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import type { ExportJob } from './export-jobs.ts';
import { type ExportSop, toExportSop } from './export-sop.ts';
import type { ExportSource } from './export-source.ts';
import { createStepPictures, type PictureDeps } from './pictures/step-pictures.ts';

export interface PrepareDeps extends PictureDeps {
  /** A translated copy; throws a sentence. */
  translate(doc: StoredManifest, sourceLang: string, targetLang: string, signal: AbortSignal): Promise<StoredManifest>;
}

export interface SopChoices {
  /** The SOP's own when absent. */
  lang?: unknown;
  hints?: boolean;
  includeChangelog?: boolean;
}

/** Codes are compared after the lookup, so that an unknown one never asks for English into English. */
export function languagesOf(doc: StoredManifest, asked: unknown): Pick<ExportSop, 'lang' | 'translatedFrom'> {
  const own = getLanguage(doc.authoring_language).code;
  const lang = asked ? getLanguage(asked).code : own;
  return { lang, translatedFrom: lang === own ? null : own };
}

export function createSopPreparer(deps: PrepareDeps) {
  const stepPictures = createStepPictures(deps);

  function translated(doc: StoredManifest, from: string, to: string, { signal, tell }: ExportJob) {
    tell({ stage: 'translating' });
    return deps.translate(doc, from, to, signal).catch((error: unknown) => {
      throw new Error(`Translation failed — export aborted: ${errorMessage(error)}`);
    });
  }

  /** Throws a sentence when the translation fails. */
  return async function prepareSop(
    { doc, wd }: ExportSource,
    job: ExportJob,
    choices: SopChoices = {},
  ): Promise<ExportSop> {
    const { hints = true, includeChangelog = true } = choices;
    const { lang, translatedFrom } = languagesOf(doc, choices.lang);
    const shown = translatedFrom === null ? doc : await translated(doc, translatedFrom, lang, job);
    return toExportSop(shown, await stepPictures(shown, wd, lang, job), {
      lang,
      translatedFrom,
      hints,
      includeChangelog,
    });
  };
}
