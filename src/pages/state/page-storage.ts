// Small choices that outlive the window. The browser may refuse its storage; a choice then holds for this window only.

/** Null when nothing is stored under the key, undefined when the storage cannot be read. */
export function recall(key: string): string | null | undefined {
  try {
    return localStorage.getItem(key);
  } catch {
    return undefined;
  }
}

export function remember(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch {
    // Nothing that a person wrote is kept here.
  }
}
