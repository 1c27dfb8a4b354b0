// `embedHost`, the one object of the hidden page that turns texts into vectors.

import type { BridgeKit } from './bridge-kit.ts';
import { memberMakers } from './bridge-members.ts';
import { fieldsOf, textOr } from './plain.ts';

export interface EmbedRequest {
  id: number;
  text: string;
}

/**
 * Each key is the end of a channel's name: `ready` goes out on "embed:ready". The senders take
 * their payload types from here.
 */
export interface EmbedReports {
  ready: { dim: number; loadMs: number };
  result: { id: number; vector: number[]; dim: number; ms: number };
  /**
   * Without an `id`, the error cannot be matched to one request.
   */
  error: { id?: number; phase?: 'config' | 'spawn' | 'worker'; error: string };
}

export function createEmbedBridge(kit: BridgeKit) {
  return {
    getConfig: memberMakers(kit).bare('embed:get-config'),
    onEmbed(run: (request: EmbedRequest) => void): void {
      kit.listen('embed:request', (payload) => {
        const { id, text } = fieldsOf(payload);
        // The payload arrives untyped. An id of "7" becomes 7, and a missing one becomes NaN
        // instead of throwing.
        run({ id: Number(id), text: textOr(text) });
      });
    },
    sendReady: (report: EmbedReports['ready']) => kit.tell('embed:ready', report),
    sendResult: (report: EmbedReports['result']) => kit.tell('embed:result', report),
    sendError: (report: EmbedReports['error']) => kit.tell('embed:error', report),
  };
}

export type EmbedBridge = ReturnType<typeof createEmbedBridge>;
