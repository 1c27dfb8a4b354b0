// Where the user watches and steers a video import. During the privacy check it lends six of its places to the review.

import { Lock, Video } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { ImportJob } from '../../../shared/video-import.ts';
import { useApp } from '../../commands/context.ts';
import { closeVideoScreen, retryVideo, reviewVideo } from '../../commands/video.ts';
import { durationClock } from '../../rules/video/clocks.ts';
import { privacyMode, screenPhase } from '../../rules/video/phases.ts';
import { readyProgress } from '../../rules/video/progress.ts';
import { screenAction } from '../../rules/video/screen.ts';
import { type TimelineMarks, timelineModel } from '../../rules/video/timeline.ts';
import { useStore } from '../../state/store.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { Obstacle } from '../../ui/Obstacle.tsx';
import { Heading, StageList } from './Heading.tsx';
import { HeardPanel, LiveScreenCanvas, SavedScreensStrip } from './LiveViews.tsx';
import { EndedCard, KeptCard, ProcedureChoicePanel, ProceduresCard, VideoStartForm } from './Panels.tsx';
import { VideoPrivacyReview } from './privacy/VideoPrivacyReview.tsx';
import { useNow } from './use-now.ts';
import { type Steering, useSteering } from './use-steering.ts';
import { VideoTimeline } from './VideoTimeline.tsx';
import './VideoImportScreen.css';

/**
 * The page elements that the privacy review draws into while it has the screen.
 */
type Hosts = Record<'stage' | 'strip' | 'slot' | 'said' | 'foot' | 'status', HTMLElement>;

/** The places that can be lent; `hosts` is null until all of them are drawn. */
function useHosts() {
  // Partial because the refs report one element at a time, and an element that goes away is set
  // back to undefined.
  const [drawn, setDrawn] = useState<Partial<Hosts>>({});
  // The callbacks must stay the same between renders. React detaches and reattaches a ref whose
  // function has changed, and each of those calls sets state here, so new functions on every
  // render would keep the component rendering.
  const refs = useMemo(() => {
    // Builds on the previous value, since several refs fire in the same commit and would otherwise
    // overwrite each other's entries.
    const ref = (name: keyof Hosts) => (element: HTMLElement | null) =>
      setDrawn((others) => ({ ...others, [name]: element ?? undefined }));
    return {
      stage: ref('stage'),
      strip: ref('strip'),
      slot: ref('slot'),
      said: ref('said'),
      foot: ref('foot'),
      status: ref('status'),
    };
  }, []);
  // Memoised so that the review gets the same object until one of the elements changes.
  const hosts = useMemo((): Hosts | null => {
    const { stage, strip, slot, said, foot, status } = drawn;
    return stage && strip && slot && said && foot && status ? { stage, strip, slot, said, foot, status } : null;
  }, [drawn]);
  return { refs, hosts };
}

function LocalCaption({ text }: { text: string }) {
  return (
    <Chip>
      <Icon of={Lock} size={11} />
      {text}
    </Chip>
  );
}

/**
 * Draws the stage while it is not lent. The scan effect is on in the start and ready phases,
 * unless the job is awaiting something. The length chip tests for undefined, and passes
 * milliseconds: 90 seconds go in as 90000.
 */
function LiveScreen({ job, now }: { job: ImportJob; now: number }) {
  const phase = screenPhase(job);
  const isChecked = privacyMode(job) === 'manual';
  // Undefined until a first shot is saved; the canvas then gets no replacement picture and the
  // chip about the check stays away.
  const saved = useStore(useApp().stores.video, ({ shots }) => shots.at(-1));
  // The recording itself still shows what was hidden at the check.
  const sent = isChecked ? saved : undefined;
  return (
    <>
      <p className="video-tool-line">
        <b>{phase === 'done' ? 'The last screen read' : 'Live screen'}</b>
        {isChecked && phase === 'ready' && <span className="muted">Zoom and blur open at the check</span>}
      </p>
      <LiveScreenCanvas scan={(phase === 'ready' || phase === 'start') && !job.awaiting} instead={sent?.src}>
        {phase === 'start' && <LocalCaption text="On this computer" />}
        {phase === 'start' && job.videoSeconds !== undefined && <Chip>{durationClock(job.videoSeconds * 1000)}</Chip>}
        {phase === 'ready' && readyProgress(job, now).local && <LocalCaption text="Nothing has left this computer" />}
        {sent && <Chip>Sent as you checked it</Chip>}
      </LiveScreenCanvas>
    </>
  );
}

/**
 * Outside the review marks is null and the position comes from the preview; during it, the review
 * supplies both position and hashes.
 */
