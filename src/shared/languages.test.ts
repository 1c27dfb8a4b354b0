/*
 * Checks that unknown codes fall back to English in every lookup, and that the language list, the
 * labels and the platform's locales agree.
 */
import { expect, test } from 'vitest';
import { LABELS, label, machineTranslatedNotice } from './labels.ts';
import { fontFor, generationDirective, getLanguage, LANGUAGES } from './languages.ts';

// Codes match exactly, case included; "constructor" is a key that plain objects inherit.
test.each(['zh', 'ZH-HANS', 'pt-BR', 'constructor', '', null])('the code %j stands for English', (code) => {
  expect(getLanguage(code).code).toBe('en');
  expect(label(code, 'step_word')).toBe('Step');
  expect(generationDirective(code)).toContain('captions) in English. Do not');
  expect(fontFor(code)).toBeNull();
});

test('every language has labels of its own and a locale that the platform knows', () => {
  expect(Object.keys(LABELS)).toEqual(LANGUAGES.map(({ code }) => code));
  const locales = LANGUAGES.map(({ locale }) => locale);
  // `supportedLocalesOf` drops what the platform lacks, so an equal list means that none is
  // missing.
  expect(Intl.DateTimeFormat.supportedLocalesOf(locales)).toEqual(locales);
});

test('the notice names the source language where its grammar wants it', () => {
  expect(machineTranslatedNotice('ja', 'English')).toBe('Englishから機械翻訳');
  expect(machineTranslatedNotice('en', 'Korean')).toBe('Machine-translated from Korean');
});
