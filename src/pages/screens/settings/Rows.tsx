// What the sections of the settings are made of: a paper group under a small header, rows, notes and the padlock.

import { Lock as Padlock } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import type { ManagedField } from '../../../shared/requests/accounts.ts';
import { useApp } from '../../commands/context.ts';
import { useStore } from '../../state/store.ts';
import { classes } from '../../ui/classes.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { Icon } from '../../ui/Icon.tsx';
import './Rows.css';

export interface Lock {
  entry: Pick<ManagedField, 'locked' | 'source'> | undefined;
  orgName: string | null | undefined;
}

/** How a step went, told beside the row that started it. */
export interface SettingOutcome {
  kind: 'ok' | 'err';
  text: string;
}

/** What the organisation says about the setting at this preference path. */
export function useLock(path: string): Lock & { locked: boolean; value: unknown } {
  const managed = useStore(useApp().stores.settings, (settings) => settings.managed);
  const entry = managed?.fields[path];
  return { entry, orgName: entry?.orgName || managed?.orgName, locked: entry?.locked === true, value: entry?.value };
}

export function ManagedLock({ entry, orgName }: Lock) {
  if (!entry?.locked) return null;
  const label = `Set by ${orgName || 'your organization'}${entry.source === 'library' ? ' for this library' : ''}`;
  return (
    <span className="faint" role="img" aria-label={label} title={label}>
      <Icon of={Padlock} size={12} />
    </span>
  );
}

export function SettingsSection({ title, children }: { title: string; children: ReactNode }) {
  const id = useId();
  return (
    <section className="settings-section" aria-labelledby={id}>
      <h3 id={id}>{title}</h3>
      <div className="settings-group">{children}</div>
    </section>
  );
}

interface RowProps {
  label?: string;
  lock?: Lock;
  /** The controls stand below the label and below each other; `Line` puts some side by side. */
  stacked?: boolean;
  children: ReactNode;
}

export function Row({ label, lock, stacked, children }: RowProps) {
  return (
    <div className={classes('settings-row', stacked && 'settings-row-stacked')}>
      {label && (
        <span className="settings-label">
          {label}
          {lock && <ManagedLock {...lock} />}
        </span>
      )}
      {children}
    </div>
  );
}

export function Line({ children }: { children: ReactNode }) {
  return <div className="settings-line">{children}</div>;
}

export function SettingNote({ children }: { children: ReactNode }) {
  return <p className="settings-note">{children}</p>;
}

export function OutcomeLine({ outcome }: { outcome: SettingOutcome | null }) {
  if (outcome?.kind !== 'ok') return <ErrorLine error={outcome?.text} />;
  return (
    <p className="settings-note settings-done" role="status">
      {outcome.text}
    </p>
  );
}
