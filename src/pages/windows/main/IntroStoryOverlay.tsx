// Shows the walkthrough's page over the whole window, keeps it in the window's theme, and hears the user's choice.

import { useEffect, useEffectEvent, useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { onIntroAction } from '../../commands/intro.ts';
import { STORY_ACTIONS, type StoryAction, storyEvent } from '../../rules/intro.ts';
import { Button } from '../../ui/Button.tsx';
import { Modal } from '../../ui/Modal.tsx';
import '../../ui/FullWindow.css';
import './IntroStoryOverlay.css';

const NAME = 'Ostrel introduction';
const INTRO_CLOSE_DELAY_MS = 2000;

const pageTheme = () => (document.body.classList.contains('dark') ? 'dark' : 'light');

/** Gives the function that lets go of the page. */
function hostStory(story: Window, act: (action: StoryAction) => void): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const applyTheme = () => story.document.documentElement.setAttribute('data-theme', pageTheme());
  const themeWatch = new MutationObserver(applyTheme);
  themeWatch.observe(document.body, { attributeFilter: ['class'] });
  applyTheme();
  for (const action of STORY_ACTIONS) story.addEventListener(storyEvent(action), () => act(action), { signal });
  story.addEventListener('keydown', ({ key }) => key === 'Escape' && act('skip'), { signal, capture: true });
  story.focus();
  return () => {
    listening.abort();
    themeWatch.disconnect();
    story.OstrelStoryDemo?.destroy();
  };
}

export default function IntroStoryOverlay() {
  const app = useApp();
  const [address] = useState(() => `intro/ostrel-intro.html?theme=${pageTheme()}`);
  // The document is null for a page that failed to load, which cannot be reached.
  const [loaded, setLoaded] = useState<{ document: Document | null } | null>(null);
  const [closeShown, setCloseShown] = useState(false);
  const skip = () => onIntroAction(app, 'skip');
  const act = useEffectEvent((action: StoryAction) => void onIntroAction(app, action));

  useEffect(() => {
    if (!loaded) return;
    const story = loaded.document?.defaultView;
    const cancelTimer = app.clock.after(INTRO_CLOSE_DELAY_MS, () => setCloseShown(!story?.OstrelStoryDemo));
    const letGo = story && hostStory(story, (action) => act(action));
    return () => {
      cancelTimer();
      letGo?.();
    };
  }, [app, loaded]);

  return (
    <Modal className="gate intro" aria-label={NAME} onCancel={skip}>
      <iframe
        title={NAME}
        src={address}
        sandbox="allow-scripts allow-same-origin"
        onLoad={({ currentTarget }) => setLoaded({ document: currentTarget.contentDocument })}
      />
      {/* Where the page has its controls, so that a toast stays above them. */}
      <div className="intro-controls" data-bottom-bar />
      {closeShown && <Button onClick={skip}>Close</Button>}
    </Modal>
  );
}
