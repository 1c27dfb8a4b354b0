// The application menu. It has no Undo and Redo, which belong to the editor, and no way to reload the page.

import type { MenuEntry, MenuRole } from '../../../desktop/desktop.ts';

export interface MenuActions {
  open(): void;
  showWalkthrough(): void;
}

const roles = (...names: MenuRole[]): MenuEntry[] => names.map((role) => ({ role }));
/**
 * Puts a separator between lists, none before the first: groups([a], [b, c]) gives a, separator,
 * b, c. An empty later list would still bring its separator.
 */
const groups = (...lists: MenuEntry[][]): MenuEntry[] =>
  lists.flatMap((list, at) => (at > 0 ? ['separator', ...list] : list));

export function appMenu(appName: string, platform: NodeJS.Platform, { open, showWalkthrough }: MenuActions) {
  const onMac = platform === 'darwin';
  // Only macOS gets this list, under the program's name, so elsewhere the menu offers neither
  // About nor Quit, and open is never called from it.
  const application = groups(
    roles('about'),
    [{ label: 'Open Ostrel', run: open }],
    roles('services'),
    roles('hide', 'hideOthers', 'showAll'),
    roles('quit'),
  );
  const window = onMac
    ? groups(roles('minimise', 'zoomWindow'), roles('allToFront'))
    : roles('minimise', 'zoomWindow', 'close');

  return [
    ...(onMac ? [{ label: appName, entries: application }] : []),
    { label: 'Edit', entries: roles('cut', 'copy', 'paste', 'selectAll') },
    { label: 'View', entries: groups(roles('actualSize', 'zoomIn', 'zoomOut'), roles('fullScreen')) },
    { label: 'Window', entries: window },
    { label: 'Help', entries: [{ label: 'Show Walkthrough', run: showWalkthrough }] },
  ];
}
