// An account with 500 libraries in 100 organisations must feel like one with a single library.

import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import os from 'node:os';
import path from 'node:path';
import { ensureBuilt } from '../scripts/build-pages.ts';
import type { Credentials } from '../src/shared/requests/accounts.ts';
import { acceptAgreement, libraryIsShown, signIn } from '../test/roads/first-steps.ts';
import { startTestService, type TestService } from '../test/support/test-service.ts';
import { foundOrg, person, registerAtService, registerLibrary } from '../test/support/test-team.ts';
import { type Line, median, medianMs } from './line.ts';
import { paintedAt } from './support/in-page.ts';
import { openStage, type Running } from './support/subjects.ts';

/**
 * Compares two accounts on one service, one with a single library and one with 500. The service's
 * own listing is timed first, against a server that merely sends the same bytes. Then the program
 * lives as each account in turn: it signs in once, is started seven times for the paint, and once
 * more for calls across the bridge. Its memory is compared with its own earlier reading, not with
 * the other account's.
 */
const STARTS = 7;
const [FEW, MANY] = [person('few'), person('many')];

/** With the personal organisation and its library, 100 and 500. */
async function joinMany(service: TestService): Promise<void> {
  const orgIds: string[] = [];
  // Counts from 1, so 99 organisations are founded here.
  for (let number = 1; number < 100; number++) {
    orgIds.push(await foundOrg(service, `Plant ${number}`, MANY));
    // `at(-1)` is the organisation founded on the line before, so each one has a locked setting of
    // its own.
    await service.administer(`set ${orgIds.at(-1)} branding.sop_banner_text Controlled --locked`);
  }
  // 499 libraries are dealt out over the 99 ids in turn. Numbers 1 to 495 give each organisation
  // five, and 496 to 499 give a sixth to those at index 1 to 4.
  for (let number = 1; number < 500; number++) {
    await registerAtService(service, MANY, { orgId: orgIds[number % 99], proofs: [randomBytes(32).toString('hex')] });
  }
}

async function listing(service: TestService): Promise<Line> {
  const headers = { authorization: `Bearer ${await service.logIn(MANY)}` };
  // Reads the body to its end, so the time covers the whole transfer and not just the headers.
  const get = async (url: string) => Buffer.from(await (await fetch(url, { headers })).arrayBuffer());
  const bytes = await get(`${service.url}/libraries`);
  const bare = createServer((_, response) => response.end(bytes));
  // Port 0 lets the system pick a free one, which can be read from `address` once the server is
  // listening.
  await once(bare.listen(0, '127.0.0.1'), 'listening');
  const address = bare.address();
  const limit = await medianMs(200, () => get(`http://127.0.0.1:${typeof address === 'object' && address?.port}/`));
  // `fetch` keeps connections open for reuse, and `close` alone would leave active ones standing.
  // The bare server is gone before the service is timed.
  bare.close().closeAllConnections();
  const ours = await medianMs(200, () => get(`${service.url}/libraries`));
  return { name: 'the service lists 500 libraries', ours, limit, against: 'a bare server with the same bytes', aim: 3 };
}

/** The time of one call of a bridge member, out of many in a row. */
function callMs({ page }: Running, member: string, ...args: string[]): Promise<number> {
  return page.evaluate(
    async ({ member, args }) => {
      // The clock runs inside the page, so the cost of reaching the page from the bench is not in
      // the result.
      const start = performance.now();
      for (let call = 0; call < 1000; call++) await Object(window).ostrelApp[member](...args);
      // The calls are made one after another, so 250 ms for all of them means 0.25 ms for one.
      return (performance.now() - start) / 1000;
    },
    { member, args },
  );
}

async function liveAs(who: Credentials, service: TestService, documents: string) {
  await using cleanUp = new AsyncDisposableStack();
  const stage = cleanUp.adopt(await openStage(), (opened) => opened.close());
  const env = {
    OSTREL_SERVICE_URL: service.url,
    OSTREL_DOCUMENTS: documents,
    OSTREL_VAULT_KEY: randomBytes(32).toString('hex'),
  };
  const first = await stage.start('program', env);
  await acceptAgreement(first);
  // This start is for signing in and isn't timed. It is stopped even when signing in fails.
  await signIn(first, who).finally(first.stop);

  const painted: number[] = [];
  for (let start = 0; start < STARTS; start++) {
    const program = await stage.start('program', env);
    painted.push((await program.page.evaluate(paintedAt)) - program.startedAt);
    await program.stop();
  }
  const program = cleanUp.adopt(await stage.start('program', env), (running) => running.stop());
  // Waits for the library, so the calls below are not timed while the program is still on its way
  // there.
  await libraryIsShown(program);
  // A folder without a name passes the guard, and is refused before any disk is touched.
  const [guardedMs, prefsMs] = [await callMs(program, 'folderCreate', '', ''), await callMs(program, 'prefsGet')];
  // A first thousand calls, so that what they set up once is already in the reading before. The
  // second thousand then shows whether memory keeps growing.
  await callMs(program, 'authCheck');
  const megabytesBefore = program.megabytes();
  await callMs(program, 'authCheck');
  return { paintedMs: median(painted), guardedMs, prefsMs, megabytesBefore, megabytesAfter: program.megabytes() };
}

export async function measure(): Promise<Line[]> {
  await ensureBuilt();
  await using cleanUp = new AsyncDisposableStack();
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-bench-'));
  cleanUp.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const service = cleanUp.adopt(await startTestService({ dataDir: path.join(folder, 'service') }), (it) => it.stop());
  const documentsOf = ({ email }: Credentials) => path.join(folder, email);
  for (const who of [FEW, MANY])
    await registerLibrary({ service, library: path.join(documentsOf(who), 'Ostrel') }, who);
  // Both accounts have their own library by now, and this adds the rest to one of them before any
  // program starts.
  await joinMany(service);

  const listed = await listing(service);
  const few = await liveAs(FEW, service, documentsOf(FEW));
  const many = await liveAs(MANY, service, documentsOf(MANY));
  const against = 'an account with one library';
  return [
    listed,
    { name: 'start to paint, 500 libraries cached', ours: many.paintedMs, limit: few.paintedMs, against, aim: 1.05 },
    { name: 'a guarded request', ours: many.guardedMs, limit: few.guardedMs, against, aim: 1.1 },
    { name: 'reading the preferences', ours: many.prefsMs, limit: few.prefsMs, against, aim: 1.1 },
    {
      name: 'memory after 1,000 account checks',
      ours: many.megabytesAfter,
      limit: many.megabytesBefore,
      against: 'before them',
      unit: 'MB',
    },
  ];
}
