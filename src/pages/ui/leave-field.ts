/** Notes, tags and the like go where they belong when their field is left. One that is merely taken away says nothing. */
export function leaveField(): void {
  const field = globalThis.document?.activeElement;
  if (field && field instanceof HTMLElement) field.blur();
}
