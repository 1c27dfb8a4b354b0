// The languages that can be chosen, as "Español (Spanish)". Until the main process has answered there is only English.

import { useApp } from '../../commands/context.ts';
import { useReply } from '../../commands/use-reply.ts';

const UNTIL_KNOWN = [{ value: 'en', label: 'English' }];

export function useExportLanguages(): { value: string; label: string }[] {
  const { reply } = useReply('languages', useApp().bridge.getLanguages);
  if (!reply?.length) return UNTIL_KNOWN;
  return reply.map(({ code, name, endonym }) => ({
    value: code,
    label: endonym && endonym !== name ? `${endonym} (${name})` : name,
  }));
}
