// The settings that an organisation can fix, and the values that each takes. The program drops whatever fails these
// tests, so the service's command line asks the same ones before it stores a value.

import { replaceInvisible } from './invisible.ts';
import { LANGUAGES } from './languages.ts';
import { LOGO_MAX_BYTES, LOGO_MAX_SIDE, logoBytes } from './org-logo.ts';
import { fieldsOf, isOneOf, textOr } from './plain.ts';

const MAX_TEXT_LENGTH = 80;
const LANGUAGE_CODES = LANGUAGES.map(({ code }) => code);

export type ManagedValue = string | boolean;

/** Without a value it is locked blank: the preference is forced to be empty. */
export interface ManagedSetting {
  readonly value: ManagedValue | null;
  readonly locked: boolean;
}

interface KeyRule {
  /** The value as it is kept, or null when it will not do. */
  accept(value: unknown): ManagedValue | null;
  /** What will do, for whoever gave something else. */
  takes: string;
  blankable?: true;
  mayLock?(value: ManagedValue): boolean;
}

function oneLine(value: unknown, lengthOf: (text: string) => number): string | null {
  const text = replaceInvisible(textOr(value), ' ').replace(/\s+/g, ' ').trim();
  return text !== '' && lengthOf(text) <= MAX_TEXT_LENGTH ? text : null;
}

const oneOf = (choices: readonly ManagedValue[]): KeyRule => ({
  accept: (value) => (isOneOf(choices, value) ? value : null),
  takes: `one of ${choices.join(', ')}`,
});
const SHORT_TEXT = `a text of up to ${MAX_TEXT_LENGTH} characters`;
const BANNER: KeyRule = {
  accept: (value) => oneLine(value, (text) => text.length),
  takes: SHORT_TEXT,
  blankable: true,
};

const RULES = {
  'branding.highlight_color': {
    accept: (value) => (/^#[0-9a-f]{6}$/i.test(textOr(value)) ? textOr(value).toUpperCase() : null),
    takes: 'a colour such as #1F7A5C',
    blankable: true,
  },
  'branding.sop_banner_text': BANNER,
  'branding.process_banner_text': BANNER,
  'branding.logo': {
    accept: (value) => (logoBytes(value) ? textOr(value) : null),
    takes: `a PNG or WebP file of up to ${LOGO_MAX_BYTES / 1024} KB and ${LOGO_MAX_SIDE} pixels a side`,
    blankable: true,
  },
  'document.working_language': oneOf(LANGUAGE_CODES),
  // Nobody can be made to have hints written; they can only be forbidden.
  'ai.step_hints': { ...oneOf([true, false]), mayLock: (value) => value === false },
  'library.personal_disallowed': oneOf([true, false]),
  'release.channel': oneOf(['stable', 'beta']),
  'profile.display_name': { accept: (value) => oneLine(value, (text) => [...text].length), takes: SHORT_TEXT },
  'profile.department': BANNER,
} satisfies Record<string, KeyRule>;

export type ManagedKey = keyof typeof RULES;

export const MANAGED_KEYS: Readonly<Record<ManagedKey, KeyRule>> = Object.freeze(RULES);

export const isManagedKey = (key: string): key is ManagedKey => Object.hasOwn(RULES, key);

/** These may also be set for one library. */
export const LIBRARY_KEYS = Object.freeze([
  'branding.logo',
  'branding.highlight_color',
  'branding.sop_banner_text',
  'branding.process_banner_text',
  'ai.step_hints',
] as const);

/** These are set for one member. */
export const PROFILE_KEYS = Object.freeze(['profile.department', 'profile.display_name'] as const);

export const LOCKED_BLANK: ManagedSetting = Object.freeze({ value: null, locked: true });

export function readSetting(key: ManagedKey, entry: unknown): ManagedSetting | null {
  const { accept, blankable, mayLock = () => true } = MANAGED_KEYS[key];
  const given = fieldsOf<ManagedSetting>(entry);
  if (blankable && given.value === null && given.locked === true) return LOCKED_BLANK;
  const value = accept(given.value);
  return value === null ? null : { value, locked: given.locked === true && mayLock(value) };
}
