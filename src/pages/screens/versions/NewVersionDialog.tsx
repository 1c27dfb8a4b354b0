// Asks, one after the other, for the two choices of a new version that was requested without them.

import type { NewVersionChoice } from '../../../shared/requests/versions.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import { useApp } from '../../commands/context.ts';
import { createSopVersion } from '../../commands/versions/new-version.ts';
import type { VersionDialog } from '../../state/versions.ts';
import { Button } from '../../ui/Button.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import './NewVersionDialog.css';

/**
 * Walks through two questions in one component, and which one is drawn depends on `dialog` from
 * the versions store, not on local state. Without a `versionKind` it asks how large the step is;
 * the answer is written back to the store, which brings up the second question, where the new
 * version starts. That answer calls `createSopVersion` with both choices. Clearing the stored
 * dialog cancels at either step.
 */
export function NewVersionDialog({ dialog, busy }: { dialog: VersionDialog; busy: boolean }) {
  const app = useApp();
  const { token, label, versionKind } = dialog;
  const { setDialog } = app.stores.versions;
  // Shared by both steps, so that they are cancelled and blocked by `busy` in the same way.
  const frame = { className: 'new-version-dialog', busy, onCancel: () => setDialog(null) };
  const cancel = (
    <Button disabled={busy} onClick={frame.onCancel}>
      Cancel
    </Button>
  );

  if (!versionKind) {
    // The picked kind goes into the store together with the same token and label, because
    // `setDialog` is handed a whole dialog here and the second step still needs the token.
    const kind = (picked: NewVersionChoice['versionKind'], text: string) => (
      <Button size="large" disabled={busy} onClick={() => setDialog({ token, label, versionKind: picked })}>
        {text} <span className="figure faint">→ v{bumpVersion(label, picked)}</span>
      </Button>
    );
    const description = (
      <>
        The current version (<b>v{label}</b>) is archived to history, then a fresh version is created. How significant
        is this change?
      </>
    );
    return (
      <Dialog key="kind" {...frame} title="Create a new version" description={description} buttons={cancel}>
        {kind('incremental', 'New minor version')}
        {kind('replacement', 'New major version')}
      </Dialog>
    );
  }

  const start = (origin: NewVersionChoice['origin'], text: string) => (
    <Button size="large" disabled={busy} onClick={() => createSopVersion(app, token, { versionKind, origin })}>
      {text}
    </Button>
  );
  // The key differs from that of the first step, so React mounts a new dialog instead of altering
  // the old one. Back stores the dialog without its `versionKind`, which is what leads to the
  // first question again.
  return (
    <Dialog
      key="origin"
      {...frame}
      title="Where should it start?"
      description="Start the new version from the current SOP, or from a blank document under the same lineage. Either way the title and department carry over."
      buttons={
        <>
          <Button disabled={busy} onClick={() => setDialog({ token, label })}>
            Back
          </Button>
          {cancel}
        </>
      }
    >
      {start('existing', 'Start from the existing SOP')}
      {start('scratch', 'Start from scratch')}
    </Dialog>
  );
}
