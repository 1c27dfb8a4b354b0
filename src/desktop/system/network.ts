// The main process's road to the outside: Node's fetch, taught the system's proxy and the system's certificates.
// Proxies that are chosen by a script (PAC) are not followed.

import os from 'node:os';
import { isLoopbackHost, LOOPBACK_HOSTS } from '../../shared/account-rules.ts';
import type { Network } from '../desktop.ts';
import type { Tool } from './tool.ts';

type ProxySettings = Record<'http_proxy' | 'https_proxy' | 'no_proxy', string>;
type Found = { http?: string; https?: string; except: string[] };

export function createNetwork(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, tool: Tool): Network {
  let prepared = false;
  return {
    async fetch(resource, options) {
      // A resource may be a Request, a URL or a text; only the first keeps its address in a field.
      const url = new URL(resource instanceof Request ? resource.url : resource);
      // Not before it is needed: reading the settings takes a moment, and a local service needs none of it.
      if (!prepared && !isLoopbackHost(url.hostname)) {
        const [http, tls] = [process.getBuiltinModule('node:http'), process.getBuiltinModule('node:tls')];
        const proxy = systemProxy(env, platform, tool);
        if (proxy) http.setGlobalProxyFromEnv(proxy);
        // The call replaces the whole list, so Node's own certificates are named again beside the
        // system's.
        tls.setDefaultCACertificates([...tls.getCACertificates('default'), ...tls.getCACertificates('system')]);
        // Set last, so that a failure above lets the next outside request try again.
        prepared = true;
      }
      return fetch(resource, options);
    },
    online() {
      try {
        // One address that is not internal is enough, so this tells of a network, not of a working
        // road out. When the list cannot be read, the answer is yes.
        return Object.values(os.networkInterfaces()).some((addresses) => addresses?.some((it) => !it.internal));
      } catch {
        return true;
      }
    },
  };
}

export function systemProxy(env: NodeJS.ProcessEnv, platform: NodeJS.Platform, tool: Tool): ProxySettings | null {
  const named = fromEnvironment(env);
  const ask = platform === 'darwin' ? fromMac : platform === 'win32' ? fromWindows : fromGnome;
  // The environment wins as a whole once it names a proxy. A no_proxy alone does not: the system's
  // settings are then asked, and their own exceptions used.
  const found = named.http || named.https ? named : ask(tool);
  if (!found?.http && !found?.https) return null;
  const asUrl = (address = '') => (address === '' || address.includes('://') ? address : `http://${address}`);
  // Splitting an empty setting yields one empty text, which the filter drops.
  const except = [...LOOPBACK_HOSTS, ...found.except.filter(Boolean)];
  return { http_proxy: asUrl(found.http), https_proxy: asUrl(found.https), no_proxy: except.join() };
}

function fromEnvironment(env: NodeJS.ProcessEnv): Found {
  const read = (name: string) => env[name] || env[name.toUpperCase()];
  return { http: read('http_proxy'), https: read('https_proxy'), except: read('no_proxy')?.split(',') ?? [] };
}

function fromGnome(tool: Tool): Found | null {
  const settings = tool('gsettings', 'list-recursively', 'org.gnome.system.proxy') ?? '';
  // Quotes around a value are cut off: "host 'gate'" gives gate, "port 81" gives 81. A missing key
  // reads as empty.
  const read = (key: string) => new RegExp(`proxy${key} '?(.*?)'?$`, 'm').exec(settings)?.[1] ?? '';
  if (read(' mode') !== 'manual') return null;
  // An empty host must stay empty; with the port added it would pass for a proxy.
  const address = (kind: string) => read(`.${kind} host`) && `${read(`.${kind} host`)}:${read(`.${kind} port`)}`;
  const except = [...read(' ignore-hosts').matchAll(/'([^']+)'/g)].map(([, host = '']) => host);
  return { http: address('http'), https: address('https'), except };
}

function fromMac(tool: Tool): Found {
  const settings = tool('scutil', '--proxy') ?? '';
  const read = (key: string) => new RegExp(`^ *${key} : (.*)$`, 'm').exec(settings)?.[1];
  const address = (kind: string) =>
    read(`${kind}Enable`) === '1' ? `${read(`${kind}Proxy`)}:${read(`${kind}Port`)}` : '';
  // Matches the lines that have a number for a key: "0 : *.plant" gives *.plant.
  const except = [...settings.matchAll(/^ *\d+ : (.*)$/gm)].map(([, host = '']) => host);
  return { http: address('HTTP'), https: address('HTTPS'), except };
}

function fromWindows(tool: Tool): Found | null {
  const settings = tool('reg', 'query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings') ?? '';
  // The value ends at the first blank, which also keeps the carriage return of a Windows line out
  // of it.
  const read = (key: string) => new RegExp(`^ *${key} +REG_\\w+ +(\\S+)`, 'm').exec(settings)?.[1] ?? '';
  if (read('ProxyEnable') !== '0x1') return null;
  const server = read('ProxyServer');
  // One address without "=" serves both kinds. From "https=gate:81" https gets gate:81 and http
  // gets nothing.
  const address = (kind: string) =>
    server.includes('=') ? new RegExp(`\\b${kind}=([^;]+)`).exec(server)?.[1] : server;
  return { http: address('http'), https: address('https'), except: read('ProxyOverride').split(';') };
}
