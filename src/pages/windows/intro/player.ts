// Where the film stands and whether it runs. Frames are asked for only while it does.

import type { Cancel } from '../../../shared/clock.ts';
import { clamp } from '../../../shared/numbers.ts';
import type { StoryDemo } from '../../rules/intro.ts';
import { createStore } from '../../state/store.ts';
import { chapterIndexAt, chapterOf, DURATION } from './script.ts';

export type Player = ReturnType<typeof createPlayer>;

export function createPlayer({
  reduced,
  nextFrame,
}: {
  reduced: boolean;
  nextFrame(draw: (nowMs: number) => void): Cancel;
}) {
  // The setter is held back from what the player returns, so callers change the state through the
  // methods below.
  const { set, ...store } = createStore({ time: 0, playing: false });
  let cancelFrame: Cancel | undefined;
  // True from a pause that hiding caused until the next show. A pause by the user leaves it false,
  // so coming back does not start the film.
  let resumesWhenShown = false;

  /** The first frame after a start only notes the time, so a pause never counts as played. */
  function advance(lastMs?: number) {
    cancelFrame = nextFrame((nowMs) => {
      // Without lastMs the step is 0; later steps are the gap in milliseconds over 1000. The cut
      // makes the end exactly DURATION, which pressPlay compares with ===.
      const time = Math.min(DURATION, store.get().time + (nowMs - (lastMs ?? nowMs)) / 1000);
      set({ time, playing: time < DURATION });
      if (time < DURATION) advance(nowMs);
    });
  }

  function show(seconds: number, playing: boolean) {
    // The pending frame goes first, or a second chain of frames would run beside it and time would
    // pass at double speed.
    cancelFrame?.();
    resumesWhenShown = false;
    set({ time: clamp(seconds || 0, 0, DURATION), playing });
    if (playing) advance();
  }

  const goTo = (index: number) => show(chapterOf(index)[reduced ? 'still' : 'start'], !reduced);
  const turn = (by: number) => goTo(chapterIndexAt(store.get().time) + by);
  const pause = () => show(store.get().time, false);
  // At the end 36 % 36 is 0, so the film starts over; any earlier time stays as it is.
  const play = () => show(store.get().time % DURATION, true);

  const demo: StoryDemo = {
    goTo,
    pause,
    play,
    destroy: pause,
    replay: () => goTo(0),
    seek: (seconds) => show(seconds, false),
    getState: () => ({ ...store.get(), chapter: chapterIndexAt(store.get().time) }),
  };

  return {
    ...store,
    demo,
    turn,
    pressPlay() {
      const { time, playing } = store.get();
      if (playing) pause();
      else if (time === DURATION) goTo(0);
      else if (reduced) turn(1);
      else play();
    },
    setHidden(hidden: boolean) {
      if (!hidden && resumesWhenShown) play();
      if (!hidden || !store.get().playing) return;
      pause();
      // Has to follow pause, because show clears the flag.
      resumesWhenShown = true;
    },
  };
}
