/*
 * Shows three capture preferences and writes each change back at once through the preferences
 * hook, one key at a time. No state is kept here, so the controls follow the stored values. The
 * two switches treat an unset value differently: auto-crop is on unless it is stored as false,
 * step hints are off unless stored as true.
 */
import { Select } from '../../ui/Select.tsx';
import { ToggleSwitch } from '../../ui/ToggleSwitch.tsx';
import { Row, SettingsSection, useLock } from './Rows.tsx';
import { usePreferences } from './use-preferences.ts';

const MODES = [
  { value: 'fullscreen', label: 'Full screen' },
  { value: 'window', label: 'Active window' },
  { value: 'selection', label: 'Region' },
];

/** What a new capture session starts with. */
export function CaptureSection() {
  const [prefs, change] = usePreferences();
  // Only the step hints ask for a lock; the other two rows can be edited regardless.
  const hints = useLock('stepHintsGenerate');
  // The stored value 'full' is shown as 'fullscreen', since the list has no 'full' entry, and an
  // unset mode is shown as 'window'. Any other value, such as 'selection', passes through
  // unchanged.
  const mode = prefs.defaultCaptureMode === 'full' ? 'fullscreen' : (prefs.defaultCaptureMode ?? 'window');
  return (
    <SettingsSection title="Capture">
      <Row label="Default mode" stacked>
        <Select
          label="Default mode"
          value={mode}
          options={MODES}
          onChange={(defaultCaptureMode) => change({ defaultCaptureMode })}
        />
      </Row>
      <Row label="Auto-crop full-screen captures to active window">
        <ToggleSwitch
          ariaLabel="Auto-crop full-screen captures"
          on={prefs.fullscreenAutoCrop !== false}
          onChange={(fullscreenAutoCrop) => change({ fullscreenAutoCrop })}
        />
      </Row>
      <Row label="Generate step hints" lock={hints}>
        <ToggleSwitch
          ariaLabel="Generate step hints"
          on={prefs.stepHintsGenerate === true}
          disabled={hints.locked}
          onChange={(stepHintsGenerate) => change({ stepHintsGenerate })}
        />
      </Row>
    </SettingsSection>
  );
}
