// The requests that make a new SOP from text, from documents, or from any mix of sources.

import type { NewSopReply } from '../../shared/requests/capture.ts';
import { assembleNewSop, type DescribeWhole } from './assembly/assemble-new.ts';
import { atWorkbench } from './sources/builders.ts';
import { readSource } from './sources/read-sources.ts';
import type { AuthoringSurroundings } from './surroundings.ts';

/**
 * Builds one SOP from the given sources and stores it. A refusal while assembling or storing is
 * returned as it is; parts that failed in an otherwise good build are reported beside the stored
 * SOP.
 */
export function buildNewSop(
  around: AuthoringSurroundings,
  request: unknown,
  given: unknown[],
  defaultTitle: string,
): Promise<NewSopReply> {
  const sources = given.map(readSource);
  const { runBuild, storeNewSop } = around.capture;
  const log = (line: string) => around.log(`capture-build-mixed: ${line}`);
  // The build must be told beforehand whether it draws on the session's screenshots.
  const usesSession = sources.some((source) => source?.kind === 'capture');
  return runBuild(request, { usesSession }, (context) =>
    atWorkbench(around, context, async ({ build }): Promise<NewSopReply> => {
      const describe: DescribeWhole = (steps, title) => around.vision.describeWhole(steps, title, context.signal);
      const assembled = await assembleNewSop(sources, { build, describe, log });
      if (!assembled.ok) return assembled;
      // Storing comes only after all sources are assembled, so a refused build stores nothing.
      const stored = await storeNewSop(assembled, defaultTitle, context.signal);
      if (!stored.ok) return stored;
      const { failures, imagesUnmatched } = assembled;
      // Only texts are handed back, since flatMap drops the empty list that other kinds give. The
      // reason reported below is that of the first failure alone.
      const failedNotes = failures.flatMap(({ source }) => (source.kind === 'text' ? source.text : []));
      const failed = { failedParts: failures.length, failedBecause: failures[0]?.reason, failedNotes };
      return { ...stored, ...failed, imagesUnmatched };
    }),
  );
}
