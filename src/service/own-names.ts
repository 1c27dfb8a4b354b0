// Keeps web pages out. Any site can make its visitor's browser call this computer, directly or by pointing a name
// of its own at it; but it cannot choose what the browser says about where the call comes from and goes to.

import type { IncomingHttpHeaders } from 'node:http';
import { isIPv6 } from 'node:net';
import os from 'node:os';
import { isLoopbackHost } from '../shared/account-rules.ts';

/** A name or address as `URL` spells it. */
export function hostnameOf(host: string): string {
  return URL.parse(`http://${isIPv6(host) ? `[${host}]` : host}`)?.hostname ?? '';
}

/** The names under which a service that listens on `host` may be called. */
export function ownNames(host: string, given: readonly string[]): Set<string> {
  const names = ['localhost', host, ...given];
  if (!isLoopbackHost(hostnameOf(host))) {
    const interfaces = Object.values(os.networkInterfaces()).flatMap((addresses) => addresses ?? []);
    names.push(os.hostname(), ...interfaces.map(({ address }) => address));
  }
  return new Set(names.map(hostnameOf).filter(Boolean));
}

export function isForeign(headers: IncomingHttpHeaders, scheme: string, names: ReadonlySet<string>): boolean {
  const called = URL.parse(`${scheme}://${headers.host ?? ''}`);
  if (!called || !names.has(called.hostname)) return true;
  if (headers.origin !== undefined && headers.origin !== called.origin) return true;
  // A page's plain GET (a picture, a script) names no origin, only this.
  return headers['sec-fetch-site'] === 'cross-site' || headers['sec-fetch-site'] === 'same-site';
}
