// The document of this window. Popping its SOP out again replaces it and brings the window forward,
// so it is asked for anew whenever the window gets the focus.

import { useEffect, useState } from 'react';
import type { PopoutBridge } from '../../../shared/bridge-objects.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';

/** Null while the first answer is on its way. */
export function usePopoutDoc(bridge: PopoutBridge): ReplyOf<'popout-get-doc'> | null {
  const [shown, setShown] = useState<ReplyOf<'popout-get-doc'> | null>(null);

  useEffect(() => {
    let newest = 0;
    async function fetchDoc() {
      const turn = ++newest;
      const reply = await bridge.getDoc().catch(() => failure('Could not load this SOP.'));
      // What is on screen is not taken away by a later failure.
      if (turn === newest) setShown((before) => (before?.ok && !reply.ok ? before : reply));
    }
    void fetchDoc();
    window.addEventListener('focus', fetchDoc);
    return () => {
      newest++;
      window.removeEventListener('focus', fetchDoc);
    };
  }, [bridge]);

  return shown;
}
