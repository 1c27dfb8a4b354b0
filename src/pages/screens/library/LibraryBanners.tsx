// What a person must know before working in this library: it is out of reach, it is not the one they chose,
// it is read-only, or it has a twin. A fact that cannot be fetched shows no banner.

import { Lock, TriangleAlert } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { CapabilitiesView } from '../../../shared/capabilities.ts';
import type { LibraryIdentityView } from '../../../shared/library-identity.ts';
import { useApp } from '../../commands/context.ts';
import { refreshLibrary } from '../../commands/library.ts';
import { useHasLasted } from '../../commands/use-has-lasted.ts';
import { ACCESS_BANNER_SETTLE_MS, type AccessNotice, libraryAccessNotice } from '../../rules/access-notice.ts';
import { useStore } from '../../state/store.ts';
import { Banner } from '../../ui/Banner.tsx';
import { Button } from '../../ui/Button.tsx';

interface LibraryBannersProps {
  capabilities: CapabilitiesView | null;
  /** Why the listing on screen could not be renewed. */
  staleBecause: string | null;
}

export function LibraryBanners({ capabilities, staleBecause }: LibraryBannersProps) {
  const app = useApp();
  const missingRoot = useMissingRoot();
  const identity = useLibraryIdentity();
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
      {missingRoot && (
        <Banner
          icon={TriangleAlert}
          tone="warn"
          title={`Your chosen folder isn’t available right now (${missingRoot}).`}
        >
          Ostrel is using its default location until that drive is back.
        </Banner>
      )}
      {/* Another cause or another library starts the wait afresh. */}
      {access && <AccessBanner key={`${capabilities?.libraryId} ${access.title}`} notice={access} />}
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

function AccessBanner({ notice }: { notice: AccessNotice }) {
  const hasLasted = useHasLasted(notice.settle === true, ACCESS_BANNER_SETTLE_MS);
  if (notice.settle && !hasLasted) return null;
  return (
    <section aria-label="This library is read-only">
      <Banner icon={Lock} title={notice.title}>
        {notice.detail}
      </Banner>
    </section>
  );
}

/** The folder the user chose, while the default one stands in for it. */
function useMissingRoot(): string | null {
  const { bridge, stores } = useApp();
  const changes = useStore(stores.overlays, ({ libraryChanges }) => libraryChanges);
  const [missingRoot, setMissingRoot] = useState<string | null>(null);
  useEffect(() => {
    bridge.storageGetLocation().then(
      (location) => setMissingRoot(location.ok && !location.available ? location.configuredRoot : null),
      () => {},
    );
  }, [bridge, changes]);
  return missingRoot;
}

function useLibraryIdentity(): LibraryIdentityView | null {
  const { bridge } = useApp();
  const [identity, setIdentity] = useState<LibraryIdentityView | null>(null);
  useEffect(() => {
    // What was announced meanwhile is newer than this answer.
    bridge.libraryIdentityGet().then(
      (answer) => setIdentity((announced) => announced ?? answer),
      () => {},
    );
    return bridge.onLibraryIdentityChanged(setIdentity);
  }, [bridge]);
  return identity;
}
