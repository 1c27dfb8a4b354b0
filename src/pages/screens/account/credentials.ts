// What the sign-in forms test and tidy before they send anything.

export function tidyEmail(typed: string): string {
  return typed.trim().toLowerCase();
}
