// A program of its own: `node dying-editor.ts <home> <id> <n>` edits an SOP through a save, a collision,
// a full disk and a restart, and is killed just before its nth change to the disk. It prints what it was promised.

import { writeSync } from 'node:fs';
import path from 'node:path';
import { startRoom } from './documents-room.ts';
import { pngPicture, writeSop } from './sop-package.ts';
import { type FileCall, systemError } from './watched-files.ts';

const [home = '', id = '', dieAt = ''] = process.argv.slice(2);
const say = (line: string) => writeSync(1, `${line}\n`);
let changes = 0;
let isFull = false;

function onFileCall({ name, file, writes }: FileCall): void {
  if (isFull && writes && name === 'open' && file.includes('.ostrel.tmp.')) throw systemError('ENOSPC');
  // Writing a temporary or into a staging folder changes nothing that anybody reads.
  if (!writes || name === 'open' || name === 'writeFile') return;
  if (++changes === Number(dieAt)) process.kill(process.pid, 'SIGKILL');
}

const room = await startRoom({ home, onFileCall });
let view = await room.open(id);

async function type(instruction: string): Promise<void> {
  const reply = await room.save(view, { steps: [{ ...view.steps[0], instruction }] });
  if (!reply.ok || !reply.id) return;
  say(instruction);
  view = await room.open(reply.id);
}

await room.ask('document-edit-begin', { slug: id });
await type('a');
const steps = [{ instruction: 'theirs', picture: pngPicture() }];
const [opened, theirs] = [view.updated_at, '2030-01-01T00:00:00.000Z'];
const ancestry = { updated_at: theirs, edit_sessions: [opened], edit_sessions_at: theirs };
await writeSop(path.join(room.root, 'guide.ostrel'), { id, steps: [...steps, 'a'], ...ancestry });
say('theirs');
await type('ab');
isFull = true;
await type('abc');
isFull = false;
say('abc');
await startRoom({ home, onFileCall });
say(`changes: ${changes}`);
