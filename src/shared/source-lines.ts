// What each line of a text is that is to become an SOP, told by its form alone. The program puts back by it what a model
// has left out, and a service without a model writes its steps by it.

import { withoutContents } from './contents-table.ts';
import { withListBreaks } from './list-breaks.ts';
import { BULLET, createListReader, isNextItem, itemOf } from './list-items.ts';
import { isMarkerLine } from './picture-markers.ts';
import { piecesOf } from './pieces.ts';
import { isSectionName, isStepLabel } from './section-names.ts';
import { fileNamedIn, HEADING_RE, isAuthorNote } from './source-text.ts';

export type LineKind =
  | 'heading'
  /** "1. Open the lid", "2.1 Wait", "Step 3: Close it" */
  | 'step'
  /** An item of a list without a number: "•", "b)". */
  | 'item'
  | 'warning'
  /** "Owner | Ines Duarte" before the text begins. */
  | 'fact'
  /** A row of the table that tells a document's earlier versions. */
  | 'history'
  /** "Figure 2: the rotor" */
  | 'caption'
  | 'picture'
  /** Between the fences that mark it as code. */
  | 'code'
  /** The name of a file, and what the user said about it. */
  | 'file'
  | 'remark'
  | 'text';

/** `text` is the whole line, trimmed; only sample text and code keep their indentation. */
export interface FormedLine {
  kind: LineKind;
  text: string;
}

/** Its pieces are numbered through the whole text. */
export interface SourceLine extends FormedLine {
  pieces: string[];
  /** The number of the first piece. */
  first: number;
}

const BETWEEN_CELLS = ' | ';
/** In the languages in which SOPs are written. */
const WARNING_WORDS =
  'warning|caution|danger|warnung|achtung|vorsicht|gefahr|avertissement|attention|advertencia|atención|precaución|peligro|' +
  'attenzione|avvertenza|pericolo|atenção|aviso|cuidado|perigo|peringatan|awas|cảnh báo|警告|注意|危险|危険|경고|주의';
/** "Warning lights must be off" is none. */
const WARNING = new RegExp(`^(?:${WARNING_WORDS})(?=\\s*[:：!.–—]|\\s+-\\s)[\\s:：!.–—-]*`, 'i');
const SHOUTED_WARNING = /^(?:WARNING|CAUTION|DANGER)\b\s*/;
const WARNING_SIGN = /^⚠\ufe0f?\s*/;
const FIGURE =
  /^(?:fig(?:ure|ura)?|abb(?:ildung)?|bild|illustration|photo|foto|picture|image|imagen|immagine|imagem|gambar|hình|图|圖|図|그림)\.?\s*\d{1,3}(?:[.-]\d{1,3})*/iu;
