// The numbers and bullets that Word prints before the paragraphs of its lists. A file holds none of them, only how to
// count: a paragraph names a list and a level, the list says how the level is written and where it begins.

import type { Document, Element } from '@xmldom/xmldom';
import { type StyleChain, styleIdOf } from './styles.ts';
import { attributeOf, childOf, childrenOf, isOn, nameOf, unwrapped, valOf } from './word-xml.ts';

/** For every sign that a bulleted list may use. */
export const BULLET = '•';
const LEVELS = 9;
const ROMAN = Object.entries({
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
});
/** Beyond these the signs would grow without end. */
const LARGEST = Object.freeze({ roman: 3999, letters: 26 * 9 });

interface Level {
  format: string;
  /** With "%1" to "%9" for the numbers of the levels. */
  text: string;
  start: number;
  /** The first use through this list begins anew, whatever was counted before. */
  startsAnew: boolean;
  /** It begins anew after a paragraph of a level before this one. */
  restartsBelow: number;
  /** Shows the numbers of all levels in digits. */
  inDigits: boolean;
}

interface List {
  /** Lists that share their definition go on counting where another has stopped. */
  definition: string;
  levels: (Level | undefined)[];
  levelOfStyle: Map<string, number>;
}

function inRoman(number: number): string {
  let rest = number;
  return ROMAN.map(([sign, value]) => {
    const times = Math.floor(rest / value);
    rest -= times * value;
    return sign.repeat(times);
  }).join('');
}

/** a to z, and then aa, bb, cc. */
const inLetters = (number: number): string =>
  String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));

function written(number: number, format: string): string {
  const isRoman = /roman$/i.test(format) && number <= LARGEST.roman;
  const isLetters = /letter$/i.test(format) && number <= LARGEST.letters;
  if (format === 'none') return '';
  if (format === 'decimalZero') return String(number).padStart(2, '0');
  if (number < 1 || !(isRoman || isLetters)) return String(number);
  const signs = isRoman ? inRoman(number) : inLetters(number);
  return format.startsWith('upper') ? signs.toUpperCase() : signs;
}

function numberOf(element: Element | undefined): number | undefined {
  const value = Number.parseInt(valOf(element), 10);
  return value >= 0 ? value : undefined;
}

function levelIndexOf(element: Element): number {
  const index = Number.parseInt(attributeOf(element, 'w', 'ilvl'), 10);
  return index >= 0 && index < LEVELS ? index : -1;
}

function readLevel(level: Element, index: number, startOverride: number | undefined): Level {
  const fields = unwrapped(childrenOf(level));
  const field = (name: string) => fields.find((element) => nameOf(element) === name);
  return {
    format: valOf(field('w:numFmt')),
    text: valOf(field('w:lvlText')),
    start: startOverride ?? numberOf(field('w:start')) ?? 1,
    startsAnew: startOverride !== undefined,
    restartsBelow: Math.min(numberOf(field('w:lvlRestart')) ?? index, index),
    inDigits: isOn(field('w:isLgl')),
  };
}

function readLists(numbering: Document | undefined, styles: StyleChain): (id: string) => List | undefined {
  const all = childrenOf(childOf(numbering, 'w:numbering'));
  const byId = (name: string, attribute: string) =>
    new Map(all.filter((one) => nameOf(one) === name).map((one) => [attributeOf(one, 'w', attribute), one]));
  const [definitions, lists] = [byId('w:abstractNum', 'abstractNumId'), byId('w:num', 'numId')];
  const known = new Map<string, List | undefined>();

  /** A definition may only point to a style, whose list has the real one. */
  function definitionOf(list: Element | undefined, mayLead = true): Element | undefined {
    const definition = definitions.get(valOf(childOf(list, 'w:abstractNumId')));
    const [style] = styles(valOf(childOf(definition, 'w:numStyleLink')));
    if (!style || !mayLead) return definition;
    const properties = childOf(childOf(style, 'w:pPr'), 'w:numPr');
    return definitionOf(lists.get(valOf(childOf(properties, 'w:numId'))), false) ?? definition;
  }

  function read(id: string): List | undefined {
    const list = lists.get(id);
    const definition = definitionOf(list);
    if (!definition) return undefined;
    const found: List = {
      definition: attributeOf(definition, 'w', 'abstractNumId'),
      levels: [],
      levelOfStyle: new Map(),
    };
    const overrides = childrenOf(list).filter((one) => nameOf(one) === 'w:lvlOverride');
    for (const own of childrenOf(definition).filter((one) => nameOf(one) === 'w:lvl')) {
      const index = levelIndexOf(own);
      if (index < 0) continue;
      const override = overrides.find((one) => levelIndexOf(one) === index);
      const level = childOf(override, 'w:lvl') ?? own;
      found.levels[index] = readLevel(level, index, numberOf(childOf(override, 'w:startOverride')));
      found.levelOfStyle.set(valOf(childOf(level, 'w:pStyle')), index);
    }
    return found;
  }

  return (id) => {
    if (!known.has(id)) known.set(id, read(id));
    return known.get(id);
  };
}

