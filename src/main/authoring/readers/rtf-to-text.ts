// The plain text of an RTF file, and how many pictures are left out of it. It works on bytes, for each font may have a code page of its own.

import { setImmediate as nextTurn } from 'node:timers/promises';
import type { PlainFile } from './import-records.ts';
import { isSymbolFont, symbolsShown } from './symbol-fonts.ts';

const LIMITS = Object.freeze({ deepest: 2000, tokensPerTurn: 10_000 });

const TOKEN = /\\([a-z]{1,32})(-?\d{1,10})? ?|\\'([\da-f]{2})|\\(.)|([{}])|[\r\n]+|([^\\{}\r\n]{1,65536})/gis;

/** Groups that begin with one of these words hold nothing of the running text. */
const NOT_TEXT = new Set([
  'fonttbl',
  'colortbl',
  'stylesheet',
  'info',
  'pict',
  'nonshppict',
  'listpicture',
  'object',
  'fldinst',
  'header',
  'headerl',
  'headerr',
  'headerf',
  'footer',
  'footerl',
  'footerr',
  'footerf',
  'listtable',
  'listoverridetable',
  'listname',
  'leveltext',
  'levelnumbers',
  'shprslt',
]);
type Aside = (text: string) => string;

const textBox: Aside = (text) => `\n${text}\n`;
/** Groups that stand beside the running text, and how they are told in it. Text boxes lie in groups for newer readers. */
const ASIDES = new Map<string, Aside>([
  ['footnote', (text) => ` (${text.replace(/\s+/g, ' ')})`],
  ['shptxt', textBox],
  ['dptxbxtext', textBox],
]);

const BETWEEN_CELLS = ' | ';
const SIGNS = new Map(
  Object.entries({
    par: '\n',
    line: '\n',
    row: '\n',
    nestrow: '\n',
    page: '\n',
    sect: '\n\n',
    '\n': '\n',
    '\r': '\n',
    tab: '\t',
    cell: BETWEEN_CELLS,
    nestcell: BETWEEN_CELLS,
    emspace: ' ',
    enspace: ' ',
    '~': '\u00a0',
    _: '-',
    emdash: '—',
    endash: '–',
    bullet: '•',
    lquote: '‘',
    rquote: '’',
    ldblquote: '“',
    rdblquote: '”',
  }),
);

const SYMBOL_CHARSET = 2;
const CODE_PAGE_OF_CHARSET: Record<number, number> = {
  0: 1252,
  77: 10_000,
  128: 932,
  129: 949,
  134: 936,
  136: 950,
  161: 1253,
  162: 1254,
  163: 1258,
  177: 1255,
  178: 1256,
  186: 1257,
  204: 1251,
  222: 874,
  238: 1250,
};
const ENCODINGS: Record<number, string> = {
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
  10000: 'macintosh',
  65001: 'utf-8',
};

interface Group {
  /** "newer" when only readers that know its first word may read it. */
  hidden: boolean | 'newer';
  /** With the place in the output where it begins. */
  aside?: { from: number; tell: Aside };
  /** By the writer ("v"), or by a tracked change that deletes it. */
  unseen: { v?: boolean; deleted?: boolean };
  inFontTable: boolean;
  font: number | null;
  /** How many characters follow a Unicode escape for readers that do not know it. */
  standIns: number;
}

function decode(latin1: string, codePage: number): string {
  try {
    return new TextDecoder(ENCODINGS[codePage] ?? `windows-${codePage}`).decode(Buffer.from(latin1, 'latin1'));
  } catch {
    return latin1;
  }
}

interface FontInUse {
  name: string;
  charset: number | undefined;
  codePage: number;
}

/** Gathers the text. Bytes wait until their run ends, for one character may take two of them. */
function createOutput(fontInUse: () => FontInUse) {
  const pieces: string[] = [];
  let bytes = '';

  function flush(): void {
    if (bytes === '') return;
    const { name, charset = -1, codePage } = fontInUse();
    // The bullet has one place in every symbol font.
    if (isSymbolFont(name)) pieces.push(symbolsShown(bytes, name));
    else if (charset === SYMBOL_CHARSET && bytes.trim() === '\xb7') pieces.push(bytes.replace('\xb7', '•'));
    else if (!/[\x80-\xff]/.test(bytes)) pieces.push(bytes);
    else pieces.push(decode(bytes, CODE_PAGE_OF_CHARSET[charset] ?? codePage));
    bytes = '';
  }

  return {
    flush,
    addBytes(more: string): void {
      bytes += more;
    },
    addText(text: string): void {
      flush();
      pieces.push(symbolsShown(text, fontInUse().name));
    },
    length: () => pieces.length,
    endAside({ from, tell }: NonNullable<Group['aside']>): void {
      const text = pieces.splice(from).join('').trim();
      if (text) pieces.push(tell(text));
    },
    /** Each cell ends with a sign, also the last of a row and an empty one. */
    text: () => pieces.join('').replace(/^(?: \| )+|(?: \| )+$|(?<= \| )(?: \| )+/gm, ''),
  };
}

