// The settings: two columns of sections. What they fetch lasts as long as the panel is open.

import { useEffect, useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { saveSettings } from '../../commands/settings.ts';
import { useStore } from '../../state/store.ts';
import { SidePanel } from '../../ui/SidePanel.tsx';
import { AccountSection } from './account/AccountSection.tsx';
import { ProfileSection } from './account/ProfileSection.tsx';
import { BehaviorSection } from './BehaviorSection.tsx';
import { BrandingSection } from './BrandingSection.tsx';
import { CaptureSection } from './CaptureSection.tsx';
import { LanguageSection } from './LanguageSection.tsx';
import { LibrarySection } from './library/LibrarySection.tsx';
import { useLibraryChoice } from './library/use-library-choice.ts';
import { InvitationsSection } from './organisation/InvitationsSection.tsx';
import { OrganizationSection } from './organisation/OrganizationSection.tsx';
import { ShortcutsSection } from './ShortcutsSection.tsx';
import { UpdatesSection } from './UpdatesSection.tsx';
import './SettingsPanel.css';

/**
 * When the build sets no revision, the footer leaves out both the separator and the number.
 */
const REVISION: string | undefined = import.meta.env.OSTREL_BUILD_REVISION;

/** "Ostrel", and its version as soon as that is known. */
function useProgramName(): string {
  const { bridge } = useApp();
  // Empty until the reply arrives; the trim below then removes the trailing space, so the name
  // stands alone.
  const [version, setVersion] = useState('');
  useEffect(() => {
    // A failed request is ignored on purpose of display only: the name simply stays without a
    // version.
    bridge.getAppVersion().then(
      (reply) => setVersion(reply.version),
      () => {},
    );
  }, [bridge]);
  return `Ostrel ${version}`.trim();
}

/**
 * Lays out the sections and owns what several of them share. Most sections read the stores
 * themselves, but the library choice is made once here and handed down, so that joining an
 * organisation through an invitation reloads the same list the account section shows.
 */
export default function SettingsPanel() {
  const app = useApp();
  const { overlays } = app.stores;
  // While the library is being changed the columns are inert, so nothing in them can be clicked or
  // focused. The footer and the panel's own frame lie outside that element.
  const changingLibrary = useStore(overlays, (state) => state.changingLibrary);
  const programName = useProgramName();
  // Call this once only: a second call in a section would not be reached by the reload passed to
  // the invitations.
  const choice = useLibraryChoice();

  // What the user does next, an export above all, must already find the new settings.
  useEffect(() => () => void saveSettings(app), [app]);

  // Built from the same program name that the updates section receives, so both show the version
  // at the same moment.
  const footer = (
    <>
      {programName}
      {REVISION && (
        <>
          {' · '}
          <span className="figure">{REVISION}</span>
        </>
      )}
    </>
  );
  return (
    <SidePanel title="Settings" className="settings" footer={footer} onClose={() => overlays.close('settings')}>
      <div className="settings-columns" inert={changingLibrary}>
        <div>
          <AccountSection orgs={choice.orgs} />
          <InvitationsSection onJoined={choice.reloadOrgs} />
          <OrganizationSection choice={choice} />
          <LibrarySection choice={choice} />
          <ProfileSection />
          <LanguageSection />
        </div>
        <div>
          <ShortcutsSection />
          <BehaviorSection />
          <CaptureSection />
          <BrandingSection />
          <UpdatesSection programName={programName} />
        </div>
      </div>
    </SidePanel>
  );
}
