/*
 * Builds a desktop in memory that a test drives by hand and inspects afterwards. Program code
 * registers listeners and message handlers on it; the test fires them through `emit` and `from`,
 * then reads `seen` and the state of the windows and pages. Windows that the program opens are
 * kept in `seen.windows`, which is also where a page is traced back to its window. Members that
 * aren't faked throw when called, so a test that needs one has to replace it first.
 */
import { EventEmitter } from 'node:events';
import path from 'node:path';
import type {
  CaptionColours,
  Desktop,
  DeskWindow,
  Frame,
  LifeEvents,
  MenuEntry,
  Message,
  Page,
  PageEvents,
  Profile,
  Question,
  WindowEvents,
  WindowSpec,
} from '../../src/desktop/desktop.ts';
import { codedError } from '../../src/shared/errors.ts';
import { tempFolder } from './temp-folder.ts';

const SCREEN = { x: 0, y: 0, width: 1920, height: 1080 };
const DISPLAY = { id: 1, bounds: SCREEN, workArea: SCREEN, size: SCREEN };

/**
 * Returning `never` lets it stand in for a function of any signature. It throws at once, even
 * where the real member would answer with a promise.
 */
const notFaked = (): never => {
  throw new Error('the fake desktop cannot do that');
};

/**
 * Listeners are called directly rather than through `EventEmitter.emit`, so that their answers can
 * be collected. A listener's promise lands in that list unawaited, and one that throws keeps the
 * later ones from running.
 */
function emitter<Events extends { [Name in keyof Events]: unknown[] }>() {
  const events = new EventEmitter();
  return {
    on<Name extends keyof Events>(event: Name, run: (...args: Events[Name]) => unknown) {
      events.on(String(event), run);
      return () => void events.off(String(event), run);
    },
    /** Answers what the listeners returned. */
    emit: <Name extends keyof Events>(event: Name, ...args: Events[Name]): unknown[] =>
      events.listeners(String(event)).map((run) => run(...args)),
  };
}

/**
 * Shared by pages and windows for as long as the module lives, so ids don't repeat between them,
 * and a test can't count on a particular number.
 */
let nextId = 1;

export type FakePage = ReturnType<typeof fakePage>;

/**
 * The methods write to the `page` object they close over. Changes must therefore be read from that
 * object, not from a spread copy of it.
 */
export function fakePage() {
  const { on, emit } = emitter<PageEvents>();
  const page = {
    id: nextId++,
    destroyed: false,
    loading: false,
    title: '',
    url: '',
    loads: 0,
    /** Every event that reached the page. */
    sent: [] as [event: string, payload?: unknown][],
    // Does nothing until the program hands in its own function through `onNewWindow`; a test then
    // calls it to play a page that opens a window.
    newWindow: (_: string): void => {},
    on,
    emit,
    async load(url: string): Promise<void> {
      // The promise is over at once, but `loading` stays true until the test calls
      // `finishLoading`, which leaves room to look at the time in between.
      Object.assign(page, { url, loading: true, loads: page.loads + 1 });
    },
    finishLoading(): void {
      // Cleared before the event goes out, so listeners find a page that has finished loading.
      page.loading = false;
      emit('loaded');
    },
    send(...event: [string, unknown?]): void {
      // Thrown before the event is recorded, so `sent` holds nothing that came after the page's
      // end.
      if (page.destroyed) throw new Error('the page is gone');
      page.sent.push(event);
    },
    onNewWindow(run: (url: string) => void): void {
      page.newWindow = run;
    },
    reload: notFaked,
    run: notFaked,
    printToPdf: notFaked,
    close: notFaked,
  };
  // `satisfies` checks the page against the real type and still leaves test-only members such as
  // `sent` and `finishLoading` visible.
  return page satisfies Page;
}

export type FakeWindow = ReturnType<typeof fakeWindow>;

export function fakeWindow(made: WindowSpec = { width: 800, height: 600, page: {} }) {
  const { on, emit } = emitter<WindowEvents>();
  const window = {
    made,
    id: nextId++,
    page: fakePage(),
    destroyed: false,
    visible: made.visible ?? true,
    minimised: false,
    focused: false,
    bounds: { x: 0, y: 0, width: made.width, height: made.height },
    captions: [] as CaptionColours[],
    on,
    emit,
    show: (): void => void Object.assign(window, { visible: true }),
    hide: (): void => void Object.assign(window, { visible: false }),
    // Focusing neither shows nor restores the window, and nothing here takes focus away again, so
    // two windows can both be focused.
    focus: (): void => void Object.assign(window, { focused: true }),
    restore: (): void => void Object.assign(window, { minimised: false }),
    setBackground: notFaked,
    setCaption: (colours: CaptionColours): void => void window.captions.push(colours),
    // Listeners run synchronously inside `emit`, so `stopped` is settled by the next statement. A
    // listener that calls `stop` after an await is too late: the window is gone by then.
    close(): void {
      let stopped = false;
      emit('closeAsked', {
        stop() {
          stopped = true;
        },
      });
      if (!stopped) window.destroy();
    },
    // Doesn't ask, unlike `close`. Both flags are set before the events, and the page's end is
    // told before the window's. A second call would emit both events again.
    destroy(): void {
      window.destroyed = true;
      window.page.destroyed = true;
      window.page.emit('destroyed');
      emit('closed');
    },
  };
  return window satisfies DeskWindow;
}

