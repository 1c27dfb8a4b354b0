// How an organisation's settings lie over the user's own. On reading, a locked value always wins and an unlocked one
// only fills a gap. On saving, a locked value can't be changed, and no value of the organisation becomes the user's.

import { isManagedKey, type ManagedKey, type ManagedValue, PROFILE_KEYS } from '../../../shared/managed-keys.ts';
import { fieldsOf, isOneOf, type PlainRecord } from '../../../shared/plain.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import type { ManagedField, ManagedSettingsView } from '../../../shared/requests/accounts.ts';
import type { ManagedOrg, Settings } from './managed-orgs.ts';

type Path = readonly [name: keyof Preferences, inner?: string];

/** The preference that a key fixes. Null: whoever heeds the key asks for it by its name. */
const PREFERENCES: Readonly<Record<ManagedKey, Path | null>> = {
  'branding.highlight_color': ['documentBranding', 'highlightColor'],
  'branding.sop_banner_text': ['documentBranding', 'sopBannerText'],
  'branding.process_banner_text': ['documentBranding', 'processBannerText'],
  'branding.logo': ['documentBranding', 'logoPath'],
  'document.working_language': ['working_language'],
  'ai.step_hints': ['stepHintsGenerate'],
  'library.personal_disallowed': null,
  'release.channel': null,
  'profile.display_name': null,
  'profile.department': null,
};

/** One preference as an organisation has it. */
export interface Fixed {
  path: Path;
  field: ManagedField & { key: ManagedKey; value: ManagedValue };
}

export interface ChannelDecision {
  channel: 'stable' | 'beta';
  locked: boolean;
  orgName: string | null;
  fromOrg: boolean;
}

/** The library's own setting wins over the organisation's. A logo counts only once its file is there. */
export function settingsForLibrary(
  org: ManagedOrg,
  libraryId: string | null,
  logoFileOf: (logo: ManagedValue) => string | null,
): Fixed[] {
  const library = org.libraries.find(({ library_id }) => library_id === libraryId);

  function fieldIn(settings: Settings | undefined, key: ManagedKey, source: 'org' | 'library'): Fixed['field'] | null {
    const setting = settings?.[key];
    if (!setting) return null;
    if (setting.value === null) return { key, locked: true, value: '', source, blank: true };
    const value = key === 'branding.logo' ? logoFileOf(setting.value) : setting.value;
    return value === null ? null : { key, locked: setting.locked, value, source };
  }

  return Object.keys(PREFERENCES)
    .filter(isManagedKey)
    .flatMap((key) => {
      const path = PREFERENCES[key];
      const field = path && (fieldIn(library?.settings, key, 'library') ?? fieldIn(org.settings, key, 'org'));
      return field ? [{ path, field }] : [];
    });
}

/** Any organisation can hold its members to the stable channel; all else is up to the active one. */
export function channelPolicy(own: unknown, orgs: readonly ManagedOrg[], activeOrgId: string | null): ChannelDecision {
  const settingOf = (org?: ManagedOrg) => org?.settings['release.channel'];
  const deciding =
    orgs.find((org) => settingOf(org)?.locked && settingOf(org)?.value === 'stable') ??
    orgs.find(({ org_id }) => org_id === activeOrgId);
  const setting = settingOf(deciding);
  const hasOwn = isOneOf(['stable', 'beta'], own);
  if (deciding && setting && (setting.locked || !hasOwn)) {
    const channel = setting.value === 'beta' ? 'beta' : 'stable';
    return { channel, locked: setting.locked, orgName: deciding.org_name, fromOrg: true };
  }
  return { channel: hasOwn ? own : 'stable', locked: false, orgName: null, fromOrg: false };
}

/** The release channel as one more fixed preference, when an organisation decides it. */
export function fixedChannel({ channel, locked, orgName, fromOrg }: ChannelDecision): Fixed[] {
  return fromOrg
    ? [{ path: ['releaseChannel'], field: { key: 'release.channel', locked, value: channel, orgName } }]
    : [];
}

const isUnset = (value: unknown) => value === undefined || value === null || value === '';

function valueAt(record: object, [name, inner]: Path): unknown {
  const value = fieldsOf(record)[name];
  return inner ? fieldsOf(value)[inner] : value;
}

function withValue<Held extends object>(record: Held, [name, inner]: Path, value: unknown): Held {
  return { ...record, [name]: inner ? { ...fieldsOf(fieldsOf(record)[name]), [inner]: value } : value };
}

export function effectivePrefs(own: Preferences, fixed: readonly Fixed[]): Preferences {
  return fixed
    .filter(({ path, field }) => field.locked || isUnset(valueAt(own, path)))
    .reduce((preferences, { path, field }) => withValue(preferences, path, field.value), own);
}

export function filterPrefsUpdate(own: Preferences, asked: PlainRecord, fixed: readonly Fixed[]) {
  let updates = asked;
  const refused: string[] = [];
  for (const { path, field } of fixed) {
    const [sent, stored] = [valueAt(asked, path), valueAt(own, path)];
    // A record that is sent without its locked member would otherwise take the user's own value with it.
    if (asked[path[0]] === undefined || sent === stored) continue;
    if (field.locked && sent !== undefined && sent !== field.value) refused.push(field.key);
    if (field.locked || (sent === field.value && isUnset(stored))) updates = withValue(updates, path, stored ?? null);
  }
  return { updates, refused };
}

export function managedView(org: ManagedOrg | null, fixed: readonly Fixed[]): ManagedSettingsView {
  const fields: Record<string, ManagedField> = Object.fromEntries(
    fixed.map(({ path, field }) => [path.join('.'), field]),
  );
  for (const key of PROFILE_KEYS) {
    const setting = org?.settings[key];
    if (setting) fields[key] = { key, ...setting, ...(setting.value === null && { value: '', blank: true }) };
  }
  return { orgId: org?.org_id ?? null, orgName: org?.org_name ?? null, fields };
}
