/*
 * Tests the service from outside, over real HTTP: who may call which route, which requests are
 * refused for their headers or size, what ends up on disk and in the log, and when the service
 * refuses to start. Ordinary requests go through service.call; rawPost is for those where the
 * headers or the moment at which the body ends matter. The access test takes its cases from ROUTES
 * itself, so a new route is covered as soon as it is in the table.
 */
import { once } from 'node:events';
import { readdirSync, readFileSync, statSync } from 'node:fs';
import http, { type OutgoingHttpHeaders } from 'node:http';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { ADA, startTestService } from '../../test/support/test-service.ts';
import { ROUTES } from './route-table.ts';

const JSON_TYPE = { 'content-type': 'application/json' };

/** Unlike fetch, this sends any header, and holds the body back until it is ended. */
function rawPost(url: string, headers: OutgoingHttpHeaders) {
  // Without a shared agent, each request gets a connection of its own.
  const request = http.request(url, { method: 'POST', headers, agent: false });
  // Listens from the start, so an answer that comes before the body has ended isn't missed. resume
  // discards the answer's body and returns the message, whose status can still be read.
  const response: Promise<http.IncomingMessage> = once(request, 'response').then(([answer]) => answer.resume());
  return { request, response };
}

/**
 * A route that matches neither pattern is expected to turn strangers away and let unverified users
 * in. The $ after org keeps longer paths that begin the same way out of this list.
 */
const OPEN_TO_ALL =
  /health|signup|login|verify-email|resend-verification|request-password-reset|reset-password|GET \/(org$|eula|requests)/;
/**
 * The lookbehind takes out accepting the terms, which also ends in /accept but is open to
 * unverified users.
 */
const FOR_THE_VERIFIED =
  /v1\/messages|POST \/requests|libraries|managed-settings|\/(leave|accept|decline)$(?<!terms\/accept)/;

test.each(Object.keys(ROUTES))('who may call %s', async (route) => {
  const service = await startTestService();
  const verified = await service.addAccount();
  const unverified = await service.signUp({ ...ADA, email: 'bo@example.org' });
  const ended = await service.logIn();
  await service.call('POST /auth/logout', { token: ended });

  const turnedAway = [];
  for (const [who, token] of Object.entries({
    stranger: undefined,
    madeUp: 'x'.repeat(43),
    ended,
    unverified,
    verified,
  })) {
    // Each token is used once per service, so a route that ends its caller's session can't spoil a
    // later round. Any status other than 401 and 403 counts as being let in, even a complaint
    // about the missing body.
    const { status } = await service.call(route, { token });
    if (status === 401 || status === 403) turnedAway.push(`${who} ${status}`);
  }
  const strangers = OPEN_TO_ALL.test(route) ? [] : ['stranger 401', 'madeUp 401', 'ended 401'];
  expect(turnedAway).toEqual(FOR_THE_VERIFIED.test(route) ? [...strangers, 'unverified 403'] : strangers);
});

test('a request whose session ends while its body is under way is turned away', async () => {
  const service = await startTestService();
  const [stolen, own] = [await service.addAccount(), await service.logIn()];
  const headers = { ...JSON_TYPE, authorization: `Bearer ${stolen}`, expect: '100-continue' };
  const { request, response } = rawPost(`${service.url}/auth/sign-out-others`, headers);
  // The service has the headers now, while the body is still held back. The session was alive when
  // the request came and is ended before the body does.
  await once(request, 'continue');
  await service.call('POST /auth/logout', { token: stolen });
  request.end('{}');
  expect((await response).statusCode).toBe(401);
  // Had the session been checked only before the body, sign-out-others would have run and ended
  // this one.
  expect(await service.knows(own)).toBe(true);
});

// The second row differs from the configured name in case and has a port, and still passes. The
// loopback origin fails because its port isn't the service's. Browsers can send text/plain across
// sites without asking first, so that type is refused too.
test.each([
  [{ host: 'localhost' }, 200],
  [{ host: 'team.example.org:8443' }, 200],
  [{ host: 'rebound.example.com' }, 421],
  [{ origin: 'https://example.com' }, 421],
  [{ origin: 'http://127.0.0.1:1' }, 421],
  [{ origin: 'null' }, 421],
  [{ 'sec-fetch-site': 'cross-site' }, 421],
  [{ 'content-type': 'text/plain' }, 400],
])('a sign-up with %o is answered %i, and never with leave for a web page', async (headers, status) => {
  const service = await startTestService({ names: ['Team.example.org'] });
  const { request, response } = rawPost(`${service.url}/auth/signup`, { ...JSON_TYPE, ...headers });
  request.end(JSON.stringify(ADA));
  expect((await response).statusCode).toBe(status);
  expect((await response).rawHeaders.join()).not.toMatch(/access-control/i);
  // A refused sign-up must not have sent its letter either.
  expect(service.letters()).toHaveLength(status === 200 ? 1 : 0);
});

test('bodies are limited by route, and every refusal is JSON', async () => {
  const service = await startTestService();
  const token = await service.addAccount();
  // 65 KiB is too much for the login route, while the messages route reads it and objects only to
  // what it says.
  const body = { text: 'x'.repeat(65 * 1024) };
  expect((await service.call('POST /auth/login', { body })).status).toBe(413);
  expect((await service.call('POST /v1/messages', { token, body })).status).toBe(400);
  expect((await service.call('POST /auth/login', { body: [] })).status).toBe(400);
  expect((await service.call('GET /auth/login')).status).toBe(404);
});

test('no secret is in the database, the log or the terminal, and only the owner can read the folder', async () => {
  const service = await startTestService();
  const token = await service.signUp();
  await service.call('POST /auth/request-password-reset', { body: ADA });
  // Puts the token into a query and then into a path, two places from which a careless log would
  // copy it.
  await service.call(`GET /auth/check?token=${token}`, { token });
  await service.call(`GET /${token}`);

  const paths = readdirSync(service.dataDir, { recursive: true }).map((name) => path.join(service.dataDir, `${name}`));
  // The name check also takes in files that SQLite keeps beside the database. latin1 turns each
  // byte into one character, so text inside binary data can be found.
  const database = paths.filter((file) => file.includes('service.db')).map((file) => readFileSync(file, 'latin1'));
  const kept = [...database, ...service.logged, ...service.printed].join('\n');
  // Shows that the search reads real data; over empty files the checks below would pass without
  // proving anything.
  expect(kept).toContain(ADA.email);
  for (const secret of [token, ADA.password, service.secretFor(ADA.email, 'reset')]) expect(kept).not.toContain(secret);
  expect(service.logged).toContainEqual(expect.stringMatching(/^GET \/auth\/check 200 \d+ ms$/));
  // The mask covers the rights of group and others: 0o600 leaves 0, while 0o644 leaves 0o044 and
  // would be listed.
  if (process.platform !== 'win32') expect(paths.filter((file) => statSync(file).mode & 0o077)).toEqual([]);
});

test('the network is not served in the clear unless that is spelled out', async () => {
  await expect(startTestService({ host: '0.0.0.0' })).rejects.toThrow('--plain-http');
  expect((await startTestService({ host: '0.0.0.0', plainHttp: true })).url).toContain('0.0.0.0');
});

test('data that a newer service wrote is left alone', async () => {
  const service = await startTestService();
  await service.stop();
  const sqlite = new DatabaseSync(path.join(service.dataDir, 'service.db'));
  // Far above the two entries in MIGRATIONS, so the file looks like the work of a later version.
  sqlite.exec('PRAGMA user_version = 99');
  sqlite.close();
  await expect(service.start()).rejects.toThrow('newer Ostrel');
});
