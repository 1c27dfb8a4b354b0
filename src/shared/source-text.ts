// The form of a text that is to become an SOP, and the marks by which the prompts set it apart. The program writes
// them, and a service without a model finds its material by them.

/** "# apt install" is no heading but a command, as administrators write it. */
export const HEADING_RE = /^(?:#\s+(?![a-z/])|#{2,6}\s+)\S/;
/** The files' readers put a blank before a line's own "#", and it goes again from what was written from their text. */
export const guardHashes = (text: string): string => text.replace(/^#/gm, ' #');
export const unguardHashes = (text: string): string => text.replace(/^ #/gm, '#');

/** Also a colon, after which something new begins. */
export const ENDS_SENTENCE = /[.!?:;…。！？]["”’»)]*$/;

export const fileLine = (filename: string): string => `--- ${filename} ---`;
export const fileNamedIn = (line: string): string | undefined => /^--- (.+) ---$/.exec(line)?.[1];

export const authorNoteLine = (note: string): string => `[Author note: ${note}]`;
export const isAuthorNote = (line: string): boolean => line.startsWith('[Author note: ') && line.endsWith(']');

/** Between the headings under which a portion goes on. */
export const HEADINGS_BETWEEN = ' › ';

/** Each begins a line, and the material follows on the next. */
export const SOURCE_MARKS = Object.freeze({
  input: 'INPUT:',
  /** Ends the input. */
  closing: 'Answer with the JSON document alone',
  portion: 'DOCUMENT PORTION (',
  /** The numbers of the pieces that no step names. */
  missing: 'THE MISSING PIECES: ',
  /** The headings under which a portion goes on. */
  under: 'IT STANDS UNDER: ',
  writtenSteps: 'THE WRITTEN STEPS (',
  beginning: 'THE BEGINNING OF THE SOURCE DOCUMENT',
});
