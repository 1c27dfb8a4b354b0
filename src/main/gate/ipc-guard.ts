// The outermost layer of every channel. A message is served only when its channel is declared, it comes from a
// registered window of a kind that may use the channel, from that window's top frame, on its trusted page.

import type { Message, Messages } from '../../desktop/desktop.ts';
import { CHANNELS, type ChannelKind, type ChannelRow } from '../../shared/channels.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { RegisteredWindow, WindowRegistry } from './window-registry.ts';

export type Listener = (message: Message, ...args: unknown[]) => unknown;
export type Register = (channel: string, listener: Listener) => void;

const ROWS: ReadonlyMap<string, ChannelRow> = new Map(Object.entries(CHANNELS));

function showsTrustedPage(sender: RegisteredWindow, url: string): boolean {
  try {
    return sender.isTrustedUrl(url);
  } catch {
    return false;
  }
}

/** Null when the message may be served. */
function refusalReason(channel: string, kind: ChannelKind, sender: RegisteredWindow | null, { frame }: Message) {
  const row = ROWS.get(channel);
  if (row?.kind !== kind) return 'undeclared channel';
  if (!sender) return 'unregistered sender';
  if (!row.surfaces.includes(sender.surface)) return `not allowed from '${sender.surface}'`;
  if (!frame || frame.parent) return 'not the top frame';
  return showsTrustedPage(sender, frame.url ?? '') ? null : 'untrusted page';
}

export function createIpcGuard(messages: Messages, registry: WindowRegistry, log: LogLine) {
  const registered = new Map<string, ChannelKind>();
  // Each distinct refusal is written once, so that a page that insists cannot flood the log.
  const logged = new Set<string>();

  function judge(channel: string, kind: ChannelKind, message: Message): string | null {
    const sender = registry.lookup(message.page);
    const reason = refusalReason(channel, kind, sender, message);
    if (reason === null) return null;
    const line = `[ipc] refused '${channel}' from ${sender?.surface ?? 'unknown'}: ${reason}`;
    if (!logged.has(line)) log(line);
    logged.add(line);
    return reason;
  }

  const guardedHandle: Register = (channel, listener) => {
    registered.set(channel, 'handle');
    messages.answer(channel, (message, ...args) => {
      const reason = judge(channel, 'handle', message);
      if (reason) throw new Error(`IPC '${channel}' refused: ${reason}`);
      return listener(message, ...args);
    });
  };

  const guardedOn: Register = (channel, listener) => {
    registered.set(channel, 'on');
    messages.hear(channel, (message, ...args) => {
      if (!judge(channel, 'on', message)) listener(message, ...args);
    });
  };

  /** The line for the start-up log. An undeclared registration is installed like any other, and refuses every call. */
  function report(): string {
    const undeclared = [...registered].flatMap(([channel, kind]) => {
      const row = ROWS.get(channel);
      if (row?.kind === kind) return [];
      return [`${channel} (${row ? `declared as '${row.kind}'` : 'no row in the permission table'})`];
    });
    const names = undeclared.length > 0 ? `: ${undeclared.join(', ')}` : '';
    return `[ipc] ${registered.size} channel(s) registered; ${undeclared.length} undeclared${names}`;
  }

  return { guardedHandle, guardedOn, report, isRegistered: (channel: string) => registered.has(channel) };
}
