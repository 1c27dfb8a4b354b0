// The agreement as a page for a browser, in the same words that the program shows.

import { type AgreementBlock, agreementMarkdown, boldRuns } from '../../shared/agreement-markdown.ts';
import { AGREEMENT_TEXT } from '../../shared/agreement-wording.ts';
import type { Answer } from '../call.ts';
import { escaped, webPage } from '../web-page.ts';

/**
 * A run's place tells its weight: 0 is plain, 1 bold, 2 plain again. Each run is escaped before
 * the tags go around it, so the tags themselves stay markup.
 */
const inline = (text: string) =>
  boldRuns(text)
    .map((run, at) => (at % 2 === 1 ? `<b>${escaped(run)}</b>` : escaped(run)))
    .join('');

function asHtml(block: AgreementBlock): string {
  if (block.type === 'hr') return '<hr>';
  if (block.type === 'ul') return `<ul>${block.items.map((item) => `<li>${inline(item)}</li>`).join('')}</ul>`;
  const tag = block.type === 'h' ? `h${block.level}` : 'p';
  return `<${tag}>${inline(block.text)}</${tag}>`;
}

export function agreementPage(): Answer {
  const blocks = agreementMarkdown(AGREEMENT_TEXT);
  const [first, ...rest] = blocks;
  // A leading heading becomes the title and leaves the body, so it is not shown twice. Without
  // one, also when there are no blocks, every block stays under 'Terms'.
  const [title, body] = first?.type === 'h' ? [first.text, rest] : ['Terms', blocks];
  return webPage(title, body.map(asHtml).join(''));
}
