// Recognises paths on network shares and refuses those whose server is known to be on the public internet.

import { lookup } from 'node:dns/promises';
import { BlockList, isIP } from 'node:net';
import { networkInterfaces } from 'node:os';
import { domainToASCII } from 'node:url';
import { systemClock } from '../../shared/clock.ts';
import { within } from './within.ts';

export type HostClass = 'private' | 'public' | 'unresolved';

export interface HostOptions {
  timeoutMs?: number;
  resolve?: (host: string) => Promise<string[]>;
  ownAddresses?: () => string[];
}

const LOOKUP_TIMEOUT_MS = 5000;
const UNC_START = /^[\\/]{2}/;
const MAC_MOUNT = /^(\/System\/Volumes\/Data)?\/(net|network|home)(\/|$)/i;
const MAC_SERVER = /^(?:\/System\/Volumes\/Data)?\/(?:net|network\/servers)\/([^/]+)/i;
const WINDOWS_IPV6_ENDING = '.ipv6-literal.net';

const PRIVATE_RANGES = new BlockList();
PRIVATE_RANGES.addSubnet('10.0.0.0', 8);
PRIVATE_RANGES.addSubnet('172.16.0.0', 12);
PRIVATE_RANGES.addSubnet('192.168.0.0', 16);
PRIVATE_RANGES.addSubnet('127.0.0.0', 8);
PRIVATE_RANGES.addSubnet('169.254.0.0', 16);
PRIVATE_RANGES.addSubnet('100.64.0.0', 10);
PRIVATE_RANGES.addSubnet('::1', 128, 'ipv6');
PRIVATE_RANGES.addSubnet('fe80::', 10, 'ipv6');
PRIVATE_RANGES.addSubnet('fc00::', 7, 'ipv6');

/** /net, /network and /home are automatic mounts on macOS only; on Linux /home is where people live. */
export function isNetworkPath(file: string, platform: NodeJS.Platform = process.platform): boolean {
  return UNC_START.test(file) || (platform === 'darwin' && MAC_MOUNT.test(file));
}

function rawHostOf(file: string): string | undefined {
  if (!UNC_START.test(file)) return MAC_SERVER.exec(file)?.[1];
  const [first, second, third] = file.split(/[\\/]+/).filter(Boolean);
  if (first !== '?' && first !== '.') return first;
  return second?.toUpperCase() === 'UNC' ? third : undefined;
}

export function hostOf(file: string, platform: NodeJS.Platform = process.platform): string | null {
  if (!isNetworkPath(file, platform)) return null;
  // WebDAV paths carry "@SSL@443" after the server's name.
  const [server = ''] = (rawHostOf(file) ?? '').split('@');
  const host = server
    .replace(/^\[|\]$/g, '')
    .replace(/\.+$/, '')
    .toLowerCase();
  if (host.includes(':') || looksNumeric(host)) return host;
  return domainToASCII(host) || null;
}

const withoutZone = (address: string) => address.split('%')[0] ?? '';

export function isPrivateAddress(address: string): boolean {
  const bare = withoutZone(address);
  const family = isIP(bare);
  return family !== 0 && PRIVATE_RANGES.check(bare, family === 6 ? 'ipv6' : 'ipv4');
}

function looksNumeric(host: string): boolean {
  const parts = host.split('.');
  return parts.length <= 4 && parts.every((part) => /^(0x[0-9a-f]*|\d+)$/.test(part));
}

/** The class of a host that is written as an address; null for a name. An invalid address counts as public. */
export function classifyLiteral(host: string): 'private' | 'public' | null {
  let address: string;
  if (host.endsWith(WINDOWS_IPV6_ENDING)) {
    address = host
      .slice(0, -WINDOWS_IPV6_ENDING.length)
      .replaceAll('-', ':')
      .replace(/s(?=[^:]*$)/, '%');
  } else if (host.includes(':')) {
    address = host;
  } else if (looksNumeric(host)) {
    // The URL parser reads the hexadecimal, octal and short forms just as the system will.
    address = URL.parse(`http://${host}`)?.hostname ?? '';
  } else {
    return null;
  }
  return isPrivateAddress(address) ? 'private' : 'public';
}

const resolveAll = async (host: string) => (await lookup(host, { all: true })).map(({ address }) => address);

const interfaceAddresses = () =>
  Object.values(networkInterfaces()).flatMap((addresses = []) => addresses.map(({ address }) => address));

/** Many offices give every device a global IPv6 address; one in our own /64 network is still in the house. */
function isNeighbour(address: string, own: string[]): boolean {
  const networks = new BlockList();
  for (const mine of own.map(withoutZone)) if (isIP(mine) === 6) networks.addSubnet(mine, 64, 'ipv6');
  return isIP(address) === 6 && !address.startsWith('::') && networks.check(address, 'ipv6');
}

export async function inspectHost(host: string, options: HostOptions = {}): Promise<HostClass> {
  const { timeoutMs = LOOKUP_TIMEOUT_MS, resolve = resolveAll, ownAddresses = interfaceAddresses } = options;
  const literal = classifyLiteral(host);
  if (literal) return literal === 'public' && isNeighbour(host, ownAddresses()) ? 'private' : literal;

  const asked = resolve(host).catch(() => []);
  const addresses = (await within(timeoutMs, asked, systemClock)) ?? [];
  if (addresses.length === 0) return 'unresolved';
  const own = ownAddresses();
  return addresses.every((address) => isPrivateAddress(address) || isNeighbour(address, own)) ? 'private' : 'public';
}

export async function checkNetworkPath(
  target: string,
  { platform = process.platform, ...options }: HostOptions & { platform?: NodeJS.Platform } = {},
): Promise<{ ok: true } | { ok: false; host: string; error: string }> {
  const host = hostOf(target, platform);
  if (host === null || (await inspectHost(host, options)) !== 'public') return { ok: true };
  const shown = platform === 'win32' ? `\\\\${host}` : host;
  return { ok: false, host, error: `Ostrel won’t connect to ${shown} because it is on the public internet.` };
}

/** Without a name look-up: true only for a share whose host is written as a public address. */
export function isRefusedSync(file: string, platform: NodeJS.Platform = process.platform): boolean {
  const host = hostOf(file, platform);
  return host !== null && classifyLiteral(host) === 'public' && !isNeighbour(host, interfaceAddresses());
}
