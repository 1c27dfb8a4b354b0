// The two shortcuts that take a screenshot from any program: press Record, then the keys.

import { useEffect, useEffectEvent, useState } from 'react';
import { SAME_SHORTCUTS, SHORTCUT_NOT_CHANGED } from '../../../shared/accelerator.ts';
import type { Shortcuts } from '../../../shared/requests/shell.ts';
import { platform } from '../../bridge/client.ts';
import { useApp } from '../../commands/context.ts';
import { loadSettings } from '../../commands/settings.ts';
import { acceleratorKeys, keyToAccelerator } from '../../rules/capture/shortcut-keys.ts';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Keys } from '../../ui/Keys.tsx';
import { Row, SettingsSection } from './Rows.tsx';

type Slot = keyof Shortcuts;

/**
 * The const assertion keeps the slot names as literal types, which lets them index the pair of
 * shortcuts.
 */
const SLOTS = [
  ['primary', 'Primary'],
  ['secondary', 'Secondary'],
] as const;

/** While `isOn`, no key reaches anything else on the page. */
function useEveryKey(isOn: boolean, onKey: (event: KeyboardEvent) => void): void {
  // As an effect event this sees the newest callback on each key press, so the listener need not
  // be attached again after every render.
  const take = useEffectEvent((event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    // Repeats from a held key are swallowed like the rest but not reported.
    if (!event.repeat) onKey(event);
  });
  useEffect(() => {
    if (!isOn) return;
    // Listening on the window in the capture phase comes before handlers deeper in the page;
    // removal has to pass the same flag or the listener would stay.
    window.addEventListener('keydown', take, true);
    return () => window.removeEventListener('keydown', take, true);
  }, [isOn]);
}

export function ShortcutsSection() {
  const app = useApp();
  // Null until the shortcuts have been fetched, and also if that fails. The rows then show a dash
  // and their buttons are disabled.
  const [pair, setPair] = useState<Shortcuts | null>(null);
  const [recording, setRecording] = useState<Slot | null>(null);
  const [error, setError] = useState<string | null>(null);

  useEffect(() => {
    app.bridge.getShortcuts().then(
      ({ primary, secondary }) => setPair({ primary, secondary }),
      () => {},
    );
  }, [app]);

  // Starts recording a slot, or stops it when given null, and clears the old error either way.
  function record(slot: Slot | null) {
    setRecording(slot);
    setError(null);
  }

  // Recording ends before the request goes out, so the keys are free again while it runs. The pair
  // shown changes only after an accepted reply; a refusal leaves the old keys in place with an
  // error below.
  async function change(wanted: Shortcuts) {
    record(null);
    // A rejected request becomes null and so takes the same path as a refusal, with the general
    // message.
    const reply = await app.bridge.updateShortcuts(wanted).catch(() => null);
    if (!reply?.ok) return setError(reply?.error || SHORTCUT_NOT_CHANGED);
    setPair(wanted);
    await loadSettings(app);
  }

  useEveryKey(recording !== null, (event) => {
    if (!recording || !pair) return;
    // Escape alone cancels, while Escape with a modifier goes on to be judged as a shortcut.
    if (event.key === 'Escape' && !(event.ctrlKey || event.altKey || event.shiftKey || event.metaKey))
      return setRecording(null);
    const pressed = keyToAccelerator(event, platform());
    if ('error' in pressed) setError(pressed.error);
    // Without a finished shortcut the recording goes on, so the user can simply press again.
    if (!('accel' in pressed)) return;
    // Puts the new keys beside the other slot's. With primary A and secondary B, pressing A while
    // recording the secondary gives A twice: that is refused here, nothing is sent and recording
    // continues.
    const wanted = { ...pair, [recording]: pressed.accel };
    if (wanted.primary === wanted.secondary) setError(SAME_SHORTCUTS);
    else void change(wanted);
  });

  return (
    <SettingsSection title="Shortcuts">
      {SLOTS.map(([slot, label]) => (
        <Row key={slot} label={label}>
          {recording === slot ? (
            <span className="muted" role="status">
              Press keys…
            </span>
          ) : (
            <Keys caps={pair ? acceleratorKeys(pair[slot], platform()) : ['—']} />
          )}
          <Button
            aria-label={recording === slot ? undefined : `Record ${slot} shortcut`}
            disabled={!pair}
            onClick={() => record(recording === slot ? null : slot)}
            onBlur={() => setRecording(null)}
          >
            {recording === slot ? 'Cancel' : 'Record'}
          </Button>
        </Row>
      ))}
      <ErrorLine error={error} />
    </SettingsSection>
  );
}