/** What follows the number of a caption; "Figure 2 shows…" is a sentence. */
const AFTER_FIGURE = /^\s*(?:[:.–—-]|\p{Lu}|$)/u;
const FENCE = /^\s*(?:`{3}|~{3})/;
/** "---", "====" and "|---|:--:|" only divide. */
const DIVIDER = /^(?:([-*_=])\1{2,}|(?=.*--)[\s|:+-]+)$/;
/** "Prev | Contents | Next" leads through the pages of a saved website. */
const NAVIGATION = /^prev(?:ious)?\s*\|.*\|\s*next$/i;
const DATE = /\b(?:\d{1,2}[/.]\d{1,2}[/.]\d{2,4}|\d{4}-\d{2}-\d{2})\b/;
const VERSION = /^(?:v|version|rev|revision)?\.?\s*(?:\d{1,3}(?:\.\d{1,3})*|[A-Z])$/i;
/** As our exports write a change, and whose version a document is. */
const OWN_VERSION = /^v\d+(?:\.\d+)+\s+·\s|\s·\s+v\d+(?:\.\d+)+$/;
/** The row of a table of steps: "3 | Wait | The light is green" */
const STEP_ROW = /^(\d{1,3})[.)]? \| (?=\S)/;
/** Fewer words in a row count things. */
const WORDS_IN_STEP_ROW = 3;

export function isCaption(line: string): boolean {
  const figure = FIGURE.exec(line.trim())?.[0];
  return figure !== undefined && AFTER_FIGURE.test(line.trim().slice(figure.length));
}

const withoutWarning = (text: string) =>
  [BULLET, WARNING_SIGN, WARNING, SHOUTED_WARNING].reduce((rest, form) => rest.replace(form, ''), text);
const isShouted = (text: string) => SHOUTED_WARNING.test(text.trim()) && !/\p{Ll}/u.test(text);

/** "| a | b |", as Markdown writes a row. */
const withoutOuterBars = (line: string) => (/^\s*\|\s.*\s\|\s*$/.test(line) ? line.trim().slice(1, -1).trim() : line);

export interface RawLine {
  text: string;
  isCode: boolean;
}

/** A longer line, such as a page of prose, goes on in the next. */
const LONGEST_LINE = 3000;

function cutToLength(line: RawLine): RawLine[] {
  if (line.text.length <= LONGEST_LINE) return [line];
  const lines: RawLine[] = [];
  for (const text of piecesOf(line.text)) {
    const last = lines.at(-1);
    if (last && last.text.length + text.length <= LONGEST_LINE) last.text += text;
    else lines.push({ ...line, text });
  }
  return lines.filter(({ text }) => text.trim() !== '');
}

function rawLinesOf(text: string): RawLine[] {
  let isCode = false;
  return text.split(/[\r\n]+/).flatMap((line) => {
    const trimmed = line.trim();
    const isFence = FENCE.test(line);
    if (isFence) isCode = !isCode;
    return isFence || trimmed === '' || (!isCode && (DIVIDER.test(trimmed) || NAVIGATION.test(trimmed)))
      ? []
      : { text: isCode ? line : withoutOuterBars(line), isCode };
  });
}

/** A box often begins with "WARNING" or "DANGER – EXPLOSION" alone, and says on the next line of what. */
function joinWarnings(lines: readonly RawLine[]): RawLine[] {
  const joined: RawLine[] = [];
  for (const line of lines) {
    const before = joined.at(-1);
    const isHead = before && !before.isCode && (withoutWarning(before.text.trim()) === '' || isShouted(before.text));
    if (isHead && kindOf(line) === 'text')
      joined[joined.length - 1] = { ...line, text: `${before.text.trim()} ${line.text.trim()}` };
    else joined.push(line);
  }
  return joined;
}

function kindOf({ text: line, isCode }: RawLine): LineKind {
  const text = line.trim();
  if (isCode) return 'code';
  if (isMarkerLine(text)) return 'picture';
  if (fileNamedIn(text) !== undefined) return 'file';
  if (isAuthorNote(text)) return 'remark';
  if (HEADING_RE.test(line) || isStepLabel(text) || isSectionName(withoutMark(text))) return 'heading';
  if (isCaption(text)) return 'caption';
  if (withoutWarning(text) !== text.replace(BULLET, '')) return 'warning';
  const item = itemOf(text);
  if (item) return item.number === undefined ? 'item' : 'step';
  if (OWN_VERSION.test(text)) return 'history';
  const cells = text.split(BETWEEN_CELLS);
  return cells.length > 2 && DATE.test(text) && cells.some((cell) => VERSION.test(cell.trim())) ? 'history' : 'text';
}

/** A number that goes on counting the headings begins one, and one with which no list goes on is a figure of the text. */
function withCounted(lines: FormedLine[]): FormedLine[] {
  const lists = createListReader();
  const kinds = new Map<FormedLine, LineKind>();
  let heading = '';
  const numbered = lines.filter(({ kind }) => kind === 'heading' || kind === 'step');
  for (const [at, line] of numbered.entries()) {
    const { kind, text } = line;
    const isHeading = isNextItem(heading, text) && !lists.begins(text) && !/[.!。]$/.test(text);
    if (kind === 'heading' || isHeading) {
      heading = text.replace(/^#+\s+/, '');
      kinds.set(line, 'heading');
    } else if (lists.begins(text, true) || isNextItem(text, numbered[at + 1]?.text ?? '')) lists.count(text);
    else kinds.set(line, 'text');
  }
  return lines.map((line) => ({ ...line, kind: kinds.get(line) ?? line.kind }));
}

export const cellsOf = (text: string): string[] => text.split(BETWEEN_CELLS);

/** A table whose rows count up holds steps where these say something. */
function withStepRows(lines: FormedLine[]): FormedLine[] {
  const numberOf = ({ text }: FormedLine) => Number(STEP_ROW.exec(text)?.[1]);
  const rows = lines.filter((line) => line.kind === 'text' && STEP_ROW.test(line.text));
  const tables: FormedLine[][] = [];
  for (const [at, row] of rows.entries()) {
    const before = rows[at - 1];
    if (before && numberOf(row) === numberOf(before) + 1) tables.at(-1)?.push(row);
    else tables.push([row]);
  }
  const wordsIn = (row: FormedLine) => Math.max(...cellsOf(row.text).map((cell) => cell.trim().split(/\s+/).length));
  const areSteps = (table: FormedLine[]) =>
    table.reduce((sum, row) => sum + wordsIn(row), 0) >= WORDS_IN_STEP_ROW * table.length;
  const steps = new Set(tables.filter(areSteps).flat());
  return lines.map((line) => (steps.has(line) ? { ...line, kind: 'step' } : line));
}

/** "Owner: Ines Duarte" */
const NAMED_FACT = /^\p{L}[^\s:]*(?: [^\s:]+){0,3}: \S.{0,80}$/u;
const HEADS = ['file', 'remark', 'heading', 'fact'];

/** The facts with which a document begins, perhaps after its title. Without any steps told by their form there are none. */
function withFacts(lines: FormedLine[]): FormedLine[] {
  const hasForm = lines.some(({ kind }) => ['step', 'item', 'heading'].includes(kind));
  let headings = 0;
  let hasBegun = !hasForm;
  return lines.map((line, at): FormedLine => {
    if (line.kind === 'file') [headings, hasBegun] = [0, !hasForm];
    if (line.kind === 'heading') headings++;
    const isFact = (text = '') => [2, 4].includes(cellsOf(text).length) || NAMED_FACT.test(text);
    if (!hasBegun && headings < 2 && line.kind === 'text' && isFact(line.text)) return { ...line, kind: 'fact' };
    const before = lines[at - 1];
    const isTitle = line.kind === 'text' && (!before || before.kind === 'file') && isFact(lines[at + 1]?.text);
    hasBegun ||= headings > 1 || !(isTitle || HEADS.includes(line.kind));
    return line;
  });
}

/** Only at a document's `beginning` do its facts stand. */
export function formLines(raw: readonly RawLine[], { beginning = true } = {}): FormedLine[] {
  const lines = raw.map((line): FormedLine => {
    const kind = kindOf(line);
    const isIndented = (kind === 'text' || kind === 'code') && /^\s{2}/.test(line.text);
    return { kind, text: isIndented ? line.text.trimEnd() : line.text.trim() };
  });
  const withRows = withStepRows(withCounted(lines));
  const read = beginning ? withFacts(withRows) : withRows;
  return read.map((line, at): FormedLine => {
    const headsHistory = line.kind === 'text' && cellsOf(line.text).length > 2 && lines[at + 1]?.kind === 'history';
    return headsHistory ? { ...line, kind: 'history' } : line;
  });
}

const IN_PIECES = ['step', 'item', 'text', 'warning'];

/** Whatever blanks stand between the words. */
export const isSameText = (a: string, b: string): boolean => a.replace(/\s+/g, ' ') === b.replace(/\s+/g, ' ');

/** Blank lines, a table of contents and what only divides are left out, and a file's title where a saved page says it once more. */
export function readSourceLines(source: string): SourceLine[] {
  let next = 1;
  /** Null before it; empty once something else was said, for a later line with these words tells what to do. */
  let title: string | null = null;
  const isProse = (line: RawLine) => ['text', 'step'].includes(kindOf(line)) && !line.text.includes(BETWEEN_CELLS);
  const raw = withListBreaks(withoutContents(rawLinesOf(source)), isProse);
  return formLines(joinWarnings(raw).flatMap(cutToLength)).flatMap((line) => {
    if (line.kind === 'file') title = null;
    if (line.kind === 'heading') title ??= wordsOfLine(line);
    if (line.kind === 'text' && title && isSameText(line.text, title)) return [];
    if (title && line.kind !== 'heading') title = '';
    const isRow = line.text.includes(BETWEEN_CELLS);
    const pieces = IN_PIECES.includes(line.kind) && !isRow ? piecesOf(line.text) : [line.text];
    const first = next;
    next += pieces.length;
    return { ...line, pieces, first };
  });
}

export const numbersOf = ({ pieces, first }: Pick<SourceLine, 'pieces' | 'first'>): number[] =>
  pieces.map((_, at) => first + at);

const sentences = new Intl.Segmenter('en', { granularity: 'sentence' });
/** "(e.g. the red one)" is no end of a sentence. */
const GOES_ON = /\b(?:e\.g|i\.e|approx|ca|z\.B|d\.h|bzw)\.\s*$|\([^)]*$/i;
/** "Tell Dr. Yusuf." */
const NAMES_SOMEBODY = /\b(?:Dra?|Mrs?|Ms|Prof|Sra?|St)\.\s*$/;
/** Nor is "valve no. 5" or "on 1. 2. 2026", but "Click No." is one. */
const COUNTS = /\b(?:no|nr|fig|\d+)\.\s*$/i;

/** With the white space after each, so that they join to the text again. A table's row is one. */
export function sentencesOf(text: string): string[] {
  if (text.includes(BETWEEN_CELLS)) return [text];
  const found: string[] = [];
  for (const { segment } of sentences.segment(text)) {
    const last = found.at(-1) ?? '';
    const goesOn = [GOES_ON, NAMES_SOMEBODY].some((form) => form.test(last));
    if (goesOn || (COUNTS.test(last) && /^\d/.test(segment))) found[found.length - 1] = last + segment;
    else found.push(segment);
  }
  return found;
}

/** "Version | 3.2 | Owner | Ines" has two. */
const factsIn = (text: string) =>
  cellsOf(text).reduce((told, cell, at) => `${told}${at % 2 === 0 ? '\n' : ': '}${cell}`);

const withoutMark = (text: string) => text.slice(itemOf(text)?.mark.length);

/** The line without what only marks it as a heading, an item or a warning. */
export function wordsOfLine({ kind, text }: FormedLine): string {
  if (kind === 'heading') return text.replace(/^#+\s+/, '');
  if (kind === 'step' || kind === 'item') return withoutMark(text.replace(STEP_ROW, '')).trim();
  if (kind === 'warning') return withoutWarning(text);
  if (kind === 'fact') return factsIn(text);
  return kind === 'remark' ? text.slice(text.indexOf(':') + 1, -1).trim() : text;
}
