// Where the open library lives, the button that moves or locates it, and how far it has come down from the cloud.

import { useState } from 'react';
import { counted } from '../../../../shared/counted.ts';
import { failure } from '../../../../shared/reply.ts';
import type { StorageLocation } from '../../../../shared/requests/storage.ts';
import { changeLibrary } from '../../../commands/change-library.ts';
import { useApp } from '../../../commands/context.ts';
import { useAnnounced } from '../../../commands/use-announced.ts';
import { changedLocationText, DOWNLOAD_FAILURE_TEXTS, standInText } from '../../../rules/settings/location-texts.ts';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { Progress } from '../../../ui/Progress.tsx';
import { Line, OutcomeLine, Row, SettingNote, type SettingOutcome } from '../Rows.tsx';

/**
 * Shows the folder of the open library with a button to change it, and below that the state of its
 * download from the cloud. The two parts work separately: the download status follows what the
 * bridge announces, while the location comes in from the parent and is never edited here. Changing
 * it goes through `changeLibrary`, and the result of the last attempt is kept locally as an
 * outcome line.
 */
const NOT_CHANGED = 'Couldn’t change the library location.';
const MOVE = { label: 'Move', title: 'Move this library to another folder' };
const LOCATE = { label: 'Locate', title: 'Point Ostrel at the folder where this library syncs on this computer' };

/**
 * Draws whatever status was last announced and holds no state of its own. The links only send a
 * request; the display moves on when the next status arrives.
 */
function LibraryDownloadStatus() {
  const { bridge } = useApp();
  const status = useAnnounced(bridge.libraryDownloadStatus, bridge.onLibraryDownloadProgress);

  if (!status) return null;
  // The counts and the reason may be absent, so defaults keep the texts below complete: a failure
  // without a reason reads as `incomplete`.
  const { state, done = 0, total = 0, reason = 'incomplete' } = status;
  const count = `${done} of ${counted(total, 'file')}`;
  // A rejected request is dropped here, so it neither shows an error nor becomes an unhandled
  // rejection.
  const link = (label: string, ask: () => Promise<unknown>) => (
    <Button kind="link" size="small" onClick={() => ask().catch(() => {})}>
      {label}
    </Button>
  );
  const start = () => bridge.libraryDownloadStart(false);

  switch (state) {
    case 'scanning':
      return <SettingNote>Checking your cloud for this library…</SettingNote>;
    // With 3 of 12 files done the bar stands at 0.25. While the total is still 0 it is given 0,
    // because 0 / 0 would be NaN.
    case 'downloading':
      return (
        <>
          <Line>
            <SettingNote>Downloading from your cloud — {count}</SettingNote>
            {link('Cancel', bridge.libraryDownloadCancel)}
          </Line>
          <Progress label="Download progress" value={total > 0 ? done / total : 0} />
        </>
      );
    // The count is added only when a total is known; otherwise the sentence would speak of 0
    // files.
    case 'failed':
      return (
        <Line>
          <ErrorLine error={DOWNLOAD_FAILURE_TEXTS[reason] + (total > 0 ? ` ${count} are on this computer.` : '')} />
          {link('Try again', start)}
        </Line>
      );
    case 'cancelled':
      return (
        <Line>
          <SettingNote>Download stopped. {count} are on this computer.</SettingNote>
          {link('Resume', start)}
        </Line>
      );
    // With any other state there is no transfer to report, so the row shows nothing extra.
    default:
      return null;
  }
}

export function LocationRow({ location }: { location: StorageLocation | null }) {
  const app = useApp();
  const [busy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<SettingOutcome | null>(null);
  // Only an explicit `canMove` of false turns the button into Locate. While the location is still
  // null it reads Move. Both labels run the same `change`.
  const { label, title } = location?.canMove === false ? LOCATE : MOVE;
  // Describes the lock for the row, and its `locked` flag also disables the button. A location
  // that hasn't loaded counts as unlocked.
  const lock = {
    entry: { locked: location?.pathLocked === true, source: 'library' as const },
    orgName: location?.pathLockedBy,
  };

  async function change() {
    setBusy(true);
    setOutcome(null);
    // A rejection is turned into a failed reply, so the line that clears `busy` is still reached
    // and the button doesn't stay on “Working…”.
    const reply = await changeLibrary(app, app.bridge.storageChangeLocation).catch(() => failure(NOT_CHANGED));
    setBusy(false);
    // An empty reply, or a successful one without an `action`, leaves no message at all.
    if (reply && !reply.ok) setOutcome({ kind: 'err', text: reply.error || NOT_CHANGED });
    else if (reply && 'action' in reply) setOutcome({ kind: 'ok', text: changedLocationText(reply) });
  }

  return (
    <Row label="Library Location" lock={lock} stacked>
      <Line>
        <span className="figure muted grow cut" title={location?.activeRoot}>
          {location?.activeRoot ?? 'Loading…'}
        </span>
        <Button title={title} busy={busy && 'Working…'} disabled={lock.entry.locked} onClick={change}>
          {label}
        </Button>
      </Line>
      <LibraryDownloadStatus />
      {location?.available === false && location.configuredRoot && (
        <SettingNote>
          Your chosen folder isn’t available right now ({location.configuredRoot}). {standInText(location)}
        </SettingNote>
      )}
      <OutcomeLine outcome={outcome} />
    </Row>
  );
}
