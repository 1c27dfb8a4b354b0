// The top bar's buttons that are no places: the update, Feedback and Settings.

import { CircleArrowDown, MessageSquare } from 'lucide-react';
import { useApp } from '../../commands/context.ts';
import { downloadUpdate, installUpdate } from '../../commands/updates.ts';
import type { Overlay } from '../../rules/screens.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { type IconShape, SettingsIcon } from '../../ui/Icon.tsx';

/**
 * Shows in three phases of an update and is absent in any other.
 */
export function UpdateButton() {
  const app = useApp();
  const { phase, percent } = useStore(app.stores.update);
  if (phase !== 'available' && phase !== 'downloading' && phase !== 'downloaded') return null;
  // All three texts are built at each draw, and the phase picks one; the check above has narrowed
  // it to these keys.
  const words = {
    available: 'Update Available',
    downloading: `Downloading… ${percent}%`,
    downloaded: 'Restart to Update',
  };
  // While downloading the button is disabled, so the second branch of the click, installing, is
  // reached from 'downloaded' alone.
  return (
    <Button
      className="top-bar-update"
      icon={CircleArrowDown}
      disabled={phase === 'downloading'}
      onClick={() => (phase === 'available' ? downloadUpdate(app) : installUpdate(app))}
    >
      <span className="top-bar-word">{words[phase]}</span>
    </Button>
  );
}

/**
 * A second press closes the panel, because the click toggles the overlay of that name.
 */
function PanelButton({ name, icon, word }: { name: Overlay; icon: IconShape; word: string }) {
  const { overlays } = useApp().stores;
  // Compares inside the selector, so a button follows its own panel. When closed, the value
  // becomes undefined below, which leaves the attribute out.
  const isOpen = useStore(overlays, ({ overlay }) => overlay === name);
  return (
    <Button
      kind="quiet"
      icon={icon}
      title={word}
      aria-haspopup="dialog"
      aria-current={isOpen || undefined}
      onClick={() => overlays.toggle(name)}
    >
      <span className="top-bar-word">{word}</span>
    </Button>
  );
}

/**
 * The names must be values of Overlay, since they are both compared with the open overlay and
 * passed to toggle.
 */
export function PanelButtons() {
  return (
    <>
      <span className="top-bar-divider" />
      <PanelButton name="feedback" icon={MessageSquare} word="Feedback" />
      <PanelButton name="settings" icon={SettingsIcon} word="Settings" />
    </>
  );
}
