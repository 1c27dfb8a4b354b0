// How the system learns to start the program: for links and files, and at login.

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { UserFolders } from '../folders.ts';
import type { Tool } from './tool.ts';

export interface FileType {
  /**
   * Without its dot, which is added where needed: `ostrel` becomes `*.ostrel` on Linux and
   * `.ostrel` on Windows.
   */
  extension: string;
  /**
   * Used on Linux only; Windows goes by the extension.
   */
  mediaType: string;
  label: string;
}

export interface Registration {
  /**
   * True when the system took the claim or already had it, false when a tool failed and on macOS.
   * On Linux, an entry that cannot be written throws instead.
   */
  claimLinks(scheme: string): boolean;
  opensAtLogin(): boolean;
  /** Throws when the system cannot be told. */
  setOpenAtLogin(on: boolean): void;
}

export interface RegistrationDeps {
  name: string;
  /** The command that starts the program. */
  command: string[];
  icon: string;
  fileTypes: FileType[];
  folders: UserFolders;
  /**
   * Success may print nothing, so answers are compared with null and not tested for truth.
   */
  tool: Tool;
}

/**
 * Any platform other than Windows and macOS is treated as a Linux desktop.
 */
export function createRegistration(platform: NodeJS.Platform, deps: RegistrationDeps): Registration {
  if (platform === 'win32') return onWindows(deps);
  return platform === 'darwin' ? onMac(deps) : onLinux(deps);
}

function onLinux({ name, command, icon, fileTypes, folders, tool }: RegistrationDeps): Registration {
  const id = name.toLowerCase();
  // `field` goes straight after the command, so it brings its own space. The empty last element
  // ends the text with a newline, which lets the retry mark below stand on a line of its own.
  const entry = (field: string, ...more: string[]) =>
    ['[Desktop Entry]', 'Type=Application', `Name=${name}`, `Icon=${icon}`, `StartupWMClass=${name}`]
      .concat(`Exec=${command.map(execArgument).join(' ')}${field}`, ...more, '')
      .join('\n');
  const describe = ({ extension, mediaType, label }: FileType) =>
    `<mime-type type="${mediaType}"><comment>${xml(label)}</comment><glob pattern="*.${extension}"/></mime-type>`;

  return {
    ...loginFile(path.join(folders.config, 'autostart', `${id}.desktop`), entry('')),
    // The entry file doubles as the record of what the desktop was told: a changed command, icon
    // or file type changes the text and leads to a new claim.
    claimLinks(scheme) {
      const types = [`x-scheme-handler/${scheme}`, ...fileTypes.map((type) => type.mediaType)];
      const file = path.join(folders.share, 'applications', `${id}.desktop`);
      // For one file type the list reads `MimeType=x-scheme-handler/ostrel;application/x-ostrel;`.
      const text = entry(' %u', 'Categories=Office;', `MimeType=${types.join(';')};`);
      // Telling the desktop takes its tools a moment, so it is done only when something has changed.
      if (existsSync(file) && readFileSync(file, 'utf8') === text) return true;
      const mime = path.join(folders.share, 'mime');
      const namespace = 'http://www.freedesktop.org/standards/shared-mime-info';
      // Written before the tools run, because `xdg-mime` is given this file's name.
      put(file, text);
      put(
        path.join(mime, 'packages', `${id}.xml`),
        `<?xml version="1.0"?>\n<mime-info xmlns="${namespace}">${fileTypes.map(describe).join('')}</mime-info>\n`,
      );
      // `xdg-mime` keeps the defaults in the user's configuration folder, which a new account may
      // lack.
      mkdirSync(folders.config, { recursive: true });
      // Its answer is ignored; `xdg-mime` alone decides whether the claim succeeded.
      tool('update-mime-database', mime);
      const claimed = tool('xdg-mime', 'default', `${id}.desktop`, ...types) !== null;
      // So that the next start tries again.
      if (!claimed) put(file, `${text}# Not yet the default.\n`);
      return claimed;
    },
  };
}

