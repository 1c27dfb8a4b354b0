// The Version button of the bar: how large a step, and where the new version starts.

import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { bumpVersion } from '../../../shared/version-label.ts';
import { useApp } from '../../commands/context.ts';
import { requestNewVersion } from '../../commands/versions/new-version.ts';
import { newVersionAvailability } from '../../rules/save.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { Menu, type MenuItem } from '../../ui/Menu.tsx';

/**
 * Offers each pairing of step size and starting point as one menu entry, so a single click answers
 * both questions. `VersionMenu` takes the label and the reason from its caller and passes the
 * choice to `requestNewVersion`. `EditorVersionMenu` wraps it for the open SOP, reading both from
 * the `openSop` store, and has the rail show the history when an entry is chosen.
 */
interface VersionMenuProps {
  token: string;
  /** Of the current version. */
  label: string;
  disabled?: boolean;
  /** Why no version can be made now; it disables the button too. */
  reason: string;
  onChoose?(): void;
}

const ADD = 'Add a new version';

/**
 * The order is that of the menu, and the first kind is the one without a separator above it.
 */
const KINDS = [
  { versionKind: 'replacement', text: 'New major version' },
  { versionKind: 'incremental', text: 'New minor version' },
] as const;

/**
 * `existing` has to come first, because its entry carries the heading for both entries of a kind.
 * `spoken` is used only in the accessible name.
 */
const ORIGINS = [
  { origin: 'existing', label: 'From this SOP', hint: 'Copies the steps and photos', spoken: 'from this SOP' },
  { origin: 'scratch', label: 'Blank', hint: 'An empty page, same title', spoken: 'blank' },
] as const;

export function VersionMenu({ token, label, disabled, reason, onChoose }: VersionMenuProps) {
  const app = useApp();
  const busy = useStore(app.stores.versions, (state) => state.busy);
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // An empty reason means that a version can be made. Any text in it switches the button off and
  // becomes its tooltip.
  const isOff = busy || disabled || reason !== '';

  // Two kinds with two origins each give four entries, and the separator before the second kind
  // makes five items.
  const items = KINDS.flatMap(({ versionKind, text }, at): MenuItem[] => {
    const next = `v${bumpVersion(label, versionKind)}`;
    // `spoken` is taken out here so that only the label and the hint are spread into the item. The
    // name repeats kind and number for the entry without a heading, as in “New minor version”, the
    // next number, “blank”.
    const choices = ORIGINS.map(({ origin, spoken, ...words }) => ({
      ...words,
      heading: origin === 'existing' ? { text, figure: next } : undefined,
      name: `${text} ${next}, ${spoken}`,
      // The caller is told first, so in the editor the history tab is already asked for when the
      // request starts.
      onClick() {
        onChoose?.();
        requestNewVersion(app, token, label, { versionKind, origin });
      },
    }));
    return at === 0 ? choices : [{ separator: true }, ...choices];
  });

  // `anchor` is both the element that the menu hangs on and the sign that it is open, so a second
  // click on the button closes it. The menu is also withheld while the button is off.
  return (
    <>
      <Button
        kind="quiet"
        aria-haspopup="menu"
        aria-expanded={anchor !== null}
        disabled={isOff}
        title={isOff ? reason : ADD}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        Version
        <Icon of={ChevronDown} size={14} />
      </Button>
      {anchor && !isOff && <Menu label={ADD} anchor={anchor} items={items} onClose={() => setAnchor(null)} />}
    </>
  );
}

/** For the SOP in the editor. It is drawn again when the reason changes, not with every key. */
export function EditorVersionMenu({ token }: { token: string }) {
  const { openSop, versions } = useApp().stores;
  // Empty while no document is open; the menu is then still drawn.
  const label = useStore(openSop, ({ activeDoc }) => activeDoc?.version ?? '');
  const reason = useStore(
    openSop,
    ({ activeDoc: doc }) => newVersionAvailability(!doc?.version_pending, doc?.steps ?? []).reason,
  );
  return <VersionMenu token={token} label={label} reason={reason} onChoose={() => versions.showRailTab('history')} />;
}
