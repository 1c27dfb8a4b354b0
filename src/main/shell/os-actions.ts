// Requests that reach the operating system or the program itself rather than the library.

import { mkdirSync } from 'node:fs';
import path from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { isLoopbackHost, SERVICE_PAGES } from '../../shared/account-rules.ts';
import { LANGUAGES } from '../../shared/languages.ts';
import { fieldsOf, isOneOf, textOr } from '../../shared/plain.ts';
import { failure } from '../../shared/reply.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { writeFileSafelySync } from '../kit/write-file.ts';
import { orFailure } from './or-failure.ts';
import { isExternalLink } from './pages/navigation.ts';
import type { Run } from './run.ts';

export interface OsActionDeps {
  desktop: Pick<Desktop, 'life' | 'system'>;
  run: Pick<Run, 'clock' | 'print'>;
  serviceAddress(): string | null;
}

/** A service on this very computer speaks plain http, and its pages may be opened all the same. */
function isLocalService(url: URL, serviceAddress: string | null): boolean {
  const service = URL.parse(serviceAddress ?? '');
  return url.protocol === 'http:' && url.origin === service?.origin && isLoopbackHost(url.hostname);
}

export function registerOsRequests(
  guardedHandle: GuardedHandle,
  { desktop: { life, system }, run, serviceAddress }: OsActionDeps,
) {
  guardedHandle('api-health', () => ({ ok: true, service: 'ostrel-api', version: '2.0.0' }));
  guardedHandle('get-app-version', () => ({ ok: true, version: life.version }));
  guardedHandle('get-languages', () => LANGUAGES.map(({ code, name, endonym, dir }) => ({ code, name, endonym, dir })));

  guardedHandle('get-login-item', () =>
    orFailure(() => ({ ok: true, openAtLogin: system.openAtLogin }), { openAtLogin: false }),
  );
  guardedHandle('set-login-item', (_, payload) =>
    orFailure(() => {
      const wanted = Boolean(fieldsOf(payload).openAtLogin);
      system.openAtLogin = wanted;
      return system.openAtLogin === wanted ? { ok: true } : failure('Ostrel can’t start at login on this computer.');
    }),
  );

  guardedHandle('open-external', async (_, address) => {
    const url = URL.parse(isOneOf(SERVICE_PAGES, address) ? `${serviceAddress()}${address}` : textOr(address));
    if (!url) return failure('Invalid URL');
    if (!isExternalLink(url) && !isLocalService(url, serviceAddress())) {
      run.print(`[open-external] blocked non-allowlisted scheme: ${url.protocol}`);
      return failure('URL scheme not allowed');
    }
    // The system gets the URL that was judged, not the text it was read from: its opener may read that differently.
    return system.openUrl(url.href).then(
      () => ({ ok: true }),
      () => failure('No program opens this address.'),
    );
  });

  guardedHandle('menubar-trigger', () =>
    orFailure(() => {
      const folder = path.join(life.folder('userData'), 'tasks', 'pending');
      const now = run.clock.now();
      const trigger = { action: 'capture', ts: new Date(now).toISOString() };
      mkdirSync(folder, { recursive: true });
      writeFileSafelySync(path.join(folder, `menubar_capture_${now}.json`), JSON.stringify(trigger));
      return { ok: true };
    }),
  );
}