/**
 * launchd reads the agent when the person logs in, so switching it on only writes a file. Each
 * part of the command is a string of its own and needs no quoting for spaces.
 */
function onMac({ name, command, folders }: RegistrationDeps): Registration {
  const label = `com.${name.toLowerCase()}.app`;
  const agent = `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>${label}</string>
<key>ProgramArguments</key><array>${command.map((part) => `<string>${xml(part)}</string>`).join('')}</array>
<key>RunAtLoad</key><true/>
</dict></plist>
`;
  // Only an application bundle can own a link scheme.
  return {
    ...loginFile(path.join(folders.home, 'Library', 'LaunchAgents', `${label}.plist`), agent),
    claimLinks: () => false,
  };
}

function onWindows({ name, command, fileTypes, tool }: RegistrationDeps): Registration {
  // The same text serves the login item and the open commands, and is what `claimLinks` looks for
  // later.
  const line = command.map((part) => `"${part}"`).join(' ');
  const run = ['HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run', '/v', name];
  // Without `/f`, `reg` would ask before overwriting a value.
  const add = (...args: string[]) => tool('reg', 'add', ...args, '/f') !== null;
  // `reg query` fails when the value is absent, so this tests its presence and not its content.
  const opensAtLogin = () => tool('reg', 'query', ...run) !== null;

  const classes = 'HKCU\\Software\\Classes';
  const opening = (kind: string) => [`${classes}\\${kind}\\shell\\open\\command`, '/ve'];
  const claim = (kind: string) => add(...opening(kind), '/d', `${line} "%1"`);
  const kindOf = ({ extension }: FileType) => `${name}.${extension}`;
  // The open command comes last and only after the other two succeeded, so finding it later proves
  // that they were written too.
  function claimType(type: FileType): boolean {
    const kind = kindOf(type);
    const isNamed = add(`${classes}\\${kind}`, '/ve', '/d', type.label);
    return isNamed && add(`${classes}\\.${type.extension}`, '/ve', '/d', kind) && claim(kind);
  }

  return {
    opensAtLogin,
    setOpenAtLogin(on) {
      if (on) add(...run, '/d', line);
      else tool('reg', 'delete', ...run, '/f');
      // Deleting an absent value fails, though the result is the wanted one, so a fresh query is
      // the judge and not the exit status.
      if (opensAtLogin() !== on) throw new Error('Windows did not take the login item.');
    },
    claimLinks(scheme) {
      // Each command takes a moment of the start, so the one that came last vouches for the others.
      const last = fileTypes.at(-1);
      // `reg` prints the key and type around the value, hence `includes`. A program that has moved
      // has another `line` and claims again; without file types there is nothing to ask, and each
      // call claims.
      if (last && tool('reg', 'query', ...opening(kindOf(last)))?.includes(line)) return true;
      const isClaimed = add(`${classes}\\${scheme}`, '/v', 'URL Protocol', '/d', '') && claim(scheme);
      return isClaimed && fileTypes.every(claimType);
    },
  };
}

function loginFile(file: string, text: string): Omit<Registration, 'claimLinks'> {
  return {
    opensAtLogin: () => existsSync(file),
    // `force` makes switching off twice harmless. Other file errors pass through, which keeps the
    // promise to throw.
    setOpenAtLogin: (on) => (on ? put(file, text) : rmSync(file, { force: true })),
  };
}

function put(file: string, text: string): void {
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
}

/** A desktop entry unescapes twice: as a text, then as a command line. */
function execArgument(argument: string): string {
  // Inside the quotes, a quote, backtick, dollar or backslash gets a backslash: `a "b"` becomes
  // `"a \"b\""`.
  const quoted = /^[\w/.-]+$/.test(argument) ? argument : `"${argument.replace(/["`$\\]/g, '\\$&')}"`;
  // Backslashes are doubled first, or the one in the new `\n` would be doubled as well. A percent
  // sign is doubled because a single one starts a field code such as `%u`.
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('%', '%%');
}

function xml(text: string): string {
  // The ampersand goes first, or `<` would end as `&amp;lt;`. Quotes stay as they are, so the
  // result suits element text and not attributes.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');
}
