// One person's computer with the whole main process on it, but no browser. It talks to the real service over a line
// that a test can tap, hold and cut, and keeps its folders and key store from one start to the next.

import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { type Accounts, type AccountsDeps, createAccounts } from '../../src/main/accounts/accounts.ts';
import { main } from '../../src/main/main.ts';
import { storageConfigPath, writeStorageConfig } from '../../src/main/storage/storage-root.ts';
import { wireServices } from '../../src/main/wiring.ts';
import type { Credentials } from '../../src/shared/requests/accounts.ts';
import type { ArgsOf, ReplyOf, RequestName } from '../../src/shared/requests/declared.ts';
import { fakeClock } from './fake-clock.ts';
import { fakeDesktop } from './fake-desktop.ts';
import { fakeRun } from './fake-run.ts';
import { fakeVault } from './fake-vault.ts';
import { tempFolder } from './temp-folder.ts';
import { ADA, type TestService } from './test-service.ts';
import { tokenOf } from './test-team.ts';

/** `pass` lets the call through to the service. */
type Tap = (pass: () => Promise<Response>, body: string) => Promise<Response>;

/**
 * Stands in for fetch. Each call is first noted in `sent`, then goes to the tap set last among
 * those that match its route, or else to the real service.
 */
function tappedLine() {
  const sent: { route: string; body: string }[] = [];
  const taps = new Map<RegExp, Tap>();
  const network: typeof fetch = (url, options) => {
    const [route, body] = [`${options?.method} ${new URL(`${url}`).pathname}`, `${options?.body ?? ''}`];
    sent.push({ route, body });
    const tap = [...taps].findLast(([pattern]) => pattern.test(route))?.[1];
    // The race lets an abort end the call even while a tap holds its answer back. Without a signal
    // this promise stays pending and the other side decides.
    const hungUp = new Promise<never>((_, reject) => options?.signal?.addEventListener('abort', reject));
    return Promise.race([hungUp, tap ? tap(() => fetch(url, options), body) : fetch(url, options)]);
  };

  /** Until the returned function is called. */
  function tap(routes: RegExp, instead: Tap): () => void {
    taps.set(routes, instead);
    return () => void taps.delete(routes);
  }

  /** The next such call reaches the service, and its answer waits. */
  function hold(routes: RegExp) {
    const [answered, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    // The tap removes itself before it passes the call on, so a second call of that route goes
    // straight through. `answered` resolves when the service has replied, though the caller still
    // waits for `release`: a test can act in between.
    const untap = tap(routes, async (pass) => {
      untap();
      const response = await pass();
      answered.resolve();
      return released.promise.then(() => response);
    });
    return { answered: answered.promise, release: () => released.resolve() };
  }

  // Cutting is a tap whose pattern matches any route. It overrules the ones set before it, and the
  // function it returns joins the line again.
  return { network, sent, tap, hold, cut: () => tap(/^/, () => Promise.reject(new Error('no network'))) };
}

export type TeamComputer = ReturnType<typeof teamComputer>;
export type Running = Awaited<ReturnType<TeamComputer['start']>>;

export function teamComputer(service: TestService, chosenLibrary?: string) {
  const [home, vault] = [tempFolder(), fakeVault()];
  const userData = path.join(home, 'userData');
  const library = chosenLibrary ?? path.join(home, 'documents', 'Ostrel');
  for (const folder of [userData, library]) mkdirSync(folder, { recursive: true });
  if (chosenLibrary) writeStorageConfig(storageConfigPath(userData), library);
  // Shared by every start of this computer, so time skipped in one run has also passed for the
  // next.
  let skippedMs = 0;

  async function start(given: Partial<AccountsDeps> & { offline?: boolean } = {}) {
    const fake = fakeDesktop(home);
    const [run, line, timers] = [fakeRun(), tappedLine(), fakeClock(Date.now())];
    // Both readings move by the skipped time while the timers stay put: after skip(60000) `now` is
    // a minute further on, yet nothing that was set to run in that minute has run.
    const clock = { ...timers, now: () => Date.now() + skippedMs, elapsed: () => timers.elapsed() + skippedMs };
    fake.desktop.network.fetch = line.network;
    // Cut before `main` runs, so that the start itself finds no service.
    const reconnect = given.offline ? line.cut() : () => {};
    const built = Promise.withResolvers<{ accounts: Accounts; root(): string }>();
    await main(fake.desktop, run, (desktop) =>
      wireServices(desktop, run, (deps) => {
        const own = {
          vault,
          clock,
          fetch: line.network,
          env: { OSTREL_SERVICE_URL: service.url },
          signOutOnUpdate: false,
          windowIsVisible: () => true,
        };
        // Later spreads win: a test's `given` over the parts in `own`, and these over what the
        // wiring hands in.
        const accounts = createAccounts({ ...deps, ...own, convertLogo: async (bytes) => bytes, ...given });
        built.resolve({ accounts, root: deps.activeRoot });
        return accounts;
      }),
    );
    const { accounts, root } = await built.promise;
    const { page } = await vi.waitUntil(() => fake.seen.windows[0]);
    page.finishLoading();
    const ask = <Name extends RequestName>(channel: Name, ...args: ArgsOf<Name>) =>
      fake.from(page).ask(channel, ...args) as Promise<ReplyOf<Name>>;

    /** Does all that the program does now and then, and waits until it is stored. */
    async function catchUp(): Promise<void> {
      // The proofs come first, then list and settings side by side. The selected organisation is
      // read only after both, so that a change they bring is taken up.
      await accounts.proofs.afterIdentity(root());
      await Promise.all([accounts.orgPicker.list(), accounts.managedSettings.refresh()]);
      await accounts.orgPicker.select(accounts.orgPicker.current().selectedOrgId);
    }

    async function signIn(who: Credentials = ADA): Promise<void> {
      await tokenOf(service, who);
      await ask('auth-login', who);
      await ask('auth-check');
      await catchUp();
    }

    /** Says yes to the question, after `meanwhile`. */
    async function confirming<Answer>(asking: Promise<Answer>, meanwhile: () => unknown = () => {}): Promise<Answer> {
      // The question may appear some time after the asking, so it is polled for. `pop` also takes
      // it off the list, so that a later call cannot answer it again.
      const question = await vi.waitUntil(() => fake.seen.questions.pop(), { interval: 5 });
      await meanwhile();
      question.answer(0);
      return asking;
    }

    async function stop(): Promise<void> {
      // The line goes first, so that what the program does while quitting, and the catching up
      // after it, must manage without the service.
      line.cut();
      await Promise.all(fake.emit('quitting'));
      await catchUp();
    }
    // A test that calls `stop` itself has it run once more at its end.
    onTestFinished(stop);

    return {
      accounts,
      ask,
      root,
      line,
      timers,
      reconnect,
      catchUp,
      signIn,
      confirming,
      stop,
      desktop: fake.desktop,
      questions: fake.seen.questions,
      events: page.sent,
      logged: run.lines,
      rights: () => `${accounts.roles.current().position} (${accounts.roles.current().reason})`,
      personalOrg: () => accounts.orgPicker.personalOrgId() ?? '',
      openId: () => accounts.roles.current().libraryId ?? '',
    };
  }

  return {
    service,
    home,
    userData,
    library,
    vault,
    start,
    /** Time passes, though no timer runs. */
    skip(ms: number): void {
      skippedMs += ms;
    },
    async signedIn(who: Credentials = ADA, given?: Parameters<typeof start>[0]) {
      const running = await start(given);
      await running.signIn(who);
      return running;
    },
  };
}
