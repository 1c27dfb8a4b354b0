import { DEFAULT_LANGUAGE, LANGUAGES } from '../../../shared/languages.ts';
import { Select } from '../../ui/Select.tsx';
import { Row, Section, useLock } from './Rows.tsx';
import { usePreferences } from './use-preferences.ts';

const OPTIONS = LANGUAGES.map(({ code, name, endonym }) => ({ value: code, label: endonym === name ? name : `${endonym} (${name})` }));

/** The language in which new SOPs are written, and which an export offers first. */
export function LanguageSection() {
  const [prefs, change] = usePreferences();
  const lock = useLock('working_language');
  return (
    <Section title="Document language">
      <Row label="Working language" lock={lock}>
        <Select
          label="Working language"
          value={prefs.working_language ?? DEFAULT_LANGUAGE}
          options={OPTIONS}
          disabled={lock.locked}
          onChange={(working_language) => change({ working_language })}
        />
      </Row>
    </Section>
  );
}
