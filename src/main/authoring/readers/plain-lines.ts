// The lines of a text file as its writer meant them. In many the line breaks are fixed, and a sentence goes on in the next.

import { createListReader } from '../../../shared/list-items.ts';
import { ENDS_SENTENCE } from '../../../shared/source-text.ts';

/** A heading, a row of a table, a fence, a rule or nothing. */
const STANDS_ALONE = /^\s*(?:$|#{1,6}\s|\||`{3}|~{3}|([-=*_])\1{2,}$)|\s\|\s/;
const UNDERLINE = /^([=-])\1{2,}$/;
const FENCE = /^\s*(?:`{3}|~{3})/;
const MARK = /^\s*\S+\s+/;
/** Quick notes may begin with a small letter too, but few of them are as long as the longest. */
const NARROWEST = 45;

/** Where sentences break; infinite in a text in which each line is one. */
function widthOf(lines: readonly string[]): number {
  const broken = lines.filter((line, at) => {
    const next = lines[at + 1] ?? '';
    return (
      /^\s*\p{Ll}/u.test(next) && !ENDS_SENTENCE.test(line) && !STANDS_ALONE.test(line) && !STANDS_ALONE.test(next)
    );
  });
  const width = broken.reduce((longest, { length }) => Math.max(longest, length), 0);
  const areFull = broken.filter(({ length }) => length > width * 0.8).length > Math.max(1, broken.length / 2);
  return areFull && width >= NARROWEST ? width : Number.POSITIVE_INFINITY;
}

/** In Markdown, what only marks a quotation or words in bold. */
const MARKS = /^\s*>\s?|\*\*(?=\S)|(?<=\S)\*\*/g;

export function plainLines(text: string, isMarkdown: boolean): string {
  const written = text.split('\n');
  const lines = written.map((line) => line.trimEnd());
  const width = widthOf(lines);
  const lists = createListReader();
  const read: string[] = [];
  const wordsOf = (line: string) => (isMarkdown ? line.replace(MARKS, '') : line);
  /** Where the words of the last item begin. */
  let indent = Number.POSITIVE_INFINITY;
  let isCode = false;

  function goesOn(above: string, line: string): boolean {
    if (STANDS_ALONE.test(above) || STANDS_ALONE.test(line)) return false;
    const [nextWord = ''] = line.trim().split(' ', 1);
    return above.length + nextWord.length >= width || (line.search(/\S/) >= indent && !ENDS_SENTENCE.test(above));
  }

  /** A rule below the last line of a longer text is none. */
  const isUnderline = (line: string, above: string, at: number) =>
    UNDERLINE.test(line) &&
    !STANDS_ALONE.test(above) &&
    line.length >= above.length &&
    read.at(-1) === wordsOf(written[at - 1] ?? '');

  for (const [at, line] of lines.entries()) {
    const above = lines[at - 1] ?? '';
    const begins = lists.begins(line);
    if (FENCE.test(line)) isCode = !isCode;
    if (isCode) read.push(line);
    else if (isUnderline(line, above, at)) read[read.length - 1] = `## ${above.trim()}`;
    else if (!begins && goesOn(above, line)) read[read.length - 1] += ` ${wordsOf(line).trim()}`;
    else {
      lists.count(line);
      if (begins) indent = MARK.exec(line)?.[0].length ?? indent;
      read.push(wordsOf(written[at] ?? ''));
    }
  }
  return read.join('\n');
}
