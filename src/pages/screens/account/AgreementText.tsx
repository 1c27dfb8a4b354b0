// biome-ignore-all lint/suspicious/noArrayIndexKey: the pieces of a fixed text never change places

import { memo } from 'react';
import { type AgreementBlock, agreementMarkdown, boldRuns } from '../../../shared/agreement-markdown.ts';

/** One below the dialog's own title. */
const HEADINGS = ['h2', 'h3', 'h4'] as const;

/**
 * Relies on boldRuns giving plain and bold pieces in turn, plain first, so odd indexes are bold:
 * of "You ", "must", " agree" just the middle one gets a b element.
 */
function Runs({ text }: { text: string }) {
  return boldRuns(text).map((run, index) => (index % 2 ? <b key={index}>{run}</b> : run));
}

function Block({ block }: { block: AgreementBlock }) {
  switch (block.type) {
    case 'hr':
      return <hr />;
    case 'h': {
      // Level 1 becomes h2 and level 3 becomes h4; a deeper level runs off the list and stays h4.
      const Heading = HEADINGS[block.level - 1] ?? 'h4';
      return <Heading>{block.text}</Heading>;
    }
    case 'ul':
      return (
        <ul>
          {block.items.map((item, index) => (
            <li key={index}>
              <Runs text={item} />
            </li>
          ))}
        </ul>
      );
    case 'p':
      return (
        <p>
          <Runs text={block.text} />
        </p>
      );
  }
}

/**
 * The text is parsed during render, so memo spares that work when the dialog renders again, as on
 * a tick, with the same string.
 */
export const AgreementText = memo(function AgreementText({ text }: { text: string }) {
  return (
    <div className="agreement-text">
      {agreementMarkdown(text).map((block, index) => (
        <Block key={index} block={block} />
      ))}
    </div>
  );
});
