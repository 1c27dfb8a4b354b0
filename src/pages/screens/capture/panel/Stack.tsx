// The rows of a draft, and the places between them.

import { Fragment, useEffect, useRef } from 'react';
import { holdsText } from '../../../commands/capture/ending.ts';
import { writeUpFromText } from '../../../commands/capture/text-capture.ts';
import { useApp } from '../../../commands/context.ts';
import type { AiProcessDraft } from '../../../rules/capture/draft.ts';
import { type EntryRow, panelRows } from '../../../rules/capture/panel-rows.ts';
import { frameKey } from '../../../rules/capture/staged-order.ts';
import { useStore } from '../../../state/store.ts';
import { Button } from '../../../ui/Button.tsx';
import { KeptText } from '../KeptText.tsx';
import { ShortcutKeys } from '../ShortcutKeys.tsx';
import { ExistingStepRow } from './ExistingStepRow.tsx';
import { InsertHereBar, SlotBar } from './InsertBars.tsx';
import { StagedEntryRow } from './StagedEntryRow.tsx';
import { useRowDrag } from './use-row-drag.ts';

/**
 * Turns a draft into a list of rows: existing steps, new entries and the places between them.
 * panelRows settles the order; Stack then finds the material for each entry, in the capture store
 * for screenshots and in the draft for the rest. A new draft without rows gets an introduction
 * instead. Entries that arrive later are scrolled into view.
 */
function NothingStaged() {
  const app = useApp();
  const isKept = useStore(app.stores.capture, holdsText);
  return (
    <div className="draft-empty">
      <h1>New SOP</h1>
      <p>
        Press <ShortcutKeys slot="primary" /> in any program to take a <b>Screenshot</b> of each step as you work.
      </p>
      <p>
        Or <b>Upload</b> pictures or a document, or write a <b>Note</b>. You can also drop files here, or paste a
        picture.
      </p>
      {isKept ? (
        <KeptText />
      ) : (
        <p>
          Is it written down already?{' '}
          <Button kind="link" onClick={() => writeUpFromText(app)}>
            Paste the text
          </Button>
        </p>
      )}
    </div>
  );
}

function NothingChanged() {
  return (
    <p className="draft-hint">
      Add a <b>Screenshot</b>, <b>Upload</b>, or <b>Note</b> — or <b>Delete</b> an existing step — to change the current
      version.
    </p>
  );
}

/** What has just arrived comes into view. What was there from the start does not. */
function useScrollToNewest(keys: string[]) {
  const list = useRef<HTMLDivElement>(null);
  // Starts with the keys of the first render, so nothing counts as new when the list appears.
  const known = useRef(keys);
  // Without a dependency list this runs after each render, which is cheap as long as no key is
  // new. Reordering brings no new key and so does not scroll.
  useEffect(() => {
    // The last new key in list order wins: with a and b known and a, c, d, b now shown, the list
    // scrolls to d.
    const newest = keys.findLast((key) => !known.current.includes(key));
    known.current = keys;
    // The list is not mounted while the introduction is shown, hence the fallback to no rows.
    const rows = newest ? [...(list.current?.querySelectorAll<HTMLElement>('[data-entry]') ?? [])] : [];
    rows.find(({ dataset }) => dataset.entry === newest)?.scrollIntoView({ block: 'nearest' });
  });
  return list;
}

export function Stack({ draft }: { draft: AiProcessDraft }) {
  const { capture } = useApp().stores;
  const frames = useStore(capture, (state) => state.frames);
  const frameAnchors = useStore(capture, (state) => state.frameAnchors);
  const rows = panelRows(draft, frameAnchors);
  // Slots and existing steps give an empty array, which flatMap drops, so the keys of new entries
  // remain.
  const list = useScrollToNewest(rows.flatMap(({ type, key }) => (type === 'entry' ? key : [])));
  const dragOf = useRowDrag();
  const isNew = draft.mode === 'new';
  // Comes after the hooks, which have to run on each render even when the list is not drawn.
  if (isNew && rows.length === 0) return <NothingStaged />;

  function entryRow(row: EntryRow) {
    const { entry, key } = row;
    // Either search can come up empty, since an entry holds just a reference. The row is then left
    // out, but in a new draft its insert bar stays.
    const material =
      entry.t === 'frame'
        ? frames.find((frame) => frameKey(frame) === entry.k)
        : draft.items.find(({ id }) => id === entry.id);
    return (
      <Fragment key={key}>
        {isNew && <InsertHereBar before={key} active={draft.newInsertBefore === key} />}
        {material && <StagedEntryRow row={row} material={material} drag={dragOf(row)} />}
      </Fragment>
    );
  }

  return (
    <div ref={list}>
      {rows.map((row) => {
        if (row.type === 'entry') return entryRow(row);
        if (row.type === 'slot') return <SlotBar key={row.key} slot={row.slot} active={draft.insertIdx === row.slot} />;
        // Takes off key, which React wants written out and not spread, and type, which the row
        // does not accept. The rest goes over as separate props, so that memo can compare them one
        // by one.
        const { key, type: _, ...shown } = row;
        return <ExistingStepRow key={key} {...shown} stamp={draft.basedOn} />;
      })}
      {isNew && <InsertHereBar before={null} active={draft.newInsertBefore === null} />}
      {!isNew && draft.order.length + draft.deletedRefs.length === 0 && <NothingChanged />}
    </div>
  );
}
