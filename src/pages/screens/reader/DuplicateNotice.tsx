// Above an SOP, read or edited: that others in the library say the same.

import { counted } from '../../../shared/counted.ts';
import { useApp } from '../../commands/context.ts';
import { openDuplicates, scanScope, useSearchedFolder } from '../../commands/duplicates.ts';
import { useReply } from '../../commands/use-reply.ts';
import { useStore } from '../../state/store.ts';
import { Banner } from '../../ui/Banner.tsx';
import { Button } from '../../ui/Button.tsx';
import { DuplicatesIcon } from '../../ui/Icon.tsx';

/** One that is `held` in Review is not in the library yet, so there is no pair to review. */
export function DuplicateNotice({ id, held }: { id: string; held: boolean }) {
  const app = useApp();
  const folderRel = useSearchedFolder();
  const tick = useStore(app.stores.duplicates, ({ recomputeTick }) => recomputeTick);
  const { reply } = useReply(id, () => app.bridge.dupFind({ id, ...scanScope(folderRel) }), [folderRel, tick]);
  const count = reply?.ok ? reply.candidates.length : 0;
  if (count === 0) return null;
  return (
    <Banner
      icon={DuplicatesIcon}
      title={`${counted(count, 'possible duplicate')} found`}
      actions={!held && <Button onClick={() => openDuplicates(app, id)}>Review →</Button>}
    >
      This SOP looks similar to others in your library
    </Banner>
  );
}
