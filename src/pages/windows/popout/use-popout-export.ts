// One export at a time, and for a few seconds the sentence that tells how it went.

import { useEffect, useState } from 'react';
import type { PopoutBridge } from '../../../shared/bridge-objects.ts';
import type { ExportFormat, ExportTemplate } from '../../../shared/export.ts';

/**
 * Runs an export through the bridge and keeps what the view needs to show: isRunning while the
 * request is open, then a message until its timer clears it. A cancelled export leaves no message.
 */
const MESSAGE_MS = 6000;

export function usePopoutExport(bridge: PopoutBridge) {
  const [isRunning, setRunning] = useState(false);
  const [message, setMessage] = useState<{ ok: boolean; text: string } | null>(null);

  // The cleanup stops the old timer, so each new message gets its full 6000 ms.
  useEffect(() => {
    const timer = message && setTimeout(() => setMessage(null), MESSAGE_MS);
    return () => clearTimeout(timer ?? undefined);
  }, [message]);

  async function start(format: ExportFormat, template: ExportTemplate) {
    setRunning(true);
    setMessage(null);
    // A rejected request becomes null, which is neither ok nor canceled and so ends as “Export
    // failed”.
    const reply = await bridge.export({ format, template }).catch(() => null);
    setRunning(false);
    if (reply?.ok) setMessage({ ok: true, text: `Exported to ${reply.path}` });
    else if (!reply?.canceled) setMessage({ ok: false, text: reply?.error || 'Export failed' });
  }

  return { isRunning, message, start };
}
