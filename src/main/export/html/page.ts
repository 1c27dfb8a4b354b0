// The shell of every exported page: one file that carries its fonts, asks for nothing and runs no script.

import { readFileSync } from 'node:fs';
import { stripCss } from '../../packages/text-cleaners.ts';
import { accentTextColor, brandRgb, stepNumberInk } from '../brand-colors.ts';
import { BODY_FONT_STACK, exportFontFaceCss } from '../fonts/font-css.ts';
import { escapeHtml } from './markup.ts';

export interface PageParts {
  lang: string;
  title: string;
  /** The styles may use `--brand-color`, `--brand-color-rgb`, `--brand-ink`, `--brand-text` and `--body-fonts`. */
  brandColor: string;
  styles: string[];
  /** Cut between tags. In pieces, since all the pictures together may be longer than a text can be. */
  body: string[];
}

export const readPageStyles = (file: URL): string => readFileSync(file, 'utf8');

/** A field's value shows too. What an entity stands for is among the characters that every face keeps. */
const visibleText = (markup: string): string => markup.replace(/<(?!input )[^>]*>/g, ' ');

function rootProperties(color: string): string {
  const properties = {
    '--brand-color': color,
    '--brand-color-rgb': brandRgb(color).join(', '),
    '--brand-ink': stepNumberInk(color),
    '--brand-text': accentTextColor(color),
    '--body-fonts': BODY_FONT_STACK,
  };
  return `:root { ${Object.entries(properties)
    .map(([name, value]) => `${name}: ${value};`)
    .join(' ')} }`;
}

/** The page as UTF-8. */
export async function htmlPage({ lang, title, brandColor, styles, body }: PageParts): Promise<Uint8Array> {
  const fonts = await exportFontFaceCss(lang, body.map(visibleText).join(' ')).catch(() => '');
  const head = [
    '<!DOCTYPE html>',
    `<html lang="${escapeHtml(lang)}">`,
    '<head>',
    '<meta charset="UTF-8">',
    '<meta name="viewport" content="width=device-width, initial-scale=1.0">',
    `<meta http-equiv="Content-Security-Policy" content="script-src 'none'">`,
    `<title>${escapeHtml(title)}</title>`,
    `<style>${fonts}</style>`,
    `<style>${[rootProperties(brandColor), ...styles.map(stripCss)].join('\n')}</style>`,
    '</head>',
    '<body>',
  ];
  return Buffer.concat([...head, ...body, '</body>', '</html>'].map((piece) => Buffer.from(`${piece}\n`)));
}
