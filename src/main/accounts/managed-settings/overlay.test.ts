/*
 * Checks how organisation settings combine with the user's own, on reading, on saving and in the
 * view. Most cases go through fixedBy, which sends raw settings through sanitizeOrgs first, so the
 * tables also cover values that are dropped before the overlay sees them. The last test calls
 * channelPolicy directly, because it needs more than one organisation.
 */
import { expect, test } from 'vitest';
import type { PlainRecord } from '../../../shared/plain.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import { sanitizeOrgs } from './managed-orgs.ts';
import {
  channelPolicy,
  effectivePrefs,
  filterPrefsUpdate,
  fixedChannel,
  managedView,
  settingsForLibrary,
} from './overlay.ts';

const LIBRARY = '3f2b8c1e-5a4d-4e6f-9b7a-1c2d3e4f5a6b';
/**
 * Computed keys in the tables below, so a misspelt name can't slip into a single row.
 */
const [LANGUAGE, HINTS, BANNER] = ['document.working_language', 'ai.step_hints', 'branding.sop_banner_text'];
const offered = (value: unknown) => ({ value, locked: false });
const locked = (value: unknown) => ({ value, locked: true });
const banner = (sopBannerText: string | null) => ({ documentBranding: { sopBannerText } });

/**
 * Builds the list of fixed preferences as the session does, with 'acme' as the active organisation
 * and LIBRARY as the open library. The logo lookup always gives null, so no logo takes part. The
 * name carries an invisible character and outer spaces, which must come out as "Acme".
 */
function fixedBy(settings: PlainRecord, own: Preferences, libraries: unknown[] = []) {
  const orgs = sanitizeOrgs([{ org_id: 'acme', org_name: ' Ac\u202eme ', settings, libraries }]);
  const ofOrg = orgs.flatMap((org) => settingsForLibrary(org, LIBRARY, () => null));
  return { org: orgs[0] ?? null, fixed: [...ofOrg, ...fixedChannel(channelPolicy(own.releaseChannel, orgs, 'acme'))] };
}

// The locked 'xx', the locked true for hints and the banner of 81 characters change nothing,
// although the overlay applies any locked value it gets: they must have been dropped by
// sanitizeOrgs. A locked null is different, as it blanks the banner to ''.
test.each<[PlainRecord, Preferences, Preferences]>([
  [{ [LANGUAGE]: offered('de') }, {}, { working_language: 'de' }],
  [{ [LANGUAGE]: offered('de') }, { working_language: 'fr' }, { working_language: 'fr' }],
  [{ [LANGUAGE]: locked('xx') }, {}, {}],
  [{ [HINTS]: locked(true) }, { stepHintsGenerate: false }, { stepHintsGenerate: false }],
  [{ [HINTS]: locked(false) }, { stepHintsGenerate: true }, { stepHintsGenerate: false }],
  [{ [BANNER]: locked(null) }, banner('Mine'), banner('')],
  [{ [BANNER]: locked('  For\u00a0use\u200b ') }, banner('Mine'), banner('For use')],
  [{ [BANNER]: locked('x'.repeat(81)), constructor: locked(1) }, {}, {}],
  [{ 'release.channel': offered('beta') }, {}, { releaseChannel: 'beta' }],
  [{ 'release.channel': offered('stable') }, { releaseChannel: 'beta' }, { releaseChannel: 'beta' }],
])('%j over %j reads as %j', (settings, own, effective) => {
  // The frozen record makes a write to its top level throw, so the overlay has to build a copy.
  expect(effectivePrefs(Object.freeze(own), fixedBy(settings, own).fixed)).toEqual(effective);
});

// The columns are settings, stored, asked, updates and refused. Saving the offered 'de' with
// nothing stored gives null, so the offer doesn't become the user's own; with 'fr' stored, 'de' is
// a real choice and is kept. An empty documentBranding refuses nothing, yet 'Mine' is put back,
// since it would otherwise be lost.
test.each<[PlainRecord, Preferences, PlainRecord, PlainRecord, string[]]>([
  [{ [LANGUAGE]: offered('de') }, {}, { working_language: 'de' }, { working_language: null }, []],
  [{ [LANGUAGE]: offered('de') }, {}, { working_language: 'fr' }, { working_language: 'fr' }, []],
  [
    { [LANGUAGE]: offered('de') },
    { working_language: 'fr' },
    { working_language: 'de' },
    { working_language: 'de' },
    [],
  ],
  [{ [BANNER]: locked(null) }, banner('Mine'), banner(''), banner('Mine'), []],
  [{ [BANNER]: locked('Ours') }, banner('Mine'), banner('New'), banner('Mine'), [BANNER]],
  [{ [BANNER]: locked('Ours') }, banner('Mine'), { documentBranding: {} }, banner('Mine'), []],
  [{ [BANNER]: locked('Ours') }, banner('Mine'), { appearance: 'dark' }, { appearance: 'dark' }, []],
  [{ 'release.channel': offered('beta') }, {}, { releaseChannel: 'beta' }, { releaseChannel: null }, []],
  [
    { 'release.channel': locked('stable') },
    {},
    { releaseChannel: 'beta' },
    { releaseChannel: null },
    ['release.channel'],
  ],
])('under %j, with %j stored, saving %j stores %j and refuses %j', (settings, own, asked, updates, refused) => {
  expect(filterPrefsUpdate(own, asked, fixedBy(settings, own).fixed)).toEqual({ updates, refused });
});

test('the view says who fixed what, and a library’s own setting wins in that library', () => {
  const settings = { [BANNER]: locked('Ours'), [LANGUAGE]: offered('de'), 'profile.department': locked(null) };
  // The first library isn't the open one, so its hints must not show up. In the open one, the
  // unlocked 'Lab' beats the organisation's locked 'Ours', while its language is dropped and 'de'
  // stays.
  const { org, fixed } = fixedBy(settings, {}, [
    { library_id: crypto.randomUUID(), settings: { [HINTS]: locked(false) } },
    { library_id: LIBRARY, settings: { [BANNER]: offered('Lab'), [LANGUAGE]: locked('fr') } },
  ]);
  expect(managedView(org, fixed)).toEqual({
    orgId: 'acme',
    orgName: 'Acme',
    fields: {
      'documentBranding.sopBannerText': { key: BANNER, locked: false, value: 'Lab', source: 'library' },
      working_language: { key: LANGUAGE, locked: false, value: 'de', source: 'org' },
      'profile.department': { key: 'profile.department', locked: true, value: '', blank: true },
    },
  });
});

test('any organisation’s lock to the stable channel outranks the active one’s lock to beta', () => {
  // The stable lock comes second and from an organisation that isn't active, so neither list order
  // nor activity can explain its win.
  const orgs = sanitizeOrgs([
    { org_id: 'b', org_name: 'B', settings: { 'release.channel': locked('beta') } },
    { org_id: 'a', org_name: 'A', settings: { 'release.channel': locked('stable') } },
  ]);
  // With only B left, its lock to beta overrides the user's 'stable' while B is active. With
  // 'other' active, B's lock binds nobody and fromOrg is false.
  expect(channelPolicy('beta', orgs, 'b')).toEqual({ channel: 'stable', locked: true, orgName: 'A', fromOrg: true });
  expect(channelPolicy('stable', orgs.slice(0, 1), 'b').channel).toBe('beta');
  expect(channelPolicy(undefined, orgs.slice(0, 1), 'other').fromOrg).toBe(false);
});
