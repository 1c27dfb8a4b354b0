/*
 * Runs the wrapper against small shell scripts that play the Windows program, so the tests start
 * real child processes and check what becomes of exit codes, output and timeouts. The platform is
 * passed in as win32, because with any other value the wrapper finds no program to run.
 */
import { chmodSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { createWinutil } from './winutil.ts';

/**
 * The first candidate does not exist, so each test also relies on the search moving on to the
 * second.
 */
function played(script: string, platform: NodeJS.Platform = 'win32') {
  const helper = path.join(tempFolder({ helper: `#!/bin/sh\n${script}\n` }), 'helper');
  chmodSync(helper, 0o755);
  return createWinutil({ platform, candidates: ['/nowhere', helper] });
}

// Both the asynchronous and the blocking call must agree. A printed 32 is worth nothing when the
// exit code is 1, and -1 is read as an unsigned 32-bit number.
test.each([
  ['echo " 32 "', 32, 10_000],
  ['echo -1', 4_294_967_295, 10_000],
  ['echo garbage', null, 10_000],
  ['echo 32; exit 1', null, 10_000],
  ['exec sleep 60', null, 50],
])('a utility that does `%s` gives the attributes %s', async (script, bits, timeout) => {
  const utility = played(script);
  expect([await utility.attrs('a', { timeout }), utility.attrsSync('a', { timeout })]).toEqual([bits, bits]);
});

test('a path travels as one argument, whatever it holds', async () => {
  // The script prints nothing; its exit code is the answer. Without recurse the third argument is
  // empty, the comparison fails, and pin gives false.
  const utility = played('[ "$1|$2|$3" = \'pin|a b; $(x)|--recurse\' ]');
  expect([await utility.pin('a b; $(x)', { recurse: true }), await utility.pin('a b; $(x)')]).toEqual([true, false]);
});

test('only a plain yes or no counts as a signature check', async () => {
  expect(await played(`echo '{"valid":"yes"}'`).verify('a')).toBeNull();
  expect(await played(`echo '{"valid":false,"code":"NotSigned"}'`).verify('a')).toMatchObject({
    valid: false,
    code: 'NotSigned',
  });
});

test('elsewhere, and without the utility, there is no answer', async () => {
  for (const utility of [played('echo 32', 'darwin'), createWinutil({ platform: 'win32', candidates: [] })]) {
    expect([await utility.attrs('a'), utility.attrsSync('a'), await utility.hide('a')]).toEqual([null, null, false]);
  }
});
