/*
 * Drives the sign-in requests by channel name, as a page would, and checks the replies, the tokens
 * that were fanned out and the sessions that the service still knows. A computer keeps its stored
 * sign-in between calls of start, so a second start plays a restart. Failures come in through the
 * network function given to a run: it can reject, lead to an impostor on another port or hold one
 * answer back. Timeouts and pauses run on a fake clock, so a test first makes sure that the wait
 * has begun and then advances it.
 */
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import http from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { fakeVault } from '../../../../test/support/fake-vault.ts';
import { accountsComputer } from '../../../../test/support/test-accounts.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { createServiceClient } from '../service-client.ts';
import { createSessionEnder } from './end-session.ts';

/**
 * The reply when no token is stored. A token that the service itself refuses gives the state
 * 'invalid' instead, and is cleared, so the next check gives this one.
 */
const SIGNED_OUT = { authenticated: false, state: 'signed_out' };
const NO_NETWORK = { ok: false, error: 'Network error — check your connection' };
/**
 * lastKnown is null because signedIn stops after the sign-up: no check has been answered yet that
 * could tell whose sign-in it is.
 */
const offline = (offline_reason: string) => ({
  authenticated: true,
  state: 'offline_cached',
  offline: true,
  offline_reason,
  lastKnown: null,
});

/**
 * The token is read once, right after the sign-up. It stays the first one even when the run signs
 * in again, so a test can still ask about the session that was replaced.
 */
async function signedIn(network = fetch) {
  const service = await startTestService();
  const computer = accountsComputer(service.url);
  const run = computer.start(network);
  await run.ask('auth-signup', ADA);
  return { service, computer, run, token: run.token() };
}

/** Whatever else may sit at the service's address: a broken proxy, a hotel's portal. */
async function impostor(answer: http.RequestListener) {
  const server = http.createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  // close() alone would wait for open connections, and an answer that never ends keeps its
  // connection open.
  onTestFinished(() => server.close().closeAllConnections());
  const { port } = server.address() as AddressInfo;
  // Swaps the port and keeps path, method and body. The colon after "http" is followed by slashes,
  // so the first match is the port; an address without a port would not be redirected.
  const network: typeof fetch = (url, options) => fetch(`${url}`.replace(/:\d+/, `:${port}`), options);
  return { server, network };
}

