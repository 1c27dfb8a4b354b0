/*
 * Draws a video's timeline from a finished model, without state. Bars and single moments are
 * brought into one list of marks, which feeds both the strip and the legend, so the legend names
 * only kinds that are present. Places are percentages of the width: a bar from 25 to 40 gets left
 * 25% and width 15%.
 */
import { roundClock } from '../../rules/video/clocks.ts';
import type { TimelineModel } from '../../rules/video/timeline.ts';
import './VideoTimeline.css';

/**
 * The pos mark has no entry, so it is drawn without a word in the legend.
 */
const LEGEND = Object.entries({
  read: 'Read so far',
  activity: 'Activity',
  procedure: 'Procedure',
  saved: 'Screen saved',
  hash: 'Blurred here',
});

export function VideoTimeline({ duration, bars, saved, hashes, pos }: TimelineModel) {
  // A moment starts and ends at the same place, giving a width of 0%.
  const ticks = (kind: string, places: number[]) => places.map((at) => ({ kind, start: at, end: at }));
  const drawn = [
    ...bars,
    ...ticks('saved', saved),
    ...ticks('hash', hashes),
    ...ticks('pos', pos === null ? [] : [pos]),
  ];
  return (
    <section className="video-timeline">
      <header>
        <h2>Video timeline</h2>
        {LEGEND.filter(([kind]) => drawn.some((mark) => mark.kind === kind)).map(([kind, word]) => (
          <span key={kind}>
            <i data-kind={kind} />
            {word}
          </span>
        ))}
        {duration > 0 && <time className="figure">0:00 – {roundClock(duration)}</time>}
      </header>
      <div role="img" aria-label="The video's timeline">
        {drawn.map(({ kind, start, end }) => (
          <i key={`${kind}${start}`} data-kind={kind} style={{ left: `${start}%`, width: `${end - start}%` }} />
        ))}
      </div>
    </section>
  );
}
