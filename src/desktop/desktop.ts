// The one door from the program to the desktop runtime; create-desktop.ts builds what stands behind it.
// What a system lacks answers harmlessly (false, nothing, no event), so callers need no tests for the system.

export type Off = () => void; // ends a subscription; calling it again does nothing
export type Plain = unknown; // copied plain data: records, lists, texts, numbers, booleans, null, byte arrays
export interface Point {
  x: number;
  y: number;
}
export interface Size {
  width: number;
  height: number;
}
export interface Rect extends Point, Size {}

/** Everything the program may ask of its runtime. Tests pass a fake of any one part. */
export interface Desktop {
  life: Lifecycle;
  windows: Windows;
  messages: Messages;
  schemes: Schemes;
  profiles: Profiles;
  menu: Menu;
  prompts: Prompts;
  screens: Screens;
  system: SystemActions;
  vault: Vault;
  network: Network;
  hotkeys: Hotkeys;
  helpers: Helpers;
  updates?: Updates; // only in a release
}

// ---- Life cycle

export interface LifeEvents {
  activated: []; // macOS
  linkOpened: [url: string]; // macOS, maybe before readiness
  fileOpened: [path: string]; // macOS, maybe before readiness
  secondStart: [args: string[], workingFolder: string]; // once per start; the arguments after the script's path
  allWindowsClosed: []; // never fired inside close(); the program then quits
  browserGone: [reason: string]; // the browser died; `finishing` follows, and then exit code 1
  finishing: []; // windows are gone; end what must not be cut off (a returned promise is waited for, a minute at most)
  quitting: []; // clean up now (a returned promise is waited for, a few seconds at most)
}

export type FolderName = 'userData' | 'documents' | 'temp' | 'home' | 'app' | 'resources' | 'unpacked' | 'pageProfile';

export interface Lifecycle {
  readonly packaged: boolean;
  readonly version: string;
  readonly name: string;
  readonly loading: boolean; // until `ready` is first called. From then on only windows and screens need the wait
  ready(): Promise<void>; // take the lock first; fails with a sentence when no browser starts
  folder(which: FolderName): string;
  on<K extends keyof LifeEvents>(event: K, run: (...args: LifeEvents[K]) => unknown): Off;
  takeLock(): boolean; // a refused try hands this start's arguments over; a granted one sets the browser going
  isHandedOver(): boolean; // the running program has taken them. One that is ending does not
  releaseLock(): void;
  quit(): void; // asks every window first
  endNow(code: number): never; // asks nobody, cleans nothing
  startAgainAfterEnd(): void;
  claimLinks(scheme: string): boolean;
  setWindowsAppId(id: string): void; // Windows
  videoDecoding(): string; // for the log; "unknown" when it cannot tell
}

// ---- Windows and pages

export type TitleBar =
  | { kind: 'system' }
  | { kind: 'none' }
  | { kind: 'insetButtons'; at: Point } // macOS
  | ({ kind: 'captionOverlay' } & CaptionColours); // Windows
export interface CaptionColours {
  color: string;
  symbolColor: string;
  height: number;
}

/**
 * Spell check and direct UDP are off everywhere. The pages of a temporary profile are never seen, have no WebGL, run at
 * full speed and play without a gesture.
 */
export interface PageRules {
  profile?: Profile; // the standard one when missing
  bridge?: string; // path of the bridge script; none: the page reaches nothing
  scripts?: boolean; // default true; false for printing
  devTools?: boolean; // default false
  paints?: boolean; // default true; false: a hidden page that only computes, which opens in half the time
}

export interface WindowSpec extends Size {
  at?: Point;
  minSize?: Size;
  title?: string; // until the page has one
  background?: string;
  visible?: boolean; // default true. False: the window stands empty until `readyToShow`, then is minimised unless shown
  resizable?: boolean;
  fullScreen?: boolean; // over the display that `at` lies on
  titleBar?: TitleBar; // a wish that a browser's window cannot grant: it has the system's
  page: PageRules;
  /** The scheme that its page will be loaded from. Only a hint: with it the page appears sooner. */
  scheme?: string;
}

export interface Stoppable {
  stop(): void;
} // only during the callback