/** The real network, except that the first answer of one path arrives only when the test lets it. */
function holdingBack(path: string) {
  const [answered, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const network: typeof fetch = async (url, options) => {
    // The service has already decided when the answer is held, so what the test does next can't
    // change it. Once released, the promise stays resolved and later answers on this path pass
    // straight through.
    const response = await fetch(url, options);
    if (`${url}`.endsWith(path)) {
      answered.resolve();
      await released.promise;
    }
    return response;
  };
  return { network, answered: answered.promise, release: released.resolve };
}

test('a sign-in lasts over a restart, and the token reaches the receivers but never the page', async () => {
  const { computer, run, token } = await signedIn();
  expect(run.fannedOut).toEqual([token]);

  const next = computer.start();
  const checked = await next.ask('auth-check');
  expect(checked).toMatchObject({ state: 'verified', offline: false, email: ADA.email, email_verified: false });
  expect(next.fannedOut).toEqual([token]);
  // An exact comparison: a token or a memoryOnly mark in the reply would fail it.
  expect(await next.ask('auth-login', ADA)).toEqual({ ok: true, expires_at: expect.any(Number) });
});

test('a refused sign-in changes nothing; a good one ends the session it replaces', async () => {
  const { service, run, token } = await signedIn();
  const refused = await run.ask('auth-login', { ...ADA, password: 'wrong' });
  expect(refused).toEqual({ ok: false, error: 'That email and password don’t match an account.' });
  expect(run.token()).toBe(token);

  await run.ask('auth-login', ADA);
  // The login reply doesn't wait for the old session to end, so the service may know the old token
  // a moment longer.
  await expect.poll(() => service.knows(token)).toBe(false);
  expect(await service.knows(run.token())).toBe(true);
});

test('a key store that nobody unlocks holds the sign-in form back for a minute, and costs no stored sign-in', async () => {
  const service = await startTestService();
  const vault = fakeVault();
  const computer = accountsComputer(service.url, vault);
  await computer.start().ask('auth-signup', ADA);

  const held = Promise.withResolvers<void>();
  Object.assign(vault, { answered: () => false, unlock: () => held.promise });
  const locked = computer.start();
  const checking = locked.ask('auth-check');
  // The minute may pass only after the wait for the key store is on the clock; advanced earlier,
  // it would leave the check hanging.
  await vi.waitUntil(locked.clock.pending);
  await locked.clock.advance(60_000);
  expect(await checking).toEqual(SIGNED_OUT);

  // The timed-out check found no token to load but cleared nothing, so a later run with an open
  // key store finds the sign-in again.
  Object.assign(vault, { answered: () => true });
  held.resolve();
  expect(await computer.start().ask('auth-check')).toMatchObject({ state: 'verified', email: ADA.email });
});

test('whoever leaves the question for the key store open is signed in all the same, for this run', async () => {
  const service = await startTestService();
  const vault = fakeVault('missing');
  const unlock = vi.fn((_how?: { anew?: boolean }) => new Promise<void>(() => {}));
  const run = accountsComputer(service.url, Object.assign(vault, { answered: () => false, unlock })).start();
  const signingUp = run.ask('auth-signup', ADA);
  // Signing up asks for the key store anew once the service has answered. Waiting for that very
  // call makes the minute below count for this question and not for an earlier one.
  await vi.waitUntil(() => unlock.mock.lastCall?.[0]?.anew);
  await run.clock.advance(60_000);
  expect(await signingUp).toMatchObject({ ok: true, memoryOnly: true });
});

test('a session that was ended elsewhere signs this computer out', async () => {
  const { service, computer, run, token } = await signedIn();
  await service.call('POST /auth/sign-out-others', { token: await service.logIn() });
  expect(await run.ask('auth-check')).toEqual({ authenticated: false, state: 'invalid' });
  expect(run.fannedOut).toEqual([token, null]);
  // 'signed_out' and not 'invalid' shows that the refused token is gone from the disk too.
  expect(await computer.start().ask('auth-check')).toEqual(SIGNED_OUT);
});

// For the check, any answer with a failing status is 'server_error', whatever its body; a 200 that
// isn't JSON is 'network'. For the login the body decides first: the 503 with JSON is a refusal,
// while HTML counts as no connection. The 307 points to the real service, so following it would
// give 'verified'; 'network' shows that it counts as no answer.
test.each([
  [503, '{}', offline('server_error'), { ok: false, error: 'Login failed' }],
  [403, '<html>', offline('server_error'), NO_NETWORK],
  [200, '<html>', offline('network'), NO_NETWORK],
  [307, '', offline('network'), NO_NETWORK],
])('an answer %i %s costs no sign-in, and is not followed elsewhere', async (status, body, checked, login) => {
  const { service, computer, token } = await signedIn();
  const { network } = await impostor(({ url }, response) =>
    response.writeHead(status, { location: service.url + url }).end(body),
  );
  const run = computer.start(network);
  expect([await run.ask('auth-check'), await run.ask('auth-login', ADA)]).toEqual([checked, login]);
  // The offline check still fans out the stored token, since people go on working with it. The
  // failed login adds nothing.
  expect(run.fannedOut).toEqual([token]);
});

test('a start without the service knows whose sign-in it is, until they sign out', async () => {
  const { computer, run } = await signedIn();
  await run.ask('auth-check');
  await run.ask('auth-update-profile', { displayName: 'Ada Lovelace', department: 'Mill' });

  const noNetwork = () => computer.start(() => Promise.reject(new Error('no network')));
  const asked = async () => fieldsOf(await noNetwork().ask('auth-check')).lastKnown;
  const ada = { email: ADA.email, display_name: 'Ada Lovelace', department: 'Mill' };
  // Polled because the account is written without anybody waiting for it. Each round starts a new
  // run, so the name has to come from the disk.
  await expect.poll(asked).toMatchObject(ada);
  await computer.start().ask('auth-login', ADA);
  // The login brought a new token and no check has followed it, so there is no name for this
  // session yet.
  expect(await asked()).toBeNull();
});

test('a "yes" without a token is no sign-in', async () => {
  // A 200 with readable JSON gets past the connection test, but the missing token fails
  // PLAUSIBLE_TOKEN. Hence 'Login failed' and not the network error.
  const { network } = await impostor((_, response) => response.end('{}'));
  const run = accountsComputer('http://127.0.0.1:1').start(network);
  expect(await run.ask('auth-login', ADA)).toEqual({ ok: false, error: 'Login failed' });
  expect(run.fannedOut).toEqual([]);
});

// The check sets its own limit of 8000 ms. The login passes none, so 20 000 ms is what the service
// client allows by itself.
test.each([
  ['auth-check', 8000, offline('network')],
  ['auth-login', 20_000, NO_NETWORK],
] as const)('%s gives up after %i ms on an answer that never ends', async (channel, ms, reply) => {
  const { computer } = await signedIn();
  // Headers and one byte do arrive, so the limit has to cover reading the body and not just the
  // wait for a response.
  const { server, network } = await impostor((_, response) => response.write('{'));
  const run = computer.start(network);
  const asking = run.ask(channel, ADA);
  await once(server, 'request');
  await run.clock.advance(ms);
  expect(await asking).toEqual(reply);
});

test('a late "no" about the old token does not undo a newer sign-in', async () => {
  const late = holdingBack('/auth/check');
  const { service, run, token } = await signedIn(late.network);
  // Ends the session behind the run's back, so the held answer is a 401 about the old token. By
  // the time it arrives another token is stored, and the check starts over with that one instead
  // of signing out.
  await service.call('POST /auth/logout', { token });
  const checking = run.ask('auth-check');
  await late.answered;
  await run.ask('auth-login', ADA);
  late.release();
  expect((await checking).state).toBe('verified');
  expect(run.fannedOut).not.toContain(null);
});

test('a late "yes" does not undo a sign-out', async () => {
  const late = holdingBack('/auth/check');
  const { run, token } = await signedIn(late.network);
  const checking = run.ask('auth-check');
  await late.answered;
  await run.ask('auth-logout');
  late.release();
  // The held answer is a 200. The check finds its token gone, starts over and finds none, so the
  // old token is not fanned out a second time.
  expect(await checking).toEqual(SIGNED_OUT);
  expect(run.fannedOut).toEqual([token, null]);
});

test('a sign-out that the service missed reaches it at the next start', async () => {
  const { service, computer, token } = await signedIn();
  const offlineRun = computer.start(() => Promise.reject(new Error('no network')));
  // The reply is ok although the service heard nothing: the token waits in the old slot, and
  // ending it is not awaited.
  expect(await offlineRun.ask('auth-logout')).toEqual({ ok: true });

  expect(await computer.start().ask('auth-check')).toEqual(SIGNED_OUT);
  // The slot is cleared only after a 200 or 401, so once no such file is left the service has
  // heard, and the next line needs no polling.
  await expect.poll(() => readdirSync(computer.userDataDir).filter((name) => name.startsWith('auth'))).toEqual([]);
  expect(await service.knows(token)).toBe(false);
});

// A 401 means that the session was over already, so the first row stops at its second try. A 204
// is not taken as an end: the second row uses up all three tries and never reaches its 200.
test.each([
  [[500, 401, 200], true, 2],
  [[204, 500, 500, 200], false, 3],
])('ending a session that is answered %j gives %s after %i tries', async (statuses, ended, tries) => {
  let asked = 0;
  const network = async () => new Response(null, { status: statuses[asked++] });
  const clock = fakeClock();
  const call = createServiceClient({ fetch: network, base: () => 'http://127.0.0.1:1', clock });
  // An empty slot keeps the try for a left-over token out of the count.
  const slot = { save: () => true, load: () => null, has: () => false, clear() {} };
  const ending = createSessionEnder({ call, slot, clock }).endSession('a-token-of-the-service');
  // The pauses are 0, 1000 and 3000 ms, so 4000 ms covers the last try.
  await clock.advance(4000);
  expect([await ending, asked]).toEqual([ended, tries]);
});

test('signing out everywhere signs out here in any case, and says when the others may still be in', async () => {
  const { service, run } = await signedIn();
  await service.logIn();
  // Two sessions: the one from the sign-up and the one opened by logIn.
  expect(await run.ask('auth-sign-out-everywhere')).toEqual({ ok: true, revoked: 2 });
  expect(await run.ask('auth-check')).toEqual(SIGNED_OUT);

  await run.ask('auth-login', ADA);
  const token = run.token();
  await service.stop();
  expect(await run.ask('auth-sign-out-everywhere')).toEqual({
    ok: false,
    error: 'Other devices may still be signed in. Sign in and try again.',
  });
  expect(run.fannedOut.at(-1)).toBeNull();

  await service.start();
  // Each round moves the clock on by 500 ms, so the pauses between the tries pass and a later try
  // meets the service running again.
  await expect.poll(() => run.clock.advance(500).then(() => service.knows(token))).toBe(false);
});

test('without a key ring a sign-in works for the run, and the person is told so once', async () => {
  const service = await startTestService();
  const computer = accountsComputer(service.url, fakeVault('missing'));
  const first = computer.start();
  expect(await first.ask('auth-signup', ADA)).toMatchObject({ ok: true, memoryOnly: true });
  expect((await first.ask('auth-check')).state).toBe('verified');

  const second = computer.start();
  expect(await second.ask('auth-check')).toEqual(SIGNED_OUT);
  // Nothing was kept this time either, yet memoryOnly is absent: the mark that the first run left
  // on disk says that the person was told.
  expect(await second.ask('auth-login', ADA)).toEqual({ ok: true, expires_at: expect.any(Number) });
});

test('no password is sent to an address that was refused', async () => {
  const asked: unknown[] = [];
  // The stub would answer any call with valid JSON, so it is the empty list that proves nothing
  // was sent.
  const run = accountsComputer('http://team.example.org').start(async (url) => Response.json(asked.push(url)));
  expect((await run.ask('auth-login', ADA)).ok).toBe(false);
  expect(asked).toEqual([]);
});

test('a mistyped address does not cost the sign-in', async () => {
  const { computer, token } = await signedIn();
  await computer.start(fetch, { OSTREL_SERVICE_URL: 'team.example.org' }).ask('auth-check');
  expect(computer.start().token()).toBe(token);
});

const [LOCAL, TEAM] = [{}, { OSTREL_SERVICE_URL: 'https://team.example.org' }];

// A local service is the same one whatever its port. Any other is told apart by its whole address,
// so another path on the same host is already another service.
test.each([
  [LOCAL, { OSTREL_LOCAL_PORT: '40000' }, true],
  [TEAM, TEAM, true],
  [LOCAL, TEAM, false],
  [TEAM, LOCAL, false],
  [TEAM, { OSTREL_SERVICE_URL: 'https://team.example.org/another' }, false],
])('tokens from the service of %j are shown to that of %j: %s', async (before, after, shown) => {
  const tokens = ['the-token-that-was-replaced', 'the-token-that-is-in-use'];
  const computer = accountsComputer('');
  // This service never confirms a sign-out, so the first token stays in the old slot.
  let issued = '';
  const first = computer.start(async (url) => {
    return Response.json({ token: issued }, { status: `${url}`.endsWith('/login') ? 200 : 503 });
  }, before);
  // The loop assigns the outer variable that the stub hands out, so the second login replaces the
  // first token.
  for (issued of tokens) await first.ask('auth-login', ADA);

  const heard: unknown[] = [];
  const second = computer.start(async (_, options) => {
    heard.push(new Headers(options?.headers).get('authorization'));
    return Response.json({});
  }, after);
  expect((await second.ask('auth-check')).authenticated).toBe(shown);
  // Repeats don't matter, but the order does: the left-over token is tried before the check sends
  // the current one. A call without a token would show up as null and fail both cases.
  expect([...new Set(heard)]).toEqual(shown ? tokens.map((token) => `Bearer ${token}`) : []);
});

test('whoever signs in again is known as the same person, and nobody else is', async () => {
  const { run } = await signedIn();
  await run.ask('auth-check');
  const isAda = run.accounts.rememberUser();
  expect(isAda()).toBe(true);
  await run.ask('auth-logout');
  expect(isAda()).toBe(false);

  await run.ask('auth-login', ADA);
  // A login alone doesn't tell who it is; the account is known again after the next check.
  expect(isAda()).toBe(false);
  await run.ask('auth-check');
  expect(isAda()).toBe(true);

  await run.ask('auth-signup', { ...ADA, email: 'bo@example.com' });
  expect(isAda()).toBe(false);
  await run.ask('auth-check');
  // Here the check has named the account, so this "false" means another person and not just an
  // unknown one.
  expect(isAda()).toBe(false);
});
