// Opens windows and pages, and knows which are open. The standard profile lives in the browser on the screen;
// temporary profiles live backstage, in a second browser that paints at full speed without ever being seen.

import { codedError } from '../../shared/errors.ts';
import type { Browsers } from '../browser/browsers.ts';
import { centred } from '../centred.ts';
import type { DeskWindow, PageRules, Rect, WindowSpec, Windows } from '../desktop.ts';
import { createEmitter, type Emitter } from '../emitter.ts';
import type { Channels } from '../pages/bridge.ts';
import { type EmptyWindow, emptyPageOf } from '../pages/empty-page.ts';
import { createPage, type PageHost } from '../pages/page.ts';
import type { ProfilesHost } from '../pages/profiles.ts';
import { createWindow, type WindowHost } from './window.ts';

interface WindowsEvents {
  /** Any window that a person can reach, dialogs too. */
  onStage: [host: WindowHost, isDialog: boolean];
  lastClosed: [];
}

/** The runtime's own pages bring their bridge and their channels, apart from the program's. */
export interface OwnBridge {
  bridgeScript: string;
  channels: Channels;
}

export interface WindowsHost extends Windows {
  ownerPid?: number;
  on: Emitter<WindowsEvents>['on'];
  /** The program's windows, newest first; dialogs are not among them. */
  all(): WindowHost[];
  openDialog(spec: WindowSpec, bridge: OwnBridge): WindowHost;
}

const EMPTY_GROUND = 'light-dark(#EEECEA, #1A1A18)';
const BACKSTAGE_PAGE = { width: 1024, height: 768, title: '', background: '' };

export function createWindows(deps: {
  name: string;
  browsers: Browsers;
  channels: Channels;
  profiles: ProfilesHost;
  workArea(): Rect;
  isReady(): boolean;
  log(line: string): void;
}): WindowsHost {
  const { standard, hostOf } = deps.profiles;
  const events = createEmitter<WindowsEvents>();
  const open = new Set<WindowHost>();
  let lastPageId = 0;
  let lastWindowId = 0;

  function openPage(rules: PageRules, window: EmptyWindow | undefined, own?: OwnBridge): PageHost {
    if (!deps.isReady()) throw codedError('NOT_READY', 'No page can be opened before the program is ready.');
    const profile = hostOf(rules.profile);
    const backstage = profile !== standard;
    return createPage({
      id: ++lastPageId,
      rules,
      profile,
      onStage: !backstage && window !== undefined,
      channels: deps.channels,
      log: deps.log,
      ...own,
      async open() {
        // A page without a window never paints, so backstage each page that paints gets one.
        const empty = window ?? (backstage && rules.paints !== false ? BACKSTAGE_PAGE : undefined);
        const wish = empty && { ...empty, emptyPage: await emptyPageOf(empty, profile) };
        return backstage ? deps.browsers.openBackstage(profile, wish) : deps.browsers.openOnScreen(wish);
      },
    });
  }

  function openWindow(spec: WindowSpec, own?: OwnBridge): WindowHost {
    const { width, height, scheme, title = deps.name, background = EMPTY_GROUND } = spec;
    const page = openPage(spec.page, { width, height, scheme, title, background }, own);
    const onStage = hostOf(spec.page.profile) === standard;
    const at = spec.at ? { ...spec.at, width, height } : centred(spec, deps.workArea());
    const host = createWindow({ id: ++lastWindowId, spec, at, host: page, onStage });
    if (onStage) events.emit('onStage', host, own !== undefined);
    return host;
  }

  return {
    on: events.on,
    all: () => [...open].reverse(),
    openDialog: openWindow,
    open(spec): DeskWindow {
      const host = openWindow(spec);
      open.add(host);
      host.window.on('closed', () => {
        open.delete(host);
        // A turn later, because the program may answer the closing of one window with the next.
        if (open.size === 0) setImmediate(() => open.size === 0 && events.emit('lastClosed'));
      });
      return host.window;
    },
    openPage: (rules) => openPage(rules, undefined).page,
    ofPage: (page) => open.values().find((host) => host.page === page)?.window ?? null,
  };
}
