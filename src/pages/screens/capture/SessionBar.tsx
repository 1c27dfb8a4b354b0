// Stands above whatever is on screen while a capture session runs.

import { Camera } from 'lucide-react';
import { counted } from '../../../shared/counted.ts';
import { submitCaptureSession } from '../../commands/capture/build.ts';
import { discardCaptureSession, takeSessionScreenshot } from '../../commands/capture/session.ts';
import { useApp } from '../../commands/context.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Segmented } from '../../ui/Segmented.tsx';
import { CAPTURE_MODES } from './capture-modes.ts';
import './SessionBar.css';

/**
 * Shows how many screenshots the running session holds and offers the ways to add to it, drop it
 * or hand it in. Everything shown comes from the capture store: the commands get the app alone,
 * and the bar keeps no state of its own. While the session is being processed, Discard is disabled
 * and Submit shows that it is busy.
 */
export default function SessionBar() {
  const app = useApp();
  const { frames, captureType, processing } = useStore(app.stores.capture);
  // A single frame is enough to submit. With none the button is disabled and its title says why;
  // from the first frame on there is no title.
  const isEmpty = frames.length === 0;
  return (
    <section className="session-bar" aria-label="Session">
      <span className="session-bar-dot" />
      <b>Session active</b>
      <span className="muted grow" role="status">
        {counted(frames.length, 'capture')}
      </span>
      <Segmented
        label="Capture area"
        value={captureType}
        options={CAPTURE_MODES}
        onChange={app.stores.capture.setCaptureType}
      />
      <Button icon={Camera} onClick={() => takeSessionScreenshot(app)}>
        Take screenshot
      </Button>
      <Button kind="quiet" disabled={processing} onClick={() => discardCaptureSession(app)}>
        Discard
      </Button>
      <Button
        kind="ink"
        busy={processing && 'Writing…'}
        disabled={isEmpty}
        title={isEmpty ? 'Take a screenshot first' : undefined}
        onClick={() => submitCaptureSession(app)}
      >
        Submit session
      </Button>
    </section>
  );
}
