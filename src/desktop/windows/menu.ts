// The menu bar and the text menu: what their entries are called and what they do. in-page/menus.ts draws them.

import type { Protocol } from 'devtools-protocol';
import type { Menu, MenuEntry, MenuRole } from '../desktop.ts';
import { apart } from '../emitter.ts';
import type { DrawnEntry, PageNote } from '../pages/notes.ts';
import { pageStyles } from '../pages/page-scripts.ts';
import type { WindowHost } from './window.ts';
import type { WindowsHost } from './windows.ts';

/**
 * `keys` is only the text shown beside the label; what happens is up to `run`, which gets the
 * window where the entry was picked.
 */
interface Command {
  label: string;
  keys?: string;
  run(host: WindowHost): void;
}

const MAC = process.platform === 'darwin';
/**
 * DevTools takes modifiers as bits: 4 is the Command key, 2 is Ctrl.
 */
const COMMAND_KEY = MAC ? { sign: '⌘ ', modifiers: 4 } : { sign: 'Ctrl ', modifiers: 2 };
const TEXT_MENU: MenuEntry[] = [
  { role: 'cut' },
  { role: 'copy' },
  { role: 'paste' },
  'separator',
  { role: 'selectAll' },
];

export function createMenu(windows: WindowsHost, quit: () => void): Menu {
  // The roles of the macOS application menu are missing: that menu belongs to the browser.
  const roles: Partial<Record<MenuRole, Command>> = {
    cut: editing('Cut', 'X', 'cut'),
    copy: editing('Copy', 'C', 'copy'),
    paste: editing('Paste', 'V', 'paste'),
    selectAll: editing('Select All', 'A', 'selectAll'),
    actualSize: zooming('Actual Size', '0', 48),
    zoomIn: zooming('Zoom In', '+', 187),
    zoomOut: zooming('Zoom Out', '−', 189),
    fullScreen: { label: 'Toggle Full Screen', keys: MAC ? '' : 'F11', run: (host) => host.toggle('fullscreen') },
    minimise: { label: 'Minimize', run: (host) => host.toggle('minimized') },
    zoomWindow: { label: 'Zoom', run: (host) => host.toggle('maximized') },
    close: { label: 'Close', keys: `${COMMAND_KEY.sign}W`, run: (host) => host.window.close() },
    quit: { label: 'Quit', run: quit },
  };
  // Until something is installed, a page that asks for a menu bar gets no answer.
  let menus: Parameters<Menu['install']>[0] = [];

  windows.on('onStage', (host, isDialog) => {
    // Each window has its own list. The page receives ids and labels, while the functions stay
    // here to be looked up when an id comes back.
    const offered = new Map<string, Command>();

    function offer(entry: MenuEntry): DrawnEntry[] {
      if (entry === 'separator') return [null];
      // The program's entries are numbered by what is already on the list: Copy followed by two of
      // its own gives "copy", "own 1" and "own 2". The list grows with each, so no number comes
      // twice.
      const [id, command] =
        'role' in entry
          ? [entry.role, roles[entry.role]]
          : [`own ${offered.size}`, { ...entry, run: () => entry.run() }];
      // A role without a command here is left out of the menu; `flatMap` drops the empty list.
      if (!command) return [];
      offered.set(id, command);
      return [{ id, label: command.label, keys: 'keys' in command ? command.keys : '' }];
    }

    function hear(note: PageNote): void {
      if (note.kind === 'picked') apart(() => offered.get(note.id)?.run(host));
      // Dialogs get no menu bar, but they do get the text menu.
      if (note.kind === 'menuBarWanted' && menus.length > 0 && !isDialog) {
        // The bar is numbered anew for each request. The text menu does not clear the list, or the
        // entries of a bar already drawn would stop working.
        offered.clear();
        const drawn = menus.map(({ label, entries }) => ({ label, entries: entries.flatMap(offer) }));
        host.tell({ kind: 'menuBar', menus: drawn, styles: pageStyles('look.css', 'overlay.css') });
      }
      if (note.kind === 'textMenuWanted') {
        const entries = note.editable ? TEXT_MENU.flatMap(offer) : offer({ role: 'copy' });
        // With nothing to copy, Cut and Copy are greyed, while Paste and Select All remain. Text
        // that cannot be edited has only Copy.
        const disabled = note.copyable ? [] : ['cut', 'copy'];
        const styles = pageStyles('look.css', 'overlay.css');
        host.tell({ kind: 'textMenu', x: note.x, y: note.y, entries, disabled, styles });
      }
    }
    host.events.on('note', hear);
  });

  return {
    install(next) {
      // A bar already drawn keeps its old entries and commands until its page asks again.
      menus = next;
    },
  };
}

/** Sent as a key without a name, so that the page gets a true cut or paste, with the clipboard. */
function editing(label: string, letter: string, command: string): Command {
  return { label, keys: COMMAND_KEY.sign + letter, run: (host) => press(host, { commands: [command] }) };
}

/** DevTools has no zoom call, but the browser obeys its own shortcut. */
function zooming(label: string, sign: string, code: number): Command {
  // The menu shows a true minus sign, but the key is a hyphen. Away from macOS, Zoom Out reads
  // "Ctrl −" and sends "-" with code 189 and modifiers 2.
  const key = { key: sign.replace('−', '-'), windowsVirtualKeyCode: code, nativeVirtualKeyCode: code };
  return {
    label,
    keys: COMMAND_KEY.sign + sign,
    run: (host) => press(host, { ...key, modifiers: COMMAND_KEY.modifiers }),
  };
}

function press({ target }: WindowHost, key: Omit<Protocol.Input.DispatchKeyEventRequest, 'type'>): void {
  // The target is a promise, so a key pressed early is sent once the page is there. Nobody waits
  // for it.
  void target.then(({ session }) => session.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key }));
}
