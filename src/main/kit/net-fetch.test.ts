/*
 * Runs createNetFetch on a stub fetch, a readiness flag and a captured print, so no request leaves
 * the machine.
 */
import { expect, test } from 'vitest';
import { createNetFetch } from './net-fetch.ts';

test('nothing is fetched before the program is ready, and each host is noted once per component', async () => {
  const lines: string[] = [];
  let ready = false;
  const netFetch = createNetFetch({
    fetch: async () => new Response(),
    isReady: () => ready,
    print: (line) => lines.push(line),
  });
  await expect(netFetch('ai')('http://a:1/x')).rejects.toThrow('before the app is ready');
  ready = true;
  // The second 'ai' adds no line because its text is already in the set; the line holds host and
  // port but not the query.
  for (const component of ['ai', 'ai', 'auth']) await netFetch(component)('http://a:1/x?secret');
  expect(lines).toEqual(['[net] ai -> a:1 (system network)', '[net] auth -> a:1 (system network)']);
});
