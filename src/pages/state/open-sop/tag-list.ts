// Changes to an SOP's tags. Each gives null when there is nothing to change, so that no undo step is recorded.

/** The library keeps one of two tags that differ only in case. */
function sameTag(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}

export function withTagAdded(tags: string[], text: string): string[] | null {
  const tag = text.trim();
  return tag === '' || tags.some((other) => sameTag(other, tag)) ? null : [...tags, tag];
}

/** Renaming a tag to nothing, or to another tag, removes it. */
export function withTagRenamed(tags: string[], index: number, text: string): string[] | null {
  const tag = text.trim();
  if (tags[index] === undefined || tags[index] === tag) return null;
  const others = tags.toSpliced(index, 1);
  return tag === '' || others.some((other) => sameTag(other, tag)) ? others : tags.with(index, tag);
}
