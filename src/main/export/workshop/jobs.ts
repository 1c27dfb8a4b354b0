// What the workshop can do. A job takes plain data and gives the bytes of a file; its libraries load at its first use.

function job<Args extends unknown[]>(load: () => Promise<(...args: Args) => Promise<Uint8Array>>) {
  return async (...args: Args) => (await load())(...args);
}

export const JOBS = {
  framePicture: job(async () => (await import('../pictures/frame-picture.ts')).framePicture),
  sopHtml: job(async () => (await import('../html/sop-html.ts')).sopHtml),
  sopWord: job(async () => (await import('../word/sop-word.ts')).sopWord),
  processHtml: job(async () => (await import('../process/process-html.ts')).processHtml),
  processWord: job(async () => (await import('../process/process-word.ts')).processWord),
  processPdf: job(async () => (await import('../process/pdf/process-pdf.ts')).processPdf),
};

export type JobName = keyof typeof JOBS;
export type JobArgs<Name extends JobName> = Parameters<(typeof JOBS)[Name]>;

export type Bytes = Uint8Array<ArrayBuffer>;
