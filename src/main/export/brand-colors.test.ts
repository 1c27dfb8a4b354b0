/*
 * Tries the brand colour rules on random channels from 0 to 255 and on three fixed colours,
 * measuring contrast against grounds that it builds itself with tintOver.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { contrastRatio, type Rgb, tintOver, toHex, WHITE } from '../../shared/color.ts';
import { accentTextColor, accentTextColorOnDark, brandRgb, stepNumberInk } from './brand-colors.ts';

test('text can be read on its ground, whatever colour a user picks', async () => {
  const channel = fc.integer({ min: 0, max: 255 });
  const reads = (text: string, ground: Rgb) => contrastRatio(brandRgb(text), ground);
  await fc.assert(
    fc.property(fc.tuple(channel, channel, channel), (color) => {
      const fill = toHex(color);
      expect(reads(accentTextColor(fill), tintOver(color, WHITE, 0.15))).toBeGreaterThanOrEqual(4.5);
      expect(reads(accentTextColorOnDark(fill), tintOver(color, [42, 42, 39], 0.15))).toBeGreaterThanOrEqual(4.5);
      // The bound is lower here because the ink is one of two fixed colours: on a mid-tone disc
      // where both tie, the ratio is about 4.15.
      expect(reads(stepNumberInk(fill), color)).toBeGreaterThan(4);
    }),
  );
});

test('a colour that reads already stays as it is, and another keeps its hue', () => {
  expect([accentTextColorOnDark('#5ECBA1'), accentTextColor('#102A6B')]).toEqual(['#5ECBA1', '#102A6B']);
  // Red and green stay equal and blue stays 00, so the yellow only gets darker.
  expect(accentTextColor('#FFFF00')).toMatch(/^#(7.)\1{1}00$/);
});
