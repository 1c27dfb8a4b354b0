// What a person must know before working in this library: it is out of reach, it is not the one they chose,
// it has moved, it is read-only, or it has a twin. A fact that cannot be fetched shows no banner.

import { TriangleAlert } from 'lucide-react';
import type { CapabilitiesView } from '../../../../shared/capabilities.ts';
import type { StorageLocation } from '../../../../shared/requests/storage.ts';
import { useApp } from '../../../commands/context.ts';
import { refreshLibrary } from '../../../commands/library.ts';
import { useAnnounced } from '../../../commands/use-announced.ts';
import { useReply } from '../../../commands/use-reply.ts';
import { libraryAccessNotice } from '../../../rules/access-notice.ts';
import { standInText } from '../../../rules/settings/location-texts.ts';
import { useStore } from '../../../state/store.ts';
import { Banner } from '../../../ui/Banner.tsx';
import { Button } from '../../../ui/Button.tsx';
import { AccessBanner } from './AccessBanner.tsx';
import { FolderCheckBanner } from './FolderCheckBanner.tsx';
import { MovedBanner } from './MovedBanner.tsx';

interface LibraryBannersProps {
  capabilities: CapabilitiesView | null;
  /** Why the listing on screen could not be renewed. */
  staleBecause: string | null;
}

export function LibraryBanners({ capabilities, staleBecause }: LibraryBannersProps) {
  const app = useApp();
  const missing = useMissingRoot();
  const identity = useAnnounced(app.bridge.libraryIdentityGet, app.bridge.onLibraryIdentityChanged);
  const proof = useAnnounced(app.bridge.libraryProofGet, app.bridge.onLibraryProofChanged);
  const access = libraryAccessNotice(capabilities, identity?.registration ?? null);
  return (
    <div className="library-banners">
      {staleBecause && (
        <Banner
          icon={TriangleAlert}
          tone="warn"
          title="This is your library as it was last seen."
          actions={<Button onClick={() => refreshLibrary(app)}>Try again</Button>}
        >
          {staleBecause}
        </Banner>
      )}
      {missing && (
        <Banner
          icon={TriangleAlert}
          tone="warn"
          title={`Your chosen folder isn’t available right now (${missing.configuredRoot}).`}
        >
          {standInText(missing)}
        </Banner>
      )}
      {identity?.movedTo && (
        <MovedBanner movedTo={identity.movedTo} mayReturn={capabilities?.can.manageLibrary === true} />
      )}
      <AccessBanner notice={access} libraryId={capabilities?.libraryId ?? null} />
      {proof && proof.kind !== 'none' && <FolderCheckBanner key={proof.libraryId} view={proof} />}
      {identity?.notice && (
        <Banner icon={TriangleAlert} tone="warn" title={identity.notice.title}>
          {identity.notice.detail.split('\n\n').map((paragraph) => (
            <p key={paragraph}>{paragraph}</p>
          ))}
        </Banner>
      )}
    </div>
  );
}

/** The folder the user chose, while the default one stands in for it. */
function useMissingRoot(): StorageLocation | null {
  const { bridge, stores } = useApp();
  const changes = useStore(stores.overlays, ({ libraryChanges }) => libraryChanges);
  const { reply } = useReply('location', bridge.storageGetLocation, [changes]);
  return reply?.ok && !reply.available && reply.configuredRoot ? reply : null;
}
