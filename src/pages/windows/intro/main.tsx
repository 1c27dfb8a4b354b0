// The walkthrough: a page of its own, which the main window shows in a frame. It never closes itself;
// it announces the user's choice, and its host decides what that means.

import '../../ui/base.css';
import { createRoot } from 'react-dom/client';
import { createPlayer } from './player.ts';
import { Story } from './Story.tsx';

/** The host sets `data-theme` whenever its own theme changes. */
function followTheme() {
  const { documentElement, body } = document;
  const asked = new URLSearchParams(location.search).get('theme');
  const system = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  const apply = () => body.classList.toggle('dark', documentElement.dataset.theme === 'dark');
  documentElement.dataset.theme = asked === 'dark' || asked === 'light' ? asked : system;
  new MutationObserver(apply).observe(documentElement, { attributeFilter: ['data-theme'] });
  apply();
}

const root = document.getElementById('root');
if (!root) throw new Error('The page has no element to draw into.');

const player = createPlayer({
  reduced: matchMedia('(prefers-reduced-motion: reduce)').matches,
  nextFrame(draw) {
    const frame = requestAnimationFrame(draw);
    return () => cancelAnimationFrame(frame);
  },
});

const KEYS: Record<string, () => void> = {
  ArrowRight: () => player.turn(1),
  ArrowLeft: () => player.turn(-1),
  ' ': player.pressPlay,
};

window.addEventListener('keydown', (event) => {
  const act = KEYS[event.key];
  if (!act || event.target instanceof HTMLButtonElement) return;
  event.preventDefault();
  act();
});
document.addEventListener('visibilitychange', () => player.setHidden(document.hidden));

followTheme();
window.OstrelStoryDemo = player.demo;
player.demo.replay();
player.setHidden(document.hidden);
createRoot(root).render(<Story player={player} />);
