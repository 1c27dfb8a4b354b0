// The side panel of an SOP. It can be folded away, and stays as it was left.

import { Droplet, History, PanelRightClose, PanelRightOpen } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { useStore } from '../../state/store.ts';
import type { RailTab } from '../../state/versions.ts';
import { Badge } from '../../ui/Badges.tsx';
import { IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { walkTabs } from '../../ui/keys.ts';
import './Rail.css';

/**
 * Draws a foldable panel with one or two tabs around content that the caller hands in. The
 * versions store holds the open tab, and an empty value there means folded, so clicks only write
 * to the store and the drawing follows from it. Local state adds two memories: the tab that was
 * open last, for unfolding, and whether the history has been shown yet. `RailSection` is the
 * titled block that lists inside the panel are wrapped in.
 */
interface RailProps {
  history: ReactNode;
  /** With it the rail has a second tab. */
  blurs?: { panel: ReactNode; count: number };
}

/**
 * The label is drawn in both forms of the rail, though marked `unseen` when folded; the icon is
 * drawn only when folded.
 */
const TABS = { history: { label: 'History', icon: History }, blurs: { label: 'Blurs', icon: Droplet } };

export function Rail({ history, blurs }: RailProps) {
  const { versions } = useApp().stores;
  const stored = useStore(versions, (state) => state.railTab);
  const [lastStored, setLastStored] = useState<RailTab>(stored ?? 'history');
  // Set while drawing, so React draws again at once with the new value. The comparison is needed
  // to stop that from repeating without end. A folded rail stores no tab, so the last open one
  // survives here.
  if (stored && stored !== lastStored) setLastStored(stored);
  const panelId = useId();

  const tabs: RailTab[] = blurs ? ['history', 'blurs'] : ['history'];
  // A stored “blurs” falls back to “history” for an SOP without blurs. The store itself is left
  // alone, so the blurs tab shows again once there is one.
  const available = (tab: RailTab) => (tabs.includes(tab) ? tab : 'history');
  const shown = stored && available(stored);
  // Once shown, the history stays under the other tab and in a folded rail: it may hold a note that is half written.
  const [holdsHistory, setHoldsHistory] = useState(false);
  // Goes from false to true once and never back while the rail is mounted. Until then the history
  // isn't mounted at all.
  if (shown === 'history' && !holdsHistory) setHoldsHistory(true);
  // Clicking the shown tab stores null and folds the rail. Just one tab is reachable by the Tab
  // key: the shown one, or the history when folded. `aria-controls` is set for the shown tab
  // alone, as the other panel may not be mounted.
  return (
    <aside
      className={classes('side-rail', !shown && 'side-rail-folded')}
      aria-label={blurs ? 'History and blurs' : 'History'}
    >
      <header>
        <div role="tablist" aria-orientation={shown ? 'horizontal' : 'vertical'} onKeyDown={walkTabs}>
          {tabs.map((tab) => (
            <button
              key={tab}
              type="button"
              role="tab"
              aria-selected={tab === shown}
              aria-controls={tab === shown ? `${panelId}${tab}` : undefined}
              tabIndex={tab === (shown ?? 'history') ? 0 : -1}
              title={`${tab === shown ? 'Hide' : 'Show'} ${tab}`}
              onClick={() => versions.showRailTab(tab === shown ? null : tab)}
            >
              {!shown && <Icon of={TABS[tab].icon} />}
              <span className={shown ? undefined : 'unseen'}>{TABS[tab].label}</span>
              {tab === 'blurs' && blurs && blurs.count > 0 && <Badge>{blurs.count}</Badge>}
            </button>
          ))}
        </div>
        <IconButton
          icon={shown ? PanelRightClose : PanelRightOpen}
          label={shown ? 'Collapse the side panel' : 'Expand the side panel'}
          title={shown ? 'Collapse' : 'Expand'}
          onClick={() => versions.showRailTab(shown ? null : available(lastStored))}
        />
      </header>
      {holdsHistory && (
        <div role="tabpanel" id={`${panelId}history`} aria-label={TABS.history.label} hidden={shown !== 'history'}>
          {history}
        </div>
      )}
      {shown === 'blurs' && (
        <div role="tabpanel" id={`${panelId}blurs`} aria-label={TABS.blurs.label}>
          {blurs?.panel}
        </div>
      )}
    </aside>
  );
}

export function RailSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="rail-section" aria-label={title}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}