/** Whether the paragraph has ended in the one after it, and so has no number of its own. */
function isJoinedToNext(properties: Element | undefined): boolean {
  const mark = childOf(properties, 'w:rPr');
  const isHidden = isOn(childOf(mark, 'w:vanish')) && !isOn(childOf(mark, 'w:specVanish'));
  return isHidden || Boolean(childOf(mark, 'w:del') ?? childOf(mark, 'w:moveFrom'));
}

/** Answers what stands before a paragraph, such as "2.1" or "•". Every paragraph is asked about once, in order. */
export function createListNumbers(numbering: Document | undefined, styles: StyleChain): (paragraph: Element) => string {
  const listOf = readLists(numbering, styles);
  const counted = new Map<string, (number | undefined)[]>();
  const begun = new Set<string>();

  function placeOf(properties: Element | undefined) {
    const own = childOf(properties, 'w:numPr');
    const chain = styles(valOf(childOf(properties, 'w:pStyle')));
    const styled = chain.find((style) => childOf(childOf(style, 'w:pPr'), 'w:numPr'));
    const inherited = childOf(childOf(styled, 'w:pPr'), 'w:numPr');
    const id = valOf(childOf(own, 'w:numId')) || valOf(childOf(inherited, 'w:numId'));
    const list = listOf(id);
    const ofStyle = styled && list?.levelOfStyle.get(styleIdOf(styled));
    const index = numberOf(childOf(own, 'w:ilvl')) ?? ofStyle ?? numberOf(childOf(inherited, 'w:ilvl')) ?? 0;
    return { id, list, index };
  }

  function count({ definition, levels }: List, level: Level, index: number, id: string): (number | undefined)[] {
    const numbers = counted.get(definition) ?? [];
    counted.set(definition, numbers);
    // A level that was passed over counts as begun: after "1.1" without a "1" comes "2".
    for (let above = 0; above < index; above++) numbers[above] ??= levels[above]?.start ?? 1;
    const use = `${id} ${index}`;
    const last = level.startsAnew && !begun.has(use) ? undefined : numbers[index];
    begun.add(use);
    numbers[index] = last === undefined ? level.start : last + 1;
    for (let deeper = index + 1; deeper < LEVELS; deeper++) {
      if (index < (levels[deeper]?.restartsBelow ?? deeper)) numbers[deeper] = undefined;
    }
    return numbers;
  }

  return (paragraph) => {
    const properties = childOf(paragraph, 'w:pPr');
    const { id, list, index } = placeOf(properties);
    const level = list?.levels[index];
    if (!list || !level || isJoinedToNext(properties)) return '';
    const numbers = count(list, level, index, id);
    if (level.format === 'bullet') return BULLET;
    const numberAt = (at: number) => {
      const { format = '' } = list.levels[at] ?? {};
      return written(numbers[at] ?? 1, level.inDigits && format !== 'none' ? 'decimal' : format);
    };
    return level.text.replace(/%([1-9])/g, (_, place) => numberAt(Number(place) - 1)).trim();
  };
}
