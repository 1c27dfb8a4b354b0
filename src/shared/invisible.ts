// Characters that show nothing, or change how the text around them is shown. Names and paths from others lose them.

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const INVISIBLE = /[\u0000-\u001f\u007f-\u009f\u00ad\u061c\u200b-\u200f\u2028-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/g;

export const replaceInvisible = (text: string, by: string): string => text.replace(INVISIBLE, by);

export const hasInvisible = (text: string): boolean => text.search(INVISIBLE) !== -1;