function createConverter() {
  const outer: Group[] = [];
  const charsets = new Map<number | null, number>();
  const fontNames = new Map<number | null, string>();
  const file = { codePage: 1252, defaultFont: 0 };
  let group: Group = { hidden: false, unseen: {}, inFontTable: false, font: null, standIns: 1 };
  let atGroupStart = false;
  let toPassOver = 0;
  let pictures = 0;
  const output = createOutput(() => {
    const font = group.font ?? file.defaultFont;
    return { name: fontNames.get(font) ?? '', charset: charsets.get(font), ...file };
  });

  const isSeen = () => !group.hidden && !group.unseen.v && !group.unseen.deleted;

  function brace(which: string): void {
    output.flush();
    atGroupStart = which === '{';
    toPassOver = 0;
    if (atGroupStart && outer.push(group) > LIMITS.deepest) throw new Error('The RTF groups are nested too deeply');
    if (!atGroupStart && group.aside) output.endAside(group.aside);
    group = atGroupStart ? { ...group, aside: undefined } : (outer.pop() ?? group);
  }

  /** Such as "Wingdings;". */
  function nameFont(latin1: string): void {
    const name = latin1.replace(/;.*/s, '').trim();
    if (name && !fontNames.has(group.font)) fontNames.set(group.font, name);
  }

  /** Of a group, by its first word. */
  function begin(word: string): void {
    if (word === 'pict' && group.hidden !== true) pictures++;
    if (NOT_TEXT.has(word)) group.hidden = true;
    else if (word === '*') {
      group.hidden ||= 'newer';
      group.inFontTable = false;
    }
    const tell = ASIDES.get(word);
    if (!tell || group.hidden === true) return;
    group.hidden = false;
    group.aside = { from: output.length(), tell };
  }

  function bytes(latin1: string): void {
    if (isSeen()) output.addBytes(latin1.slice(toPassOver));
    else if (group.inFontTable) nameFont(latin1);
    toPassOver = Math.max(0, toPassOver - latin1.length);
    if (latin1.trim() !== '') atGroupStart = false;
  }

  function setting(word: string, value: number | undefined): void {
    if (word === 'f' || word === 'plain') {
      output.flush();
      group.font = value ?? null;
    }
    if (word === 'plain') group.unseen = {};
    if (word === 'v' || word === 'deleted') group.unseen = { ...group.unseen, [word]: value !== 0 };
    if (value === undefined) return;
    if (word === 'fcharset' && group.inFontTable) charsets.set(group.font, value);
    if (word === 'ansicpg') file.codePage = value;
    if (word === 'deff') file.defaultFont = value;
    if (word === 'uc') group.standIns = Math.max(0, value);
  }

  function control(word: string, value?: number): void {
    if (word === 'fonttbl') group.inFontTable = true;
    if (atGroupStart || word === 'fonttbl') begin(word);
    atGroupStart = word === '*' && atGroupStart;
    const sign = word === 'u' && value !== undefined ? String.fromCharCode(value & 0xffff) : SIGNS.get(word);
    if (sign === undefined) setting(word, value);
    else if (isSeen()) output.addText(sign);
    toPassOver = word === 'u' ? group.standIns : 0;
  }

  return { brace, bytes, control, output, pictures: () => pictures, isInGroup: () => outer.length > 0 };
}

export async function rtfToText(file: Uint8Array): Promise<PlainFile> {
  const source = Buffer.from(file.buffer, file.byteOffset, file.length).toString('latin1');
  const lastBrace = source.lastIndexOf('}');
  const tokens = new RegExp(TOKEN);
  const converter = createConverter();
  for (let count = 1, token = tokens.exec(source); token; count++, token = tokens.exec(source)) {
    // What follows the document is none of its text. One that was cut off goes on to the end of the file.
    if (lastBrace !== -1 && token.index > lastBrace && !converter.isInGroup()) break;
    const [, word, digits, hex, symbol, brace, text] = token;
    if (brace) converter.brace(brace);
    else if (hex) converter.bytes(String.fromCharCode(Number.parseInt(hex, 16)));
    else if (text) converter.bytes(text);
    else if (symbol && '\\{}'.includes(symbol)) converter.bytes(symbol);
    else if (symbol) converter.control(symbol);
    else if (word === 'bin') tokens.lastIndex += Math.max(0, Number(digits ?? 0));
    else if (word) converter.control(word, digits === undefined ? undefined : Number(digits));
    if (count % LIMITS.tokensPerTurn === 0) await nextTurn();
  }
  converter.output.flush();
  return { text: converter.output.text(), imagesUnshown: converter.pictures() };
}
