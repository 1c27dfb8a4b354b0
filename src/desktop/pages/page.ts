// One page, from the moment it is wished for until it is gone. The program gets it at once; the browser's side
// follows, and calls made in between wait for it.

import { readFile } from 'node:fs/promises';
import type { Protocol } from 'devtools-protocol';
import { codedError, errorMessage } from '../../shared/errors.ts';
import { programUrl } from '../../shared/page-address.ts';
import { goneError } from '../browser/devtools.ts';
import type { Target } from '../browser/targets.ts';
import type { NavigationAsked, Page, PageEvents, PageRules } from '../desktop.ts';
import { apart, createEmitter, type Emitter, isStopped } from '../emitter.ts';
import { type Bridge, type Channels, connectBridge } from './bridge.ts';
import { emptyPageStands } from './empty-page.ts';
import { type Frames, RUNTIME_WORLD, trackFrames } from './frames.ts';
import { controlNavigation, type Navigation } from './navigation.ts';
import type { KeeperSettings, PageNote, RuntimeNote } from './notes.ts';
import { callInPage } from './page-scripts.ts';
import type { ProfileHost } from './profile.ts';

export interface HostEvents extends PageEvents {
  note: [note: PageNote];
  closeWished: [];
}

/** The runtime's side of a page. */
export interface PageHost {
  page: Page;
  events: Emitter<HostEvents>;
  /** Fails when the browser could not open the page. */
  target: Promise<Target>;
  tell(note: RuntimeNote): void;
}

export interface PageDeps {
  id: number;
  rules: PageRules;
  /** In a window that a person can reach. */
  onStage: boolean;
  profile: ProfileHost;
  channels: Channels;
  /** The text of the bridge script, for a page of the runtime's own. */
  bridgeScript?: string;
  open(): Promise<Target>;
  log(line: string): void;
}

const KEEPER_BINDING = 'tellDesktop';
const LETTER_INCHES = { paperWidth: 8.5, paperHeight: 11 };
const PRINT_CHUNK_BYTES = 2 ** 18;

