// A library with one published SOP, which two editors and a contributor share.

import path from 'node:path';
import type { GovernedPosition } from '../../src/shared/capabilities.ts';
import { hastyClock } from './fake-clock.ts';
import { startReviewer } from './reviewer.ts';
import { pngPicture, writeSop } from './sop-package.ts';
import { tempFolder } from './temp-folder.ts';

export async function reviewTeam() {
  const home = tempFolder();
  const root = path.join(home, 'library');
  const file = path.join(root, 'guide.ostrel');
  const { id } = await writeSop(file, { title: 'Guide', steps: [{ instruction: 'first', picture: pngPicture() }] });
  // No two saves get the same time.
  const hasty = hastyClock();
  let ticks = 0;
  const clock = { ...hasty, now: () => hasty.now() + ticks++ };
  const start = (user: string, role: GovernedPosition = 'editor') => startReviewer({ home, user, role, clock });
  return {
    home,
    root,
    file,
    id,
    clock,
    start,
    ann: await start('Ann'),
    bo: await start('Bo'),
    cy: await start('Cy', 'contributor'),
  };
}
