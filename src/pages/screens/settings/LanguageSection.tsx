/*
 * Lets the user pick the working language from the same list that the export screen uses, and
 * saves the choice straight to the preferences. Until one is stored, the shared default is
 * displayed without being written. A lock on the setting disables the list.
 */
import { DEFAULT_LANGUAGE } from '../../../shared/languages.ts';
import { Select } from '../../ui/Select.tsx';
import { useExportLanguages } from '../export/use-export-languages.ts';
import { Row, SettingsSection, useLock } from './Rows.tsx';
import { usePreferences } from './use-preferences.ts';

/** The language in which new SOPs are written, and which an export offers first. */
export function LanguageSection() {
  const [prefs, change] = usePreferences();
  const lock = useLock('working_language');
  return (
    <SettingsSection title="Document language">
      <Row label="Working language" lock={lock}>
        <Select
          label="Working language"
          value={prefs.working_language ?? DEFAULT_LANGUAGE}
          options={useExportLanguages()}
          disabled={lock.locked}
          onChange={(working_language) => change({ working_language })}
        />
      </Row>
    </SettingsSection>
  );
}
