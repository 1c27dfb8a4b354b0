// The versions of an SOP, newest first, each with what can be done to it.

import type { HistoryRow } from '../../../shared/requests/versions.ts';
import type { DocumentView } from '../../../shared/sop-view.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { viewCurrent, viewVersion } from '../../commands/versions/history.ts';
import {
  deleteCurrentVersion,
  deleteEarlierVersion,
  extractVersion,
  restoreAsCurrent,
  unmergeSop,
} from '../../commands/versions/lineage.ts';
import { formatShortDate } from '../../rules/dates.ts';
import { copySplitLabels, isOpenCopy, kindLabel, shownVersions } from '../../rules/versions.ts';
import type { VersionsState } from '../../state/versions.ts';
import { Chip } from '../../ui/Badges.tsx';
import { Button, type ButtonProps } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { RailSection } from './Rail.tsx';
import { VersionNote } from './VersionNote.tsx';
import './VersionList.css';

/**
 * Draws the history of an SOP as rows and decides, row by row, which actions are on offer.
 * `VersionList` works out which row is current and which is on show; `VersionRow` then sorts rows
 * by whether their file is here, still in the cloud or missing. `Changes` and `Removal` hold the
 * actions that alter the history, and they look at the user's rights as well as at `busy` and
 * `outdated`. The work itself is done by commands that get the token and the row.
 */
interface VersionListProps {
  token: string;
  /** The current version, once it is loaded. */
  doc: Pick<DocumentView, 'id' | 'slug' | 'version' | 'title' | 'created_at'> | null;
  versions: VersionsState;
  /**
   * While true, rows offer no changes to the history and can't switch to another version, but
   * their notes may become editable.
   */
  editing: boolean;
  /** What is shown is not what the file holds now, so nothing may be changed. */
  outdated: boolean;
}

/**
 * A row gets the whole list too, since it has to find its parent's label and learn whether it is
 * the first one.
 */
interface RowProps extends VersionListProps {
  row: HistoryRow;
  rows: HistoryRow[];
  isCurrent: boolean;
  isShowing: boolean;
}

export function VersionList(props: VersionListProps) {
  const { history, viewed, error } = props.versions;
  const rows = shownVersions(history, props.doc);
  // The tip named by the history wins; without a history the top row counts as current. With no
  // rows the id is undefined and nothing is drawn.
  const currentId = history?.tipId ?? rows[0]?.id;
  // The error line is held back while there is neither a loaded document nor an edit going on.
  // When no version has been picked for viewing, the tip's row is the one marked as showing.
  return (
    <RailSection title="Versions">
      <ErrorLine error={props.doc || props.editing ? error : null} />
      <ol className="version-list">
        {rows.map((row) => (
          <VersionRow
            key={row.id}
            {...props}
            row={row}
            rows={rows}
            isCurrent={row.id === currentId}
            isShowing={viewed ? row.id === viewed.id : row.isTip}
          />
        ))}
      </ol>
    </RailSection>
  );
}

const MISSING =
  'Its file isn’t in the library. It may still be on its way, or was deleted on another computer together with the SOP.';

const COPY = 'A file of its own in the library, where you can open, edit or delete it.';

/**
 * A running download comes before the other two states. It is used only for rows with `syncing`
 * set.
 */
function cloudLabel({ missing }: HistoryRow, isDownloading: boolean): string {
  if (isDownloading) return 'Downloading…';
  return missing ? 'Not here' : 'In cloud';
}