export interface WindowEvents {
  readyToShow: []; // once, also for a hidden window
  closeAsked: [ask: Stoppable];
  closed: [];
  shown: [];
  focused: [];
  blurred: [];
  maximised: [];
  unmaximised: [];
  restored: [];
  fullScreenEntered: [];
  fullScreenLeft: [];
}

export interface DeskWindow {
  readonly id: number;
  readonly page: Page;
  readonly destroyed: boolean;
  readonly visible: boolean;
  readonly minimised: boolean;
  bounds: Rect; // logical units
  show(options?: { activate?: boolean }): void; // activate defaults to true
  hide(): void; // minimises
  focus(): void;
  restore(): void;
  close(): void; // may be stopped
  destroy(): void; // may not
  setBackground(color: string): void;
  setCaption(colours: CaptionColours): void; // Windows; throws when it cannot
  on<K extends keyof WindowEvents>(event: K, run: (...args: WindowEvents[K]) => void): Off;
}

export interface Windows {
  readonly ownerPid?: number; // the process that the system takes for their owner, which is not ours
  open(spec: WindowSpec): DeskWindow;
  openPage(rules: PageRules): Page; // a hidden page that is no window (picture decoder)
  ofPage(page: Page): DeskWindow | null;
}

export interface NavigationAsked extends Stoppable {
  readonly url: string; // in the program's own schemes
  readonly kind: 'navigation' | 'redirect' | 'webView';
  readonly topFrame: boolean;
}

export interface PageEvents {
  loaded: []; // every load and reload
  navigationAsked: [ask: NavigationAsked];
  unresponsive: []; // the page has not answered for some seconds
  responsive: [];
  console: [text: string];
  gone: [reason: string]; // renderer ended; "clean-exit" or another word
  destroyed: [];
}

export interface Page {
  readonly id: number; // unique while the page lives
  readonly destroyed: boolean;
  readonly loading: boolean;
  readonly title: string;
  load(url: string): Promise<void>;
  reload(): void;
  send(channel: string, payload?: Plain): void; // throws when the page is gone
  run<T = Plain>(script: string): Promise<T>;
  printToPdf(sheet: { backgrounds: boolean; marginInches: number }): Promise<Uint8Array>; // on Letter paper
  onNewWindow(run: (url: string) => void): void; // the window itself is always denied
  close(): void;
  on<K extends keyof PageEvents>(event: K, run: (...args: PageEvents[K]) => void): Off;
}

// ---- Messages

export interface Frame {
  readonly url: string | null;
  readonly parent: Frame | null;
}
export interface Message {
  readonly page: Page;
  readonly frame: Frame | null;
}

export interface Messages {
  answer(channel: string, run: (message: Message, ...args: Plain[]) => Plain | Promise<Plain>): void;
  hear(channel: string, run: (message: Message, ...args: Plain[]) => void): void;
}

// ---- Schemes and profiles

export interface SchemeGrant {
  name: string;
  fetchable?: boolean; // by scripts
  cors?: boolean; // also for the pages of other schemes
}
export interface Schemes {
  declare(grants: SchemeGrant[]): void;
} // once, before readiness

export interface PageRequest {
  url: string;
  type: 'mainFrame' | 'subFrame' | 'other';
  typeName: string;
}

export type FoundFile = { path: string } | { error: number };
/** `purpose` is "image" for an element that draws it, and "empty" for a script that reads it. */
export type FindFile = (url: string, purpose: string) => FoundFile | Promise<FoundFile>; // again when it has just gone

export interface Profile {
  allowRequests(decide: (request: PageRequest) => boolean): void; // the latest one counts
  replaceHeaders(headers: Record<string, string>): void; // on every response
  refusePermissions(): void; // requests and checks
  serve(scheme: string, answer: (request: Request) => Promise<Response>): void;
  serveFiles(scheme: string, find: FindFile): void;
}
export interface Profiles {
  readonly standard: Profile; // kept on disk
  temporary(name: string): Profile; // the same name gives the same profile
}

// ---- Menu and prompts

export type MenuRole =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'showAll'
  | 'quit'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'actualSize'
  | 'zoomIn'
  | 'zoomOut'
  | 'fullScreen'
  | 'minimise'
  | 'zoomWindow'
  | 'allToFront'
  | 'close';
