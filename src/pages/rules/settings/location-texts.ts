// What the settings say after the library changed its place, and when its download failed.

import { counted } from '../../../shared/counted.ts';
import type {
  DownloadFailure,
  RootChanged,
  SourceKeptReason,
  StorageLocation,
} from '../../../shared/requests/storage.ts';

/**
 * One text for each failure; the Record type makes a newly added failure a type error until it has
 * words here.
 */
export const DOWNLOAD_FAILURE_TEXTS: Record<DownloadFailure, string> = {
  offline: 'You’re offline, so the rest of this library couldn’t download from your cloud.',
  blocked:
    'Windows is blocking apps from downloading online-only files. Allow automatic file downloads in Windows Settings (Privacy & security), or choose “Always keep on this device” on the library folder.',
  timeout: 'Your cloud took too long to send some files.',
  incomplete: 'Some files didn’t finish downloading from your cloud.',
  unreadable: 'Ostrel couldn’t look through this library’s folder.',
};

/** For the time in which the default folder stands in for the chosen one. Only a start looks for that again. */
export const standInText = ({ reason }: Pick<StorageLocation, 'reason'>): string =>
  reason === 'not-writable'
    ? 'Ostrel has no permission to write to it, so it is using its default location. Once it may, start Ostrel again.'
    : 'Ostrel is using its default location until that drive is back. Once it is, start Ostrel again.';

/**
 * Fragments that complete "The old folder was kept because …". They start in lower case and have
 * no full stop, since changedLocationText goes on with the sentence.
 */
const SOURCE_KEPT_REASONS: Record<SourceKeptReason, string> = {
  'not-removable': 'it is a top-level folder Ostrel won’t remove',
  'synced-folder': 'it is a shared or synced folder, and other computers may still use it',
  'skipped-items': 'it holds items Ostrel couldn’t copy (such as shortcuts)',
  'changed-since-copy': 'something in it changed while the library was moving',
  'trash-failed': 'it couldn’t be moved to the Trash',
};

/**
 * Keyed by the actions that move no files, so the action itself picks the text. "adopt" also opens
 * the longer message about files left behind.
 */
const WITHOUT_A_MOVE = {
  create: 'Started a new, empty library here. Your previous library was left where it is.',
  adopt: 'Now using the SOP library already in this folder.',
  unchanged: 'That folder is already your library location.',
};

/**
 * Picks the message in narrowing steps: first an adopted library with files left behind, then the
 * other changes without a move, and last a move, with or without its old folder.
 */
export function changedLocationText(change: RootChanged): string {
  // Must come before the general lookup, which would report plain success and drop the warning not
  // to delete the old folder. A count of zero falls through to the plain text.
  if (change.action === 'adopt' && change.leftBehind) {
    return `${WITHOUT_A_MOVE.adopt} ${counted(change.leftBehind, 'file')} written in the old folder couldn’t be brought along: don’t delete it yet.`;
  }
  // Past this line the action can only be "move", so what follows deals with the old folder alone.
  if (change.action !== 'move') return WITHOUT_A_MOVE[change.action];
  // No reason means that the old folder went to the Trash.
  if (!change.sourceKeptReason) {
    return 'Moved your library here. Every file was checked, and the old folder was moved to the Trash.';
  }
  // Ends without a full stop because the two endings differ: one starts a new sentence, the other
  // continues after a dash.
  const kept = `Moved your library here and checked every file. The old folder was kept because ${SOURCE_KEPT_REASONS[change.sourceKeptReason]}`;
  // Others may still open a synced folder, so this ending waits until everybody has changed over;
  // for the other reasons the user's own check is enough.
  return change.sourceKeptReason === 'synced-folder'
    ? `${kept}. It is read-only now and tells them where the library is — once everybody works here, you can delete it.`
    : `${kept} — once you’ve confirmed everything is here, you can delete it.`;
}
