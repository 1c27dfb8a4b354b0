// A program of its own: `node dying-reviewer.ts <home> <story> <id> <n>` takes something through Review, and is killed
// just before its nth change to the library. It prints each text that was reported as saved.

import { existsSync, writeSync } from 'node:fs';
import { granted, startReviewer } from './reviewer.ts';
import type { FileCall } from './watched-files.ts';

const [home = '', story = '', live = '', dieAt = ''] = process.argv.slice(2);
const say = (line: string) => writeSync(1, `${line}\n`);
let changes = 0;

function onFileCall({ name, file, to, writes }: FileCall): void {
  // Nobody reads a temporary, so neither writing nor removing one is a change.
  const changed = to || file;
  if (!writes || name === 'open' || changed.includes('.tmp.') || !changed.startsWith(`${home}/library`)) return;
  if (name === 'rm' && !existsSync(file)) return;
  if (++changes === Number(dieAt)) process.kill(process.pid, 'SIGKILL');
}

const ann = await startReviewer({ home, onFileCall });

function saved(text: string, id: string): string {
  say(text);
  return id;
}
const write = async (text: string) => saved(text, await ann.write(text));

async function filled(id: string, text: string): Promise<string> {
  granted(await ann.rewrite(id, text));
  return saved(text, id);
}

const STORIES: Record<string, () => Promise<{ ok: boolean }>> = {
  async process() {
    const ids = [await write('one'), await write('two')];
    const { id } = granted(await ann.ask('arrivals-process-group', { ids, title: 'Both' }));
    return ann.ask('arrivals-process-admit', { id });
  },
  discard: async () => ann.discard(await write('unwanted')),
  edit: async () => ann.approve(saved('edited', await ann.holdEdit(live, 'edited'))),
  version: async () => ann.approve(await filled(await ann.holdVersion(live), 'versioned')),
  async orphan() {
    const proposal = await filled(await ann.propose(live), 'orphaned');
    granted(await ann.ask('document-delete', live));
    return ann.approve(proposal);
  },
  proposal: async () => ann.publish(await filled(await ann.propose(live), 'proposed')),
};

granted((await STORIES[story]?.()) ?? { ok: false });
say(`changes: ${changes}`);