export function createPage(deps: PageDeps): PageHost {
  const { rules, profile } = deps;
  const events = createEmitter<HostEvents>();
  const state = { destroyed: false, crashed: false, loading: true, title: '' };
  let newWindow = (_url: string) => {};
  let link: { target: Target; frames: Frames; bridge: Bridge | null } | undefined;

  const isNavigationStopped = (ask: Omit<NavigationAsked, 'stop'>) =>
    isStopped((stoppable) => events.emit('navigationAsked', { ...ask, ...stoppable }));

  function hear(note: PageNote, topFrame: boolean): void {
    if (note.kind === 'newWindow') apart(() => newWindow(programUrl(note.url)));
    else if (note.kind === 'navigate') isNavigationStopped({ url: note.url, kind: 'navigation', topFrame });
    else if (topFrame && note.kind === 'title') state.title = note.title;
    else if (topFrame) events.emit('note', note);
  }

  function listen(target: Target, frames: Frames, navigation: Navigation): void {
    const { session } = target;
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const context = frames.context(executionContextId);
      if (name === KEEPER_BINDING && context && !context.isPages)
        hear(JSON.parse(payload), context.frameId === target.id);
    });
    session.on('Page.windowOpen', ({ url }) => hear({ kind: 'newWindow', url }, true));
    session.on('Runtime.consoleAPICalled', ({ args }) => events.emit('console', args.map(inWords).join(' ')));
    // The keeper objects to every unload, because that question is all the browser tells of a close by the user.
    // We refuse it at once, so that the page runs again, and close the window ourselves unless the program objects.
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      const isClose = type === 'beforeunload' && !navigation.leaving;
      if (type !== 'beforeunload' && deps.onStage) return;
      session.post('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' && !isClose });
      // The page's last word may be that it has unsaved work.
      if (isClose) void Promise.resolve(link?.bridge?.caughtUp()).then(() => events.emit('closeWished'));
    });
  }

  async function connect(target: Target) {
    const { session } = target;
    const script = deps.bridgeScript ?? (rules.bridge && (await readFile(rules.bridge, 'utf8')));
    await emptyPageStands(target);
    const frames = trackFrames(target);
    const navigation = controlNavigation({
      target,
      profile,
      login: (await profile.server()).login,
      isStopped: isNavigationStopped,
      onDocument() {
        Object.assign(state, { crashed: false, loading: true });
        // The browser puts the unload question only to a page that somebody has touched.
        if (deps.onStage) session.post('Runtime.evaluate', { expression: '0', userGesture: true });
      },
      onLoaded() {
        state.loading = false;
        events.emit('loaded');
      },
    });
    listen(target, frames, navigation);
    const prepared = prepare(target, deps);
    const bridge = script ? connectBridge({ page, target, frames, profile, channels: deps.channels, script }) : null;
    link = { target, frames, bridge };
    await Promise.all([prepared, navigation.installed, bridge?.installed]);
    return { session, navigation };
  }

  const ended = Promise.withResolvers<void>();
  void ended.promise.then(() => events.emit('destroyed'));
  function end(): void {
    state.destroyed = true;
    ended.resolve();
  }

  /** The browser answers no command to a crashed page, so its end must end the wait. */
  function whileAlive<T>(work: Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      if (state.destroyed || state.crashed) reject(goneError());
      const stops = [events.on('gone', () => reject(goneError())), events.on('destroyed', () => reject(goneError()))];
      work.then(resolve, reject).finally(() => {
        for (const stop of stops) stop();
      });
    });
  }

  const page: Page = {
    id: deps.id,
    get destroyed() {
      return state.destroyed;
    },
    get loading() {
      return state.loading;
    },
    get title() {
      return state.title;
    },
    on: events.on,
    async load(url) {
      Object.assign(state, { loading: true, crashed: false });
      try {
        await whileAlive(connected.then(({ navigation }) => navigation.load(url)));
      } catch (error) {
        state.loading = false;
        throw error;
      }
    },
    reload() {
      state.loading = true;
      connected.then(({ navigation }) => navigation.reload()).catch(() => {});
    },
    send(channel, payload) {
      if (state.destroyed || state.crashed) throw goneError();
      link?.bridge?.send(channel, payload);
    },
    async run(expression) {
      const asked = { expression, awaitPromise: true, returnByValue: true };
      const answer = await whileAlive(connected.then(({ session }) => session.send('Runtime.evaluate', asked)));
      const { exception = answer.result } = answer.exceptionDetails ?? {};
      if (answer.exceptionDetails) throw codedError('SCRIPT_FAILED', inWords(exception).split('\n')[0] ?? '');
      return answer.result.value;
    },
    async printToPdf({ backgrounds: printBackground, marginInches: margin }) {
      const margins = { marginTop: margin, marginRight: margin, marginBottom: margin, marginLeft: margin };
      return whileAlive(
        connected.then(({ session }) => print(session, { ...LETTER_INCHES, ...margins, printBackground })),
      );
    },
    onNewWindow(run) {
      newWindow = run;
    },
    close() {
      state.destroyed = true;
      target.then((opened) => opened.close()).catch(() => {});
    },
  };

  const target = deps.open();
  const connected = target.then((opened) => {
    opened.on('closed', end);
    opened.on('crashed', (reason) => {
      Object.assign(state, { crashed: true, loading: false });
      if (!state.destroyed) events.emit('gone', reason);
    });
    return connect(opened);
  });
  target.catch((error) => {
    deps.log(`a page could not be opened: ${errorMessage(error)}`);
    // A turn later, so that a waiting `load` fails with the reason and not merely with "gone".
    setImmediate(end);
  });
  // Whoever loads the page hears why it could not be prepared.
  connected.catch(() => {});

  return {
    page,
    events,
    target,
    tell(note) {
      const uniqueContextId = link?.frames.topContext(false)?.uniqueId;
      const expression = `keeper.hear(${JSON.stringify(note)})`;
      if (uniqueContextId) link?.target.session.post('Runtime.evaluate', { expression, uniqueContextId });
    },
  };
}

function prepare({ session }: Target, { rules, onStage }: PageDeps): Promise<unknown> {
  const settings: KeeperSettings = { binding: KEEPER_BINDING, onStage, devTools: rules.devTools === true };
  const keeper = `const keeper = ${callInPage('keeper.ts', 'startKeeper', JSON.stringify(settings))};`;
  return Promise.all([
    session.send('Page.enable', {}),
    session.send('Runtime.enable'),
    // Listening makes the page record call stacks, for which it parses its scripts a second time.
    !rules.devTools && session.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
    session.send('Runtime.addBinding', { name: KEEPER_BINDING, executionContextName: RUNTIME_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: keeper, worldName: RUNTIME_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: callInPage('new-windows.ts', 'replaceOpen') }),
    rules.scripts === false && session.send('Emulation.setScriptExecutionDisabled', { value: true }),
  ]);
}

/** As a stream, because one DevTools message cannot hold a long document, and reading a large one takes too long. */
async function print(session: Target['session'], sheet: Protocol.Page.PrintToPDFRequest): Promise<Uint8Array> {
  const { stream: handle = '' } = await session.send('Page.printToPDF', { ...sheet, transferMode: 'ReturnAsStream' });
  const chunks: Buffer[] = [];
  for (let ended = false; !ended; ) {
    const { data, eof, base64Encoded } = await session.send('IO.read', { handle, size: PRINT_CHUNK_BYTES });
    chunks.push(Buffer.from(data, base64Encoded ? 'base64' : 'utf8'));
    ended = eof;
  }
  session.post('IO.close', { handle });
  return Buffer.concat(chunks);
}

function inWords({ value, description }: Protocol.Runtime.RemoteObject): string {
  return description ?? String(value);
}
