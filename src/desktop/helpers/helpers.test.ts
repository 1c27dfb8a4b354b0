/*
 * Runs real helper processes from scripts written on the spot, and watches what they post and how
 * they end. Each test supplies only the body of the script's serve function.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { createHelpers } from './helpers.ts';

function started(body: string) {
  const folder = tempFolder({ 'script.ts': `export function serve(port: { post: Function }) { ${body} }` });
  const helper = createHelpers().start(path.join(folder, 'script.ts'), { name: 'Test helper' });
  const heard: unknown[] = [];
  // Both listeners are attached in the same turn as the start, before an event of the child can be
  // delivered.
  helper.on('message', (message) => heard.push(message));
  return { helper, heard, ended: new Promise((resolve) => helper.on('ended', resolve)) };
}

test('bytes go both ways, also when they are posted before the script listens', async () => {
  const { helper, heard, ended } = started('port.onMessage(({ bytes }) => port.post({ bytes: bytes.reverse() }));');
  helper.post({ bytes: Uint8Array.of(1, 2, 3) });
  await expect.poll(() => heard).toEqual([{ bytes: Uint8Array.of(3, 2, 1) }]);
  helper.kill();
  // A process ended by a signal has no exit code, hence null; the post after it must do nothing
  // rather than throw.
  expect(await ended).toBeNull();
  helper.post('too late');
});

test('a script that fails ends its process, after its last message', async () => {
  const { heard, ended } = started('port.post("last"); throw new Error("fault");');
  expect(await ended).toBe(1);
  expect(heard).toEqual(['last']);
});
