// How the program looks and starts, and the ways to the walkthrough and the cards.

import { useEffect, useState } from 'react';
import { appearanceOf } from '../../../shared/preferences.ts';
import { failure } from '../../../shared/reply.ts';
import { useApp } from '../../commands/context.ts';
import { showIntro } from '../../commands/intro.ts';
import { changeSettings } from '../../commands/settings.ts';
import { Button } from '../../ui/Button.tsx';
import { Select } from '../../ui/Select.tsx';
import { ToggleSwitch } from '../../ui/ToggleSwitch.tsx';
import { Row, SettingsSection } from './Rows.tsx';
import { usePreferences } from './use-preferences.ts';

/**
 * `as const` keeps the values as the exact words 'system', 'light' and 'dark' in the types,
 * instead of any string.
 */
const APPEARANCES = [
  { value: 'system', label: 'System' },
  { value: 'light', label: 'Light' },
  { value: 'dark', label: 'Dark' },
] as const;

/**
 * The label is used twice, as the row's visible text and as the switch's spoken name, so the two
 * cannot drift apart.
 */
function SwitchRow({ label, ...control }: { label: string; on: boolean; onChange(on: boolean): void }) {
  return (
    <Row label={label}>
      <ToggleSwitch ariaLabel={label} {...control} />
    </Row>
  );
}

/** The system knows whether the program starts at login; the preference only records the wish. */
function LoginItemRow() {
  const app = useApp();
  // Shows off until the system answers, and stays off if the question fails, without a message.
  const [on, setOn] = useState(false);
  useEffect(() => {
    // Reading and changing share the key 'login-item'. A slow first answer that arrives after the
    // user has pressed the switch is therefore ignored and does not flip it back.
    const isLatest = app.latest('login-item');
    app.bridge.getLoginItem().then(
      (reply) => reply.ok && isLatest() && setOn(reply.openAtLogin),
      () => {},
    );
  }, [app]);

  // The switch moves at once and the system is asked afterwards. A rejected call is turned into a
  // failed reply, so both kinds of failure take the same path below.
  async function change(wanted: boolean) {
    const isLatest = app.latest('login-item');
    setOn(wanted);
    const reply = await app.bridge.setLoginItem(wanted).catch(() => failure('That couldn’t be changed. Try again.'));
    // The preference is written only after the system has accepted, so it does not record a change
    // that failed.
    if (reply.ok) return changeSettings(app, { launchOnStartup: wanted });
    // Moves the switch back only if no later press has happened. Press on, then off: if the first
    // request fails late, the switch keeps the second choice, but the error is still told.
    if (isLatest()) setOn(!wanted);
    app.toast(reply.error);
  }

  return <SwitchRow label="Launch on system startup" on={on} onChange={change} />;
}

export function BehaviorSection() {
  const app = useApp();
  const [prefs, change] = usePreferences();

  // Closes the settings first, then starts the cards, since both are states of the same overlays
  // store.
  function play() {
    app.stores.overlays.close('settings');
    app.stores.overlays.setPlayingCards(true);
  }

  // The tests differ because an unset preference must have a default: `=== true` makes staying
  // visible off until chosen, and `!== false` makes the update check on until refused.
  return (
    <SettingsSection title="App behavior">
      <Row label="Appearance">
        <Select
          label="Appearance"
          value={appearanceOf(prefs)}
          options={APPEARANCES}
          onChange={(appearance) => change({ appearance })}
        />
      </Row>
      <SwitchRow
        label="Keep app visible during captures"
        on={prefs.keepVisibleDuringCaptures === true}
        onChange={(keepVisibleDuringCaptures) => change({ keepVisibleDuringCaptures })}
      />
      <LoginItemRow />
      <SwitchRow
        label="Auto-check for updates"
        on={prefs.autoCheckUpdates !== false}
        onChange={(autoCheckUpdates) => change({ autoCheckUpdates })}
      />
      <Row label="Walkthrough">
        <Button size="small" onClick={() => showIntro(app)}>
          Tour
        </Button>
      </Row>
      <Row label="Game">
        <Button size="small" onClick={play}>
          Play
        </Button>
      </Row>
    </SettingsSection>
  );
}
