// Somebody has moved the library, and this folder is what is left of it: says where the library is now, and opens it.

import { FolderOutput } from 'lucide-react';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import type { LocationChangeReply } from '../../../../shared/requests/storage.ts';
import { changeLibrary } from '../../../commands/change-library.ts';
import { useApp } from '../../../commands/context.ts';
import { changedLocationText } from '../../../rules/settings/location-texts.ts';
import { Banner } from '../../../ui/Banner.tsx';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { useRequest } from '../../account/use-request.ts';

/**
 * Both buttons share one handler and differ only in the request they send. mayReturn decides
 * whether the second is offered at all.
 */
export function MovedBanner({ movedTo, mayReturn }: { movedTo: string; mayReturn: boolean }) {
  const app = useApp();
  const { busy, error, run } = useRequest(DID_NOT_WORK);
  // Takes a request and returns the click handler, so calling it while rendering sends nothing
  // yet.
  const open = (request: () => Promise<LocationChangeReply>) => () =>
    run(async () => {
      const reply = await changeLibrary(app, request);
      // Not every successful reply carries an action, and only one that does has a change to put
      // into words. The others pass without a toast.
      if (reply?.ok && 'action' in reply) app.toast(changedLocationText(reply));
      // No reply and a success both return undefined, which leaves no error. A refusal returns its
      // own text, or DID_NOT_WORK when that text is empty.
      return reply && !reply.ok ? reply.error || DID_NOT_WORK : undefined;
    });

  return (
    <section aria-label="This library has moved">
      <Banner
        icon={FolderOutput}
        tone="warn"
        title="This library has moved, so it’s read-only in this folder."
        actions={
          <>
            <Button kind="ink" disabled={busy} onClick={open(app.bridge.libraryFollowMove)}>
              Open it there
            </Button>
            {mayReturn && (
              <Button kind="quiet" disabled={busy} onClick={open(app.bridge.libraryStayHere)}>
                Use this folder again
              </Button>
            )}
          </>
        }
      >
        <p>It is now in {movedTo}. Whatever was written here since comes along when you open it there.</p>
        <ErrorLine error={error} />
      </Banner>
    </section>
  );
}