function VersionRow(props: RowProps) {
  const { token, row, rows, versions, editing, isCurrent, isShowing } = props;
  const app = useApp();
  const rights = useLibraryRights();
  // The lowest row in the list that isn't syncing. Comparing by identity works because `row` is an
  // element of this same `rows` array.
  const isFirst = row === rows.findLast(({ syncing }) => !syncing);
  // A syncing row counts as known only when its history is cached and it has a version label.
  // Otherwise neither its number nor its note and author are drawn.
  const isKnown = !row.syncing || (row.historyCached && row.version !== '');
  const isDownloading = versions.downloading === row.id;
  // Being a copy, or being listed under an open copy, takes away note editing and the changes to
  // the history. Viewing and downloading stay.
  const isOfCopy = row.copy || isOpenCopy(rows);
  // A known row with an empty version label is shown as v1.0.
  const label = isKnown ? `v${row.version || '1.0'}` : 'Earlier version';
  // The last editor comes before the author, and the version's date before its creation date.
  // Empty parts are filtered out, so no lone dot is left when one of them is missing.
  const meta = [row.modified_by || row.author, formatShortDate(row.date || row.created_at)].filter(Boolean).join(' · ');
  // The note's key changes with `editing`, so starting or ending the edit mounts it afresh and an
  // open note editor doesn't outlive the edit. Download and View both go through `viewVersion`;
  // only the tip is opened by `viewCurrent`. A missing row can't be downloaded, so outside editing
  // it gets Remove instead, unless it belongs to a copy.
  return (
    <li className={classes('version-row', isShowing && 'version-showing')} aria-label={label}>
      <div className="version-head">
        <b className={isKnown ? 'figure' : undefined}>{label}</b>
        {isKnown && <span className="faint">{kindLabel(row, isFirst)}</span>}
        {isCurrent && <Chip>Current</Chip>}
        {row.copy && <Chip>Copy</Chip>}
        {row.syncing && <Chip>{cloudLabel(row, isDownloading)}</Chip>}
      </div>
      {isKnown ? (
        <>
          <VersionNote
            key={`${editing}`}
            token={token}
            row={row}
            isFirst={isFirst}
            editable={editing && rights.restructure && !row.syncing && !isOfCopy}
          />
          <p className="version-meta faint">{meta}</p>
          {row.missing && <p className="muted">{MISSING}</p>}
          {row.copy && <p className="muted">{COPY}</p>}
        </>
      ) : (
        <p className="muted">Still in your cloud storage — download it to view or restore.</p>
      )}
      <div className="version-actions">
        {row.missing && !editing && !isOfCopy && (
          <Removal {...props} label="Remove" title="Take this version out of the history" />
        )}
        {row.syncing && !row.missing && (
          <VersionAction disabled={isDownloading} onClick={() => viewVersion(app, token, row)}>
            {isDownloading ? 'Downloading…' : 'Download'}
          </VersionAction>
        )}
        {!row.syncing && (
          <>
            <VersionAction
              disabled={isShowing || editing}
              title={editing ? 'Finish editing (Done) to view another version' : undefined}
              onClick={() => (row.isTip ? viewCurrent(app, token) : viewVersion(app, token, row))}
            >
              {isShowing ? 'Viewing' : 'View'}
            </VersionAction>
            {!editing && !isOfCopy && <Changes {...props} />}
          </>
        )}
      </div>
    </li>
  );
}

/**
 * Serves both Remove on a missing row and Delete on an earlier one. The row's own title stands in
 * when the document isn't loaded.
 */
function Removal({ token, doc, row, versions, outdated, label, title }: RowProps & { label: string; title: string }) {
  const app = useApp();
  if (!useLibraryRights().remove) return null;
  return (
    <VersionAction
      className="version-danger"
      disabled={versions.busy || outdated}
      title={title}
      onClick={() => deleteEarlierVersion(app, { token, title: doc?.title ?? row.title }, row)}
    >
      {label}
    </VersionAction>
  );
}

/**
 * Drawn only for rows that aren't syncing, outside editing and not for copies, so those cases
 * aren't checked again here.
 */
function Changes(props: RowProps) {
  const { token, doc, row, rows, versions, outdated, isCurrent } = props;
  const app = useApp();
  const { restructure, remove } = useLibraryRights();
  const sop = { token, title: doc?.title ?? row.title };
  // One command at a time, and none against a state that the file no longer has.
  const disabled = versions.busy || outdated;
  const extract = copySplitLabels({ isTip: isCurrent, versionLabel: row.version });
  // Empty when the parent isn't among the rows or has no label; the tooltip then says “the
  // previous one”. For a current 3.0 whose parent row is 2.0 it reads “restore version 2.0”.
  const previous = rows.find(({ id }) => id === row.parent_version_id)?.version ?? '';
  // Unmerge and extract exclude each other through `mergedIn`. Deleting also splits in two: an
  // earlier version goes by `Removal`, while the current one needs a parent, since deleting it
  // puts that parent back in its place.
  return (
    <>
      {restructure && !isCurrent && (
        <VersionAction disabled={disabled} onClick={() => restoreAsCurrent(app, token, row.id)}>
          Make current
        </VersionAction>
      )}
      {restructure && row.mergedIn && (
        <VersionAction
          disabled={disabled}
          title={`Separate “${row.unmergeTitle || 'this merged SOP'}” back out into its own SOP`}
          onClick={() => unmergeSop(app, sop, row)}
        >
          Unmerge
        </VersionAction>
      )}
      {restructure && !row.mergedIn && (
        <VersionAction
          disabled={disabled}
          title={extract.hover}
          onClick={() => extractVersion(app, sop, row, isCurrent)}
        >
          {extract.label}
        </VersionAction>
      )}
      {!isCurrent && <Removal {...props} label="Delete" title="Permanently delete this version from the history" />}
      {remove && isCurrent && row.parent_version_id && (
        <VersionAction
          className="version-danger"
          disabled={disabled}
          title={`Delete this current version and restore version ${previous || 'the previous one'}`}
          onClick={() => deleteCurrentVersion(app, sop, previous)}
        >
          Delete current
        </VersionAction>
      )}
    </>
  );
}

/**
 * The props come after the defaults, so a caller can override the kind or the size.
 */
export const VersionAction = (props: ButtonProps) => <Button kind="quiet" size="small" {...props} />;
