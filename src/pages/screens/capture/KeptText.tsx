// The way back to what was handed in as text or files, where screenshots have come before it.

import { holdsText } from '../../commands/capture/ending.ts';
import { writeUpFromText } from '../../commands/capture/text-capture.ts';
import { useApp } from '../../commands/context.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import './KeptText.css';

export function KeptText() {
  const app = useApp();
  const isWaiting = useStore(app.stores.capture, (capture) => holdsText(capture) && !capture.processing);
  return (
    isWaiting && (
      <p className="kept-text muted">
        The text or files that you handed in are still here.{' '}
        <Button kind="link" onClick={() => writeUpFromText(app)}>
          Go on with them
        </Button>
      </p>
    )
  );
}
