// What exported documents carry: a logo, the highlight colour and the two banner texts.

import { type ChangeEvent, useRef, useState } from 'react';
import { DEFAULT_BRAND_COLOR } from '../../../shared/page-chrome.ts';
import { changeBranding, removeLogo, uploadLogo } from '../../commands/branding.ts';
import { useApp } from '../../commands/context.ts';
import { formatColor, nextColorFormat, parseColor } from '../../rules/settings/color-notation.ts';
import { frameImageUrl } from '../../sheet/picture.ts';
import { createStore, useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Field } from '../../ui/Field.tsx';
import { Line, ManagedLock, Row, SettingsSection, useLock } from './Rows.tsx';
import { usePreferences } from './use-preferences.ts';
import './BrandingSection.css';

const BANNER_MAX = 80;

/** The chosen notation outlives the panel. */
const notation = createStore({ format: nextColorFormat() });

/**
 * Falls back to an empty object while no branding is stored, so callers can destructure or index
 * it directly. It is a hook, so it has to run on each render; the calls inside expressions further
 * down are fine because no condition guards them.
 */
const useBranding = () => usePreferences()[0].documentBranding ?? {};

/**
 * The visible box is a button that passes its click on to a hidden file input, whose change event
 * starts the upload. The preview is drawn from the stored path, not from the chosen file, and the
 * version goes into the image URL, with 0 standing in when there is none.
 */
function LogoRow() {
  const app = useApp();
  const { logoPath, logoVersion } = useBranding();
  const lock = useLock('documentBranding.logoPath');
  const chooser = useRef<HTMLInputElement>(null);
  // Holds whatever the last upload resolved to, so a later result replaces an earlier message.
  const [error, setError] = useState<string | null>(null);

  async function upload({ target }: ChangeEvent<HTMLInputElement>) {
    // A missing file list counts as empty, and then nothing is uploaded. The file is taken out
    // first, because clearing the input's value also empties its list.
    const [file] = target.files ?? [];
    // Or the same file could not be chosen twice.
    target.value = '';
    if (file) setError(await uploadLogo(app, file));
  }

  return (
    <Row stacked>
      <div className="branding-logo">
        <div>
          <span className="settings-label">
            Logo
            <ManagedLock {...lock} />
          </span>
          <p className="settings-note faint">Max 256kb - 800x200</p>
          {logoPath && !lock.locked && (
            <Button kind="link" size="small" onClick={() => removeLogo(app)}>
              Remove
            </Button>
          )}
        </div>
        <button
          type="button"
          className="branding-logo-box"
          disabled={lock.locked}
          onClick={() => chooser.current?.click()}
        >
          {logoPath ? (
            <img src={frameImageUrl(logoPath, String(logoVersion ?? 0))} alt="Logo preview" />
          ) : (
            'Click to upload PNG'
          )}
        </button>
        <input ref={chooser} type="file" accept="image/png" hidden onChange={upload} />
      </div>
      <ErrorLine error={error} />
    </Row>
  );
}

/**
 * The colour well, the text field and the reset link all edit one stored colour. The text field
 * alone keeps a local draft, laid over the stored value while it is not null.
 */
function ColorRow() {
  const app = useApp();
  // A colour that is unset or can't be parsed counts as the default, so the controls below have a
  // colour to show in either case.
  const color = parseColor(useBranding().highlightColor) ?? DEFAULT_BRAND_COLOR;
  const lock = useLock('documentBranding.highlightColor');
  // Read from the store outside the component, so the button that steps through the notations
  // changes only how the colour is written, not the colour saved.
  const { format } = useStore(notation);
  // What was typed stays in the field until it is another colour, or the field is left.
  const [typed, setTyped] = useState<string | null>(null);

  // Sorts typed text into two cases. Text that doesn't parse, or that parses to the colour already
  // stored, stays as a draft and saves nothing. Text that gives another colour drops the draft and
  // is saved, after which the field shows the stored colour in the chosen notation. Typing the
  // current colour in a different notation is therefore left alone until the field loses focus.
  function take(text: string) {
    const parsed = parseColor(text);
    const isNew = parsed !== null && parsed !== color;
    setTyped(isNew ? null : text);
    if (isNew) changeBranding(app, { highlightColor: parsed });
  }

  return (
    <Row stacked>
      <Line>
        <span className="settings-label">
          Highlight color
          <ManagedLock {...lock} />
        </span>
        {color !== DEFAULT_BRAND_COLOR && !lock.locked && (
          <Button kind="link" size="small" onClick={() => take(DEFAULT_BRAND_COLOR)}>
            Reset to default
          </Button>
        )}
      </Line>
      <Line>
        <input
          type="color"
          className="branding-well"
          aria-label="Highlight color"
          value={color.toLowerCase()}
          disabled={lock.locked}
          onChange={({ target }) => changeBranding(app, { highlightColor: target.value.toUpperCase() })}
        />
        <Field
          className="grow figure"
          label="Highlight color value"
          hideLabel
          maxLength={24}
          spellCheck={false}
          placeholder={formatColor(DEFAULT_BRAND_COLOR, format)}
          value={typed ?? formatColor(color, format)}
          disabled={lock.locked}
          onChange={take}
          onBlur={() => setTyped(null)}
        />
        <Button
          className="figure"
          aria-label="Color format"
          disabled={lock.locked}
          onClick={() => notation.set({ format: nextColorFormat(format) })}
        >
          {format.toUpperCase()}
        </Button>
      </Line>
    </Row>
  );
}

/**
 * The field name serves three times: in the lock's path, as the key read from the branding and as
 * the one key sent with a change. For the SOP row the path is documentBranding.sopBannerText. Each
 * edit is passed on at once, and a cleared field is sent as an empty string.
 */
function BannerRow(props: { of: string; field: 'sopBannerText' | 'processBannerText'; placeholder: string }) {
  const { of, field, placeholder } = props;
  const app = useApp();
  const lock = useLock(`documentBranding.${field}`);
  return (
    <Row label={`${of} banner`} lock={lock}>
      <Field
        label={`${of} export banner text`}
        hideLabel
        maxLength={BANNER_MAX}
        spellCheck={false}
        placeholder={placeholder}
        value={useBranding()[field] ?? ''}
        disabled={lock.locked}
        onChange={(text) => changeBranding(app, { [field]: text })}
      />
    </Row>
  );
}

/**
 * The rows take no branding through props; each one reads the preferences and its own lock, so one
 * can be locked while the others stay editable.
 */
export function BrandingSection() {
  return (
    <SettingsSection title="Document branding">
      <LogoRow />
      <ColorRow />
      <BannerRow of="SOP" field="sopBannerText" placeholder="Illustrated SOP" />
      <BannerRow of="Process" field="processBannerText" placeholder="Process signoff" />
    </SettingsSection>
  );
}
