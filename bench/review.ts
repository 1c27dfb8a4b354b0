// Review beside a library of 2,000 SOPs: saving a draft, listing 200, and approving one of 20 MB.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { granted, type Reviewer, startReviewer } from '../test/support/reviewer.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { type Line, median, medianMs, timed } from './line.ts';
import { fillLibrary } from './support/filled-library.ts';

/**
 * Times three requests of a reviewer and sets each against plainer work from the same run: saving
 * a draft against saving a library SOP, approving against a flushed copy of the same file, and
 * listing drafts against reading their manifests. measure() fills a temporary library and starts
 * one reviewer, whom the three parts share in turn. Drafts left by the earlier parts are therefore
 * still there when listing() counts them.
 */
const SIZES = Object.freeze({ sops: 2000, drafts: 200, pictures: 30, bytes: 20 * 2 ** 20 });
const ROUNDS = 9;

async function saving(ann: Reviewer): Promise<Line> {
  const [draft, listed] = [await ann.write('Draft'), await ann.write('Listed')];
  // Approval is what makes this one the library SOP of the comparison; the other stays a draft.
  granted(await ann.approve(listed));
  await ann.library.index.refresh();
  // The same steps are saved to both, so the two sides differ in where the SOP stands and not in
  // what is sent.
  const { steps } = await ann.open(draft);
  await ann.open(listed);
  const saveMs = async (slug: string) =>
    (await timed(async () => granted(await ann.ask('document-save', { slug, data: { steps } })))).ms;
  // Taking turns lets a busy machine slow both sides alike.
  const [ours, limit]: [number[], number[]] = [[], []];
  while (ours.length < 60) {
    ours.push(await saveMs(draft));
    limit.push(await saveMs(listed));
  }
  return { name: 'save a draft', ours: median(ours), limit: median(limit), against: 'a library SOP', aim: 1.3 };
}

async function approving(ann: Reviewer, home: string): Promise<Line> {
  // A draft is written just to learn which folder drafts lie in; the big packages are then put
  // beside it.
  const dir = path.dirname(await ann.fileOf(await ann.write('Neighbour')));
  // 20 MB over 30 pictures is 699,051 bytes each. Random bytes do not compress, so the package
  // keeps about that size.
  const steps = Array.from({ length: SIZES.pictures }, () => ({
    picture: randomBytes(Math.round(SIZES.bytes / SIZES.pictures)),
  }));
  const [ours, copies]: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    const [id, copy] = [`big-${round}`, path.join(home, `copy-${round}`)];
    const file = path.join(dir, `${id}.ostrel`);
    // Each round has a package and an id of its own, big-0 to big-8, so no approval is asked for
    // twice.
    await writeSop(file, { id, steps, version_pending: true });
    async function flushedCopy(): Promise<void> {
      await using handle = await fs.open(copy, 'w');
      await handle.writeFile(await fs.readFile(file));
      await handle.sync();
    }
    copies.push((await timed(flushedCopy)).ms);
    ours.push((await timed(async () => granted(await ann.ask('arrivals-admit', { id })))).ms);
    // Refreshed outside the timed call, so that this work is not charged to the approval.
    await ann.library.index.refresh();
  }
  return { name: 'approve 20 MB', ours: median(ours), limit: median(copies), against: 'one flushed copy', aim: 3 };
}

async function listing(ann: Reviewer): Promise<Line> {
  // Starts from the cards already present: with 2 there, 198 more are written to reach 200.
  for (let count = (await ann.cardIds()).length; count < SIZES.drafts; count++) await ann.write(`Draft ${count}`);
  const files = await Promise.all((await ann.cardIds()).map(ann.fileOf));
  const limit = await medianMs(ROUNDS, async () => {
    for (const file of files) await ann.packages.readManifest(file);
  });
  return {
    name: 'list 200 drafts',
    ours: await medianMs(ROUNDS, ann.list),
    limit,
    against: 'reading their manifests',
    aim: 1.2,
  };
}

export async function measure(): Promise<Line[]> {
  const home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-')));
  try {
    await fillLibrary(path.join(home, 'library'), SIZES.sops, 1000);
    const ann = await startReviewer({ home });
    return [await saving(ann), await approving(ann, home), await listing(ann)];
  } finally {
    await fs.rm(home, { recursive: true, force: true });
  }
}
