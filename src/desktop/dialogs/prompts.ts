// Questions and choosers, as small windows of the runtime's own: the browser has no dialog that tells a path.

import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { errorMessage } from '../../shared/errors.ts';
import { finiteOrNull, isOneOf, textOr, textOrNull } from '../../shared/plain.ts';
import { centred } from '../centred.ts';
import type { DeskWindow, Prompts, Question, Rect } from '../desktop.ts';
import type { UserFolders } from '../folders.ts';
import { createChannels } from '../pages/bridge.ts';
import { text } from '../pages/empty-page.ts';
import { callInPage, pageStyles } from '../pages/page-scripts.ts';
import type { ProfileHost } from '../pages/profile.ts';
import type { WindowsHost } from '../windows/windows.ts';
import { within } from '../within.ts';
import { createChooser } from './chooser.ts';
import type { ChooserWish, DialogWish } from './shapes.ts';

export interface PromptsHost extends Prompts {
  /** A question that is withdrawn, as if dismissed, when `signal` aborts. */
  askUntil(signal: AbortSignal, owner: DeskWindow, question: Question): Promise<number>;
}

const DIALOG_SCHEME = 'desktop';
const SCHEME_WAIT_MS = 1000;
/**
 * Only these exact values are accepted from the owner's page, since the result picks the ground
 * colour and goes into the dialog's markup.
 */
const SCHEMES = ['light', 'dark', 'light dark'] as const;
type Scheme = (typeof SCHEMES)[number];
/** Of the window until its page has come. */
const GROUNDS: Record<Scheme, { background?: string }> = {
  light: { background: '#ffffff' },
  dark: { background: '#2a2a27' },
  'light dark': {},
};
const SIZES = Object.freeze({ question: { width: 420, height: 180 }, chooser: { width: 720, height: 520 } });
const FONTS: Record<string, string> = {
  '/inter.woff2': 'inter-ui/variable/InterVariable.woff2',
  '/dm-sans.woff2': '@fontsource-variable/dm-sans/files/dm-sans-latin-wght-normal.woff2',
};

