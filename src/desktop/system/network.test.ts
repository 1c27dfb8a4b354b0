/*
 * Feeds systemProxy the same proxy as environment variables and as the printed settings of three
 * systems, and expects one identical result from all of them.
 */
import { expect, test } from 'vitest';
import { systemProxy } from './network.ts';

/**
 * The empty http host must yield no http proxy, not an address made of a port alone.
 */
const GNOME = ["mode 'manual'", "ignore-hosts ['*.plant']"]
  .map((line) => `org.gnome.system.proxy ${line}\n`)
  .concat(
    "org.gnome.system.proxy.http host ''\norg.gnome.system.proxy.https host 'gate'\norg.gnome.system.proxy.https port 81",
  )
  .join('');

// The third item is what the system's tool prints. The first case leaves it empty, since the
// environment already names the proxy.
test.each<[NodeJS.Platform, NodeJS.ProcessEnv, string]>([
  ['linux', { HTTPS_PROXY: 'gate:81', no_proxy: '*.plant' }, ''],
  ['linux', {}, GNOME],
  [
    'darwin',
    {},
    '  ExceptionsList : <array> {\n    0 : *.plant\n  }\n  HTTPSEnable : 1\n  HTTPSPort : 81\n  HTTPSProxy : gate',
  ],
  [
    'win32',
    {},
    '  ProxyEnable  REG_DWORD  0x1\r\n  ProxyServer  REG_SZ  https=gate:81\r\n  ProxyOverride  REG_SZ  *.plant',
  ],
])('the proxy of %s is found, and never used for this computer', (platform, env, printed) => {
  expect(systemProxy(env, platform, () => printed)).toEqual({
    http_proxy: '',
    https_proxy: 'http://gate:81',
    no_proxy: 'localhost,127.0.0.1,[::1],*.plant',
  });
  expect(systemProxy({}, platform, () => null)).toBeNull();
});
