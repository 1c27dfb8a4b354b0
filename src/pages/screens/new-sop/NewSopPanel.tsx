// Where a new SOP begins.

import { File } from 'lucide-react';
import { useState } from 'react';
import { cancelAiDraft } from '../../commands/capture/ending.ts';
import { useApp } from '../../commands/context.ts';
import { createBlankSop } from '../../commands/draft.ts';
import { Button } from '../../ui/Button.tsx';
import { useEscape } from '../../ui/use-escape.ts';
import './NewSopPanel.css';

/**
 * Offers the start of an empty SOP, and a way out. Cancel and Escape both run cancelAiDraft. Start
 * raises `processing`, waits for createBlankSop and lowers it again; in between the button reads
 * “Starting…”.
 */
export function NewSopPanel() {
  const app = useApp();
  const [processing, setProcessing] = useState(false);

  useEscape(() => cancelAiDraft(app));

  async function start() {
    // Set before the wait, so that the button shows as busy from the click on and not only when
    // the SOP exists.
    setProcessing(true);
    await createBlankSop(app);
    setProcessing(false);
  }

  return (
    <section className="new-sop" aria-label="New SOP">
      <div className="new-sop-sheet">
        <h1>New SOP</h1>
        <p>Begin with an empty page and add steps, pictures and warnings. What you write is saved as you type.</p>
        <footer>
          <Button size="large" onClick={() => void cancelAiDraft(app)}>
            Cancel
          </Button>
          <Button kind="ink" size="large" icon={File} autoFocus busy={processing && 'Starting…'} onClick={start}>
            Start a blank SOP
          </Button>
        </footer>
      </div>
    </section>
  );
}
