// The languages that can be chosen, as "Español (Spanish)". Until the main process has answered there is only English.

import { useEffect, useState } from 'react';
import { useApp } from '../../commands/context.ts';

export function useExportLanguages(): { code: string; label: string }[] {
  const { bridge } = useApp();
  const [languages, setLanguages] = useState([{ code: 'en', label: 'English' }]);

  useEffect(() => {
    async function fetchLanguages() {
      const labelled = (await bridge.getLanguages()).map(({ code, name, endonym }) => ({
        code,
        label: endonym && endonym !== name ? `${endonym} (${name})` : name,
      }));
      if (labelled.length > 0) setLanguages(labelled);
    }
    fetchLanguages().catch(() => {});
  }, [bridge]);

  return languages;
}
