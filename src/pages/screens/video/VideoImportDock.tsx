// The card that keeps an import in view while the user works in the library.

import { ChevronRight, Pause, Video, X } from 'lucide-react';
import { useEffect } from 'react';
import type { ImportJob } from '../../../shared/video-import.ts';
import { useApp } from '../../commands/context.ts';
import { openVideoScreen, putVideoAway, retryVideo, reviewVideo } from '../../commands/video.ts';
import { type DockCard, videoDockModel } from '../../rules/video/dock.ts';
import { useStore } from '../../state/store.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { watchBottomClearance } from '../../ui/bottom-clearance.ts';
import { Icon } from '../../ui/Icon.tsx';
import { ProgressRing } from '../../ui/ProgressRing.tsx';
import { useNow } from './use-now.ts';
import './VideoImportDock.css';

/**
 * Keyed by the card's kind, so a new kind needs an entry here. A running import has none, which
 * leaves the middle of the ring empty.
 */
const SIGNS = {
  start: <Icon of={Video} />,
  run: null,
  ready: <Icon of={ChevronRight} stroke={2} />,
  needs: <b>!</b>,
  paused: <Icon of={Pause} size={14} />,
  done: <Icon of={ChevronRight} stroke={2} />,
};

/**
 * Which cross is shown depends on the state: a paused card puts the import away, another card
 * whose job is not running is marked as seen, and a running one that is not paused has no cross.
 */
function Card({ job, card }: { job: ImportJob; card: DockCard }) {
  const app = useApp();
  const { kind, title, line, action, act, pct } = card;
  // A card of kind run at 100 percent is still working, so it gets neither the tick nor the
  // finished ring.
  const isFinished = kind !== 'run' && pct === 100;
  // Starts on mount; what the call returns is React's cleanup on unmount.
  useEffect(watchBottomClearance, []);

  function press() {
    // Not awaited, and there is no return: the line below still runs and opens the video screen
    // while the retry is under way.
    if (act === 'retry') void retryVideo(app);
    void (act === 'review' ? reviewVideo(app, job) : openVideoScreen(app));
  }

  return (
    <aside className="video-dock" aria-label="Video import">
      <ProgressRing pct={pct} done={isFinished}>
        {SIGNS[kind]}
      </ProgressRing>
      <div className="grow">
        {/* The line holds a clock, which must not be read out every second. */}
        <b role="status">
          {title}
          {isFinished && ' ✓'}
        </b>
        <p className="cut muted" title={line}>
          {line}
        </p>
        {job.result?.rest && (
          <Button kind="link" size="small" onClick={() => openVideoScreen(app)}>
            Also in this recording · {job.result.rest.length}
          </Button>
        )}
      </div>
      <Button kind={isFinished || act || kind === 'start' ? 'ink' : 'soft'} onClick={press}>
        {action}
      </Button>
      {kind === 'paused' && <IconButton icon={X} label="Put this import away" onClick={() => putVideoAway(app, job)} />}
      {kind !== 'paused' && job.state !== 'running' && (
        <IconButton icon={X} label="Dismiss" onClick={app.stores.video.markSeen} />
      )}
    </aside>
  );
}

/**
 * Draws nothing without a job, or when videoDockModel gives no card for it. The flag for useNow is
 * false when there is no job.
 */
export default function VideoImportDock() {
  const { job, isSeen } = useStore(useApp().stores.video);
  const now = useNow(job?.state === 'running');
  const card = job && videoDockModel(job, isSeen, now);
  return job && card && <Card job={job} card={card} />;
}
