// The top of the import's screen: which recording, what is happening to it, and the stages that it goes through.

import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { type ImportJob, jobElapsedMs } from '../../../shared/video-import.ts';
import { useApp } from '../../commands/context.ts';
import { cancelVideo, closeVideoScreen, putVideoAway } from '../../commands/video.ts';
import { dotted, durationClock } from '../../rules/video/clocks.ts';
import { privacyMode, screenPhase, sentNothing } from '../../rules/video/phases.ts';
import { lengthLine } from '../../rules/video/progress.ts';
import { screenHeader, screenStages } from '../../rules/video/screen.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Progress } from '../../ui/Progress.tsx';
import './Heading.css';

/**
 * Draws the top of the import's screen from the job and a `now` that the caller passes in, so the
 * elapsed time moves only when the caller draws again with a newer one. `VideoMetaLine` gives the
 * facts about the recording, `Heading` adds title, buttons and overall progress, and `StageList`
 * shows the stages separately. What they say is worked out by the rules for phases, progress and
 * screen; only the choice of chips and buttons is made here.
 */
function VideoMetaLine({ job, now }: { job: ImportJob; now: number }) {
  // Undefined before there is a `go`, and empty when the hint is only spaces; either way its chip
  // is left out.
  const hint = job.go?.hint.trim();
  const elapsed = durationClock(jobElapsedMs(job, now));
  // The chips on privacy wait for `go`. After that, manual mode shows that checking comes first,
  // and otherwise “Sent as recorded” appears unless `sentNothing` holds for the job.
  return (
    <div className="video-meta">
      <b className="cut" title={job.file}>
        {job.file}
      </b>
      <span>{lengthLine(job)}</span>
      {job.go &&
        (privacyMode(job) === 'manual' ? (
          <Chip tone="marker">Check and blur first</Chip>
        ) : (
          !sentNothing(job) && <Chip>Sent as recorded</Chip>
        ))}
      {hint && (
        <Chip className="video-hint" title={hint}>
          <span className="cut">Looking for: {hint}</span>
        </Chip>
      )}
      <time className="figure" role="timer" aria-label={`Time so far ${elapsed}`}>
        {elapsed}
      </time>
    </div>
  );
}

/** `children` stand before the buttons. */
export function Heading({ job, now, children }: { job: ImportJob; now: number; children: ReactNode }) {
  const app = useApp();
  // `pct` runs on a scale of 100 and may be null when there is no figure to give.
  const { title, sub, pct } = screenHeader(job, now);
  const phase = screenPhase(job);
  const isRunning = job.state === 'running';
  // Cancel is offered only while the job runs, and neither in review nor in the `adding` stage.
  // Putting away belongs to the paused phase alone. The bar takes a fraction, so a `pct` of 40
  // becomes 0.4. Null is passed on while the job runs, but a job that isn't running falls back to
  // 50 and so to a bar at 0.5.
  return (
    <header className="video-heading">
      <VideoMetaLine job={job} now={now} />
      <div className="video-title">
        <div className="grow" aria-live="polite">
          <h1 className="cut">{title}</h1>
          <p className="muted">{sub}</p>
        </div>
        {children}
        {isRunning && phase !== 'review' && job.stage !== 'adding' && (
          <Button kind="quiet" onClick={() => cancelVideo(app)}>
            Cancel
          </Button>
        )}
        {phase === 'paused' && (
          <Button kind="quiet" onClick={() => putVideoAway(app, job)}>
            Put away
          </Button>
        )}
        <Button onClick={() => closeVideoScreen(app)}>Keep working in Library</Button>
      </div>
      <Progress value={pct === null && isRunning ? null : (pct ?? 50) / 100} label="The whole import" />
    </header>
  );
}

/** A rail beside the body, or in a narrow window a strip above it. */
export function StageList({ job }: { job: ImportJob }) {
  // Only the stage in state `now` is announced as the current step, and only `done` ones get a
  // tick. Each state also goes into `data-state` for the style sheet.
  return (
    <ol className="video-stages" aria-label="The import's stages">
      {screenStages(job).map(({ key, label, state, detail }) => (
        <li
          key={key}
          data-state={state}
          aria-current={state === 'now' ? 'step' : undefined}
          title={dotted(label, detail)}
        >
          <i>{state === 'done' && <Icon of={Check} size={10} stroke={2} />}</i>
          <b>{label}</b>
          {detail && <span>{detail}</span>}
        </li>
      ))}
    </ol>
  );
}
