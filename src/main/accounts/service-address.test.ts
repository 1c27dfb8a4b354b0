import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { readServiceAddress } from './service-address.ts';

const read = (settings: string | null, OSTREL_SERVICE_URL?: string) =>
  readServiceAddress(tempFolder(settings === null ? {} : { 'service.json': settings }), { OSTREL_SERVICE_URL });

test.each([
  ['{"address": "http://127.0.0.1:27431"}', undefined, 'http://127.0.0.1:27431'],
  ['\ufeff{"address": "https://Team.example.org/ostrel/"}', undefined, 'https://team.example.org/ostrel'],
  ['{"address": "http://10.0.0.5:8000", "plainHttp": true}', undefined, 'http://10.0.0.5:8000'],
  ['{"address": "https://team.example.org"}', 'http://[::1]:9000', 'http://[::1]:9000'],
])('settings %s with the variable %s', (settings, variable, base) => {
  expect(read(settings, variable)).toEqual({ ok: true, isOwn: false, base });
});

test.each([
  [{}, 'http://127.0.0.1:27431'],
  [{ OSTREL_LOCAL_PORT: '40000' }, 'http://127.0.0.1:40000'],
])('without settings, %j leads to the program’s own service', (env, base) => {
  expect(readServiceAddress(tempFolder(), env)).toEqual({ ok: true, isOwn: true, base });
});

test.each([
  ['{"address": "http://10.0.0.5:8000"}', undefined, 'readable'],
  [null, 'http://127.0.0.1.example.com', 'readable'],
  // A proxy would be asked for this one.
  [null, 'http://127.0.1.1:8000', 'readable'],
  [null, 'https://ada:secret@example.org', 'must be'],
  ['{"address": "file:///etc"}', undefined, 'must be'],
  ['{"address": ', undefined, 'service.json'],
])('settings %s with the variable %s are refused', (settings, variable, words) => {
  expect(read(settings, variable)).toEqual({ ok: false, error: expect.stringContaining(words) });
});