/** Keeps the handlers of its schemes, so that a test can make the requests. */
export function fakeProfile() {
  const answers = new Map<string, Parameters<Profile['serve']>[1]>();
  const profile: Profile = {
    allowRequests() {},
    serve: (scheme, answer) => void answers.set(scheme, answer),
    serveFiles() {},
    replaceHeaders: notFaked,
    refusePermissions: notFaked,
  };
  return { ...profile, answers };
}

function fakeMessages() {
  const listeners = new Map<string, (message: Message, ...args: unknown[]) => unknown>();
  // The kind is part of the key, so one channel name can be both asked and heard, but registering
  // it twice for the same kind throws.
  const register = (kind: string) => (channel: string, run: (message: Message) => unknown) => {
    if (listeners.has(`${kind} ${channel}`)) throw new Error(`${channel} is registered twice`);
    listeners.set(`${kind} ${channel}`, run);
  };

  /** Sends as a page does; by default from its top frame. */
  function from(page: FakePage, frame: Frame | null = { url: page.url, parent: null }) {
    // The handler is looked up at the time of the call, so it may be registered after `from`. The
    // default frame, however, keeps the address that the page had when `from` was called.
    const call = (key: string, args: unknown[]) => (listeners.get(key) ?? notFaked)({ page, frame }, ...args);
    return {
      // Being async, it turns a handler's throw into a rejection, as for a missing handler; `tell`
      // throws straight at its caller.
      ask: async (channel: string, ...args: unknown[]) => call(`ask ${channel}`, args),
      tell: (channel: string, ...args: unknown[]) => void call(`tell ${channel}`, args),
    };
  }

  return { messages: { answer: register('ask'), hear: register('tell') }, from };
}

/** A desktop without a browser, in a temporary home folder. `seen` holds what the program did to it. */
export function fakeDesktop(home = tempFolder()) {
  const { on, emit } = emitter<LifeEvents>();
  const { messages, from } = fakeMessages();
  const profile = fakeProfile();
  const seen = {
    windows: [] as FakeWindow[],
    menus: [] as { label: string; entries: MenuEntry[] }[],
    questions: [] as (Question & { answer(button: number): void })[],
    errors: [] as string[],
    openedUrls: [] as string[],
    quits: 0,
  };

  const desktop: Desktop = {
    messages,
    life: {
      on,
      name: 'Ostrel',
      version: '1.2.3',
      packaged: true,
      loading: false,
      ready: async () => {},
      // Names a place under the temporary home without creating it.
      folder: (which) => path.join(home, which),
      takeLock: () => true,
      isHandedOver: () => true,
      claimLinks: () => true,
      quit: () => void seen.quits++,
      // Throws instead of returning, so the code after the call doesn't run, much as if the
      // program had ended.
      endNow(code) {
        throw codedError('ENDED', `ended with code ${code}`);
      },
      setWindowsAppId() {},
      releaseLock: notFaked,
      startAgainAfterEnd: notFaked,
      videoDecoding: notFaked,
    },
    windows: {
      open(made) {
        const window = fakeWindow(made);
        seen.windows.push(window);
        return window;
      },
      openPage: notFaked,
      // Compares by identity among the windows opened here. A window made directly with
      // `fakeWindow` gives null, while a destroyed one is still found.
      ofPage: (page) => seen.windows.find((window) => window.page === page) ?? null,
    },
    schemes: { declare() {} },
    profiles: { standard: profile, temporary: notFaked },
    menu: { install: (menus) => void Object.assign(seen, { menus }) },
    prompts: {
      // Stays unanswered until the test calls `answer` on the entry in `seen.questions` with the
      // number of a button.
      ask: (_, question) => new Promise((answer) => seen.questions.push({ ...question, answer })),
      showError: async (_, message) => void seen.errors.push(message),
      folder: notFaked,
      openFile: notFaked,
      saveFile: notFaked,
    },
    hotkeys: { register: notFaked, release: notFaked, releaseAll() {} },
    screens: {
      access: 'none',
      all: () => [DISPLAY],
      primary: () => DISPLAY,
      nearest: () => DISPLAY,
      pointer: notFaked,
      darkColours: () => false,
    },
    system: {
      openAtLogin: false,
      openUrl: async (url) => void seen.openedUrls.push(url),
      screenRecording: () => 'granted',
      accessibilityTrusted: () => true,
      toTrash: notFaked,
      showInFolder: notFaked,
    },
    vault: { unlock: async () => {}, answered: () => true, available: () => false, seal: notFaked, open: notFaked },
    helpers: { start: notFaked },
    network: { fetch, online: () => true },
  };

  return { desktop, home, seen, profile, from, emit };
}