function Timeline({ job, marks }: { job: ImportJob; marks: Omit<TimelineMarks, 'saved'> | null }) {
  const { video } = useApp().stores;
  // The selector returns the stored array itself and the times are mapped afterwards, because a
  // map inside it would make a new array at each call.
  const saved = useStore(video, ({ shots }) => shots).map(({ t }) => t);
  // Read, not followed: the clock and the snapshots draw it often enough.
  const { frame, reads } = video.preview.get();
  // Outside the reading stage a leftover preview frame must not place a marker, so the position is
  // null then.
  const pos = job.stage === 'reading' ? (frame?.t ?? null) : null;
  // marks is spread last so that the review's pos and hashes replace the defaults before it.
  // Spreading null adds nothing.
  return <VideoTimeline {...timelineModel(job, Object.values(reads), { saved, hashes: [], pos, ...marks })} />;
}

/**
 * The start, paused and ended phases each have their own panel. In any other phase the choice of
 * procedures takes precedence over the progress list for as long as it has procedures to offer.
 */
function SidePanel({ job, steering: { form, setForm, start, choice } }: { job: ImportJob; steering: Steering }) {
  const phase = screenPhase(job);
  if (phase === 'start') return <VideoStartForm job={job} form={form} setForm={setForm} onStart={start} />;
  if (phase === 'paused') return <KeptCard job={job} />;
  if (phase === 'ended') return <EndedCard job={job} />;
  return choice.procedures.length > 0 ? <ProcedureChoicePanel {...choice} /> : <ProceduresCard job={job} />;
}

/**
 * The one large button of the footer. screenAction decides its kind, label and reason from the job
 * and from whether the form asks for a check.
 */
function MainAction({ job, steering: { form, isStarting, start, choice } }: { job: ImportJob; steering: Steering }) {
  const app = useApp();
  const { kind, label, reason } = screenAction(job, form.check);
  // Looks up the handler by kind. An undefined handler is what disables the button: when waiting,
  // or when a choice is due and nothing is ticked. isStarting disables it for every kind, so a
  // second press cannot start again meanwhile.
  const press = {
    start,
    choose: choice.selected.length > 0 ? choice.onWrite : undefined,
    'review-go': () => reviewVideo(app, job),
    retry: () => retryVideo(app),
    dismiss: () => closeVideoScreen(app),
    wait: undefined,
  }[kind];
  return (
    <>
      <p className="grow muted">{reason}</p>
      <Button kind="ink" size="large" disabled={!press || isStarting} onClick={press}>
        {label}
      </Button>
    </>
  );
}

/**
 * Holds the state that belongs to one job: the steering, the lent places and the review's marks.
 * While lent, the six elements stay mounted and lose only their own children, so the review can
 * fill them. It waits for hosts, which is null on the first render because refs are attached after
 * it.
 */
function Import({ job }: { job: ImportJob }) {
  const { video } = useApp().stores;
  const isRunning = job.state === 'running';
  const now = useNow(isRunning);
  const steering = useSteering(job);
  const { refs, hosts } = useHosts();
  // The last marks the review reported. They are passed on only while lent, so values left from a
  // check do not show afterwards.
  const [marks, setMarks] = useState<Omit<TimelineMarks, 'saved'> | null>(null);
  const isLent = screenPhase(job) === 'review';
  // Having this screen open when the job stops, or opening it on a stopped job, counts as having
  // seen the outcome. The dock reads that flag when it builds its card.
  useEffect(() => {
    if (!isRunning) video.markSeen();
  }, [isRunning, video]);

  return (
    <section className="video-screen" aria-label="Video processing">
      <Heading job={job} now={now}>
        <div ref={refs.status} className="video-status" />
      </Heading>
      <StageList job={job} />
      <div className={classes('video-centre', isLent && 'dark')}>
        <div ref={refs.stage} className="video-stage">
          {!isLent && <LiveScreen job={job} now={now} />}
        </div>
        <Timeline job={job} marks={isLent ? marks : null} />
        <div ref={refs.strip}>{!isLent && <SavedScreensStrip job={job} />}</div>
      </div>
      <aside className="video-side">
        <div ref={refs.slot} className="video-slot">
          {!isLent && <SidePanel job={job} steering={steering} />}
        </div>
        <div ref={refs.said} className="video-said">
          {!isLent && <HeardPanel job={job} />}
        </div>
      </aside>
      <footer ref={refs.foot} className="video-foot" data-bottom-bar>
        {!isLent && <MainAction job={job} steering={steering} />}
      </footer>
      {isLent && hosts && (
        <VideoPrivacyReview scan={job.scan} hosts={hosts} onMarks={({ t, hashes }) => setMarks({ pos: t, hashes })} />
      )}
    </section>
  );
}

export default function VideoImportScreen() {
  const app = useApp();
  const job = useStore(app.stores.video, (video) => video.job);
  // The key remounts everything for a new job, so that the form, ticks and marks of the previous
  // one do not carry over.
  if (job) return <Import key={job.id} job={job} />;
  return (
    <Obstacle icon={Video} failed={false} title="Video processing" message="No video is being processed.">
      <Button onClick={() => closeVideoScreen(app)}>Back to Library</Button>
    </Obstacle>
  );
}
