// The page behind “Create an organization” and “Manage your team”. It holds no data: it says where that is done.

import { COMMANDS, usageOf } from '../admin/administer.ts';
import type { Answer } from '../call.ts';
import { escaped, webPage } from '../web-page.ts';

const INTRODUCTION = `
  <p>Organizations are founded and managed on the computer that runs this service, in a terminal in Ostrel’s folder.
  If somebody else runs it for you, ask them. A change takes hold at once; nothing has to be restarted.</p>
  <p>Name an organization or a library by its name or by the first 8 characters of its id.
  The guide <code>docs/teams.md</code> walks through it all.</p>`;

export function orgPage(): Answer {
  const commands = Object.entries(COMMANDS).map(
    ([name, { does }]) => `<p>${escaped(does)}</p><pre>${escaped(usageOf(name))}</pre>`,
  );
  return webPage('Your team in Ostrel', `${INTRODUCTION}<h2>The commands</h2>${commands.join('')}`);
}
