// A dialog's one request at a time, with its one error line.

import { useRef, useState } from 'react';

const NETWORK_ERROR = 'Network error — check your connection';

/** `noReply` is what to say when the request fails without an answer. */
export function useRequest(noReply = NETWORK_ERROR) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);

  /** `work` answers with the sentence to show, or with nothing when all went well. */
  async function run(work: () => Promise<string | undefined>) {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setError(null);
    setError((await work().catch(() => noReply)) ?? null);
    running.current = false;
    setBusy(false);
  }

  return { busy, error, setError, run };
}
