// Which names in a library count. Listing, index, collection and watcher all ask here, so they never disagree.

export const OSTREL_EXT = '.ostrel';
export const PROCESS_EXT = '.osproc';

/** What systems leave in folders by themselves; it does not keep one from counting as empty. */
export const OS_CRUFT = ['.DS_Store', 'Thumbs.db', '.localized', 'desktop.ini'];

const ROOT_CHANGE_BACKUP = 'library-backup-pre-root-change-';

export const isLibraryFileName = (name: string): boolean => name.endsWith(OSTREL_EXT) || name.endsWith(PROCESS_EXT);

/** A folder that is not part of the library, with everything below it. */
export const isSkippedFolder = (name: string): boolean => name.startsWith('.') || name.startsWith(ROOT_CHANGE_BACKUP);

/** The name of the file that an iCloud stub stands for; null for any other name. */
export const nameBehindStub = (name: string): string | null => /^\.(.+)\.icloud$/.exec(name)?.[1] ?? null;

export const byName = (a: { name: string }, b: { name: string }): number => a.name.localeCompare(b.name);
