/*
 * Runs the real service inside the test process and gives tests several ways in: HTTP calls, the
 * letters in its outbox and its command line. All of them work on one data folder, so an account
 * made by `addAccount` is there for `administer` and is still known after a `stop` and `start`.
 * The address is fixed at the first start, and calls made while the service is stopped fail.
 */
import { onTestFinished } from 'vitest';
import { runServiceCommand } from '../../src/service/command.ts';
import { outboxDirOf } from '../../src/service/data-folder.ts';
import { type CodeKind, readOutbox } from '../../src/service/outbox.ts';
import { createService, type Service, type ServiceOptions } from '../../src/service/service.ts';
import { fieldsOf, parseJson, textOr } from '../../src/shared/plain.ts';
import type { Credentials } from '../../src/shared/requests/accounts.ts';
import { tempFolder } from './temp-folder.ts';

export const ADA: Credentials = { email: 'ada@example.org', password: 'a long enough password' };

const CHEAP_HASH = { N: 1024, r: 8, p: 1 };
/**
 * The `m` flag lets a pattern match a whole line in the midst of a letter: six digits alone for
 * `verify`, 43 letters, digits, underscores or hyphens for `reset`.
 */
const SECRET_LINE = { verify: /^\d{6}$/m, reset: /^[\w-]{43}$/m };

export type TestService = Awaited<ReturnType<typeof startTestService>>;

/** The real service on a free port. It ends with the running test, unless it is given a `dataDir`. */
export async function startTestService(options: Partial<ServiceOptions> = {}) {
  const dataDir = options.dataDir ?? tempFolder();
  const printed: string[] = [];
  const logged: string[] = [];
  // Options override the defaults above them, but data folder and port come last, so that a
  // restart gets the same folder and the port it asks for.
  const listen = (port: number) =>
    createService({
      hashCost: CHEAP_HASH,
      print: (line) => printed.push(line),
      log: (line) => logged.push(line),
      ...options,
      dataDir,
      port,
    });
  let running: Service | null = await listen(0);
  const { url } = running;

  async function stop(): Promise<void> {
    await running?.close();
    // Makes a second `stop` do nothing and lets `start` listen again.
    running = null;
  }
  if (!options.dataDir) onTestFinished(stop);

  /** `route` as in the route table, such as "POST /auth/login". */
  async function call(route: string, { token, body }: { token?: string; body?: object } = {}) {
    const [method, path] = route.split(' ');
    const headers = { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) };
    const response = await fetch(url + path, { method, headers, body: body && JSON.stringify(body) });
    return { status: response.status, body: fieldsOf(parseJson(await response.text())) };
  }

  const letters = () => readOutbox(outboxDirOf(dataDir));

  function secretFor(email: string, kind: CodeKind): string {
    // The whole first line must match, so a longer address with the same ending or beginning is
    // not taken for this one. The letters are then searched as one text, and the first fitting
    // line in outbox order is answered.
    const theirs = letters().filter((letter) => letter.startsWith(`To: ${email}\n`));
    const secret = SECRET_LINE[kind].exec(theirs.join('\n'))?.[0];
    if (!secret) throw new Error(`no ${kind} letter waits for ${email}`);
    return secret;
  }

  async function tokenFrom(route: string, credentials: Credentials): Promise<string> {
    const { status, body } = await call(route, { body: credentials });
    if (status !== 200) throw new Error(`${route} answered ${status}: ${body.error}`);
    return textOr(body.token);
  }

  /** Signed up, verified, terms accepted. Answers the token. */
  async function addAccount(credentials = ADA): Promise<string> {
    const { email } = credentials;
    const token = await tokenFrom('POST /auth/signup', credentials);
    // The code comes from the letter that the signup has just caused, so this cannot go before it.
    await call('POST /auth/verify-email', { body: { email, code: secretFor(email, 'verify') } });
    await call('POST /terms/accept', { token });
    return token;
  }

  /** A line of the service's command line, split at blanks; further words may hold blanks. Answers what it printed. */
  async function administer(line: string, ...words: string[]): Promise<string> {
    const lines: string[] = [];
    const setting = { defaultDataDir: dataDir, cwd: dataDir, print: (text: string) => void lines.push(text) };
    await runServiceCommand([...line.split(' '), ...words], setting);
    return lines.join('\n');
  }

  return {
    administer,
    url,
    dataDir,
    printed,
    logged,
    call,
    letters,
    secretFor,
    addAccount,
    signUp: (credentials = ADA) => tokenFrom('POST /auth/signup', credentials),
    logIn: (credentials = ADA) => tokenFrom('POST /auth/login', credentials),
    knows: async (token: string) => (await call('GET /auth/check', { token })).status === 200,
    stop,
    /** Again on the same port, with the same data. */
    async start(): Promise<void> {
      running ??= await listen(Number(new URL(url).port));
    },
  };
}
