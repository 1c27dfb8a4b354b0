// Has the engine read the same Word file as the program, and assemble a PDF's text from what the reader met in it.

import type { ImportResult } from '../../../authoring/readers/import-records.ts';
import type { ImportOnlooker } from '../../../authoring/readers/import-sandbox.ts';
import { PLATFORM } from '../projections.ts';
import type { ShadowState } from '../shadow-state.ts';
import { importErrorCategory, OTHER } from './error-categories.ts';
import { createLane } from './external.ts';
import { MAX_SHADOW_BYTES } from './package-shadow.ts';

/**
 * The part after the dot must stay equal to the reader's kind, because wants builds the rule name
 * from it.
 */
const [DOCX, PDF] = ['import.docx', 'import.pdf'] as const;
const MAX_SHADOW_IMAGE_BYTES = 128 * 2 ** 20;
const MAX_TRACE_CHARS = 32 * 2 ** 20;

export function createImportShadow(state: ShadowState): ImportOnlooker & { drain(): Promise<void> } {
  const lane = createLane(state, {
    operation: 'importCompareAsync',
    rules: [DOCX, PDF],
    burst: 10,
    perMinute: 4,
    spentWord: 'import-budget',
  });

  function compareDocx(bytes: Uint8Array, expected: unknown): void {
    // A larger file is passed over without a count, on the success path as well as on the failure
    // path.
    if (bytes.length <= MAX_SHADOW_BYTES) void lane.compare(DOCX, () => ['docx', bytes, PLATFORM, expected]);
  }

  function docx(bytes: Uint8Array, read: ImportResult): void {
    const images = read.images.map(({ index, size, contentType, imageBytes }) => ({
      index,
      size,
      contentType: contentType || null,
      bytes: imageBytes,
    }));
    // The declared sizes are summed before anything is handed over. Three images of 50 MiB make
    // 150 MiB and are counted as a skip, while exactly 128 MiB still goes through.
    if (images.reduce((sum, { size }) => sum + size, 0) > MAX_SHADOW_IMAGE_BYTES)
      state.countFailure(DOCX, { skip: 'import-large' });
    else compareDocx(bytes, { text: read.text, skipped: read.imagesSkipped, images });
  }

  function pdf(trace: string, read: ImportResult): void {
    // For a PDF only the index and size of each image are compared, not its bytes.
    const images = read.images.map(({ index, size }) => [index, size]);
    const expected = { text: read.text, skipped: read.imagesSkipped, images };
    // The length counts UTF-16 units, not bytes.
    if (trace.length <= MAX_TRACE_CHARS) void lane.compare(PDF, () => ['pdf', trace, expected]);
  }

  return {
    wants: (kind) => lane.wants(`import.${kind}`),
    read({ kind, bytes }, result) {
      // A PDF result without a trace leaves nothing to assemble from, so it is not compared.
      if (kind === 'docx') docx(bytes, result);
      else if (result.trace) pdf(result.trace, result);
    },
    failed({ kind, bytes }, error) {
      const err = importErrorCategory(error);
      // A failed Word import is compared by its error category alone, in the place where the text
      // and images would stand. An error without a category of its own says nothing comparable and
      // is left out, as are failed PDFs.
      if (kind === 'docx' && err !== OTHER) compareDocx(bytes, { err });
    },
    drain: lane.drain,
  };
}
