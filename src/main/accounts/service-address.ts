// Where the account service is: the one on this computer, unless the environment or a settings file names another.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import { isLoopbackHost, LOCAL_SERVICE } from '../../shared/account-rules.ts';
import { errorCode } from '../../shared/errors.ts';
import { fieldsOf, parseJson, textOr } from '../../shared/plain.ts';
import { failure, type Reply } from '../../shared/reply.ts';

/** Paths are appended to `base`. `isOwn`: nobody has named a service, so it is the one that `npm start` brings along. */
export type ServiceAddress = Reply<{ base: string; isOwn: boolean }>;

/** A setting that can't be used is refused, not replaced by the default: passwords must go where the person meant. */
export function readServiceAddress(userDataDir: string, env: NodeJS.ProcessEnv = process.env): ServiceAddress {
  const file = path.join(userDataDir, 'service.json');
  let text: string | null = null;
  try {
    text = readFileSync(file, 'utf8');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') return failure(`Ostrel couldn’t read the service’s address from ${file}.`);
  }
  // Trimming also drops the byte-order mark that Windows editors write.
  const { address, plainHttp } = fieldsOf(parseJson(text?.trim() ?? ''));
  const check = (given: string, source: string) => checkAddress(given, source, plainHttp === true, file);

  if (env.OSTREL_SERVICE_URL) return check(env.OSTREL_SERVICE_URL, 'OSTREL_SERVICE_URL');
  if (text !== null) return check(textOr(address), `"address" in ${file}`);
  // `npm start` says which port its service has got.
  return { ok: true, isOwn: true, base: `http://${LOCAL_SERVICE.host}:${env.OSTREL_LOCAL_PORT ?? LOCAL_SERVICE.port}` };
}

function checkAddress(given: string, source: string, plainHttp: boolean, file: string): ServiceAddress {
  const url = URL.parse(given);
  if (!url || !['https:', 'http:'].includes(url.protocol) || url.href !== url.origin + url.pathname) {
    return failure(`${source} must be the service’s address, such as https://ostrel.example.org.`);
  }
  if (url.protocol === 'http:' && !isLoopbackHost(url.hostname) && !plainHttp) {
    return failure(
      `Your password would travel readable to ${url.host}: use https, or add "plainHttp": true to ${file}.`,
    );
  }
  return { ok: true, isOwn: false, base: url.href.replace(/\/+$/, '') };
}
