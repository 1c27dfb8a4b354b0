/*
 * Runs the player on a fake clock that delivers one frame a second, so the film moves in whole
 * seconds. Both cases start from a replayed film, drive it by its own calls, and check the state
 * together with the number of frames still pending.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { createPlayer } from './player.ts';

function film(reduced = false) {
  const clock = fakeClock();
  const player = createPlayer({ reduced, nextFrame: (draw) => clock.after(1000, () => draw(clock.elapsed())) });
  player.demo.replay();
  return { ...player, ...player.demo, clock };
}

test('it asks for no frame while hidden, paused or over, and a pause does not count as played', async () => {
  const { clock, getState, setHidden, pause, play, seek } = film();
  // Eight frames come, but the first adds nothing, so the film stands at 7. The one second after
  // the return adds nothing either.
  await clock.advance(8000);
  setHidden(true);
  expect(clock.pending()).toBe(0);
  await clock.advance(60_000);
  setHidden(false);
  await clock.advance(1000);
  expect(getState()).toEqual({ time: 7, chapter: 1, playing: true });

  pause();
  setHidden(true);
  setHidden(false);
  expect(clock.pending()).toBe(0);
  play();
  await clock.advance(60_000);
  expect([getState(), clock.pending()]).toEqual([{ time: 36, chapter: 4, playing: false }, 0]);
  // 50 is clamped to 36, and play takes 36 % 36, which is 0.
  seek(50);
  play();
  expect(getState().time).toBe(0);
});

test('with reduced motion it never moves by itself, and the play button steps from still to still', () => {
  const { clock, getState, pressPlay } = film(true);
  const stills = Array.from({ length: 6 }, () => {
    const { time } = getState();
    pressPlay();
    return time;
  });
  expect([stills, clock.pending()]).toEqual([[5.5, 14.7, 25.5, 30.5, 36, 5.5], 0]);
});
