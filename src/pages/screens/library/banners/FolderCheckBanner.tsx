// Tells an owner or admin that the open folder's claim to its library needs a decision.

import { FolderSearch } from 'lucide-react';
import { useState } from 'react';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import type { ProofView } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { folderCheckNotice } from '../../../rules/access-notice.ts';
import { Banner } from '../../../ui/Banner.tsx';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { useRequest } from '../../account/use-request.ts';
import { BannerChoices } from './BannerChoices.tsx';
import { ResetFolderCheckDialog } from './ResetFolderCheckDialog.tsx';

/**
 * The caller must filter out the kind 'none'. Of the rest, 'ask' brings folders to choose from and
 * 'mismatch' brings the reset button with its dialog; the title, detail and error line are common
 * to all.
 */
export function FolderCheckBanner({ view }: { view: Exclude<ProofView, { kind: 'none' }> }) {
  const { bridge } = useApp();
  const { busy, error, run } = useRequest(DID_NOT_WORK);
  // The dialog also needs the view to be a mismatch, so it goes away when the kind changes, even
  // while this is true.
  const [isResetting, setResetting] = useState(false);
  const { title, detail } = folderCheckNotice(view);

  // The new view arrives as an event.
  const choose = (key: number) =>
    run(async () => {
      // Only a refusal is handled here, its text going to the error line. A success changes
      // nothing locally; the banner waits for its view prop to change.
      const reply = await bridge.libraryProofChoose(view.libraryId, key);
      if (!reply.ok) return reply.error || DID_NOT_WORK;
    });
  // Any kind but 'ask' gives an empty list, hence no choice buttons. The folder's key is what gets
  // sent; its place is only the label.
  const choices = (view.kind === 'ask' ? view.folders : []).map(({ key, place, open }) => ({
    label: place,
    note: open ? 'open now' : undefined,
    choose: () => choose(key),
  }));

  return (
    <section aria-label="This library’s folder">
      <Banner
        icon={FolderSearch}
        tone="warn"
        title={title}
        actions={view.kind === 'mismatch' && <Button onClick={() => setResetting(true)}>Reset folder check…</Button>}
      >
        <p>{detail}</p>
        <ErrorLine error={error} />
        <BannerChoices choices={choices} disabled={busy} />
      </Banner>
      {isResetting && view.kind === 'mismatch' && (
        <ResetFolderCheckDialog view={view} onClose={() => setResetting(false)} />
      )}
    </section>
  );
}
