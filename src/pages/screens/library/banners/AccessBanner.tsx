// Why the open library is read-only for this user, and the ways out that fit.

import { Lock } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { Reply } from '../../../../shared/reply.ts';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import type { AccessInfo, OpenableLibrary } from '../../../../shared/requests/organisations.ts';
import { changeLibrary } from '../../../commands/change-library.ts';
import { useApp } from '../../../commands/context.ts';
import { useHasLasted } from '../../../commands/use-has-lasted.ts';
import { useReply } from '../../../commands/use-reply.ts';
import { ACCESS_BANNER_SETTLE_MS, type AccessNotice } from '../../../rules/access-notice.ts';
import { useStore } from '../../../state/store.ts';
import { Banner } from '../../../ui/Banner.tsx';
import { Button } from '../../../ui/Button.tsx';
import { ErrorLine } from '../../../ui/ErrorLine.tsx';
import { useRequest } from '../../account/use-request.ts';
import { NewLibraryDialog } from '../NewLibraryDialog.tsx';
import { BannerChoices } from './BannerChoices.tsx';
import { WaitingInvitations } from './WaitingInvitations.tsx';

interface AccessBannerProps {
  /**
   * Null asks for no access info and draws no banner, but a dialog already open stays.
   */
  notice: AccessNotice | null;
  libraryId: string | null;
}

/** A fact about one notice in one library: it starts over when either changes. */
function useAbout<Fact>(occasion: string) {
  // The fact is stored with the occasion it was set for and read back only while that occasion is
  // current. So no effect has to clear it, and no render shows an old fact under a new notice. Set
  // true under A, it reads null under B, and true again if A returns before anything else is held.
  const [held, hold] = useState<{ occasion: string; fact: Fact } | null>(null);
  return [held?.occasion === occasion ? held.fact : null, (fact: Fact) => hold({ occasion, fact })] as const;
}

/** Asked again when the account is known, an organisation's rules have changed, or a team was joined in the settings. */
function useAccessInfo(occasion: string, isWanted: boolean): AccessInfo | null {
  const { bridge, stores } = useApp();
  const email = useStore(stores.session, ({ user }) => user?.email);
  const managed = useStore(stores.settings, (settings) => settings.managed);
  const inSettings = useStore(stores.overlays, ({ overlay }) => overlay === 'settings');
  // Without a notice nothing is sent, and null takes the place of a reply.
  const ask = async () => (isWanted ? bridge.libraryAccessInfo() : null);
  const { reply } = useReply(occasion, ask, [email, managed, inSettings]);
  // A pending or refused answer also ends as null: the banner then still explains itself but
  // offers no ways out.
  return reply?.ok ? reply : null;
}

function WhenLasting({ notice, children }: { notice: AccessNotice; children: ReactNode }) {
  // Only a notice marked settle waits; the others show at once. The caller keys this component by
  // occasion, so a new notice mounts it afresh and doesn't inherit a wait that is already over.
  const hasLasted = useHasLasted(notice.settle === true, ACCESS_BANNER_SETTLE_MS);
  return notice.settle && !hasLasted ? null : <section aria-label="This library is read-only">{children}</section>;
}

/** It stays mounted without a notice: a new library takes the notice away while its dialog is still at work. */
export function AccessBanner({ notice, libraryId }: AccessBannerProps) {
  const app = useApp();
  // Two notices with the same title in one library count as one occasion, even if their details
  // differ.
  const occasion = `${libraryId} ${notice?.title}`;
  const info = useAccessInfo(occasion, notice !== null);
  const [isChoosing, setChoosing] = useAbout<boolean>(occasion);
  // Holds the organisation's id instead of a flag, and isn't tied to the occasion, so the dialog
  // outlives a change of notice.
  const [startingIn, setStartingIn] = useState<string | null>(null);
  const { busy, error, setError, run } = useRequest(DID_NOT_WORK);
  // The request state outlives a notice, so an old error would otherwise stand under the next one.
  useEffect(() => setError(null), [occasion, setError]);

  // The shared path of open, add and locate. A refusal returns its text to run for the error line
  // and leaves the choices open for another try; a success, or no reply at all, folds them.
  const act = (request: () => Promise<Reply>) =>
    run(async () => {
      const reply = await changeLibrary(app, request);
      if (reply && !reply.ok) return reply.error || DID_NOT_WORK;
      setChoosing(false);
    });
  const open = ({ orgId, libraryId }: OpenableLibrary) => act(() => app.bridge.orgLibrariesOpen(orgId, libraryId));
  const add = (orgId: string, source: string) => act(() => app.bridge.orgLibrariesAdd(orgId, source));

  /** Whoever has just joined a team shows where its folder is on this computer. */
  const locate = () => act(app.bridge.storageChangeLocation);

  // Without offers in the notice, or before info has arrived, this falls back to an empty object:
  // both lists are empty, addTo is undefined, and no button is drawn.
  const { openable = [], elsewhere = [], addTo } = (notice?.offers && info) || {};
  // Locating is offered only when nothing can be opened directly. With one openable library and
  // two elsewhere, toLocate stays undefined.
  const [toLocate] = openable.length > 0 ? [] : elsewhere;
  // The second entry decides what the main button does: with one library it opens it, with two or
  // more it folds the choices in and out.
  const [first, second] = openable;
  const offers = (first || toLocate || addTo) && (
    <>
      {toLocate && (
        <Button kind="ink" disabled={busy} onClick={locate}>
          {elsewhere.length > 1 ? 'Open my team’s library…' : `Open “${toLocate}”…`}
        </Button>
      )}
      {first && (
        <Button
          kind="ink"
          disabled={busy}
          aria-expanded={second ? isChoosing === true : undefined}
          onClick={() => (second ? setChoosing(!isChoosing) : open(first))}
        >
          Open my library
        </Button>
      )}
      {addTo && (
        <>
          <Button kind={first || toLocate ? 'soft' : 'ink'} disabled={busy} onClick={() => setStartingIn(addTo.orgId)}>
            Start a new library
          </Button>
          <Button kind="quiet" disabled={busy} onClick={() => add(addTo.orgId, 'current')}>
            Add this folder
          </Button>
        </>
      )}
    </>
  );
  // Libraries may share a name, so the note tells them apart, for the reader and in the key that
  // BannerChoices builds.
  const choices = openable.map((library) => ({
    label: library.name,
    note: `${library.orgName} · ${library.shortId}`,
    choose: () => open(library),
  }));

  return (
    <>
      {notice && (
        <WhenLasting key={occasion} notice={notice}>
          <Banner icon={Lock} title={notice.title} actions={offers}>
            <p>{notice.detail}</p>
            {notice.offers && <WaitingInvitations />}
            {info?.email && <p className="faint">{`Signed in as ${info.email} · Open folder: ${info.folderName}`}</p>}
            <ErrorLine error={error} />
            {isChoosing && <BannerChoices choices={choices} disabled={busy} />}
          </Banner>
        </WhenLasting>
      )}
      {startingIn && (
        <NewLibraryDialog
          orgId={startingIn}
          onClose={() => setStartingIn(null)}
          onCreated={() => setStartingIn(null)}
          onUseExisting={() => {
            setStartingIn(null);
            // startingIn is still this render's value here, so the id survives the reset to null
            // just above.
            void add(startingIn, 'folder');
          }}
        />
      )}
    </>
  );
}