export type MenuEntry = { role: MenuRole } | { label: string; run: () => void } | 'separator';
export interface Menu {
  install(menus: { label: string; entries: MenuEntry[] }[]): void;
}

export interface FileKind {
  name: string;
  extensions: string[];
}
export interface Question {
  kind: 'question' | 'warning';
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultButton: number;
  cancelButton: number;
}
export interface Prompts {
  // null: dismissed
  folder(
    owner: DeskWindow,
    o: { title: string; message?: string; button?: string; startAt?: string; mayCreate: boolean },
  ): Promise<string | null>;
  openFile(owner: DeskWindow, o: { title: string; kinds: FileKind[] }): Promise<string | null>;
  saveFile(owner: DeskWindow, o: { suggested: string; kinds: FileKind[] }): Promise<string | null>;
  ask(owner: DeskWindow, question: Question): Promise<number>; // dismissed: the cancel button
  showError(title: string, message: string): Promise<void>; // needs no window, never fails
}

// ---- Screens, keys, system, vault

export interface Display {
  id: number;
  bounds: Rect;
  workArea: Rect;
  size: Size;
  scaleFactor?: number;
}
/** The way to other programs' pixels and keys. There is none under Wayland, or without a screen. */
export type ScreenAccess = 'x11' | 'darwin' | 'win32' | 'none';
export interface Screens {
  readonly access: ScreenAccess;
  all(): Display[]; // the system's order
  primary(): Display;
  nearest(point: Point): Display;
  pointer(): Promise<Point>;
  darkColours(): boolean;
}
export interface Hotkeys {
  register(accelerator: string, run: () => void): Promise<boolean>; // false: taken, or not to be had on this system
  release(accelerator: string): Promise<void>;
  releaseAll(): void;
}
export interface SystemActions {
  openUrl(url: string): Promise<void>; // no filter of its own
  toTrash(path: string): Promise<void>; // fails with a `code`
  showInFolder(path: string): void;
  openAtLogin: boolean;
  screenRecording(): string; // macOS
  accessibilityTrusted(ask: boolean): boolean; // macOS
}
export interface Vault {
  /** Resolves when the key store has answered, which may first ask the person for a password. `anew`: also after a refusal. */
  unlock(options?: { anew?: boolean }): Promise<void>;
  answered(): boolean; // until then nothing can be sealed or opened
  available(): boolean;
  seal(text: string): Uint8Array;
  open(bytes: Uint8Array): string; // throws when the key is out of reach; "" for bytes that this key did not seal
}

// ---- Processes, network, updates

export interface Helper {
  readonly pid: number | undefined;
  post(message: Plain): void;
  kill(): void;
  on(event: 'started', run: () => void): Off;
  on(event: 'message', run: (message: Plain) => void): Off;
  on(event: 'ended', run: (code: number | null) => void): Off;
}
export interface Helpers {
  /** The script exports `serve(port: HelperPort)`. It has no standard streams, and never outlives the program. */
  start(script: string, o: { name: string }): Helper;
}
/** What the helper's own script is given. */
export interface HelperPort {
  post(message: Plain): void;
  onMessage(run: (message: Plain) => void): Off;
}

export interface Network {
  fetch: typeof fetch;
  online(): boolean;
}

export interface UpdateEvents {
  checking: [];
  available: [version: string];
  notAvailable: [version: string];
  progress: [percent: number];
  downloaded: [version: string];
  failed: [message: string];
}
/** Windows: whose code signature an installer must carry. Names are distinguished names. */
export interface CodeSigner {
  signer: string;
  publishers: readonly string[];
  issuer: { organization: string; namePattern: string };
}
export interface Updates {
  // never downloads or installs unasked
  readonly codeSigner: CodeSigner;
  checkInstaller(file: string): Promise<string | null>; // Windows; to be set. A sentence refuses, as it does until then
  useChannel(channel: string): string; // answers the feed's address; another channel's update is forgotten
  check(): Promise<void>;
  download(): Promise<void>;
  installSilentlyAndRestart(): Promise<void>; // fails, and the program goes on, when it cannot hand over
  on<K extends keyof UpdateEvents>(event: K, run: (...args: UpdateEvents[K]) => void): Off;
}
