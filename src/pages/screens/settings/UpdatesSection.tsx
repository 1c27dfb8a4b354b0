// The release channel, and where an update stands.

import { NOT_PACKAGED, releaseChannelOf } from '../../../shared/requests/updates.ts';
import { useApp } from '../../commands/context.ts';
import { checkForUpdates, chooseReleaseChannel, downloadUpdate, installUpdate } from '../../commands/updates.ts';
import { useStore } from '../../state/store.ts';
import type { UpdateStatus } from '../../state/update.ts';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Select } from '../../ui/Select.tsx';
import { Row, SettingsSection, useLock } from './Rows.tsx';
import { usePreferences } from './use-preferences.ts';

const CHANNELS = [
  { value: 'stable', label: 'Stable (recommended)' },
  { value: 'beta', label: 'Beta — early access' },
] as const;

/**
 * The section compares its line with this text to decide whether to show it as an error, so both
 * places must use the constant.
 */
const TRY_LATER = "Couldn't check for updates right now — please try again later.";
const CHECK = { label: 'Check for updates', run: checkForUpdates };

/**
 * The button offered in each phase; null means none, because work is under way. A new phase needs
 * an entry here and in the texts below.
 */
const STEPS = {
  idle: CHECK,
  checking: null,
  'not-available': CHECK,
  available: { label: 'Download update', run: downloadUpdate },
  downloading: null,
  downloaded: { label: 'Restart & install', run: installUpdate },
  error: CHECK,
};

/**
 * Builds the text of every phase and picks one, so a line may contain a missing version or
 * percentage as long as its phase isn't the current one. In phase 'available' with version 1.2.0
 * the result is "Update available: 1.2.0". An error shows its own message only when that is the
 * not-packaged one.
 */
function statusLine({ phase, version, percent, message }: UpdateStatus, programName: string): string {
  return {
    idle: programName,
    checking: 'Checking for updates…',
    'not-available': `Up to date — ${programName}`,
    available: `Update available: ${version}`,
    downloading: `Downloading… ${percent}%`,
    downloaded: `Update ready: ${version}`,
    error: message === NOT_PACKAGED ? message : TRY_LATER,
  }[phase];
}

export function UpdatesSection({ programName }: { programName: string }) {
  const app = useApp();
  // Only read here; a new channel goes through its own command instead of the preferences setter.
  const [prefs] = usePreferences();
  const lock = useLock('releaseChannel');
  const status = useStore(app.stores.update);
  // Both are looked up by the same phase, so text and button can't disagree.
  const [line, step] = [statusLine(status, programName), STEPS[status.phase]];
  return (
    <SettingsSection title="Updates">
      <Row label="Release channel" lock={lock} stacked>
        <Select
          label="Release channel"
          value={releaseChannelOf(prefs.releaseChannel)}
          options={CHANNELS}
          disabled={lock.locked}
          onChange={(channel) => chooseReleaseChannel(app, channel)}
        />
      </Row>
      <Row>
        <div className="grow settings-note" role="status">
          {line === TRY_LATER ? <ErrorLine error={line} /> : line}
        </div>
        {step && <Button onClick={() => step.run(app)}>{step.label}</Button>}
      </Row>
    </SettingsSection>
  );
}
