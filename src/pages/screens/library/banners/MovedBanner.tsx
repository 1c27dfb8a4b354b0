// Somebody has moved the library, and this folder is what is left of it: says where the library is now, and opens it.

import { FolderOutput } from 'lucide-react';
import type { Reply } from '../../../../shared/reply.ts';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import { changeLibrary } from '../../../commands/change-library.ts';
import { useApp } from '../../../commands/context.ts';
import { changedLocationText } from '../../../rules/settings/location-texts.ts';
import { Banner } from '../../../ui/Banner.tsx';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { useRequest } from '../../account/use-request.ts';

const RETURN_QUESTION = {
  title: 'Use this folder again?',
  description:
    'Everybody who opens this folder can then work in it again. What was changed in the new folder since the move does not come back with it.',
  confirmLabel: 'Use this folder',
};

export function MovedBanner({ movedTo, mayReturn }: { movedTo: string; mayReturn: boolean }) {
  const app = useApp();
  const { busy, error, run } = useRequest(DID_NOT_WORK);
  const refusalOf = (reply: Reply | null) => (reply && !reply.ok ? reply.error || DID_NOT_WORK : undefined);

  const follow = () =>
    run(async () => {
      const reply = await changeLibrary(app, app.bridge.libraryFollowMove);
      if (reply?.ok && 'action' in reply) app.toast(changedLocationText(reply));
      return refusalOf(reply);
    });
  const stay = () =>
    run(async () => {
      if ((await app.ask(RETURN_QUESTION)) === 'confirm') return refusalOf(await app.bridge.libraryStayHere());
    });

  return (
    <section aria-label="This library has moved">
      <Banner
        icon={FolderOutput}
        tone="warn"
        title="This library has moved, so it’s read-only in this folder."
        actions={
          <>
            <Button kind="ink" disabled={busy} onClick={follow}>
              Open it there
            </Button>
            {mayReturn && (
              <Button kind="quiet" disabled={busy} onClick={stay}>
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
