// One window around one page. The program asks synchronously and the browser answers later, so the window keeps
// what it last knew, and corrects that whenever the page reports a change and once a second.

import type { Protocol } from 'devtools-protocol';
import { codedError } from '../../shared/errors.ts';
import { createQueue } from '../../shared/queue.ts';
import type { Target } from '../browser/targets.ts';
import type { DeskWindow, Rect, WindowEvents, WindowSpec } from '../desktop.ts';
import { createEmitter, isStopped } from '../emitter.ts';
import type { PageHost } from '../pages/page.ts';
import { pageStyles } from '../pages/page-scripts.ts';
import { placeOf, placeWindow, type Shape } from './placing.ts';

/** The runtime's side of a window. */
export interface WindowHost extends PageHost {
  window: DeskWindow;
  /** Goes to this shape, or back to normal when the window has it already. */
  toggle(shape: Shape): void;
  /** Keeps the user out of this window, and in `dialog`, until that has closed. */
  yieldTo(dialog: DeskWindow): void;
}

const TIMES = Object.freeze({ lookMs: 1000, unshownMs: 500, resizeRestMs: 400 });
const ENTERED = { maximized: 'maximised', fullscreen: 'fullScreenEntered' } as const;
const LEFT = { maximized: 'unmaximised', fullscreen: 'fullScreenLeft', minimized: 'restored' } as const;

export function createWindow(deps: { id: number; spec: WindowSpec; at: Rect; host: PageHost; onStage: boolean }) {
  const { spec, host } = deps;
  const { page } = host;
  const events = createEmitter<WindowEvents>();
  const dialogs = new Set<DeskWindow>();
  let bounds = deps.at;
  let visible = spec.visible !== false;
  let shape: Shape = 'normal';
  const queue = createQueue();
  let wishes = 0;
  let resizeRest: NodeJS.Timeout | undefined;

  /** Steps reach the browser one after another; one that fails has met a closed window. */
  function inTurn(step: (target: Target) => Promise<unknown>): void {
    queue(async () => step(await host.target)).catch(() => {});
  }

  function request(change: Protocol.Browser.Bounds): void {
    wishes++;
    inTurn((target) => placeWindow(target, change));
  }

  function noteShape(next: Shape): void {
    const last = shape;
    shape = next;
    if (last === next) return;
    if (last === 'minimized') visible = true;
    if (last !== 'normal' && next !== 'minimized') events.emit(LEFT[last]);
    if (next === 'maximized' || next === 'fullscreen') events.emit(ENTERED[next]);
  }

  function setShape(next: Shape): void {
    request({ windowState: next });
    noteShape(next);
  }

  function setBounds(next: Rect): void {
    bounds = { ...next };
    const [left, top, width, height] = [next.x, next.y, next.width, next.height].map(Math.round);
    request({ left, top, width, height });
  }

  function look(): void {
    const wishesBefore = wishes;
    inTurn(async (target) => {
      const { bounds: seen } = await placeOf(target);
      if (wishes !== wishesBefore) return;
      bounds = { x: seen.left ?? 0, y: seen.top ?? 0, width: seen.width ?? 0, height: seen.height ?? 0 };
      noteShape(seen.windowState ?? 'normal');
    });
  }

  /** The browser knows no smallest size, so a window springs back once the user has let go of it. */
  function keepSize(): void {
    const least = spec.resizable === false ? spec : spec.minSize;
    if (!least || shape !== 'normal') return;
    const fit = (side: 'width' | 'height') => (least === spec ? spec[side] : Math.max(bounds[side], least[side]));
    const size = { width: fit('width'), height: fit('height') };
    if (size.width !== bounds.width || size.height !== bounds.height) setBounds({ ...bounds, ...size });
  }

  function focus(): void {
    inTurn(({ session }) => session.send('Page.bringToFront'));
    for (const dialog of dialogs) dialog.focus();
  }

  const showVeil = () =>
    host.tell({ kind: 'veil', on: dialogs.size > 0, styles: pageStyles('look.css', 'overlay.css') });

  const window: DeskWindow = {
    id: deps.id,
    page,
    on: events.on,
    get destroyed() {
      return page.destroyed;
    },
    get visible() {
      return visible && !page.destroyed;
    },
    get minimised() {
      return visible && shape === 'minimized';
    },
    get bounds() {
      return { ...bounds };
    },
    set bounds(next) {
      setBounds(next);
    },
    show({ activate = true } = {}) {
      const wasVisible = visible;
      visible = true;
      window.restore();
      if (activate) focus();
      if (!wasVisible) events.emit('shown');
    },
    // The browser cannot take a window off the screen; minimised is the nearest thing.
    hide() {
      visible = false;
      if (deps.onStage) setShape('minimized');
    },
    focus,
    restore: () => shape === 'minimized' && setShape('normal'),
    close() {
      if (!page.destroyed && !isStopped((ask) => events.emit('closeAsked', ask))) page.close();
    },
    destroy: page.close,
    setBackground: (color) => inTurn(({ session }) => paintBackground(session, color)),
    setCaption() {
      throw codedError('UNSUPPORTED', 'The window has the system’s title bar, whose colours cannot be set.');
    },
  };

  const stopFirstLoad = page.on('loaded', () => {
    stopFirstLoad();
    events.emit('readyToShow');
    // Until now the window stood empty on the screen, which is calmer than minimising it for half a second.
    setTimeout(() => visible || window.hide(), TIMES.unshownMs).unref();
  });
  page.on('loaded', () => dialogs.size > 0 && showVeil());
  host.events.on('closeWished', () => (dialogs.size > 0 ? focus() : window.close()));
  host.events.on('note', (note) => {
    if (note.kind === 'focus') events.emit(note.focused ? 'focused' : 'blurred');
    if (note.kind === 'veilTouched') focus();
    if (note.kind !== 'shapeChanged') return;
    look();
    clearTimeout(resizeRest);
    resizeRest = setTimeout(keepSize, TIMES.resizeRestMs).unref();
  });
  const looking = deps.onStage ? setInterval(look, TIMES.lookMs).unref() : undefined;
  page.on('destroyed', () => {
    clearInterval(looking);
    for (const dialog of dialogs) dialog.destroy();
    events.emit('closed');
  });

  if (deps.onStage) setBounds(bounds);
  if (deps.onStage && spec.fullScreen) setShape('fullscreen');
  if (spec.background) window.setBackground(spec.background);

  return {
    ...host,
    window,
    toggle: (next) => setShape(shape === next ? 'normal' : next),
    yieldTo(dialog) {
      dialogs.add(dialog);
      showVeil();
      dialog.on('closed', () => {
        dialogs.delete(dialog);
        showVeil();
        focus();
      });
    },
  } satisfies WindowHost;
}

async function paintBackground(session: Target['session'], color: string): Promise<void> {
  const [r = 255, g = 255, b = 255] = color.match(/[0-9a-f]{2}/gi)?.map((pair) => Number.parseInt(pair, 16)) ?? [];
  session.post('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } });
}