export function createPrompts(deps: {
  windows: WindowsHost;
  standard: ProfileHost;
  folders: UserFolders;
  workArea(): Rect;
  ready(): Promise<void>;
  log(line: string): void;
}): PromptsHost {
  // Registered once, before any dialog can load its page from this scheme.
  deps.standard.serve(DIALOG_SCHEME, serveDialog);

  /** Answers what the page answered, or null when the dialog was closed in any other way. */
  async function show(owner: DeskWindow | null, wish: DialogWish, signal?: AbortSignal): Promise<unknown> {
    const scheme = await schemeOf(owner);
    // Asking for the scheme takes time, in which the owner may have gone or the question been
    // withdrawn. An abort that has already happened would not fire the listener added below; from
    // here to there nothing is awaited, so none can slip between.
    if (owner?.destroyed || signal?.aborted) return null;
    const channels = createChannels();
    const size = 'buttons' in wish ? SIZES.question : SIZES.chooser;
    // A minimised owner, or none at all, leaves the work area to centre over.
    const over = owner && !owner.minimised ? owner.bounds : deps.workArea();
    const { x, y, width, height } = centred(size, over);
    const { title } = wish;
    const { window, page } = deps.windows.openDialog(
      { at: { x, y }, width, height, title, ...GROUNDS[scheme], scheme: DIALOG_SCHEME, page: {} },
      { channels, bridgeScript: callInPage('dialog.ts', 'runDialog', 'bridgeKit') },
    );
    const ownerHost = deps.windows.all().find((host) => host.window === owner);
    ownerHost?.yieldTo(window);

    // Stays null unless the page answers, so a closed window, a dead page, an abort and a failed
    // load all read as a dismissal.
    let answer: unknown = null;
    channels.answer('wish', () => wish);
    channels.hear('answer', (_message, value) => {
      // The answer must be stored before the window goes, because its closing lets `show` return.
      answer = value;
      window.destroy();
    });
    channels.hear('grow', (_message, pixels) => {
      const { bounds } = window;
      // The window grows evenly up and down. At y 300 and height 180, a wish for 100 more pixels
      // gives height 280 and y 250. The height stops at that of the work area, and the top never
      // rises above that of the area the dialog was centred over.
      const grown = Math.min(bounds.height + (finiteOrNull(pixels) ?? 0), deps.workArea().height);
      window.bounds = { ...bounds, y: Math.max(over.y, bounds.y - (grown - bounds.height) / 2), height: grown };
    });
    // Only a chooser's page gets these channels to the disk; a question has none of them. A null
    // folder in `list`, or an empty one in `judge`, means the starting folder.
    if (!('buttons' in wish)) {
      const chooser = createChooser(wish, deps.folders);
      channels.answer('list', (_message, at, kind, typed) => chooser.list(textOrNull(at), Number(kind), textOr(typed)));
      channels.answer('judge', (_message, at, typed, kind) => chooser.judge(textOr(at), textOr(typed), Number(kind)));
      channels.answer('makeFolder', (_message, at, name) => chooser.makeFolder(textOr(at), textOr(name)));
    }

    const closed = new Promise<void>((resolve) => window.on('closed', resolve));
    // `destroy` and `focus` are handed over without their window, here and below, so they must
    // work without `this`.
    signal?.addEventListener('abort', window.destroy);
    page.on('gone', window.destroy);
    // The dialog stays on the page it was opened with.
    page.on('navigationAsked', (ask) => ask.stop());
    // Loading comes last, when every channel and listener is in place. Title and scheme travel in
    // the address because `serveDialog` sees only the request. A failed load destroys the window,
    // which settles `closed`; without that the caller would wait on. When the window is already
    // destroyed, the failure is not logged.
    page.load(`${DIALOG_SCHEME}://dialog/?${new URLSearchParams({ title, scheme })}`).then(window.focus, (error) => {
      if (!window.destroyed) deps.log(`a dialog could not be shown: ${errorMessage(error)}`);
      window.destroy();
    });
    await closed;
    return answer;
  }

  const choose = async (owner: DeskWindow, wish: ChooserWish) => textOrNull(await show(owner, wish));
  // The answer is the index of a button. Button 0 is a real answer, hence `??` and not `||`.
  const ask = async (owner: DeskWindow, question: Question, signal?: AbortSignal) =>
    finiteOrNull(await show(owner, question, signal)) ?? question.cancelButton;

  return {
    ask,
    askUntil: (signal, owner, question) => ask(owner, question, signal),
    // No kinds are needed, for a folder chooser lists no files.
    folder: (owner, { startAt = '', button = 'Choose', ...rest }) =>
      choose(owner, { ...rest, kind: 'folder', start: startAt, button, kinds: [] }),
    openFile: (owner, { title, kinds }) =>
      choose(owner, { kind: 'open', title, kinds, start: '', button: 'Open', mayCreate: false }),
    // The suggestion serves twice: its nearest existing folder is where the chooser starts, and
    // its last part is the name offered.
    saveFile: (owner, { suggested, kinds }) =>
      choose(owner, { kind: 'save', title: 'Save as', kinds, start: suggested, button: 'Save', mayCreate: true }),
    async showError(title, message) {
      // Also on the terminal, which is all there is when the trouble is that no window opens.
      console.error(`${title}\n${message}`);
      const buttons = { buttons: ['Close'], defaultButton: 0, cancelButton: 0 };
      // When the runtime never gets ready or the dialog fails, the error ends here, so reporting
      // one trouble does not raise another. The terminal has the text by then.
      await deps
        .ready()
        .then(() => show(null, { kind: 'warning', title, message: title, detail: message, ...buttons }))
        .catch(() => {});
    },
  };
}

/** The program's page may show another theme than the system's. One that hangs is not waited for. */
async function schemeOf(owner: DeskWindow | null): Promise<Scheme> {
  // Remains undefined without an owner or when the page is too slow, and then both schemes are
  // allowed and the system's theme decides.
  let scheme: unknown;
  const asked = owner?.page.run('getComputedStyle(document.body ?? document.documentElement).colorScheme');
  if (asked)
    await within(
      SCHEME_WAIT_MS,
      asked.then((found) => (scheme = found)),
    );
  return isOneOf(SCHEMES, scheme) ? scheme : 'light dark';
}

/** The page is an empty sheet; its bridge script draws it. */
async function serveDialog(request: Request): Promise<Response> {
  // One handler serves the sheet and its fonts: a path listed in `FONTS` gives that file, and
  // every other path gives the sheet.
  const { pathname, searchParams } = new URL(request.url);
  const font = FONTS[pathname];
  if (font) return new Response(await readFile(fileURLToPath(import.meta.resolve(font))));
  const styles = pageStyles('look.css', 'dialog.css');
  // Both values come out of the address and land inside markup, so each passes through `text`
  // first.
  const [title, scheme] = ['title', 'scheme'].map((name) => text(searchParams.get(name) ?? ''));
  const head = `<title>${title}</title><style>${styles}</style>`;
  return new Response(`<!doctype html><html lang="en" class="look" style="color-scheme:${scheme}">${head}<body>`, {
    headers: { 'content-type': 'text/html; charset=utf-8' },
  });
}
